// Where the characters of a text lie, for whatever draws or measures them.
#pragma once
#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <string_view>

#include "library/core/geometry.h"
#include "library/core/handles.h"
#include "library/core/text.h"
#include "library/font/font.h"
#include "library/font/glyphs.h"
#include "library/graphics/drawing.h"

namespace library {

struct Font {
    static constexpr HandleType Type = HandleType::Font;
    FontSettings settings;  // resolved
    std::shared_ptr<GlyphSet> glyphs;
    std::array<std::map<char32_t, Glyph>, 2> pictures;  // in place of characters, in horizontal and in vertical text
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
// pixel, from the text's place. Returns the size of the text.
template <class Visit>
Size LayoutText(const Font& font, std::string_view text, bool vertical, Visit visit) {
    GlyphSet& glyphs = vertical ? font.glyphs->Vertical() : *font.glyphs;
    const auto& pictures = font.pictures[vertical];
    const int lineAdvance = glyphs.LineAdvance();
    int line = 0, pen = 0, longest = 0;  // across the lines, and along them
    size_t position = 0;
    const auto findPicture = [&pictures](const TextCharacter& character) -> const Glyph* {
        if (pictures.empty() || character.selector) return nullptr;
        const auto found = pictures.find(character.code);
        return found != pictures.end() ? &found->second : nullptr;
    };
    TextCharacter next = ReadCharacter(text, position);
    while (next.code) {
        const TextCharacter character = next;
        next = ReadCharacter(text, position);
        if (character.code == '\n') {
            pen = 0;
            line = std::min(line + lineAdvance, LongestText);
            continue;
        }
        const Glyph* picture = findPicture(character);
        const Glyph& glyph = picture ? *picture : glyphs.Find(character.code, character.selector);
        if (glyph.width)
            visit(glyph, vertical ? Point{glyph.x - line, glyph.y + pen} : Point{glyph.x + pen, glyph.y + line});
        pen += glyph.advance + font.settings.space;
        if (next.code && !picture && !findPicture(next)) pen += glyphs.Kerning(character.code, next.code);
        pen = std::clamp(pen, -LongestText, LongestText);
        longest = std::max(longest, pen);
    }
    const int across = std::min(line + lineAdvance, LongestText);
    return vertical ? Size{across, longest} : Size{longest, across};
}

void DrawTextInMemory(const Font& font, std::string_view text, PointF at, const TextLook& look, Ink ink);

}  // namespace library
