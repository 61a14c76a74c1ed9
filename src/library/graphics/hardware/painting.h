// From the draw settings to quads: what pictures and flat shapes have in common.
#pragma once
#include <functional>

#include "graphics/back_end.h"
#include "graphics/hardware/frame.h"
#include "graphics/hardware/textures.h"

namespace library::hardware {

// Where draws go: set by screen.cpp, null without a device. What is drawn on may be a part of a screen graph.
gpu::Texture* GetDrawTarget();
Point GetDrawCorner();
gpu::Texture* GetMaskTexture();  // null while nothing is masked

// What the settings come to. Draws are many, so that what each of them needs stands here.
struct Painting {
    RectF area;                   // nothing is drawn outside
    uint32_t color = 0xFFFFFFFF;  // brightness and opacity
};
extern Painting painting;

// Following quads show the picture under the settings. Null: there is nothing to draw, or the picture or its rule image
// lies in pieces.
const GraphTexture* BeginRun(const ImageDraw& draw);
inline const GraphTexture* BeginPicture(const ImageDraw& draw) {
    const GraphTexture* picture = draw.graph.image->texture.get();
    const bool plain = (draw.trans || !draw.graph.image->HasAlpha()) && !draw.rule;
    return plain && picture->texture && picture->texture.get() == quadSpace.texture ? picture : BeginRun(draw);
}

// Following flat shapes; they belong to the same run as pictures. The vertex that it gives has place and colour of its
// texture, corners only need their position.
Vertex BeginFlat(int color);
uint32_t MultiplyColors(uint32_t a, uint32_t b);

// Cuts a rectangle, with its place in the texture, at the draw area. False when nothing is left.
bool CutRectangle(RectF& place, RectF& texture);

// Sides may be reversed.
inline void AddRectangle(RectF place, RectF texture, uint32_t color) {
    const RectF& area = painting.area;
    // Not so for any reversed side either.
    const bool inside = area.left <= place.left && place.left <= place.right && place.right <= area.right &&
                        area.top <= place.top && place.top <= place.bottom && place.bottom <= area.bottom;
    if (!inside && !CutRectangle(place, texture)) return;
    AddQuad() = {{{place.left, place.top, texture.left, texture.top, color},
                  {place.right, place.top, texture.right, texture.top, color},
                  {place.right, place.bottom, texture.right, texture.bottom, color},
                  {place.left, place.bottom, texture.left, texture.bottom, color}}};
}
void AddQuadrangle(const Quad& quad);

// Gives the parts of a quad whose corners have these two numbers inside the area.
void CutQuadrangle(const Quad& quad, const RectF& area, float Vertex::*x, float Vertex::*y,
                   const std::function<void(const Quad&)>& add);

}  // namespace library::hardware
