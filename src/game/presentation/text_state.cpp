#include "game/presentation/text_state.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "game/data/error_report.h"
#include "game/presentation/fonts.h"
#include "game/state/game.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"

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
        look = {};
        typed = std::min(typed, layout->steps.size());
    }
    return *layout;
}

bool TextState::IsTyped() const { return text.empty() || (layout && typed == layout->steps.size()); }

void TextState::Type(Game& game) {
    const auto& steps = GetLayout(game).steps;
    if (waitFrames > 0)
        waitFrames -= game.run.start.frameStep;
    else if (!waitsForKey)  // the speed is at least 1, so typing always finishes
        shown = std::min(shown + game.run.start.frameStep * std::max(speed, 1.0) / 30, AllUnits);

    while (typed < steps.size() && !waitsForKey && waitFrames <= 0) {
        const TypingStep& step = steps[typed];
        if (!instant && step.units > shown) break;
        shown = std::max(shown, double(step.units));
        ++typed;
        Apply(game, step);
    }
}

void TextState::Apply(const Game& game, const TypingStep& step) {
    switch (step.token) {
        case Token::InstantOn: instant = true; break;
        case Token::InstantOff: instant = false; break;
        case Token::ShortWait: waitFrames = ShortWaitFrames; break;
        case Token::KeyWait: waitsForKey = !choices; break;
        case Token::AutoClose: closes = true; break;
        case Token::Ruby: shown = std::max(shown, double(step.value)); break;
        case Token::Speed:
            if (shown < AllUnits) shown = step.units;  // discard excess progress made at the old speed
            speed = step.value == 0 || step.value == DefaultSpeed ? game.state.system.messageSpeed : step.value;
            break;
        default: break;
    }
}

namespace {

// Transforms text coordinates to screen coordinates.
struct Placement {
    library::PointF origin, scale;
    double angle;
    float cosine = float(std::cos(angle)), sine = float(std::sin(angle));

    library::PointF operator()(float x, float y) const {
        return {origin.x + x * cosine - y * sine, origin.y + x * sine + y * cosine};
    }
};

// `left` and `top` are already scaled.
void DrawImage(const TextPiece& piece, const Placement& place, float left, float top, library::Ink ink) {
    const float right = left + float(piece.size.width) * place.scale.x;
    const float bottom = top + float(piece.size.height) * place.scale.y;
    const int image = piece.image->handle;
    ink.smooth &= !piece.sharp;
    if (place.angle == 0) {
        const auto [x1, y1] = ToPixel(place(left, top));
        const auto [x2, y2] = ToPixel(place(right, bottom));
        library::DrawStretched(image, {x1, y1, x2, y2}, ink);
    } else {
        library::DrawQuad(image, {place(left, top), place(right, top), place(right, bottom), place(left, bottom)}, ink);
    }
}

void DrawCharacters(const TextPiece& piece, std::string_view characters, int font, const Placement& place, float left,
                    float top, library::Ink ink, library::DrawnText* drawn) {
    const library::PointF corner = place(left, top);
    const bool plain = place.angle == 0 && place.scale == library::PointF{1, 1};
    const auto draw = [&](int offset, library::Color color, library::Color outline) {
        library::PointF at = {corner.x + float(offset), corner.y + float(offset)};
        if (plain) at = library::Point{int(at.x), int(at.y)};
        library::DrawText(
            characters, at,
            {.font = font, .color = color, .outline = outline, .scale = place.scale, .angle = place.angle}, ink, drawn);
    };
    if (piece.shadow) draw(piece.shadow, piece.shadowColor, piece.shadowColor);
    draw(0, piece.color, piece.outlineColor);
}

}  // namespace

void TextState::DrawText(Game& game, library::Ink ink, double angle, library::PointF scale) {
    const TextLayout& all = GetLayout(game);
    const int visible = typed ? all.steps[typed - 1].visible : 0;
    const float enlarged = float(game.fonts->Enlarged());
    const Placement place = {.origin = position,
                             .scale = {scale.x * enlarged, scale.y * enlarged},
                             .angle = game.data.rules.textsUpright ? 0 : angle};
    const library::Rect area = library::GetDrawSettings().area;
    const Look before = std::exchange(look, {position, place.scale, place.angle, visible, area});
    const bool stays = look == before;
    if (stays && drawn.Draw(ink)) return;
    drawn = {};

    for (const TextPiece& piece : all.pieces) {
        if (piece.begin >= visible) break;
        const int room = all.widest - all.lines[size_t(piece.line)].end;
        const float left =
            std::floor(float(room * piece.alignment) * place.scale.x / 2) + float(piece.x) * place.scale.x;
        const float top = float(piece.y) * place.scale.y;
        if (piece.image) {
            DrawImage(piece, place, left, top, ink);
            look = {};  // only glyphs can be cached in `drawn`
            continue;
        }
        const float reach = 2 * float(piece.font.size) * std::abs(place.scale.y);  // exceeds the extent of any glyph
        const float y = position.y + top;
        if (place.angle == 0 && (y - reach >= float(area.bottom) || y + reach <= float(area.top))) continue;
        const auto characters = std::string_view(all.characters).substr(0, size_t(std::min(piece.end, visible)));
        const int font = GetFont(game, piece.font);
        if (font < 0) ShowErrorBox("Can't Draw Message.", text, characters);
        DrawCharacters(piece, characters.substr(size_t(piece.begin)), font, place, left, top, ink,
                       stays ? &drawn : nullptr);
    }
}

library::Size MeasureMessage(Game& game, std::string_view text) { return MakeTextLayout(game, text, false).size; }

}  // namespace varn
