// Text without a graphics device: the levels of its glyphs, and the colour of each level.
#include <array>
#include <vector>

#include "font/layout.h"
#include "graphics/letters.h"

namespace library {
namespace {

// Both levels are 0 to 15; the edge shows as far as the glyph does not cover it.
uint32_t Mix(uint32_t glyphLevel, uint32_t edgeLevel, uint32_t text, uint32_t edge) {
    if (glyphLevel == 15) return 0xFF000000 | text;
    const int alpha = int(glyphLevel ? 16 * glyphLevel + edgeLevel * (15 - glyphLevel) : 16 * edgeLevel);
    if (!alpha) return 0;
    uint32_t pixel = uint32_t(alpha) << 24;
    for (int shift = 0; shift < 24; shift += 8) {
        const int from = edge >> shift & 0xFF, to = text >> shift & 0xFF;
        pixel |= uint32_t(from + (to - from) * int(16 * glyphLevel) / alpha) << shift;
    }
    return pixel;
}

// The colour of each value that a glyph's picture holds.
std::array<uint32_t, 256> ListColors(const GlyphSet& glyphs, uint32_t text, uint32_t edge) {
    std::array<uint32_t, 256> colors;
    for (uint32_t value = 0; value < 256; ++value) {
        if (!glyphs.IsSmooth())
            colors[value] = value == 1 ? 0xFF000000 | text : value == 2 ? 0xFF000000 | edge : 0;
        else if (!glyphs.HasEdge())
            colors[value] = value ? 16 * value << 24 | text : 0;
        else
            colors[value] = Mix(value & 15, value >> 4, text, edge);
    }
    return colors;
}

uint32_t Brightened(Color color, const Ink& ink) {
    return uint32_t(color.red * ink.bright[0] / 255 << 16 | color.green * ink.bright[1] / 255 << 8 |
                    color.blue * ink.bright[2] / 255);
}

}  // namespace

void DrawTextInMemory(const Font& font, std::string_view text, const TextLook& look, const Turn& turn, Ink ink) {
    static std::vector<Letter> letters;  // keeps its memory from text to text
    letters.clear();
    LayoutText(font, text, [](const Glyph& glyph, Point at) {
        letters.push_back({at, {glyph.width, glyph.height}, glyph.levels.data()});
    });
    const auto colors = ListColors(*font.glyphs, Brightened(look.color, ink), Brightened(look.edge, ink));
    ink.bright = Ink().bright;  // the colours have it already
    DrawLetters({letters, colors}, turn, ink);
}

}  // namespace library
