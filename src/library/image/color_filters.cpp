#include "image/color_filters.h"

#include <cmath>
#include <functional>

#include "image/pixel_filters.h"

namespace library {

namespace {

// 255 is about 255 << 12.
constexpr int Luma(FilterPixel p) { return 1224 * p.red + 2404 * p.green + 466 * p.blue; }

constexpr FilterPixel ToPixel(Color c) { return {c.red, c.green, c.blue, c.alpha}; }

template <class Change>
constexpr FilterPixel ChangeColors(FilterPixel p, Change change) {
    return {change(p.red), change(p.green), change(p.blue), p.alpha};
}

constexpr FilterPixel Multiplied(FilterPixel p) {
    return ChangeColors(p, [&p](int c) { return c * p.alpha / 255; });
}
constexpr FilterPixel Straight(FilterPixel p) {
    return ChangeColors(p, [&p](int c) { return p.alpha ? std::min(c * 255 / p.alpha, 255) : 0; });
}

// ---- filters ----

auto RuleOf(const Mono& mono) {
    const float blue = std::clamp(float(mono.blue) / 510, -0.5f, 0.5f),
                red = std::clamp(float(mono.red) / 510, -0.5f, 0.5f);
    const int addRed = int(red * 1.402f * 255 * 4096), addBlue = int(blue * 1.772f * 255 * 4096);
    const int addGreen = int((blue * 0.34414f - red * 0.71414f) * 255 * 4096);
    return [=](FilterPixel p) -> FilterPixel {
        const auto channel = [luma = Luma(p)](int add) { return std::clamp((luma + add) >> 12, 0, 255); };
        return {channel(addRed), channel(addGreen), channel(addBlue), p.alpha};
    };
}

// `straight` gives the colour that decides, `stored` the fill as the image holds it. All others stay to the bit.
auto ClipRule(const BrightClip& clip, auto straight, auto stored) {
    const int threshold = std::clamp(clip.threshold, 0, 255) * 4096;
    const FilterPixel fill = stored(ToPixel(clip.fill.value_or(Color())));
    return [=, above = clip.above, fills = clip.fill.has_value()](FilterPixel p, FilterPixel old) {
        const int luma = Luma(straight(p));
        const bool clipped = above ? luma > threshold : luma < threshold;
        return !clipped ? p : fills ? fill : old;
    };
}

auto RuleOf(const BrightnessScale& filter) {
    const int low = std::clamp(filter.low, 0, 254), high = std::clamp(filter.high, 1, 255);
    const int scale = 0xFF000 / (high == low ? 1 : high - low);
    return [=](FilterPixel p) {
        const int highest = Highest(p), range = std::max(highest - Lowest(p), 1);
        const auto distance = [=](int c) { return (highest - c) * 256 / range; };
        // The full channel, and how far the hue leans from it to the next or the one before.
        const auto lean = [](int toNext) { return std::clamp(toNext, 0, 255); };
        const int red = distance(p.red), green = distance(p.green), blue = distance(p.blue);
        const FilterPixel color = p.red == highest     ? FilterPixel{255, lean(blue - green), lean(green - blue)}
                                  : p.green == highest ? FilterPixel{lean(blue - red), 255, lean(red - blue)}
                                                       : FilterPixel{lean(green - red), lean(red - green), 255};
        const int lightness = std::clamp(((LightnessOf(p) - low) * scale) >> 12, 0, 255);
        return ColorFromHsl(color, SaturationOf(p), lightness, p.alpha);
    };
}

auto RuleOf(const TwoColor& filter) {
    return [=, threshold = std::clamp(filter.threshold, 0, 256) * 4096](FilterPixel p) {
        return ToPixel(Luma(p) < threshold ? filter.dark : filter.bright);
    };
}

auto RuleOf(const GradientMap& filter) {
    std::array<FilterPixel, 256> colors;
    for (int i = 0; i < 256; ++i)
        colors[filter.reverse ? 255 - i : i] =
            ToFilterPixel(filter.gradient.Row<uint32_t>(0)[int64_t(i) * filter.gradient.width >> 8]);
    return [colors](FilterPixel p) { return colors[Luma(p) >> 12]; };
}

auto RuleOf(const Replacement& filter) {
    return [find = ToPixel(filter.find), replacement = ToPixel(filter.replacement)](FilterPixel p) {
        return p == find ? replacement : p;
    };
}

auto RuleOf(const PremultipliedAlpha&) {
    return [](FilterPixel p) { return ChangeColors(p, [&p](int c) { return c * p.alpha >> 8; }); };
}
auto RuleOf(const InterpolatedAlpha&) { return Straight; }

// The same for colours that stand multiplied by their alpha. What the rule leaves as it is stays so to the bit.
template <class Rule>
auto PremultipliedRule(const Rule& rule) {
    return [rule](FilterPixel p) {
        const FilterPixel straight = Straight(p), result = rule(straight);
        return result == straight ? p : Multiplied(result);
    };
}

// ---- blends ----

int SoftLight(int a, int b) {
    const float gamma = b < 128 ? 2 * (1 - float(b) / 255) : 0.5f / (float(b) / 255);
    return std::clamp(int(255 * std::pow(float(a) / 255, gamma)), 0, 255);
}
constexpr int HardLight(int a, int b, int decides) {
    return decides < 128 ? 2 * a * b >> 8 : std::min(255, (2 * ((256 - b) * a + 256 * b) >> 8) - 255);
}

// What a channel becomes under a fully opaque pixel: a of the target, b of the image above.
int BlendChannel(BlendType type, int a, int b) {
    switch (type) {
        case BlendType::Multiple: return a * b >> 8;
        case BlendType::Difference: return std::max(0, a - b);
        case BlendType::Add: return std::min(255, a + b);
        case BlendType::Screen: return 255 - ((255 - b) * (255 - a) >> 8);
        case BlendType::Overlay: return HardLight(a, b, a);
        case BlendType::Dodge: return b == 255 ? 255 : std::min(255, a * 256 / (255 - b));
        case BlendType::Burn: return std::max(0, (a - 255) * 256 / (b + 1) + 255);
        case BlendType::Darken: return std::min(a, b);
        case BlendType::Lighten: return std::max(a, b);
        case BlendType::SoftLight: return SoftLight(a, b);
        case BlendType::HardLight: return HardLight(a, b, b);
        case BlendType::Exclusion: return std::min(255, 2 * ((128 - b) * a + 128 * b) >> 8);
        default: return b;
    }
}

FilterPixel BlendPixel(BlendType type, int weight, FilterPixel a, FilterPixel b) {
    const auto combine = [&](auto channel) -> FilterPixel {
        return {channel(a.red, b.red), channel(a.green, b.green), channel(a.blue, b.blue), a.alpha};
    };
    const int strength = b.alpha * weight >> 8, together = a.alpha * (256 - strength) + 256 * strength;
    FilterPixel result;
    switch (type) {
        case BlendType::NormalWithAlpha:
            if (!together) return {};
            result = combine([&](int x, int y) {
                return int((uint32_t(x) * a.alpha * (256 - strength) + uint32_t(y) * strength * 256) / together);
            });
            result.alpha = together >> 8;
            return result;
        case BlendType::AddWithAlpha:
            if (together < 256) return {};
            result =
                combine([&](int x, int y) { return std::min(255, (y * strength + x * a.alpha) / (together >> 8)); });
            result.alpha = together >> 8;
            return result;
        case BlendType::MultipleAlphaOnly:
            a.alpha = (a.alpha * 65536 + ((b.alpha * a.alpha >> 8) - a.alpha) * weight * 255) >> 16;
            return a;
        default:
            return combine(
                [&](int x, int y) { return (x * 65536 + (BlendChannel(type, x, y) - x) * b.alpha * weight) >> 16; });
    }
}

bool CutToSameSize(ImageView& a, ImageView& b) {
    a = a.Part(b.Bounds());
    b = b.Part(a.Bounds());
    return a.format.SameLayout(ARGB32) && b.format.SameLayout(ARGB32);
}

}  // namespace

int FilterColors(const ImageView& source, ImageView& target, const ColorFilter& filter, bool premultiplied) {
    const auto* gradient = std::get_if<GradientMap>(&filter);
    if (gradient &&
        (!gradient->gradient.width || !gradient->gradient.height || !gradient->gradient.format.SameLayout(ARGB32)))
        return -1;
    ImageView from = source, to = target;
    if (!CutToSameSize(from, to)) return -1;
    std::visit(
        [&]<class Filter>(const Filter& f) {
            if constexpr (std::is_same_v<Filter, BrightClip>) {
                premultiplied ? FilterPixels(from, to, ClipRule(f, Straight, Multiplied))
                              : FilterPixels(from, to, ClipRule(f, std::identity(), std::identity()));
            } else {
                const auto rule = RuleOf(f);
                premultiplied ? FilterPixels(from, to, PremultipliedRule(rule)) : FilterPixels(from, to, rule);
            }
        },
        filter);
    return 0;
}

int ScaleDownBaseImage(const ImageView& source, ImageView& target, int divisor) {
    const int size = divisor <= 2 ? 2 : divisor <= 4 ? 4 : 8;
    if (!source.format.SameLayout(ARGB32) || !target.format.SameLayout(ARGB32)) return -1;
    const int width = std::min(source.width / size, target.width),
              height = std::min(source.height / size, target.height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int channel = 0; channel < 4; ++channel) {
                int sum = 0;
                for (int i = 0; i < size * size; ++i)
                    sum += source.At(x * size + i % size, y * size + i / size)[channel];
                target.At(x, y)[channel] = uint8_t(sum / (size * size));
            }
    return 0;
}

int BlendBaseImage(const ImageView& blend, ImageView& target, BlendType type, int ratio, bool premultiplied) {
    ImageView from = blend, to = target;
    if (!CutToSameSize(from, to)) return -1;
    const int weight = int(float(std::clamp(ratio, 0, 255)) / 255 * 256);
    if (premultiplied) {
        FilterPixels(from, to, [=](FilterPixel b, FilterPixel a) {
            return Multiplied(BlendPixel(type, weight, Straight(a), Straight(b)));
        });
    } else {
        FilterPixels(from, to, [=](FilterPixel b, FilterPixel a) { return BlendPixel(type, weight, a, b); });
    }
    return 0;
}

int MixChannels(const ImageView& other, ImageView& target, const std::array<int, 4>& channels) {
    ImageView from = other, to = target;
    if (!CutToSameSize(from, to)) return -1;
    for (int channel : channels)
        if (channel < 0 || channel > 7) return -1;
    FilterPixels(from, to, [&channels](FilterPixel b, FilterPixel a) -> FilterPixel {
        const int all[] = {a.red, a.green, a.blue, a.alpha, b.red, b.green, b.blue, b.alpha};
        return {all[channels[0]], all[channels[1]], all[channels[2]], all[channels[3]]};
    });
    return 0;
}

}  // namespace library
