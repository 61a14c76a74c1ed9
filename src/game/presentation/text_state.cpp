#include "presentation/text_state.h"

#include <algorithm>
#include <cmath>

#include "data/error_report.h"
#include "font/font.h"
#include "game.h"
#include "graphics/drawing.h"

namespace varn {

constexpr double AllUnits = 50'000'000;
constexpr int ShortWaitFrames = 16;

void TextState::SetText(std::string_view newText, bool atOnce) {
    text = newText;
    layout = nullptr;
    shown = atOnce ? AllUnits : 0;
    typed = 0;
    waitFrames = 0;
    waitsForKey = closes = instant = false;
}

const TextLayout& TextState::GetLayout(Game& game) {
    if (!layout || layout->settings != CurrentTextSettings(game)) {
        layout = std::make_shared<const TextLayout>(MakeTextLayout(game, text, choices));
        typed = std::min(typed, layout->steps.size());
    }
    return *layout;
}

bool TextState::IsTyped() const { return text.empty() || (layout && typed == layout->steps.size()); }

void TextState::Type(Game& game) {
    const auto& steps = GetLayout(game).steps;
    if (waitFrames > 0)
        waitFrames -= game.start.frameStep;
    else if (!waitsForKey)
        shown = std::min(shown + game.start.frameStep * speed / 30, AllUnits);

    while (typed < steps.size() && !waitsForKey && waitFrames <= 0) {
        const TypingStep& step = steps[typed];
        if (!instant && step.units > shown) break;
        shown = std::max(shown, double(step.units));
        ++typed;
        Obey(game, step);
    }
}

void TextState::Obey(const Game& game, const TypingStep& step) {
    switch (step.token) {
        case Token::InstantOn: instant = true; break;
        case Token::InstantOff: instant = false; break;
        case Token::ShortWait: waitFrames = ShortWaitFrames; break;
        case Token::KeyWait: waitsForKey = !choices; break;
        case Token::CloseByItself: closes = true; break;
        case Token::Ruby: shown = std::max(shown, double(step.value)); break;
        case Token::Speed:
            shown = step.units;  // what the old speed was ahead does not count
            speed = step.value == 0 || step.value == DefaultSpeed ? game.state.system.messageSpeed : step.value;
            speed = std::max(speed, 1.0);
            break;
        default: break;
    }
}

static int DrawCharacters(const TextPiece& piece, std::string_view characters, int font, DoRir::PointF place,
                          DoRir::PointF scale, double angle) {
    const auto draw = [&](float offset, int color, int edgeColor) {
        const float x = place.x + offset, y = place.y + offset;
        if (angle != 0)
            return DoRir::DrawRotatedTextWithFont(x, y, {.scale = scale, .angle = angle}, characters, color, font,
                                                  edgeColor);
        if (scale == DoRir::PointF{1, 1})
            return DoRir::DrawTextWithFont(int(x), int(y), characters, color, font, edgeColor);
        return DoRir::DrawScaledTextWithFont(x, y, scale, characters, color, font, edgeColor);
    };
    if (piece.shadow) draw(float(piece.shadow), piece.shadowColor, piece.shadowColor);
    return draw(0, piece.color, piece.edgeColor);
}

void TextState::DrawText(Game& game, double angle, DoRir::PointF scale) {
    const TextLayout& text = GetLayout(game);
    const int visible = typed ? text.steps[typed - 1].visible : 0;
    if (game.data->basic.dataVersion < 230) angle = 0;
    scale.x *= float(game.fonts.renderPercent) / 100;
    scale.y *= float(game.fonts.renderPercent) / 100;
    const float cosine = float(std::cos(angle)), sine = float(std::sin(angle));
    const auto turned = [&](float x, float y) {
        return DoRir::PointF{position.x + x * cosine - y * sine, position.y + x * sine + y * cosine};
    };
    const DoRir::Rect area = DoRir::GetDrawClipRect();

    for (const TextPiece& piece : text.pieces) {
        if (piece.begin >= visible) break;
        const int room = text.widest - text.lines[size_t(piece.line)].end;
        const float left = std::floor(float(room * piece.alignment) * scale.x / 2) + float(piece.x) * scale.x;
        const float top = float(piece.y) * scale.y;
        if (piece.image) {
            const float right = left + float(piece.size.width) * scale.x;
            const float bottom = top + float(piece.size.height) * scale.y;
            const int sampling = DoRir::SaveDrawSettings().sampling;
            if (piece.sharp) DoRir::ChangeDrawSampling(0);
            if (angle != 0)
                DoRir::RenderGraphQuadF(
                    {turned(left, top), turned(right, top), turned(right, bottom), turned(left, bottom)},
                    piece.image->handle, true);
            else
                DoRir::RenderGraphStretched(int(position.x + left), int(position.y + top), int(position.x + right),
                                            int(position.y + bottom), piece.image->handle, true);
            DoRir::ChangeDrawSampling(sampling);
            continue;
        }
        const DoRir::PointF place = turned(left, top);
        const float reach = 2 * float(piece.font.size) * scale.y;  // more than any character does
        if (angle == 0 && (place.y - reach >= float(area.bottom) || place.y + reach <= float(area.top))) continue;
        const std::string_view characters =
            std::string_view(text.characters)
                .substr(size_t(piece.begin), size_t(std::min(piece.end, visible) - piece.begin));
        if (DrawCharacters(piece, characters, AcquireFontHandle(game, piece.font), place, scale, angle) < 0)
            ShowErrorBox("Can't Draw Message.", this->text, characters);
    }
}

DoRir::Size MeasureMessage(Game& game, std::string_view text) { return MakeTextLayout(game, text, false).size; }

}  // namespace varn
