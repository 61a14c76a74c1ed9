// Where the characters of a text lie, for whatever draws or measures them.
#pragma once
#include <algorithm>
#include <cmath>
#include <memory>
#include <string_view>

#include "core/geometry.h"
#include "core/handles.h"
#include "core/text.h"
#include "font/font.h"
#include "font/glyphs.h"

namespace library {

struct Font {
    static constexpr HandleType Type = HandleType::Font;
    FontSettings settings;  // resolved
    std::shared_ptr<GlyphSet> glyphs;
};

// A character with the variation selector that may follow it, else 0.
struct TextCharacter {
    char32_t code = 0, selector = 0;
};
inline TextCharacter ReadCharacter(std::string_view text, size_t& position) {
    TextCharacter character{ReadCharCode(text, position)};
    if (position < text.size() && text[position] == '\xF3') {  // the first byte of all selectors
        size_t after = position;
        const char32_t next = ReadCharCode(text, after);
        if (next >= 0xE0100 && next <= 0xE01EF) character.selector = next, position = after;
    }
    return character;
}

// Pixels. Characters beyond it lie on each other; nobody sees them.
constexpr int LongestText = 1 << 28;

// Calls visit(glyph, position) for each character that has a picture; the position is that of the picture's first
// pixel, from the top left of the text. Returns the size of the text.
template <class Visit>
Size LayoutText(const Font& font, std::string_view text, Visit visit) {
    GlyphSet& glyphs = *font.glyphs;
    Size size = {0, glyphs.LineAdvance()};
    Point pen = {0, -(glyphs.TopOffset() / 2)};
    size_t position = 0;
    TextCharacter next = ReadCharacter(text, position);
    while (next.code) {
        const TextCharacter character = next;
        next = ReadCharacter(text, position);
        if (character.code == '\n') {
            pen = {0, std::min(pen.y + glyphs.LineAdvance(), LongestText)};
            size.height = std::min(size.height + glyphs.LineAdvance(), LongestText);
            continue;
        }
        const Glyph& glyph = glyphs.Find(character.code, character.selector);
        if (glyph.width) visit(glyph, Point{pen.x + glyph.x, pen.y + glyph.y});
        pen.x += glyph.advance + font.settings.space;
        if (next.code) pen.x += glyphs.Kerning(character.code, next.code);
        pen.x = std::clamp(pen.x, -LongestText, LongestText);
        size.width = std::max(size.width, pen.x);
    }
    return size;
}

// Where a text goes: its point `turn.centre` comes to lie at the position.
struct TextPlacement {
    PointF position;
    TextTurn turn;
    bool wholePixels = false;  // neither scaled nor turned, at whole pixels
};
// The same as a map from the text's pixels to the screen's.
struct TextAxes {
    PointF origin, right = {1, 0}, down = {0, 1};  // where the text begins, and one pixel of it to the right and down
    explicit TextAxes(const TextPlacement& placement) : origin(placement.position) {
        if (placement.wholePixels) return;
        const TextTurn& turn = placement.turn;
        const float cosine = float(std::cos(turn.angle)), sine = float(std::sin(turn.angle));
        right = {turn.scale.x * cosine, turn.scale.x * sine};
        down = {-turn.scale.y * sine, turn.scale.y * cosine};
        origin = Place(-turn.centre.x, -turn.centre.y);
    }
    PointF Place(float x, float y) const {
        return {origin.x + x * right.x + y * down.x, origin.y + x * right.y + y * down.y};
    }
};

struct TextColors {
    int text = 0, edge = 0;  // 0xFFRRGGBB
};

int DrawTextInMemory(const Font& font, std::string_view text, const TextColors& colors, const TextPlacement& placement);

}  // namespace library
