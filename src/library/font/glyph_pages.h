// Glyph pages: textures shared by the glyphs of all fonts, so that text in any mix of sizes takes few draw calls.
//
// When all pages are full, the least recently used one is cleared and its glyphs are evicted. Code that stores a
// GlyphLocation must therefore check it with GetGlyphTexture before each use, and recreate the glyph if it was evicted.
#pragma once
#include "library/core/geometry.h"

namespace library {

struct ImageView;

struct GlyphLocation {
    int page = 0;
    unsigned generation = 0;  // matches the page while the glyph is on it; 0 means not placed
    Point position;
};

bool GlyphFitsPage(Size size);
GlyphLocation PlaceGlyph(const ImageView& image);    // if out of memory, the result's `generation` is 0
int GetGlyphTexture(const GlyphLocation& location);  // returns -1 if the glyph was evicted
void ClearGlyphPages();                              // evicts all glyphs
void DeleteGlyphPages();

// The pages after the shared ones each hold one large glyph, which the next large glyph may evict.
constexpr int SharedPages = 8;
inline bool HasDedicatedPage(const GlyphLocation& location) { return location.page >= SharedPages; }

}  // namespace library
