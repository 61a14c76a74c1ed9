// Texel gathering. Scaled and rotated draws first gather one texel for each pixel of a run, then draw the run.
#pragma once
#include <cstdint>

#include "library/software/pixel_areas.h"
#include "library/software/pixels.h"

namespace library {

// Copies the texels at `offsets`, which are counted in texels, to `run`. They keep their size of `texelSize` bytes.
void GatherTexels(void* run, const uint8_t* texels, int texelSize, const uint32_t* offsets, int count);

// Like GatherTexels, for offsets that increase or decrease steadily within one row of `width` texels.
void GatherRow(void* run, const uint8_t* row, int width, int texelSize, const uint32_t* offsets, int count);

// Draws runs of gathered texels.
class TexelPen {
public:
    TexelPen(MemoryImage& target, const MemoryImage& source, Ink ink, const MemoryImage* wipe, BlitKind kind);
    explicit operator bool() const { return draw || rule.blend; }  // false if there is nothing to draw
    int LongestRun() const { return rule.longestRun; }
    // If the draw is a plain copy, returns the address in the target so that the texels can be gathered straight into
    // it. Otherwise returns null, and they must be passed to Draw.
    uint32_t* CopyDestination(int x, int y) const {
        return copies ? reinterpret_cast<uint32_t*>(target.At(x, y)) : nullptr;
    }
    // Draws the same run on each of `rows` rows.
    void Draw(int x, int y, int count, int rows, const uint32_t* texels, const uint8_t* wipeTexels);

private:
    MemoryImage& target;
    const uint32_t keyColor, opacity;
    DrawPixelArea* draw = nullptr;
    bool copies = false;
    PixelRule rule;
    PixelRun run;
};

}  // namespace library
