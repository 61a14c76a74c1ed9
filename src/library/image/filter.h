// Filters on the processor's side. The graphics device runs the same rules in its shaders: `filter_rules.h` holds them.
#pragma once
#include <variant>

#include "image/base_image.h"

namespace library {

struct Gauss {
    int pixelWidth = 8;  // reach of the blur: 8, 16 or 32
    int strength = 0;    // in hundredths
};
struct Hsb {
    bool absoluteHue = false;  // all pixels take the hue; otherwise it is added
    int hue = 0;               // degrees
    int saturation = 0;        // -255 to 255
    int brightness = 0;        // -255 to 255
};
struct Invert {};
struct Level {  // brightness steps 0 to 255
    int minimum = 0, maximum = 255;
    int gamma = 100;  // in hundredths
    int outputMinimum = 0, outputMaximum = 255;
};
struct YuvToRgb {
    int chromaGraph = -1;     // u and v; its size is the source's, a half or a quarter
    bool rightAlpha = false;  // the right half of the source is the alpha of the left one
    bool fullRange = false;   // as in YuvFrame
};

using GraphFilter = std::variant<Gauss, Hsb, Invert, Level, YuvToRgb>;

// Filters the whole source into the top left of the target, which may be the source. Both are ARGB32; only YuvToRgb
// reads plain planes, or their pixels with the first sample in the lowest byte. `second` is the picture that the filter
// names by its graph. -1 and an unchanged target when something is missing.
int FilterBaseImage(const ImageView& source, ImageView& target, const GraphFilter& filter,
                    const ImageView* second = nullptr);

}  // namespace library
