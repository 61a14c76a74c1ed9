// Pixel format conversion, on which all image copies are built. Converts between any two uncompressed formats.
#pragma once
#include <array>
#include <optional>

#include "library/image/image.h"

namespace library {

enum class Dither : uint8_t { None, Ordered, ErrorDiffusion };  // for channels that lose bits

// Formats with more than 8 bits per channel support only some of the options: such a source ignores `keyToAlpha`,
// `alpha` and `skip`, and such a target ignores all except `mirrored`.
struct PixelConversion {
    const ImageView& source;
    ImageView& target;  // a packed 4-bit target requires a paletted source and an even `position.x`
    Rect area;          // in the source; must be inside the source and, when moved to `position`, inside the target
    Point position;     // top-left corner of the area in the target

    // Colour key, 0xRRGGBB. Pixels of this colour become transparent and all others opaque. Applies only if the target
    // has alpha and the source doesn't.
    bool keyToAlpha = false;
    uint32_t keyColor = 0;

    const ImageView* alpha = nullptr;  // source-sized image whose red becomes the alpha, if the source has none
    bool redToAlpha = false;           // uses the source's red as the target's alpha
    bool alphaOnly = false;            // sets red, green and blue to 0
    bool remapPalette = false;         // between palettes, uses the nearest colour instead of the same index
    bool shiftUp = false;              // widens colours by shifting, not scaling: 31 in 5 bits becomes 248, not 255
    std::optional<uint32_t> skip;      // source pixels with this value or palette index aren't copied
    bool mirrored = false;             // mirrors horizontally
    Dither dither = Dither::None;
};

// Returns false, without writing anything, if the conversion isn't possible.
bool ConvertPixels(const PixelConversion& conversion);

// One pixel as red, green, blue and alpha, where 1 is full intensity. Float formats are read and written unclamped.
using PixelValues = std::array<double, 4>;
PixelValues ReadPixelValues(const ColorFormat& format, const uint8_t* pixel);
void WritePixelValues(const ColorFormat& format, const PixelValues& values, uint8_t* pixel);

}  // namespace library
