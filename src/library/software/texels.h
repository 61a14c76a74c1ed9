// Draws that show texels not one to one, scaled or turned, collect them first: one for each pixel of a run.
#pragma once
#include <cstdint>

#include "library/software/pixel_areas.h"
#include "library/software/pixels.h"

namespace library {

// A place counts texels from the first one. `run` takes texels of the size that the image has.
void GatherTexels(void* run, const uint8_t* texels, int texelSize, const uint32_t* places, int count);

// The same for places that rise or fall evenly within a row of that many texels.
void GatherRow(void* run, const uint8_t* row, int width, int texelSize, const uint32_t* places, int count);

// Draws the runs.
class TexelPen {
public:
    TexelPen(MemoryImage& target, const MemoryImage& source, Ink ink, const MemoryImage* wipe, Walk walk);
    explicit operator bool() const { return draw || rule.blend; }  // false: there is nothing to draw
    int LongestRun() const { return rule.longestRun; }
    // Texels that are only copied may be collected in their place, and that is all. Null: they have to be drawn.
    uint32_t* PlaceOfCopies(int x, int y) const {
        return copies ? reinterpret_cast<uint32_t*>(target.At(x, y)) : nullptr;
    }
    // The same run on each of the rows.
    void Draw(int x, int y, int count, int rows, const uint32_t* texels, const uint8_t* wipeTexels);

private:
    MemoryImage& target;
    const uint32_t keyColor, strength;
    DrawPixelArea* draw = nullptr;
    bool copies = false;
    PixelRule rule;
    PixelRun run;
};

}  // namespace library
