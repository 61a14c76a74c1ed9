// The glyphs of one look, which are the settings of a font but for its space. Fonts of the same look share them.
//
// A glyph is made when it is first asked for: the face's picture becomes 64 levels of coverage, and those become alpha
// in a texture, or 16 levels in memory for software drawing. For vertical text it is made once more, as it lies there:
// turned by a quarter, or upright. So whoever draws needn't know how a text runs.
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
    // Of its picture, from where the pen crosses the near side of the line: its top, or the left of a vertical one.
    int16_t x = 0, y = 0;
    int16_t advance = 0;            // to the next pen
    int16_t width = 0, height = 0;  // of its picture with the edge; 0: nothing to draw
    int texture = -1;               // a picture that stands for the character; -1: what follows is the glyph
    bool rotated = false;           // the texture, by a quarter clockwise
    // In the texture: the place of the picture with a transparent margin of one pixel; an edge, as large, lies to the
    // right of the glyph.
    GlyphPlace place;
    // In memory: a byte for each pixel. Without an edge its level, 0 to 15, or 1 where hard pixels are set. With one
    // the glyph's level in the low four bits and the edge's above; hard pixels 1 for the glyph, 2 for its edge.
    std::vector<uint8_t> levels;
};

// How a face of some metrics is set: `size` is the height of its characters, without the room above and below them.
struct LineMeasures {
    platform::GlyphSize glyph;
    int height = 0;     // pixels, of the whole line
    int topOffset = 0;  // how much of that the face added to the size
};
LineMeasures MeasureLine(const platform::FaceMetrics& face, int size, int stepsPerPixel);

std::string_view LanguageOf(FontCharSet charSet);  // as fonts name it; empty: any

struct SizedFace {
    std::shared_ptr<platform::FontFace> face;
    LineMeasures line;
};

class GlyphSet {
public:
    GlyphSet(const FontSettings& look, bool inTexture);  // resolved settings; `space` plays no part
    GlyphSet(const FontSettings& look, bool inTexture, const SizedFace& face, bool isVertical = false);

    const Glyph& Find(char32_t code, char32_t selector);  // which stays until the next call
    int Kerning(char32_t first, char32_t second) const;   // pixels
    GlyphSet& Vertical();                                 // as they lie in vertical text

    // The face's own picture, without an edge, its places in whole pixels. False when there is nothing to show.
    bool Render(char32_t code, char32_t selector, platform::GlyphPicture& picture) const;
    Glyph Rotated(Glyph glyph) const;  // its place and size after a quarter clockwise

    const FontSettings look;
    const bool inTexture, isVertical;
    const SizedFace sized;

    bool IsSmooth() const { return look.smoothing != Smoothing::Hard; }
    bool HasEdge() const { return look.edge > 0; }
    bool StandsUpright() const { return look.face.starts_with('@'); }  // in vertical text
    int LineAdvance() const { return height - sized.line.topOffset; }
    bool FitsTexture() const;

private:
    uint32_t& PlaceOf(char32_t code, char32_t selector);
    Glyph Make(char32_t code, char32_t selector);
    void MakeLevels(const platform::GlyphPicture& picture, Glyph& glyph);
    void MakeTexture(const platform::GlyphPicture& picture, Glyph& glyph);

    std::vector<int> stamp;  // what an edge covers around a pixel: how far to each side, row by row
    int edgeWidth = 0;       // pixels that it adds to each side
    int height = 0;          // of the line, with it
    // In the order of their first use, so that those of a text lie together. Their places, 0 for none yet, are found by
    // the two bytes of the character; those of longer codes, and with a selector, in the map.
    std::vector<Glyph> glyphs = std::vector<Glyph>(1);
    using Row = std::array<uint32_t, 256>;
    std::array<std::unique_ptr<Row>, 256> rows;
    std::map<std::pair<char32_t, char32_t>, uint32_t> rarePlaces;
    std::unique_ptr<GlyphSet> vertical;
};

}  // namespace library
