// Filters and blends that only the processor has.
#pragma once
#include <array>
#include <optional>

#include "image/filter.h"

namespace library {

struct Mono {  // brightness with one tint, -255 to 255 toward blue and red
    int blue = 0, red = 0;
};
struct BrightClip {  // changes the pixels below the threshold, or those above it
    bool above = false;
    int threshold = 0;          // 0 to 255
    std::optional<Color> fill;  // without it they stay as they are in the target
};
struct BrightnessScale {  // these brightnesses become 0 and 255
    int low = 0, high = 255;
};
struct TwoColor {
    int threshold = 128;
    Color dark, bright;
};
struct GradientMap {  // brightness picks a colour from the first row of an ARGB32 image
    const ImageView& gradient;
    bool reverse = false;
};
struct Replacement {
    Color find, replacement;
};
struct PremultipliedAlpha {};
struct InterpolatedAlpha {};  // takes it back

using ColorFilter = std::variant<Hsb, Invert, Level, Mono, BrightClip, BrightnessScale, TwoColor, GradientMap,
                                 Replacement, PremultipliedAlpha, InterpolatedAlpha>;

// As FilterBaseImage. `premultiplied`: the colours stand multiplied by their alpha.
int FilterColors(const ImageView& source, ImageView& target, const ColorFilter& filter, bool premultiplied = false);

// The source at a half, a quarter or an eighth of its size, as averages. Both are ARGB32.
int ScaleDownBaseImage(const ImageView& source, ImageView& target, int divisor);

enum class BlendType : int {
    Normal,
    Multiple = 2,
    Difference,
    Add,
    Screen,
    Overlay,
    Dodge,
    Burn,
    Darken,
    Lighten,
    SoftLight,
    HardLight,
    Exclusion,
    NormalWithAlpha,  // these three change the alpha too
    AddWithAlpha,
    MultipleAlphaOnly
};

// Blends an image into the target, as strongly as its alpha and the ratio (0 to 255) say. All are ARGB32; the smaller
// size counts.
int BlendBaseImage(const ImageView& blend, ImageView& target, BlendType type, int ratio, bool premultiplied = false);

// Fills red, green, blue and alpha from the channels that are named: 0 to 3 of the target, 4 to 7 of the other image.
int MixChannels(const ImageView& other, ImageView& target, const std::array<int, 4>& channels);

}  // namespace library
