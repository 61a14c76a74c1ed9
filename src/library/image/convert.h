// The conversion below all copies: from any pixel format but blocks to any other, in one call.
#pragma once
#include <array>
#include <optional>

#include "library/image/image.h"

namespace library {

enum class Dither : uint8_t { None, Ordered, Carried };  // where channels lose bits

struct PixelConversion {
    const ImageView& source;
    ImageView& target;  // packed 4 bits: only from a palette, and from an even column on
    Rect area;          // of the source; must lie inside both images
    Point position;     // of its top-left pixel in the target

    // The transparent colour, 0xRRGGBB: such pixels get alpha 0, all others full alpha. Only for a source without alpha
    // and a target with it.
    bool keyToAlpha = false;
    uint32_t keyColor = 0;

    const ImageView* alpha = nullptr;  // its red becomes the alpha, for a source without one; as large as the source
    bool redToAlpha = false;           // the target's alpha is the source's red
    bool alphaOnly = false;            // red, green and blue become 0
    bool remapPalette = false;         // between two palettes: the nearest colour in place of the same index
    bool shiftUp = false;              // colours of fewer bits are not stretched: 31 of 31 becomes 248 of 255
    std::optional<uint32_t> skip;      // pixels of this value, or of this index, leave the target as it is
    bool mirrored = false;             // each row from right to left
    Dither dither = Dither::None;
};

// False when it can't be done; then nothing is written.
bool ConvertPixels(const PixelConversion& conversion);

// One pixel as red, green, blue and alpha, where 1 is the whole. Floats come and go as they are.
using PixelValues = std::array<double, 4>;
PixelValues ReadPixelValues(const ColorFormat& format, const uint8_t* pixel);
void WritePixelValues(const ColorFormat& format, const PixelValues& values, uint8_t* pixel);

}  // namespace library
