// The software renderer: draws images and flat shapes into images in main memory, in integers, so that every machine
// gives the same pixels.
//
// All draws obey the clip rectangle. A draw that makes no sense (formats that differ, a target with palette or alpha)
// draws nothing and reports nothing. Colours are pixels as the target stores them.
#pragma once
#include <array>
#include <cstdint>
#include <span>

#include "library/core/geometry.h"
#include "library/core/ink.h"
#include "library/software/memory_image.h"

namespace library {

void SetPixelClip(Rect clip);
void BuildBorderTable(Byte border, Byte range);  // how strong a draw is by the wipe image's value
uint8_t GetBorderStrength(uint8_t value);

// In the following calls pixels of the key colour, or those of alpha 0, are left out, unless the ink is opaque; `wipe`
// is a wipe image of one byte a pixel that lies over the source, or null. The nearest pixel is taken, whatever the ink
// says.
void Blit(MemoryImage& target, const MemoryImage& source, Point at, Ink ink = {}, const MemoryImage* wipe = nullptr);

// Reversed sides mirror.
void BlitScaled(MemoryImage& target, const MemoryImage& source, Rect place, Ink ink = {},
                const MemoryImage* wipe = nullptr);

struct BlitRotation {
    Point centre;     // where the middle of the source comes to lie
    float angle = 0;  // radians, clockwise
    float scaleX = 1, scaleY = 1;
    Flip flip;
};
void BlitRotated(MemoryImage& target, const MemoryImage& source, const BlitRotation& rotation, Ink ink = {},
                 const MemoryImage* wipe = nullptr);

// Corners clockwise from top-left.
void BlitQuad(MemoryImage& target, const MemoryImage& source, const std::array<Point, 4>& corners, Ink ink = {},
              const MemoryImage* wipe = nullptr);

// The lowest row of a triangle is left out, so that neighbours meet.
struct TexturedPoint {
    int x = 0, y = 0;  // pixel of the target
    int u = 0, v = 0;  // pixel of the source
};
void BlitTriangle(MemoryImage& target, const MemoryImage& source, const std::array<TexturedPoint, 3>& corners,
                  Ink ink = {}, const MemoryImage* wipe = nullptr);

// Shapes are areas: core/curves.h and core/triangles.h have their pixels.
void FillAreas(MemoryImage& target, std::span<const Rect> areas, uint32_t color, Ink ink = {});

}  // namespace library
