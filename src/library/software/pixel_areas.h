// The short way for the draws that games are full of: whole rectangles of 32-bit pixels whose texels are colours as
// they stand. Many pixels at once, no stages between; each gives the pixels that the stages would give.
#pragma once
#include <cstddef>
#include <cstdint>

#include "software/pixels.h"

namespace library {

struct PixelArea {  // a rectangle of both images
    uint8_t* target;
    const uint8_t* source;
    ptrdiff_t targetStep, sourceStep;  // bytes from row to row
    int width, height;
    uint32_t keyColor, strength;
};
using DrawPixelArea = void(const PixelArea&);

extern DrawPixelArea* pixelAreaDraws[2][2];  // by Transparency: alpha, skips

// For texels that are drawn as they lie, or copied out of their image. Null where the short way doesn't reach.
inline DrawPixelArea* FindPixelAreaDraw(const MemoryImage& target, const MemoryImage& source, Transparency transparency,
                                        const MemoryImage* blend) {
    const MemoryPixels &to = *target.data, &from = *source.data;
    if (blend || to.pixelKind != 1 || from.pixelKind != 1 || to.hasPalette || from.hasPalette || to.hasAlpha ||
        &to == &from)
        return nullptr;
    return pixelAreaDraws[transparency.alpha][transparency.skips];
}
bool IsCopy(DrawPixelArea* draw);  // all texels as they are
void ChoosePixelAreaDraws();       // the draw state or the version in use has changed

}  // namespace library
