// Where the characters of a text lie, for whatever draws or measures them.
#pragma once
#include <algorithm>
#include <memory>
#include <string_view>

#include "core/geometry.h"
#include "core/handles.h"
#include "core/text.h"
#include "font/font.h"
#include "font/glyphs.h"
#include "graphics/drawing.h"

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

void DrawTextInMemory(const Font& font, std::string_view text, const TextLook& look, const Turn& turn, Ink ink);

}  // namespace library
