// Textures that the glyphs of all fonts share, so that a page of text in any sizes is few draw calls.
//
// When all pages are full, the one that was drawn from longest ago starts anew. Its glyphs are gone then: whoever keeps
// a place asks before each use whether it still holds, and makes the glyph again when not.
#pragma once
#include "library/core/geometry.h"

namespace library {

struct ImageView;

struct GlyphPlace {
    int page = 0;
    unsigned filling = 0;  // which filling of the page; 0: none
    Point position;
};

bool GlyphFitsPage(Size size);
GlyphPlace PlaceGlyph(const ImageView& image);  // no filling when there is no memory
int GetGlyphTexture(const GlyphPlace& place);   // the texture to draw from; -1 when the place is gone
void ClearGlyphPages();                         // every place is gone
void DeleteGlyphPages();

// Behind the shared pages lie those of one large glyph each, which the next large one may take.
constexpr int SharedPages = 8;
inline bool IsAlone(const GlyphPlace& place) { return place.page >= SharedPages; }

}  // namespace library
