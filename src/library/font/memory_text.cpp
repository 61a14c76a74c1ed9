// Text in the software renderer, which draws each glyph's coverage levels through a colour table.
#include <array>
#include <deque>
#include <vector>

#include "library/font/layout.h"
#include "library/graphics/glyph_drawing.h"
#include "library/graphics/textures.h"
#include "library/image/image.h"

namespace library {
namespace {

// Composites the glyph over its outline. Both levels are 0 to 15.
uint32_t Mix(uint32_t glyphLevel, uint32_t outlineLevel, uint32_t text, uint32_t outline) {
    if (glyphLevel == 15) return 0xFF000000 | text;
    const int alpha = int(glyphLevel ? 16 * glyphLevel + outlineLevel * (15 - glyphLevel) : 16 * outlineLevel);
    if (!alpha) return 0;
    uint32_t pixel = uint32_t(alpha) << 24;
    for (int shift = 0; shift < 24; shift += 8) {
        const int from = outline >> shift & 0xFF, to = text >> shift & 0xFF;
        pixel |= uint32_t(from + (to - from) * int(16 * glyphLevel) / alpha) << shift;
    }
    return pixel;
}

// Returns the colour for each byte value in Glyph::levels.
std::array<uint32_t, 256> MakeColorTable(const GlyphSet& glyphs, uint32_t text, uint32_t outline) {
    std::array<uint32_t, 256> colors;
    for (uint32_t value = 0; value < 256; ++value) {
        if (!glyphs.IsSmooth())
            colors[value] = value == 1 ? 0xFF000000 | text : value == 2 ? 0xFF000000 | outline : 0;
        else if (!glyphs.HasOutline())
            colors[value] = value ? 16 * value << 24 | text : 0;
        else
            colors[value] = Mix(value & 15, value >> 4, text, outline);
    }
    return colors;
}

uint32_t Tinted(Color color, const Ink& ink) {
    return uint32_t(color.red * ink.tint[0] / 255 << 16 | color.green * ink.tint[1] / 255 << 8 |
                    color.blue * ink.tint[2] / 255);
}

// Returns an inline image's pixels, rotated if necessary and tinted. They are transparent if the texture was deleted.
std::vector<uint32_t> ReadInlineImage(const Glyph& glyph, uint32_t color) {
    std::vector<uint32_t> pixels(size_t(glyph.width) * glyph.height);
    const Size size = glyph.rotated ? Size{glyph.height, glyph.width} : Size{glyph.width, glyph.height};
    Image image = MakeImage(size.width, size.height, ARGB32);
    const auto texture = GetTextureSize(glyph.texture) ? ReadTexture(glyph.texture) : Error{};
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

void DrawTextInMemory(const Font& font, std::string_view text, PointF at, const TextStyle& style, Ink ink) {
    static std::vector<MemoryGlyph> glyphs;  // reused to avoid allocations
    glyphs.clear();
    std::deque<std::vector<uint32_t>> images;
    const uint32_t color = Tinted(style.color, ink);
    LayoutText(font, text, style.vertical, [&](const Glyph& glyph, Point position) {
        MemoryGlyph& memoryGlyph = glyphs.emplace_back(position, Size{glyph.width, glyph.height}, glyph.levels.data());
        if (glyph.texture != -1) memoryGlyph.pixels = images.emplace_back(ReadInlineImage(glyph, color)).data();
    });
    const auto colors = MakeColorTable(*font.glyphs, color, Tinted(style.outline, ink));
    ink.tint = Ink().tint;  // the tint is already applied to the colours
    DrawMemoryGlyphs({glyphs, colors}, {.at = at, .angle = style.angle, .scale = style.scale, .pivot = style.centre},
                     ink);
}

}  // namespace library
