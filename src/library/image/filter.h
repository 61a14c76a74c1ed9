// Image filters. A filter is a plain struct of parameters. Its effect on a pixel is defined in filter_rules.h, for both
// the CPU and the shaders. Some filters read a second image, which you pass along with the source.
#pragma once
#include <array>
#include <optional>
#include <variant>

#include "library/core/result.h"
#include "library/image/image.h"

namespace library {

// How BlendOver combines two images, like a layer's blend mode in an image editor. Not to be confused with the `Blend`
// of an `Ink`, which applies to draws.
enum class BlendType : uint8_t {
    Normal,
    Multiply = 2,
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
    // The following three also change the alpha.
    NormalWithAlpha,  // fully transparent results are black
    AddWithAlpha,     // fully transparent results are black
    MultiplyAlphaOnly,
};

struct Mono {               // converts to greyscale, with an optional tint
    int blue = 0, red = 0;  // shift towards blue and red, -255 to 255
};
struct Gauss {
    int pixelWidth = 8;  // extent of the blur in pixels: 8, 16 or 32
    int strength = 0;    // in hundredths; 0 means no blur
};
struct DownScale {    // shrinks by averaging blocks of pixels; leftover columns and rows are dropped
    int divisor = 2;  // 2, 4 or 8
};
struct BrightClip {                  // replaces pixels that are darker than the threshold
    bool above = false;              // replaces brighter pixels instead
    int threshold = 0;               // 0 to 255
    std::optional<Color> fill = {};  // the replacement; if empty, the target keeps its existing pixel
};
struct BrightnessScale {  // stretches the brightness range so that `low` becomes 0 and `high` 255
    int low = 0, high = 255;
};
struct Hsb {
    bool absoluteHue = false;  // if true, `hue` replaces each pixel's hue; otherwise it is added
    int hue = 0;               // degrees
    int saturation = 0;        // -255 to 255
    int brightness = 0;        // -255 to 255
};
struct Invert {};
struct Level {  // levels adjustment; the input and output bounds are 0 to 255
    int minimum = 0, maximum = 255;
    int gamma = 100;  // in hundredths
    int outputMinimum = 0, outputMaximum = 255;
};
struct TwoColor {  // replaces each pixel with one of two colours, depending on its brightness
    int threshold = 128;
    Color dark = {}, bright = {};
};
// Maps each pixel's brightness to a colour from the first row of the second image, which always has straight alpha.
struct GradientMap {
    bool reverse = false;
};
struct Replacement {  // replaces pixels whose colour and alpha match exactly
    Color find = {}, replacement = {};
};
struct PremultipliedAlpha {};  // multiplies colours by alpha / 256, so white becomes 254; PremultiplyAlpha is exact
struct InterpolatedAlpha {};   // converts premultiplied alpha back to straight alpha
// Converts YUV to RGB. The source is the luma plane, and the second image holds U and V. Each side of the second image
// must be the same length as the source's, or a half or a quarter of it, rounded up or down. If there is no second
// image, the source's red, green and blue hold Y, U and V.
struct YuvToRgb {
    bool rightAlpha = false;  // the right half of the source holds the alpha for the left half
    bool fullRange = false;   // luma ranges from 0 to 255 instead of 16 to 235
    bool bt709 = false;       // uses BT.709 (HD video) instead of BT.601
};
struct Bicubic {  // scales to `size`, with a soft result
    Size size = {};
};
struct Lanczos3 {  // scales to `size`, with a sharper result
    Size size = {};
};
struct FloatColorScale {  // multiplies each channel by `scale` and adds `offset`; 1 is full intensity
    ColorF scale = {1, 1, 1, 1}, offset = {};
};
// Screen-space ambient occlusion: darkens the corners and creases of a 3D scene. Uses the current camera and the depth
// buffer of the second image or, if there is none, of the source. With a second image, both must have the same size and
// neither may be part of a larger texture. Requires an OpenGL renderer.
struct SSAO {
    float radius = 1;         // sampling radius around each point, in world units
    float bias = .02f;        // geometry that protrudes less than this doesn't occlude
    float strength = 1;       // higher values reach full darkness with less occlusion
    float farthest = 1000;    // pixels beyond this distance are unchanged
    Color color = {0, 0, 0};  // colour of the shading
    float amount = 1;         // opacity of the shading, 0 to 1
};
struct BlendOver {  // blends the second image over the source, weighted by its alpha and by `ratio`
    BlendType type = BlendType::Normal;
    int ratio = 255;  // 0 to 255
};
struct MixChannels {  // builds each pixel from channels of the source and the second image
    // The input channels for red, green, blue and alpha: 0 to 3 are the source's, and 4 to 7 the second image's.
    std::array<int, 4> from = {0, 1, 2, 3};
};

using ImageFilter = std::variant<Mono, Gauss, DownScale, BrightClip, BrightnessScale, Hsb, Invert, Level, TwoColor,
                                 GradientMap, Replacement, PremultipliedAlpha, InterpolatedAlpha, YuvToRgb, Bicubic,
                                 Lanczos3, FloatColorScale, SSAO, BlendOver, MixChannels>;

// Filters the whole source into the top-left corner of the target, clipping the result to the target. On failure, the
// target is unchanged.
// - Any format with red, green and blue is accepted, except packed 4-bit pixels. The target can't be block-compressed.
// - The images may overlap: the filter always reads the source's original pixels.
// - An input without alpha is treated as opaque, and a target without alpha discards the result's alpha.
// - For BlendOver and MixChannels, `second` is scaled to the size of the source.
// - `premultiplied` means that all images except a gradient have premultiplied alpha.
Result<void> FilterImage(const ImageView& source, ImageView& target, const ImageFilter& filter,
                         const ImageView* second = nullptr, bool premultiplied = false);

// ---- Filter properties that the software and OpenGL renderers share ----

// Most filters apply a simple per-pixel rule and have none of these traits.
struct FilterTraits {
    bool needsSecond = false;      // requires a second image
    bool scalesSecond = false;     // the second image is laid over the source and scaled to its size
    bool planes = false;           // the inputs are planes of one image and must be used whole
    bool readsNeighbours = false;  // also reads neighbouring pixels
    bool resizes = false;          // the filter specifies the size of its result
    bool keepsPixels = false;      // leaves some of the target's pixels unchanged
};
FilterTraits TraitsOf(const ImageFilter& filter);
// Returns the size of the result for a source of the given size.
Size GetFilteredSize(const ImageFilter& filter, Size source);
// Validates the filter's parameters and the image sizes. `second` is the size of the second image, if there is one.
Result<void> CheckFilter(const ImageFilter& filter, Size source, std::optional<Size> second);

}  // namespace library
