// Text in the software renderer, which draws each glyph's coverage levels through a colour table.
#include <array>
#include <deque>
#include <vector>

#include "library/font/layout.h"
#include "library/graphics/letters.h"
#include "library/graphics/textures.h"
#include "library/image/image.h"

namespace library {
namespace {

// Composites the glyph over its outline. Both levels are 0 to 15.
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

// Returns the colour for each byte value in Glyph::levels.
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

// Returns an inline image's pixels, rotated if necessary and tinted. They are transparent if the texture was deleted.
std::vector<uint32_t> TakePicture(const Glyph& glyph, uint32_t color) {
    std::vector<uint32_t> pixels(size_t(glyph.width) * glyph.height);
    const Size size = glyph.rotated ? Size{glyph.height, glyph.width} : Size{glyph.width, glyph.height};
    Image image = MakeImage(size.width, size.height, ARGB32);
    const auto texture = GetTextureSize(glyph.texture) ? ReadTexture(glyph.texture) : Fault{};
    if (!image || !texture || !CopyImage(*texture, image)) return pixels;
    const Color factors = FromARGB(color);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) {
            const Color from = FromARGB(image.Row<uint32_t>(y)[x]);
            const Point to = glyph.rotated ? Point{size.height - 1 - y, x} : Point{x, y};
            pixels[size_t(to.y) * glyph.width + to.x] =
                ToARGB({uint8_t(from.red * factors.red / 255), uint8_t(from.green * factors.green / 255),
                        uint8_t(from.blue * factors.blue / 255), from.alpha});
        }
    return pixels;
}

}  // namespace

void DrawTextInMemory(const Font& font, std::string_view text, PointF at, const TextLook& look, Ink ink) {
    static std::vector<Letter> letters;  // reused to avoid allocations
    letters.clear();
    std::deque<std::vector<uint32_t>> pictures;
    const uint32_t color = Brightened(look.color, ink);
    LayoutText(font, text, look.vertical, [&](const Glyph& glyph, Point at) {
        Letter& letter = letters.emplace_back(at, Size{glyph.width, glyph.height}, glyph.levels.data());
        if (glyph.texture != -1) letter.pixels = pictures.emplace_back(TakePicture(glyph, color)).data();
    });
    const auto colors = ListColors(*font.glyphs, color, Brightened(look.edge, ink));
    ink.bright = Ink().bright;  // the tint is already applied to the colours
    DrawLetters({letters, colors}, {.at = at, .angle = look.angle, .scale = look.scale, .pivot = look.centre}, ink);
}

}  // namespace library
