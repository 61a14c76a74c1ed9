// The short way for the draws that games are full of: whole rectangles of 32-bit pixels whose texels are colours as
// they stand. Many pixels at once, no stages between; each gives the pixels that the stages would give.
#pragma once
#include <cstddef>
#include <cstdint>

#include "library/core/cpu_dispatch.h"
#include "library/software/pixels.h"

namespace library {

struct PixelArea {  // a rectangle of both images
    uint8_t* target;
    const uint8_t* source;
    ptrdiff_t targetStep, sourceStep;  // bytes from row to row
    int width;
    uint32_t keyColor;
    int height;  // not beside the width: compared as one number, the two would wait for each other
    uint32_t strength;
};
using DrawPixelArea = void(const PixelArea&);

// The ways there are: by Transparency (alpha, skips), then by the processor's version.
using PixelAreaDraws = std::array<std::array<Versions<DrawPixelArea>, 2>, 2>;
extern const PixelAreaDraws areaCopies, areaMixes, areaSums;

// For texels that are drawn as they lie, or copied out of their image. Null where the short way doesn't reach.
inline DrawPixelArea* FindPixelAreaDraw(const MemoryImage& target, const MemoryImage& source, Ink ink,
                                        const MemoryImage* wipe, Walk walk) {
    const MemoryPixels &to = *target.data, &from = *source.data;
    if (wipe || to.pixelKind != PixelKind::XRGB32 || from.pixelKind != PixelKind::XRGB32 || to.hasPalette ||
        from.hasPalette || to.hasAlpha || &to == &from)
        return nullptr;
    const Transparency transparency = FindTransparency(source, ink, wipe, walk);
    const auto draw = [&](const PixelAreaDraws& draws) {
        return draws[transparency.alpha][transparency.skips][size_t(pixelVersion)];
    };
    if (Copies(ink)) return draw(areaCopies);
    if (IsDarkened(ink)) return nullptr;
    if (ink.blend == Blend::Mix && ink.strength > 0) return draw(areaMixes);
    return ink.blend == Blend::Add && ink.strength == 255 ? draw(areaSums) : nullptr;
}
bool IsCopy(DrawPixelArea* draw);  // all texels as they are

}  // namespace library
