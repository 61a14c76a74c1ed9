// The per-pixel arithmetic of every filter and blend, on integers from 0 to 255. A rule is constructed once from its
// filter: it holds a few clamped parameters and is then called for each pixel. The shaders receive the same parameters
// and use the same arithmetic, so the CPU and the GPU produce the same image.
//
// `>>` rounds down and `/` rounds towards zero. No relevant intermediate value exceeds 2^24, so shaders can use floats.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "library/image/filter.h"

namespace library {

struct FilterPixel {
    int red = 0, green = 0, blue = 0, alpha = 0;
    bool operator==(const FilterPixel&) const = default;
};
constexpr FilterPixel ToFilterPixel(uint32_t p) {
    return {int(p >> 16 & 255), int(p >> 8 & 255), int(p & 255), int(p >> 24)};
}
constexpr FilterPixel ToFilterPixel(Color c) { return {c.red, c.green, c.blue, c.alpha}; }
constexpr uint32_t FromFilterPixel(FilterPixel p) {
    return uint32_t(p.alpha) << 24 | uint32_t(p.red << 16 | p.green << 8 | p.blue);
}
template <class Change>
constexpr FilterPixel ChangeColors(FilterPixel p, const Change& change) {
    return {change(p.red), change(p.green), change(p.blue), p.alpha};
}

// Divides integers whose sum is below 2^24. Uses float division because CPUs can vectorise it.
constexpr int Quotient(int a, int b) { return int(float(a) / float(b)); }

// Conversions between straight and premultiplied alpha.
constexpr FilterPixel Premultiplied(FilterPixel p) {
    return ChangeColors(p, [&p](int c) { return (c * p.alpha * 257 + 257) >> 16; });  // c * alpha / 255
}
constexpr FilterPixel Straight(FilterPixel p) {
    return ChangeColors(p,
                        [&p](int c) { return p.alpha ? std::min(Quotient(c * 255, std::max(p.alpha, 1)), 255) : 0; });
}

// Returns the brightness in units of 1/4096. White is slightly less than 255.
constexpr int Luma(FilterPixel p) { return 1224 * p.red + 2404 * p.green + 466 * p.blue; }

constexpr int Highest(FilterPixel p) { return std::max(std::max(p.red, p.green), p.blue); }
constexpr int Lowest(FilterPixel p) { return std::min(std::min(p.red, p.green), p.blue); }

// ---- Per-pixel filters ----

struct MonoRule {
    int red, green, blue;  // added to the brightness, in 1/4096
    explicit MonoRule(const Mono& mono);
    constexpr FilterPixel operator()(FilterPixel p) const {
        const auto channel = [luma = Luma(p)](int add) { return std::clamp((luma + add) >> 12, 0, 255); };
        return {channel(red), channel(green), channel(blue), p.alpha};
    }
};

// `old` is the target's pixel. Pixels that aren't clipped are preserved exactly, even with premultiplied alpha.
struct ClipRule {
    int minLuma, maxLuma;  // brightness range to clip, in 1/4096
    bool fills;
    FilterPixel fill;  // premultiplied if the image is
    bool premultiplied;
    ClipRule(const BrightClip& clip, bool premultiplied);
    constexpr FilterPixel operator()(FilterPixel p, FilterPixel old) const {
        const int luma = Luma(premultiplied ? Straight(p) : p);
        return luma < minLuma || luma > maxLuma ? p : fills ? fill : old;
    }
};

struct InvertRule {
    constexpr FilterPixel operator()(FilterPixel p) const {
        return ChangeColors(p, [](int c) { return 255 - c; });
    }
};

// A lookup table per channel, for Level and FloatColorScale. The shader reads it from a 256-pixel texture.
struct TableRule {
    std::array<std::array<uint8_t, 256>, 4> tables;  // blue, green, red, alpha
    explicit TableRule(const Level& level);
    explicit TableRule(const FloatColorScale& scale);
    constexpr FilterPixel operator()(FilterPixel p) const {
        return {tables[2][size_t(p.red)], tables[1][size_t(p.green)], tables[0][size_t(p.blue)],
                tables[3][size_t(p.alpha)]};
    }
};

struct TwoColorRule {
    int threshold;  // in 1/4096
    FilterPixel dark, bright;
    explicit TwoColorRule(const TwoColor& filter);
    constexpr FilterPixel operator()(FilterPixel p) const { return Luma(p) < threshold ? dark : bright; }
};

// Returns the gradient column for a brightness. The shader samples the gradient directly instead of using a table.
constexpr int GradientColumn(bool reverse, int brightness, int width) {
    return (reverse ? 255 - brightness : brightness) * width >> 8;
}
struct GradientRule {
    std::array<uint32_t, 256> colors;  // for each brightness, ARGB
    GradientRule(const GradientMap& filter, const ImageView& gradient);
    constexpr FilterPixel operator()(FilterPixel p) const { return ToFilterPixel(colors[size_t(Luma(p) >> 12)]); }
};

struct ReplacementRule {
    FilterPixel find, replacement;  // `replacement` is premultiplied if the image is
    bool premultiplied;
    ReplacementRule(const Replacement& filter, bool premultiplied);
    constexpr FilterPixel operator()(FilterPixel p) const {
        return (premultiplied ? Straight(p) : p) == find ? replacement : p;
    }
};

struct PremultiplyRule {
    constexpr FilterPixel operator()(FilterPixel p) const {
        return ChangeColors(p, [&p](int c) { return c * p.alpha >> 8; });
    }
};
struct InterpolateRule {
    constexpr FilterPixel operator()(FilterPixel p) const { return Straight(p); }
};

// Adapts any of these rules to premultiplied alpha.
template <class Rule>
struct PremultipliedRule {
    Rule rule;
    constexpr FilterPixel operator()(FilterPixel p) const { return Premultiplied(rule(Straight(p))); }
};

// ---- Hue, saturation, lightness ----

// A colour wheel of 1536 steps: red, yellow, green, cyan, blue and magenta are 256 apart.
constexpr FilterPixel HueColor(int hue) {
    const auto channel = [](int value) { return std::clamp(value, 0, 255); };
    return {channel(std::max(511 - hue, hue - 1024)), channel(std::min(hue, 1023 - hue)),
            channel(std::min(hue - 512, 1535 - hue))};
}

// Returns how far each channel is below the highest one, scaled so that the lowest channel gives 256.
constexpr FilterPixel DistancesOf(FilterPixel p) {
    const int high = Highest(p), range = std::max(high - Lowest(p), 1);
    return ChangeColors(p, [=](int c) { return Quotient((high - c) * 256, range); });
}

// Returns the position on the colour wheel, or 0 for grey.
constexpr int HueOf(FilterPixel p) {
    const int high = Highest(p);
    const FilterPixel d = DistancesOf(p);
    const int hue = p.red == high ? d.blue - d.green : p.green == high ? 512 + d.red - d.blue : 1024 + d.green - d.red;
    return hue < 0 ? hue + 1536 : hue;
}

// Returns the saturation, 0 to 256.
constexpr int SaturationOf(FilterPixel p) {
    const int high = Highest(p), low = Lowest(p), sum = high + low;
    return Quotient((high - low) * 256, std::max(sum >> 1 <= 128 ? sum : 512 - sum, 1));
}

constexpr int LightnessOf(FilterPixel p) { return (Highest(p) + Lowest(p)) >> 1; }

// Desaturates a colour wheel colour by 256 - saturation, then darkens it (lightness below 128) or lightens it.
constexpr FilterPixel ColorFromHsl(FilterPixel hueColor, int saturation, int lightness, int alpha) {
    const auto channel = [=](int c) {
        c += ((128 - c) * (256 - saturation)) >> 8;
        return lightness <= 128 ? (2 * lightness * c) >> 8 : c + (((255 - c) * (lightness - 128) * 2) >> 8);
    };
    return {channel(hueColor.red), channel(hueColor.green), channel(hueColor.blue), alpha};
}

struct HsbRule {
    int hueWeight = 1;     // 0 gives all pixels the same hue
    int hue = 0;           // added to the pixel's hue: -768 to 768, or 0 to 1535 if `hueWeight` is 0
    int saturation = 256;  // 0 is grey, 256 unchanged, 1536 six times as saturated
    int brightness = 0;    // -256 is black, 256 white
    explicit HsbRule(const Hsb& hsb);
    constexpr FilterPixel operator()(FilterPixel p) const {
        p = ChangeColors(p, [this](int c) {
            c = (c * (256 + std::min(brightness, 0))) >> 8;
            return c + (((255 - c) * std::max(brightness, 0)) >> 8);
        });
        int newHue = hue + hueWeight * HueOf(p);
        newHue += newHue < 0 ? 1536 : newHue >= 1536 ? -1536 : 0;
        return ColorFromHsl(HueColor(newHue), std::min(256, (saturation * SaturationOf(p)) >> 8), LightnessOf(p),
                            p.alpha);
    }
};

struct BrightnessScaleRule {
    int low, scale;  // the lightness that maps to 0; the gain, in 1/4096
    explicit BrightnessScaleRule(const BrightnessScale& filter);
    constexpr FilterPixel operator()(FilterPixel p) const {
        // The fully saturated colour of the same hue: the highest channel becomes 255 and the lowest 0.
        const auto channel = [](int value) { return std::clamp(value, 0, 255); };
        const int high = Highest(p);
        const FilterPixel d = DistancesOf(p);
        const FilterPixel color = p.red == high ? FilterPixel{255, channel(d.blue - d.green), channel(d.green - d.blue)}
                                  : p.green == high
                                      ? FilterPixel{channel(d.blue - d.red), 255, channel(d.red - d.blue)}
                                      : FilterPixel{channel(d.green - d.red), channel(d.red - d.green), 255};
        const int lightness = std::clamp(((LightnessOf(p) - low) * scale) >> 12, 0, 255);
        return ColorFromHsl(color, SaturationOf(p), lightness, p.alpha);
    }
};

// ---- Combining two images ----

constexpr int BlendWeight(int ratio) { return int(float(std::clamp(ratio, 0, 255)) / 255 * 256); }  // 256 is 100%

// Returns the soft light result for every pair of channel values, indexed by (below << 8) + above. Built once.
const std::array<uint8_t, 65536>& GetSoftLightTable();

constexpr int HardLight(int a, int b, int selector) {
    return selector < 128 ? 2 * a * b >> 8 : std::min(255, (2 * ((256 - b) * a + 256 * b) >> 8) - 255);
}

// Blends one channel as if the upper pixel were fully opaque. `a` is from the lower image and `b` from the upper one.
template <BlendType Type>
constexpr int BlendChannel(int a, int b, [[maybe_unused]] const uint8_t* softLight) {
    switch (Type) {
        case BlendType::Multiply: return a * b >> 8;
        case BlendType::Difference: return std::max(0, a - b);
        case BlendType::Add: return std::min(255, a + b);
        case BlendType::Screen: return 255 - ((255 - b) * (255 - a) >> 8);
        case BlendType::Overlay: return HardLight(a, b, a);
        case BlendType::Dodge: return b == 255 ? 255 : std::min(255, Quotient(a * 256, std::max(255 - b, 1)));
        case BlendType::Burn: return std::max(0, 255 - Quotient((255 - a) * 256, b + 1));
        case BlendType::Darken: return std::min(a, b);
        case BlendType::Lighten: return std::max(a, b);
        case BlendType::SoftLight: return softLight[a << 8 | b];
        case BlendType::HardLight: return HardLight(a, b, b);
        case BlendType::Exclusion: return std::min(255, 2 * ((128 - b) * a + 128 * b) >> 8);
        default: return b;
    }
}

template <BlendType Type>
struct BlendRule {
    int weight;  // BlendWeight
    const uint8_t* softLight = Type == BlendType::SoftLight ? GetSoftLightTable().data() : nullptr;
    constexpr FilterPixel operator()(FilterPixel a, FilterPixel b) const {
        const auto combine = [&](const auto& channel) -> FilterPixel {
            return {channel(a.red, b.red), channel(a.green, b.green), channel(a.blue, b.blue), a.alpha};
        };
        const int upperAlpha = b.alpha * weight >> 8, alphaSum = a.alpha * (256 - upperAlpha) + 256 * upperAlpha;
        FilterPixel result;
        if constexpr (Type == BlendType::NormalWithAlpha) {
            result = combine([&](int x, int y) {
                return Quotient(x * a.alpha * (256 - upperAlpha) + y * upperAlpha * 256, std::max(alphaSum, 1));
            });
            result.alpha = alphaSum >> 8;
        } else if constexpr (Type == BlendType::AddWithAlpha) {
            result = combine([&](int x, int y) {
                return alphaSum < 256
                           ? 0
                           : std::min(255, Quotient(y * upperAlpha + x * a.alpha, std::max(alphaSum >> 8, 1)));
            });
            result.alpha = alphaSum >> 8;
        } else if constexpr (Type == BlendType::MultiplyAlphaOnly) {
            result = a;
            result.alpha = (a.alpha * 65536 + ((b.alpha * a.alpha >> 8) - a.alpha) * weight * 255) >> 16;
        } else {
            const int blendWeight = b.alpha * weight;
            result = combine([&](int x, int y) {
                return (x * 65536 + (BlendChannel<Type>(x, y, softLight) - x) * blendWeight) >> 16;
            });
        }
        return result;
    }
};
template <BlendType Type>
struct PremultipliedBlendRule {
    BlendRule<Type> rule;
    constexpr FilterPixel operator()(FilterPixel a, FilterPixel b) const {
        return Premultiplied(rule(Straight(a), Straight(b)));
    }
};

struct MixRule {
    std::array<int, 4> from;
    constexpr FilterPixel operator()(FilterPixel a, FilterPixel b) const {
        const int all[] = {a.red, a.green, a.blue, a.alpha, b.red, b.green, b.blue, b.alpha};
        return {all[from[0]], all[from[1]], all[from[2]], all[from[3]]};
    }
};

// ---- Gauss ----

// A horizontal pass, then a vertical one. With p(i) as the pixel at offset i, and edge pixels repeated, each computes:
//   sum = weights[1] x (p(-1) + p(-2) + p(1) + p(2)) + weights[2] x (p(-3) + p(-4) + p(3) + p(4)) + ...
//   result = (weights[0] x p(0) + (sum >> 1)) >> 16, for all four channels
struct GaussWeights {
    int count = 0;                     // 4, 8 or 16
    std::array<int, 16> weights = {};  // 65536 represents 1
};
GaussWeights MakeGaussWeights(const Gauss& gauss);  // `count` is 0, meaning no blur, if the strength is 0 or less

// ---- DownScale ----

constexpr int GetDivisor(const DownScale& filter) { return filter.divisor <= 2 ? 2 : filter.divisor <= 4 ? 4 : 8; }

// ---- YuvToRgb ----

// Returns how many times `full` must be halved, rounding up or down, to get `part`. Returns -1 unless that is 0, 1 or
// 2, the only values allowed for chroma planes.
int CountHalvings(int full, int part);

struct YuvWeights {  // fixed point: 1 << shift represents 1
    int shift, black, luma, vToRed, uToGreen, vToGreen, uToBlue;
};
inline constexpr YuvWeights AllYuvWeights[2][2] = {  // BT.601 and BT.709, in studio and in full range
    {{14, 16, 19070, 26148, -6406, -13320, 33062}, {15, 0, 32768, 45940, -11272, -23396, 58064}},
    {{14, 16, 19070, 29372, -3493, -8731, 34610}, {15, 0, 32768, 51603, -6138, -15339, 60804}}};
constexpr const YuvWeights& WeightsOf(const auto& planes) {  // accepts a YuvToRgb or a YuvFrame
    return AllYuvWeights[planes.bt709][planes.fullRange];
}

constexpr FilterPixel YuvPixel(const YuvWeights& w, int y, int u, int v) {
    const int light = w.luma * (y - w.black);
    const auto channel = [&](int color) { return std::clamp((light + color) >> w.shift, 0, 255); };
    return {channel(w.vToRed * (v - 128)), channel(w.uToGreen * (u - 128) + w.vToGreen * (v - 128)),
            channel(w.uToBlue * (u - 128)), 255};
}

// ---- Scaling: Bicubic, Lanczos3 and fitting the second image to the source ----

enum class Kernel : uint8_t { Linear, Cubic, Lanczos };

// Resampling weights for one axis. Each output pixel is a weighted sum of `taps` consecutive input pixels. Pixel
// centres are at .5, edge pixels are repeated, and the kernel is widened in proportion when minifying. Colours are also
// weighted by their alpha, so that transparent pixels don't bleed into visible edges.
struct ScaleWeights {
    int taps = 0;
    std::vector<int> first;      // the first input pixel for each output pixel
    std::vector<float> weights;  // `taps` weights for each output pixel, which add up to 1
};
// Computes the weights for `count` output pixels, starting at `from`.
ScaleWeights MakeScaleWeights(Kernel kernel, int oldLength, int newLength, int from, int count);

}  // namespace library
