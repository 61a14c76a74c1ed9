// Filters of whole pictures. A filter is plain numbers; what it makes of one pixel stands in filter_rules.h, for the
// processor and the shaders. Those marked 2 read a second picture, which comes with the call.
#pragma once
#include <array>
#include <optional>
#include <variant>

#include "library/core/result.h"
#include "library/image/image.h"

namespace library {

// How one picture lies over another: what an image editor calls the mode of a layer. Not the `Blend` of an `Ink`, which
// says how a draw meets the screen.
enum class BlendType : uint8_t {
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
    NormalWithAlpha,  // these three change the alpha, too; what can't be seen is transparent black
    AddWithAlpha,
    MultipleAlphaOnly,
};

struct Mono {  // brightness with one tint, -255 to 255 toward blue and red
    int blue = 0, red = 0;
};
struct Gauss {
    int pixelWidth = 8;  // reach of the blur: 8, 16 or 32
    int strength = 0;    // in hundredths
};
struct DownScale {    // averages; columns and rows that fill no block are left out
    int divisor = 2;  // 2, 4 or 8
};
struct BrightClip {  // changes what is darker than the threshold, or brighter
    bool above = false;
    int threshold = 0;               // 0 to 255
    std::optional<Color> fill = {};  // empty: there the target stays as it is
};
struct BrightnessScale {  // these brightnesses become 0 and 255
    int low = 0, high = 255;
};
struct Hsb {
    bool absoluteHue = false;  // all pixels take the hue; otherwise it is added
    int hue = 0;               // degrees
    int saturation = 0;        // -255 to 255
    int brightness = 0;        // -255 to 255
};
struct Invert {};
struct Level {  // steps of the channels, 0 to 255
    int minimum = 0, maximum = 255;
    int gamma = 100;  // in hundredths
    int outputMinimum = 0, outputMaximum = 255;
};
struct TwoColor {  // by brightness
    int threshold = 128;
    Color dark = {}, bright = {};
};
struct GradientMap {  // 2: brightness picks a colour from its first row, which is never multiplied by its alpha
    bool reverse = false;
};
struct Replacement {  // of exactly this colour and alpha
    Color find = {}, replacement = {};
};
struct PremultipliedAlpha {};  // colours times alpha / 256: white becomes 254. PremultiplyAlpha is exact
struct InterpolatedAlpha {};   // takes it back
struct YuvToRgb {  // 2: u and v, as large as the source, a half or a quarter a side. The source is brightness
    bool rightAlpha = false;  // the right half of the source is the alpha of the left one
    bool fullRange = false;   // brightness runs from 0 to 255 in place of 16 to 235
    bool bt709 = false;       // colours are coded as in HD films, in place of BT.601
};
struct Bicubic {  // scales to this size; soft
    Size size = {};
};
struct Lanczos3 {  // the same; sharper
    Size size = {};
};
struct FloatColorScale {  // each channel times `scale`, plus `offset`; 1 is the whole
    ColorF scale = {1, 1, 1, 1}, offset = {};
};
// Corners and creases of what was drawn in space become darker. The depth is that of the second picture, or the
// source's own; the camera is the one that draws have now. Only a graphics device can do it.
struct SSAO {
    float radius = 1;         // how far around each place it looks, in the units of space
    float bias = .02f;        // what stands out less hides nothing
    float strength = 1;       // the higher, the less has to be hidden for full darkness
    float farthest = 1000;    // nothing changes behind this distance
    Color color = {0, 0, 0};  // of the darkness
    float amount = 1;         // how much of it is seen, 0 to 1
};
struct BlendOver {  // 2: what lies above, as strongly as its alpha and the ratio say
    BlendType type = BlendType::Normal;
    int ratio = 255;  // 0 to 255
};
struct MixChannels {  // 2: for red, green, blue and alpha, one of the source's channels, 0 to 3, or of the second's, 4
                      // to 7
    std::array<int, 4> from = {0, 1, 2, 3};
};

using ImageFilter = std::variant<Mono, Gauss, DownScale, BrightClip, BrightnessScale, Hsb, Invert, Level, TwoColor,
                                 GradientMap, Replacement, PremultipliedAlpha, InterpolatedAlpha, YuvToRgb, Bicubic,
                                 Lanczos3, FloatColorScale, SSAO, BlendOver, MixChannels>;

// The whole source into the top left of the target; what has no room there is left out. Both may have any format that
// has colours, and may overlap: the source is read as it was. A picture without alpha counts as opaque, a target
// without drops it. What fails leaves the target as it is.
// `second` covers the source: one of another size is scaled to it. `premultiplied`: in all pictures but a gradient the
// colours stand multiplied by their alpha.
Result<void> FilterImage(const ImageView& source, ImageView& target, const ImageFilter& filter,
                         const ImageView* second = nullptr, bool premultiplied = false);

// ---- What both ways to draw ask of a filter ----

// Most filters are one rule for each pixel, and say nothing.
struct FilterTraits {
    bool takesSecond = false;  // a second picture ...
    bool covers = false;       // ... which lies over the source, and is scaled to that
    bool planes = false;       // the pictures are planes of one, and belong together as a whole
    bool readsAround = false;  // also pixels beside the one that it makes
    bool resizes = false;      // to the size that it names
    bool keepsSome = false;    // of the target's pixels
};
FilterTraits TraitsOf(const ImageFilter& filter);
// Size of the result of a source of this size.
Size GetFilteredSize(const ImageFilter& filter, Size source);
// Why the filter can't be, whatever the pictures. `second`: the second picture's size, if there is one.
Result<void> CheckFilter(const ImageFilter& filter, Size source, std::optional<Size> second);

}  // namespace library
