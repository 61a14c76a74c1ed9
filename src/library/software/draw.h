// The software renderer: draws images and flat shapes into images in main memory, in integers, so that every machine
// gives the same pixels.
//
// All draws read one draw state: clip rectangle, blend mode with its parameter, brightness, and the border of the rule
// image. A draw that makes no sense (formats that differ, a target with palette or alpha, a blend mode without
// meaning) draws nothing and reports nothing. Colours are pixels as the target stores them.
#pragma once
#include <array>
#include <cstdint>

#include "core/geometry.h"
#include "software/memory_image.h"

namespace library {

void SetPixelClip(Rect clip);
// 0 copy, 1 alpha, 2 add, 3 subtract, 4 multiply, 10 inverted, 11 multiply by strength; the parameter goes to 255.
void SetPixelBlend(int mode, int parameter);
void SetPixelBright(uint32_t bright);          // 0x00RRGGBB; white leaves colours alone
void BuildBorderTable(int border, int range);  // of the rule image, 0 to 255

// In the following calls `trans` leaves pixels of the key colour out, or those of alpha 0; `blend` is a rule image of
// one byte a pixel that lies over the source, or null.
void Blit(MemoryImage& target, const MemoryImage& source, int x, int y, bool trans, const MemoryImage* blend);

// Nearest pixel; reversed sides mirror.
void BlitScaled(MemoryImage& target, const MemoryImage& source, Rect place, bool trans, const MemoryImage* blend);

struct Rotation {
    Point centre;     // where the middle of the source comes to lie
    float angle = 0;  // radians, clockwise
    float scaleX = 1, scaleY = 1;
    Flip flip;
};
void BlitRotated(MemoryImage& target, const MemoryImage& source, const Rotation& rotation, bool trans,
                 const MemoryImage* blend);

// Corners clockwise from top-left.
void BlitQuad(MemoryImage& target, const MemoryImage& source, const std::array<Point, 4>& corners, bool trans,
              const MemoryImage* blend);

struct TexturedPoint {
    int x = 0, y = 0;  // pixel of the target
    int u = 0, v = 0;  // pixel of the source
};
// Textured, or flat in the colour when there is no source. The lowest row is left out, so that neighbours meet.
void DrawTriangle(MemoryImage& target, const MemoryImage* source, const std::array<TexturedPoint, 3>& corners,
                  bool trans, const MemoryImage* blend, uint32_t color);

void FillBox(MemoryImage& target, Rect area, uint32_t color);                        // reversed sides are put in order
void DrawLine(MemoryImage& target, int x1, int y1, int x2, int y2, uint32_t color);  // without its second end
void DrawCircle(MemoryImage& target, int x, int y, int radius, bool fill, uint32_t color);
void DrawOval(MemoryImage& target, int x, int y, int rx, int ry, bool fill, uint32_t color);

}  // namespace library
