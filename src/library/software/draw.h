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
#include "software/mem_img.h"

namespace DoRir {

void SetMemImgClipRect(Rect clip);
// 0 copy, 1 alpha, 2 add, 3 subtract, 4 multiply, 10 inverted, 11 multiply by strength; the parameter goes to 255.
void SetMemImgDrawBlendMode(int mode, int parameter);
void SetMemImgDrawBright(uint32_t bright);                // 0x00RRGGBB; white leaves colours alone
void BuildMemImgBlendBorderTable(int border, int range);  // of the rule image, 0 to 255

// In the following calls `trans` leaves pixels of the key colour out, or those of alpha 0; `blend` is a rule image of
// one byte a pixel that lies over the source, or null.
void MemImgBlit(MEMIMG& target, const MEMIMG& source, int x, int y, bool trans, const MEMIMG* blend);

// Nearest pixel; reversed sides mirror.
void MemImgBlitScaled(MEMIMG& target, const MEMIMG& source, Rect place, bool trans, const MEMIMG* blend);

struct MemImgRotation {
    Point centre;     // where the middle of the source comes to lie
    float angle = 0;  // radians, clockwise
    float scaleX = 1, scaleY = 1;
    Flip flip;
};
void MemImgBlitRotated(MEMIMG& target, const MEMIMG& source, const MemImgRotation& rotation, bool trans,
                       const MEMIMG* blend);

// Corners clockwise from top-left.
void MemImgBlitQuad(MEMIMG& target, const MEMIMG& source, const std::array<Point, 4>& corners, bool trans,
                    const MEMIMG* blend);

struct MemImgTriVertex {
    int x = 0, y = 0;  // pixel of the target
    int u = 0, v = 0;  // pixel of the source
};
// Textured, or flat in the colour when there is no source. The lowest row is left out, so that neighbours meet.
void MemImgDrawTriangle(MEMIMG& target, const MEMIMG* source, const std::array<MemImgTriVertex, 3>& corners, bool trans,
                        const MEMIMG* blend, uint32_t color);

void MemImgFillBox(MEMIMG& target, Rect area, uint32_t color);                        // reversed sides are put in order
void MemImgDrawLine(MEMIMG& target, int x1, int y1, int x2, int y2, uint32_t color);  // without its second end
void MemImgDrawCircle(MEMIMG& target, int x, int y, int radius, bool fill, uint32_t color);
void MemImgDrawOval(MEMIMG& target, int x, int y, int rx, int ry, bool fill, uint32_t color);

}  // namespace DoRir
