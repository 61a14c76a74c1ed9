// The glyph cache for one `style`: a font's settings other than its spacing. Fonts with the same style share a cache.
//
// A glyph is rasterised on first use. Its bitmap is quantised to 64 levels of coverage, which are stored as alpha in a
// texture or, for the software renderer, as 16 levels in memory. Vertical text has separate glyphs that are already
// rotated or upright as required, so the drawing code doesn't depend on the writing direction.
#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "library/font/font.h"
#include "library/font/glyph_pages.h"
#include "platform/font_faces.h"

namespace library {

struct Glyph {
    // Offset of the bitmap from the pen, which is on the top edge of the line (the left edge in vertical text).
    int16_t x = 0, y = 0;
    int16_t advance = 0;            // distance to the next pen position
    int16_t width = 0, height = 0;  // bitmap size including the outline; 0 means nothing to draw
    int texture = -1;               // image that replaces the character (AddFontImage); -1 for a normal glyph
    bool rotated = false;           // `texture` is rotated 90 degrees clockwise
    // GPU: the bitmap's location in a glyph page, including a one-pixel transparent margin. The outline, if any, is a
    // second bitmap of the same size to its right.
    GlyphLocation location;
    // Software renderer: one byte per pixel. With anti-aliasing, the low four bits are the glyph's coverage (0 to 15)
    // and the high four bits are the outline's. Without anti-aliasing, 1 is the glyph and 2 is its outline.
    std::vector<uint8_t> levels;
};

// Line metrics of a typeface at a given `size`: the height of its characters, excluding the space above and below.
struct LineMetrics {
    platform::GlyphSize glyph;
    int height = 0;     // height of the whole line, in pixels
    int topOffset = 0;  // how much of that height the typeface adds to `size`
};
LineMetrics MeasureLine(const platform::FaceMetrics& face, int size, int stepsPerPixel);

std::string_view LanguageOf(FontCharSet charSet);  // returns the language tag that fonts use; empty means any

struct SizedFace {
    std::shared_ptr<platform::FontFace> face;
    LineMetrics line;
};

class GlyphSet {
public:
    GlyphSet(const FontSettings& style, bool inTexture);  // `style` must be resolved; its `spacing` is ignored
    GlyphSet(const FontSettings& style, bool inTexture, const SizedFace& face, bool isVertical = false);

    const Glyph& Find(char32_t code, char32_t selector);  // the result is valid until the next call
    int Kerning(char32_t first, char32_t second) const;   // in pixels
    GlyphSet& Vertical();                                 // returns the glyphs for vertical text

    // Rasterises a glyph without its outline, with its metrics in whole pixels. Returns false if there is no glyph.
    bool Render(char32_t code, char32_t selector, platform::GlyphBitmap& bitmap) const;
    Glyph Rotated(Glyph glyph) const;  // returns the glyph with its offset and size rotated 90 degrees clockwise

    const FontSettings style;
    const bool inTexture, isVertical;
    const SizedFace sizedFace;

    bool IsSmooth() const { return style.smoothing != Smoothing::None; }
    bool HasOutline() const { return style.outline > 0; }
    bool IsUpright() const { return style.face.starts_with('@'); }  // applies to vertical text
    int LineAdvance() const { return height - sizedFace.line.topOffset; }
    bool FitsTexture() const;

private:
    uint32_t& IndexOf(char32_t code, char32_t selector);
    Glyph Make(char32_t code, char32_t selector);
    void MakeLevels(const platform::GlyphBitmap& bitmap, Glyph& glyph);
    void MakeTexture(const platform::GlyphBitmap& bitmap, Glyph& glyph);

    std::vector<int> outlineStamp;  // the outline's shape around one pixel: its half-width in each row
    int outlineWidth = 0;           // pixels that the outline adds on each side
    int height = 0;                 // line height, including the outline
    // Stored in order of first use, which keeps a text's glyphs close together. `rows` maps the two bytes of a code
    // point to its index here (0 if not cached yet). Higher code points and variation sequences use `rareIndices`.
    std::vector<Glyph> glyphs = std::vector<Glyph>(1);
    using Row = std::array<uint32_t, 256>;
    std::array<std::unique_ptr<Row>, 256> rows;
    std::map<std::pair<char32_t, char32_t>, uint32_t> rareIndices;
    std::unique_ptr<GlyphSet> vertical;
};

}  // namespace library
