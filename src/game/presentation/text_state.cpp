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

void TextState::SetText(std::string_view newText, bool instantly) {
    text = newText;
    layout = nullptr;
    shownUnits = instantly ? AllUnits : 0;
    typedSteps = 0;
    waitFrames = 0;
    waitsForKey = autoCloses = instant = false;
}

const TextLayout& TextState::GetLayout(Game& game) {
    if (!layout || layout->settings != CurrentTextSettings(game)) {
        layout = std::make_shared<const TextLayout>(MakeTextLayout(game, text, choices));
        lastDraw = {};
        typedSteps = std::min(typedSteps, layout->steps.size());
    }
    return *layout;
}

bool TextState::IsTyped() const { return text.empty() || (layout && typedSteps == layout->steps.size()); }

void TextState::Type(Game& game) {
    const auto& steps = GetLayout(game).steps;
    if (waitFrames > 0)
        waitFrames -= game.run.start.frameStep;
    else if (!waitsForKey)  // the speed is at least 1, so typing always finishes
        shownUnits = std::min(shownUnits + game.run.start.frameStep * std::max(speed, 1.0) / 30, AllUnits);

    while (typedSteps < steps.size() && !waitsForKey && waitFrames <= 0) {
        const TypingStep& step = steps[typedSteps];
        if (!instant && step.units > shownUnits) break;
        shownUnits = std::max(shownUnits, double(step.units));
        ++typedSteps;
        Apply(game, step);
    }
}

void TextState::Apply(const Game& game, const TypingStep& step) {
    switch (step.token) {
        case Token::InstantOn: instant = true; break;
        case Token::InstantOff: instant = false; break;
        case Token::ShortWait: waitFrames = ShortWaitFrames; break;
        case Token::KeyWait: waitsForKey = !choices; break;
        case Token::AutoClose: autoCloses = true; break;
        case Token::Ruby: shownUnits = std::max(shownUnits, double(step.value)); break;
        case Token::Speed:
            if (shownUnits < AllUnits) shownUnits = step.units;  // discard excess progress made at the old speed
            speed = step.value == 0 || step.value == DefaultSpeed ? game.state.system.messageSpeed : step.value;
            break;
        default: break;
    }
}

namespace {

// Transforms text coordinates to screen coordinates.
struct TextTransform {
    library::PointF origin, scale;
    double angle;
    float cosine = float(std::cos(angle)), sine = float(std::sin(angle));

    library::PointF operator()(float x, float y) const {
        return {origin.x + x * cosine - y * sine, origin.y + x * sine + y * cosine};
    }
};

// `left` and `top` are already scaled.
void DrawImage(const TextPiece& piece, const TextTransform& transform, float left, float top, library::Ink ink) {
    const float right = left + float(piece.size.width) * transform.scale.x;
    const float bottom = top + float(piece.size.height) * transform.scale.y;
    const int image = piece.image->handle;
    ink.smooth &= !piece.sharp;
    if (transform.angle == 0) {
        const auto [x1, y1] = ToPixel(transform(left, top));
        const auto [x2, y2] = ToPixel(transform(right, bottom));
        library::DrawStretched(image, {x1, y1, x2, y2}, ink);
    } else {
        library::DrawQuad(
            image, {transform(left, top), transform(right, top), transform(right, bottom), transform(left, bottom)},
            ink);
    }
}

void DrawCharacters(const TextPiece& piece, std::string_view characters, int font, const TextTransform& transform,
                    float left, float top, library::Ink ink, library::DrawnText* drawn) {
    const library::PointF corner = transform(left, top);
    const bool plain = transform.angle == 0 && transform.scale == library::PointF{1, 1};
    const auto draw = [&](int offset, library::Color color, library::Color outline) {
        library::PointF at = {corner.x + float(offset), corner.y + float(offset)};
        if (plain) at = library::Point{int(at.x), int(at.y)};
        library::DrawText(
            characters, at,
            {.font = font, .color = color, .outline = outline, .scale = transform.scale, .angle = transform.angle}, ink,
            drawn);
    };
    if (piece.shadow) draw(piece.shadow, piece.shadowColor, piece.shadowColor);
    draw(0, piece.color, piece.outlineColor);
}

}  // namespace

void TextState::DrawText(Game& game, library::Ink ink, double angle, library::PointF scale) {
    const TextLayout& textLayout = GetLayout(game);
    const int visible = typedSteps ? textLayout.steps[typedSteps - 1].visible : 0;
    const float fontScale = float(game.fonts->PixelFontScale());
    const TextTransform transform = {.origin = position,
                                     .scale = {scale.x * fontScale, scale.y * fontScale},
                                     .angle = game.data.rules.unrotatedText ? 0 : angle};
    const library::Rect area = library::GetDrawSettings().area;
    const DrawState before = std::exchange(lastDraw, {position, transform.scale, transform.angle, visible, area});
    const bool isUnchanged = lastDraw == before;
    if (isUnchanged && drawn.Draw(ink)) return;
    drawn = {};

    for (const TextPiece& piece : textLayout.pieces) {
        if (piece.begin >= visible) break;
        const int freeWidth = textLayout.widest - textLayout.lines[size_t(piece.line)].end;
        const float left =
            std::floor(float(freeWidth * piece.alignment) * transform.scale.x / 2) + float(piece.x) * transform.scale.x;
        const float top = float(piece.y) * transform.scale.y;
        if (piece.image) {
            DrawImage(piece, transform, left, top, ink);
            lastDraw = {};  // only glyphs can be cached in `drawn`
            continue;
        }
        const float maxExtent = 2 * float(piece.font.size) * std::abs(transform.scale.y);  // larger than any glyph
        const float y = position.y + top;
        if (transform.angle == 0 && (y - maxExtent >= float(area.bottom) || y + maxExtent <= float(area.top))) continue;
        const auto characters = std::string_view(textLayout.characters).substr(0, size_t(std::min(piece.end, visible)));
        const int font = GetFont(game, piece.font);
        if (font < 0) ShowErrorBox("Can't Draw Message.", text, characters);
        DrawCharacters(piece, characters.substr(size_t(piece.begin)), font, transform, left, top, ink,
                       isUnchanged ? &drawn : nullptr);
    }
}

library::Size MeasureMessage(Game& game, std::string_view text) { return MakeTextLayout(game, text, false).size; }

}  // namespace varn
