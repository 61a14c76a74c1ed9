// The short way for the draws that games are full of: whole rectangles of 32-bit pixels whose texels are colours as
// they stand. Many pixels at once, no stages between; each gives the pixels that the stages would give.
#pragma once
#include <cstddef>
#include <cstdint>

#include "software/draw.h"

namespace DoRir {

struct PixelArea {  // a rectangle of both images
    uint8_t* target;
    const uint8_t* source;
    ptrdiff_t targetStep, sourceStep;  // bytes from row to row
    int width, height;
    uint32_t keyColor, strength;
};
using DrawPixelArea = void(const PixelArea&);

// What the draw state makes of a plain blit: by whether the source has alpha, and whether transparency counts. Null
// where the short way doesn't reach.
extern DrawPixelArea* pixelAreaDraws[2][2];
void ChoosePixelAreaDraws(const MemImgDrawState& state, int version);

}  // namespace DoRir
