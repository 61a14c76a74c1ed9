// The software renderer. Draws images and flat shapes into images in CPU memory. Pixels are computed with integer
// arithmetic, so the result is the same on every machine.
//
// All draws are clipped to the clip rectangle. Images with 16 and 32 bits per pixel can be drawn onto each other. An
// invalid draw (to a target with a palette, alpha or a single channel) does nothing and reports no error. Colours are
// given in the target's pixel format.
#pragma once
#include <array>
#include <cstdint>
#include <span>

#include "library/core/geometry.h"
#include "library/core/ink.h"
#include "library/software/memory_image.h"

namespace library {

void SetPixelClip(Rect clip);
void BuildWipeTable(Byte threshold, Byte softness);  // builds the table that maps wipe image values to opacities
uint8_t GetWipeOpacity(uint8_t value);

// The following functions skip pixels that match the colour key or have an alpha of 0, unless the ink is opaque. `wipe`
// is either null or a wipe image, with one byte per pixel, that is aligned with the source. Sampling is always
// nearest-neighbour, even with a smooth ink.
void Blit(MemoryImage& target, const MemoryImage& source, Point at, Ink ink = {}, const MemoryImage* wipe = nullptr);

// Reversing the sides of `destination` mirrors the image.
void BlitScaled(MemoryImage& target, const MemoryImage& source, Rect destination, Ink ink = {},
                const MemoryImage* wipe = nullptr);

struct BlitRotation {
    Point centre;     // position of the source's centre in the target
    float angle = 0;  // radians, clockwise
    float scaleX = 1, scaleY = 1;
    Flip flip;
};
void BlitRotated(MemoryImage& target, const MemoryImage& source, const BlitRotation& rotation, Ink ink = {},
                 const MemoryImage* wipe = nullptr);

// The corners are in clockwise order, starting at the top left.
void BlitQuad(MemoryImage& target, const MemoryImage& source, const std::array<Point, 4>& corners, Ink ink = {},
              const MemoryImage* wipe = nullptr);

// A triangle's bottom row is not drawn, so that adjacent triangles meet without overlapping.
struct TexturedPoint {
    int x = 0, y = 0;  // in target pixels
    int u = 0, v = 0;  // in source pixels
};
void BlitTriangle(MemoryImage& target, const MemoryImage& source, const std::array<TexturedPoint, 3>& corners,
                  Ink ink = {}, const MemoryImage* wipe = nullptr);

// Fills rectangles. Other shapes are first converted to rectangles by core/curves.h and core/triangles.h.
void FillAreas(MemoryImage& target, std::span<const Rect> areas, uint32_t color, Ink ink = {});

}  // namespace library
