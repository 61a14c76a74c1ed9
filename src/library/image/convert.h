// The conversion below all copies: from any pixel format to any other, in one call.
#pragma once
#include "image/base_image.h"

namespace library {

struct PixelConversion {
    const ImageView& source;
    ImageView& target;
    Rect area;       // of the source; must lie inside both images
    Point position;  // of its top-left pixel in the target

    // The transparent colour, 0xRRGGBB: such pixels get alpha 0, all others full alpha. Only for a source without alpha
    // and a target with it.
    bool keyToAlpha = false;
    uint32_t keyColor = 0;

    bool redToAlpha = false;    // the target's alpha is the source's red
    bool alphaOnly = false;     // red, green and blue become 0
    bool remapPalette = false;  // between two palettes: the nearest colour in place of the same index
    bool shiftUp = false;       // colours of fewer bits are not stretched: 31 of 31 becomes 248 of 255
};

// 0 done. Between palettes without `remapPalette`: the highest index that was copied. -1 when the area is empty or the
// formats can't be converted.
int ConvertPixelFormatBlt(const PixelConversion& conversion);

}  // namespace library
