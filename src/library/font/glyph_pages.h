// Glyph pages: textures shared by the glyphs of all fonts, so that text in any mix of sizes takes few draw calls.
//
// When all pages are full, the least recently used one is cleared and its glyphs are evicted. Code that stores a
// GlyphPlace must therefore check it with GetGlyphTexture before each use, and recreate the glyph if it was evicted.
#pragma once
#include "library/core/geometry.h"

namespace library {

struct ImageView;

struct GlyphPlace {
    int page = 0;
    unsigned filling = 0;  // generation of the page; 0 means not placed
    Point position;
};

bool GlyphFitsPage(Size size);
GlyphPlace PlaceGlyph(const ImageView& image);  // if out of memory, the result's `filling` is 0
int GetGlyphTexture(const GlyphPlace& place);   // returns -1 if the glyph was evicted
void ClearGlyphPages();                         // evicts all glyphs
void DeleteGlyphPages();

// The pages after the shared ones each hold one large glyph, which the next large glyph may evict.
constexpr int SharedPages = 8;
inline bool IsAlone(const GlyphPlace& place) { return place.page >= SharedPages; }

}  // namespace library
