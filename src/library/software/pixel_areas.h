// Fast paths for the most common draws in games: whole rectangles of 32-bit pixels whose texels need no conversion.
// They process many pixels at once in a single stage, and give the same results as the two stages of pixels.h.
#pragma once
#include <cstddef>
#include <cstdint>

#include "library/core/cpu_dispatch.h"
#include "library/software/pixels.h"

namespace library {

struct PixelArea {  // corresponding rectangles in the target and the source
    uint8_t* target;
    const uint8_t* source;
    ptrdiff_t targetStep, sourceStep;  // bytes from row to row
    int width;
    uint32_t keyColor;
    int height;  // kept apart from `width`, or both would be compared in one load that waits for both stores
    uint32_t opacity;
};
using DrawPixelArea = void(const PixelArea&);

// A table of fast paths, indexed by Transparency (`alpha`, then `skips`) and then by instruction set.
using PixelAreaDraws = std::array<std::array<Versions<DrawPixelArea>, 2>, 2>;
extern const PixelAreaDraws areaCopies, areaMixes, areaSums;

// Returns the fast path for a draw, or null if there is none. The texels may be in their image or gathered from it.
inline DrawPixelArea* FindPixelAreaDraw(const MemoryImage& target, const MemoryImage& source, Ink ink,
                                        const MemoryImage* wipe, BlitKind kind) {
    const MemoryPixels &to = *target.data, &from = *source.data;
    if (wipe || to.pixelKind != PixelKind::XRGB32 || from.pixelKind != PixelKind::XRGB32 || to.hasPalette ||
        from.hasPalette || to.hasAlpha || &to == &from)
        return nullptr;
    const Transparency transparency = FindTransparency(source, ink, wipe, kind);
    const auto draw = [&](const PixelAreaDraws& draws) {
        return draws[transparency.alpha][transparency.skips][size_t(pixelVersion)];
    };
    if (IsPlainCopy(ink)) return draw(areaCopies);
    if (IsTinted(ink)) return nullptr;
    if (ink.blend == Blend::Mix && ink.opacity > 0) return draw(areaMixes);
    return ink.blend == Blend::Add && ink.opacity == 255 ? draw(areaSums) : nullptr;
}
bool IsCopy(DrawPixelArea* draw);  // returns whether `draw` copies all texels unchanged

}  // namespace library
