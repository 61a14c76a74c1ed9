// Text layout: computes the position of each character, for both drawing and measuring.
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
    FontSettings settings;  // with defaults and limits applied
    std::shared_ptr<GlyphSet> glyphs;
    std::array<std::map<char32_t, Glyph>, 2> images;  // images that replace characters: horizontal, vertical
};

// A character and the variation selector that follows it, or 0 if there is none.
struct TextCharacter {
    char32_t code = 0, selector = 0;
};
inline TextCharacter ReadCharacter(std::string_view text, size_t& position) {
    TextCharacter character{ReadCharCode(text, position)};
    if (position < text.size() && text[position] == '\xF3') {  // first UTF-8 byte of the selectors handled here
        size_t after = position;
        const char32_t next = ReadCharCode(text, after);
        if (next >= 0xE0100 && next <= 0xE01EF) character.selector = next, position = after;
    }
    return character;
}

// Maximum text extent, in pixels. Characters beyond it overlap, far off screen.
constexpr int MaxTextExtent = 1 << 28;

// Calls visit(glyph, position) for each visible character, where `position` is the top-left corner of its bitmap
// relative to the text's origin. Returns the size of the text.
template <class Visit>
Size LayoutText(const Font& font, std::string_view text, bool vertical, Visit visit) {
    GlyphSet& glyphs = vertical ? font.glyphs->Vertical() : *font.glyphs;
    const auto& images = font.images[vertical];
    const int lineAdvance = glyphs.LineAdvance();
    int line = 0, pen = 0, longest = 0;  // `line` is measured across the lines, the others along them
    size_t position = 0;
    const auto findImage = [&images](const TextCharacter& character) -> const Glyph* {
        if (images.empty() || character.selector) return nullptr;
        const auto found = images.find(character.code);
        return found != images.end() ? &found->second : nullptr;
    };
    TextCharacter next = ReadCharacter(text, position);
    while (next.code) {
        const TextCharacter character = next;
        next = ReadCharacter(text, position);
        if (character.code == '\n') {
            pen = 0;
            line = std::min(line + lineAdvance, MaxTextExtent);
            continue;
        }
        const Glyph* image = findImage(character);
        const Glyph& glyph = image ? *image : glyphs.Find(character.code, character.selector);
        if (glyph.width)
            visit(glyph, vertical ? Point{glyph.x - line, glyph.y + pen} : Point{glyph.x + pen, glyph.y + line});
        pen += glyph.advance + font.settings.spacing;
        if (next.code && !image && !findImage(next)) pen += glyphs.Kerning(character.code, next.code);
        pen = std::clamp(pen, -MaxTextExtent, MaxTextExtent);
        longest = std::max(longest, pen);
    }
    const int across = std::min(line + lineAdvance, MaxTextExtent);
    return vertical ? Size{across, longest} : Size{longest, across};
}

void DrawTextInMemory(const Font& font, std::string_view text, PointF at, const TextStyle& style, Ink ink);

}  // namespace library
