#include "library/image/filter.h"

#include <cmath>
#include <cstring>
#include <type_traits>

#include "library/core/cpu_dispatch.h"
#include "library/image/filter_work.h"
#include "library/image/lanes.h"

namespace library {

namespace {

using enum PixelCost;

// ---- Applying a rule to a whole image ----

template <class Rule>
using RowFilter = void(const Rule& rule, const uint32_t* source, uint32_t sourceAlpha, const uint32_t* other,
                       uint32_t otherAlpha, uint32_t* target, int count);

// Computes each target pixel from the source pixel and, if the rule takes two, the other image's pixel. Packed rules
// work directly on the 32-bit pixel values.
template <class Rule>
void FilterRow(const Rule& given, const uint32_t* source, uint32_t sourceAlpha, const uint32_t* other,
               uint32_t otherAlpha, uint32_t* target, int count) {
    const Rule rule = given;
    constexpr int Block = 64, CacheLine = 16;
    for (int begin = 0; begin < count; begin += Block) {
        for (int x = begin; x < begin + Block; x += CacheLine) Prefetch(source + x), Prefetch(target + x, true);
        const int end = std::min(begin + Block, count);
#pragma GCC ivdep  // the target may be the same as an input
        for (int x = begin; x < end; ++x) {
            const uint32_t pixel = source[x] | sourceAlpha;
            if constexpr (std::is_invocable_v<Rule, uint32_t>)
                target[x] = rule(pixel);
            else if constexpr (std::is_invocable_v<Rule, FilterPixel>)
                target[x] = FromFilterPixel(rule(ToFilterPixel(pixel)));
            else
                target[x] = FromFilterPixel(rule(ToFilterPixel(pixel), ToFilterPixel(other[x] | otherAlpha)));
        }
    }
}

template <class Rule>
Result<void> FilterPixels(const FilterWork& work, const Rule& rule, PixelCost cost = Moderate,
                          const ImageView* other = nullptr,
                          const Versions<RowFilter<Rule>>& versions = VersionsOf<FilterRow<Rule>>) {
    const auto filterRow = versions[size_t(BestVersion())];
    const auto& [source, target, second, premultiplied] = work;
    const auto isContiguous = [&](const ImageView& image) { return image.pitch == target.width * 4; };
    const bool mergeRows = isContiguous(source) && isContiguous(target) && (!other || isContiguous(*other));
    ForRowBands(target.height, target.width, cost, [&](int top, int bottom) {
        const int step = mergeRows ? bottom - top : 1;
        for (int y = top; y < bottom; y += step)
            filterRow(rule, source.Row<uint32_t>(y), MissingAlpha(source), other ? other->Row<uint32_t>(y) : nullptr,
                      other ? MissingAlpha(*other) : 0, target.Row<uint32_t>(y), target.width * step);
    });
    return {};
}

// Applies a rule that expects straight alpha, converting from and to premultiplied alpha if necessary.
template <class Rule>
Result<void> FilterColors(const FilterWork& work, const Rule& rule, PixelCost cost = Moderate) {
    return work.premultiplied ? FilterPixels(work, PremultipliedRule<Rule>{rule}, cost)
                              : FilterPixels(work, rule, cost);
}

// ---- Packed rules ----

// Much faster equivalents of the corresponding rules in filter_rules.h.
struct PackedInvert {
    constexpr uint32_t operator()(uint32_t p) const { return p ^ 0xFFFFFF; }
};
struct PackedGray {  // Mono without a tint
    constexpr uint32_t operator()(uint32_t p) const {
        return uint32_t(Luma(ToFilterPixel(p)) >> 12) * 0x010101 | (p & 0xFF000000);
    }
};
struct PackedPremultiply {  // processes red and blue at once, as two 16-bit lanes of one integer
    constexpr uint32_t operator()(uint32_t p) const {
        constexpr uint32_t Pair = 0x00FF00FF;
        const uint32_t alpha = p >> 24;
        return ((p & Pair) * alpha >> 8 & Pair) | ((p >> 8 & 0xFF) * alpha & 0xFF00) | (p & 0xFF000000);
    }
};

// Vectorised versions of the most common blends, for a ratio of 255.
template <BlendType Type, int lanes>
void BlendRow(const BlendRule<Type>& rule, const uint32_t* below, uint32_t belowAlpha, const uint32_t* above,
              uint32_t aboveAlpha, uint32_t* target, int count) {
    using Words = typename Lanes<lanes>::Words;
    using Halves = typename Lanes<lanes>::Halves;
    using Bytes [[gnu::vector_size(4 * lanes)]] = uint8_t;
    for (; count >= lanes; count -= lanes, below += lanes, above += lanes, target += lanes) {
        Prefetch(above), Prefetch(target, true);  // the target is usually the same image as `below`
        Words a, b;
        std::memcpy(&a, below, sizeof a), std::memcpy(&b, above, sizeof b);
        a |= belowAlpha, b |= aboveAlpha;
        const Words alpha = b >> 24;
        const Halves weights = Halves(alpha | alpha << 16);
        if constexpr (Type == BlendType::Add) {
            const Bytes headroom = Bytes(a ^ 0xFFFFFF), added = Bytes(b) < headroom ? Bytes(b) : headroom;
            const Halves redBlue = (Halves(added) & 0xFF) * weights >> 8, green = (Halves(added) >> 8) * Halves(alpha);
            a += Words(redBlue | (green & 0xFF00));
        } else {
            Mix(a, b, weights, Halves(alpha), [](const Halves& x, Halves& y) {
                if constexpr (Type == BlendType::Multiply) y = x * y >> 8;
            });
        }
        std::memcpy(target, &a, sizeof a);
    }
    FilterRow(rule, below, belowAlpha, above, aboveAlpha, target, count);
}

// ---- Individual filters ----

Result<void> Run(const FilterWork& work, const Mono& f) {
    return f.blue || f.red || work.premultiplied ? FilterColors(work, MonoRule(f))
                                                 : FilterPixels(work, PackedGray(), Cheap);
}
Result<void> Run(const FilterWork& work, const BrightClip& f) {
    return FilterPixels(work, ClipRule(f, work.premultiplied), Moderate, &work.target);
}
Result<void> Run(const FilterWork& work, const BrightnessScale& f) {
    return FilterColors(work, BrightnessScaleRule(f));
}
Result<void> Run(const FilterWork& work, const Hsb& f) { return FilterColors(work, HsbRule(f), Expensive); }
Result<void> Run(const FilterWork& work, const Invert&) {
    return work.premultiplied ? FilterColors(work, InvertRule()) : FilterPixels(work, PackedInvert(), Cheap);
}
Result<void> Run(const FilterWork& work, const TableRule& rule) {
    return work.premultiplied ? FilterColors(work, rule) : LookUpPixels(work, rule);
}
Result<void> Run(const FilterWork& work, const Level& f) { return Run(work, TableRule(f)); }
Result<void> Run(const FilterWork& work, const FloatColorScale& f) { return Run(work, TableRule(f)); }
Result<void> Run(const FilterWork& work, const TwoColor& f) { return FilterColors(work, TwoColorRule(f)); }
Result<void> Run(const FilterWork& work, const GradientMap& f) {
    return FilterColors(work, GradientRule(f, *work.second));
}
Result<void> Run(const FilterWork& work, const Replacement& f) {
    return FilterPixels(work, ReplacementRule(f, work.premultiplied));
}
Result<void> Run(const FilterWork& work, const PremultipliedAlpha&) {
    return FilterPixels(work, PackedPremultiply(), Cheap);
}
Result<void> Run(const FilterWork& work, const InterpolatedAlpha&) { return FilterPixels(work, InterpolateRule()); }
Result<void> Run(const FilterWork&, const SSAO&) {
    return Error{"The SSAO filter needs a depth buffer, which only 3D drawing on the GPU provides"};
}
Result<void> Run(const FilterWork& work, const MixChannels& f) {
    return FilterPixels(work, MixRule{f.from}, Moderate, work.second);
}

template <BlendType Type>
Result<void> BlendAs(const FilterWork& work, int ratio) {
    const BlendRule<Type> rule = {BlendWeight(ratio)};
    if constexpr (Type == BlendType::Normal || Type == BlendType::Multiply || Type == BlendType::Add)
        if (!work.premultiplied && ratio >= 255)
            return FilterPixels(work, rule, Type == BlendType::Multiply ? Fair : Cheap, work.second,
                                VersionsByWidth<BlendRow<Type, 4>, BlendRow<Type, 8>, BlendRow<Type, 16>>);
    const PixelCost cost = Type == BlendType::SoftLight ? Expensive : Moderate;
    return work.premultiplied ? FilterPixels(work, PremultipliedBlendRule<Type>{rule}, cost, work.second)
                              : FilterPixels(work, rule, cost, work.second);
}
Result<void> Run(const FilterWork& work, const BlendOver& f) {
    using enum BlendType;
    switch (f.type) {
        case Normal: return BlendAs<Normal>(work, f.ratio);
        case Multiply: return BlendAs<Multiply>(work, f.ratio);
        case Difference: return BlendAs<Difference>(work, f.ratio);
        case Add: return BlendAs<Add>(work, f.ratio);
        case Screen: return BlendAs<Screen>(work, f.ratio);
        case Overlay: return BlendAs<Overlay>(work, f.ratio);
        case Dodge: return BlendAs<Dodge>(work, f.ratio);
        case Burn: return BlendAs<Burn>(work, f.ratio);
        case Darken: return BlendAs<Darken>(work, f.ratio);
        case Lighten: return BlendAs<Lighten>(work, f.ratio);
        case SoftLight: return BlendAs<SoftLight>(work, f.ratio);
        case HardLight: return BlendAs<HardLight>(work, f.ratio);
        case Exclusion: return BlendAs<Exclusion>(work, f.ratio);
        case NormalWithAlpha: return BlendAs<NormalWithAlpha>(work, f.ratio);
        case AddWithAlpha: return BlendAs<AddWithAlpha>(work, f.ratio);
        case MultiplyAlphaOnly: return BlendAs<MultiplyAlphaOnly>(work, f.ratio);
    }
    return {};
}

Result<void> Run(const FilterWork& work, const DownScale& f) { return Average(work, GetDivisor(f)); }
Result<void> Run(FilterWork work, const Gauss& f) {
    work.source = work.source.Part(work.target.Bounds());  // the blur clamps at the edges of the output area
    return Blur(work, MakeGaussWeights(f));
}

// These filters can produce just the part of their result that starts at `corner`.
Result<void> Run(const FilterWork& work, const Bicubic& f, Point corner) {
    return Scale(work, Kernel::Cubic, f.size, corner);
}
Result<void> Run(const FilterWork& work, const Lanczos3& f, Point corner) {
    return Scale(work, Kernel::Lanczos, f.size, corner);
}
Result<void> Run(const FilterWork& work, const YuvToRgb& f, Point corner) { return ConvertPlanes(work, f, corner); }

// ---- Traits ----

FilterTraits Traits(const auto&) { return {}; }
FilterTraits Traits(const Gauss&) { return {.readsNeighbours = true}; }
FilterTraits Traits(const DownScale&) { return {.readsNeighbours = true}; }
FilterTraits Traits(const BrightClip& f) { return {.keepsPixels = !f.fill}; }
FilterTraits Traits(const GradientMap&) { return {.needsSecond = true}; }
FilterTraits Traits(const YuvToRgb&) { return {.planes = true, .readsNeighbours = true}; }
FilterTraits Traits(const Bicubic&) { return {.readsNeighbours = true, .resizes = true}; }
FilterTraits Traits(const Lanczos3&) { return {.readsNeighbours = true, .resizes = true}; }
FilterTraits Traits(const SSAO&) { return {.readsNeighbours = true}; }
FilterTraits Traits(const BlendOver&) { return {.needsSecond = true, .scalesSecond = true}; }
FilterTraits Traits(const MixChannels&) { return {.needsSecond = true, .scalesSecond = true}; }

// ---- Support for all pixel formats ----

const Error NoMemory = {"Not enough memory for the image"}, NoColors = {"The image's pixel format can't be filtered"};

bool HasColors(const ColorFormat& format) {
    const bool isPacked = format.bitsPerPixel == 4;  // two pixels per byte
    return format.blockType || (!isPacked && (!format.channelCount || format.channelCount > 2));
}
bool IsRGB32(const ColorFormat& format) { return format.SameLayout(ARGB32) || format.SameLayout(XRGB32); }

bool CoincidesWith(const ImageView& target, const ImageView& image) {
    return target.pixels == image.pixels && target.pitch == image.pitch;
}
bool Overlap(const ImageView& one, const ImageView& other) {
    const auto end = [](const ImageView& image) {
        return std::max(image.Row(0), image.Row(image.height - 1)) +
               ptrdiff_t(image.width) * image.format.bytesPerPixel;
    };
    const auto begin = [](const ImageView& image) { return std::min(image.Row(0), image.Row(image.height - 1)); };
    return begin(one) < end(other) && begin(other) < end(one);
}

Result<void> ScaleFloats(const ImageView& source, ImageView target, const FloatColorScale& filter, bool premultiplied) {
    const auto& [scale, offset] = filter;
    for (int y = 0; y < target.height; ++y)
        for (int x = 0; x < target.width; ++x) {
            const ColorF c = *GetPixelF(source, {x, y});
            const float alpha = c.alpha * scale.alpha + offset.alpha;
            const float oldAlpha = premultiplied ? std::max(c.alpha, 1e-6f) : 1, newAlpha = premultiplied ? alpha : 1;
            const auto channel = [&](float value, float scale, float offset) {
                return (value / oldAlpha * scale + offset) * newAlpha;
            };
            SetPixel(target, {x, y},
                     {channel(c.red, scale.red, offset.red), channel(c.green, scale.green, offset.green),
                      channel(c.blue, scale.blue, offset.blue), alpha});
        }
    return {};
}

// Filters into an ARGB32 or XRGB32 target. Inputs other than YUV planes are converted to such a format first.
Result<void> FilterRGB32(const ImageView& source, const ImageView& target, const ImageFilter& filter,
                         const ImageView* second, bool premultiplied) {
    const FilterTraits traits = TraitsOf(filter);
    const bool planes = traits.planes && second;
    Image copies[2];
    const auto prepare = [&](const ImageView& image, Image& copy) -> ImageView {
        // Copy an input that overlaps the target, unless each pixel is only read just before it is overwritten.
        const bool canReadInPlace =
            !Overlap(target, image) || (!traits.readsNeighbours && CoincidesWith(target, image));
        if (canReadInPlace && (planes || IsRGB32(image.format))) return image;
        return copy = planes ? CloneImage(image) : ConvertedCopy(image, ARGB32);
    };
    const ImageView first = prepare(source, copies[0]), other = second ? prepare(*second, copies[1]) : ImageView();
    if (!first.pixels || (second && !other.pixels)) return NoMemory;
    return RunFilter({first, target, second ? &other : nullptr, premultiplied}, filter);
}

}  // namespace

FilterTraits TraitsOf(const ImageFilter& filter) {
    return std::visit([](const auto& f) { return Traits(f); }, filter);
}

Size GetFilteredSize(const ImageFilter& filter, Size source) {
    if (const auto* smaller = std::get_if<DownScale>(&filter)) {
        const int divisor = GetDivisor(*smaller);
        return {source.width / divisor, source.height / divisor};
    }
    if (const auto* planes = std::get_if<YuvToRgb>(&filter); planes && planes->rightAlpha)
        return {source.width / 2, source.height};
    if (const auto* scaled = std::get_if<Bicubic>(&filter)) return scaled->size;
    if (const auto* scaled = std::get_if<Lanczos3>(&filter)) return scaled->size;
    return source;
}

Result<void> CheckFilter(const ImageFilter& filter, Size source, std::optional<Size> second) {
    const auto* blend = std::get_if<BlendOver>(&filter);
    const auto* mix = std::get_if<MixChannels>(&filter);
    const FilterTraits traits = TraitsOf(filter);
    const bool planes = traits.planes && second;
    if ((traits.needsSecond || planes) && (!second || second->width <= 0 || second->height <= 0))
        return Error{"The filter needs a second image"};
    if (planes && (CountHalvings(source.width, second->width) < 0 || CountHalvings(source.height, second->height) < 0))
        return Error{"The chroma plane must be the same size as the luma plane, or a half or a quarter of it"};
    if (blend && (blend->type > BlendType::MultiplyAlphaOnly || uint8_t(blend->type) == 1))
        return Error{"Invalid blend type"};
    if (mix && std::ranges::any_of(mix->from, [](int channel) { return channel < 0 || channel > 7; }))
        return Error{"Channel numbers must be from 0 to 7"};
    const Size size = GetFilteredSize(filter, source);
    if (traits.resizes && (size.width <= 0 || size.height <= 0)) return Error{"The scaled size must be positive"};
    return {};
}

Result<void> RunFilter(FilterWork work, const ImageFilter& filter, Point corner) {
    const Size sourceSize = {work.source.width, work.source.height};
    Image scaledSecond;
    if (TraitsOf(filter).scalesSecond && Size{work.second->width, work.second->height} != sourceSize) {
        scaledSecond = MakeImage(work.target.width, work.target.height, ARGB32);
        if (!scaledSecond) return NoMemory;
        const auto done = Scale({*work.second, scaledSecond, nullptr, work.premultiplied}, Kernel::Linear, sourceSize);
        if (!done) return done;
        work.second = &scaledSecond;
    }
    return std::visit(
        [&](const auto& f) {
            if constexpr (requires { Run(work, f, corner); })
                return Run(work, f, corner);
            else
                return Run(work, f);
        },
        filter);
}

Result<void> FilterImage(const ImageView& source, ImageView& target, const ImageFilter& filter, const ImageView* second,
                         bool premultiplied) {
    const Size sourceSize = {source.width, source.height};
    const auto possible =
        CheckFilter(filter, sourceSize, second ? std::optional(Size{second->width, second->height}) : std::nullopt);
    if (!possible) return possible;
    const bool planes = TraitsOf(filter).planes && second;
    const auto isReadable = [planes](const ImageView& image, int planeBytes) {  // planes are read without conversion
        return planes ? !image.format.blockType && image.format.bytesPerPixel >= planeBytes : HasColors(image.format);
    };
    if (target.format.blockType || !HasColors(target.format) || !isReadable(source, 1) ||
        (second && !isReadable(*second, 2)))
        return NoColors;
    const Size size = GetFilteredSize(filter, sourceSize);
    const ImageView targetPart = target.Part({0, 0, size.width, size.height});
    if (!targetPart.width || !targetPart.height || !source.width || !source.height) return {};

    const auto* scale = std::get_if<FloatColorScale>(&filter);
    if (scale && (source.format.floatChannels || target.format.floatChannels) && !source.format.blockType) {
        const Image copy = Overlap(targetPart, source) ? CloneImage(source) : Image();
        return ScaleFloats(copy ? copy : source, targetPart, *scale, premultiplied);
    }
    if (IsRGB32(target.format)) return FilterRGB32(source, targetPart, filter, second, premultiplied);
    const Image result = ConvertedCopy(targetPart, ARGB32);  // the filter may leave some pixels unchanged
    if (!result) return NoMemory;
    const auto done = FilterRGB32(source, result, filter, second, premultiplied);
    return !done || CopyImage(result, target) ? done : NoMemory;
}

// ---- Rule parameters ----

MonoRule::MonoRule(const Mono& mono) {
    const float toBlue = std::clamp(float(mono.blue) / 510, -0.5f, 0.5f),
                toRed = std::clamp(float(mono.red) / 510, -0.5f, 0.5f);
    red = int(toRed * 1.402f * 255 * 4096);
    green = int((toBlue * 0.34414f - toRed * 0.71414f) * 255 * 4096);
    blue = int(toBlue * 1.772f * 255 * 4096);
}

ClipRule::ClipRule(const BrightClip& clip, bool premultiplied)
    : fills(clip.fill.has_value()), fill(ToFilterPixel(clip.fill.value_or(Color()))), premultiplied(premultiplied) {
    const int threshold = std::clamp(clip.threshold, 0, 255) * 4096;
    minLuma = clip.above ? threshold + 1 : 0;
    maxLuma = clip.above ? 255 * 4096 : threshold - 1;
    if (premultiplied) fill = Premultiplied(fill);
}

TableRule::TableRule(const Level& level) {
    const auto clampByte = [](int value) { return std::clamp(value, 0, 255); };
    const int high = clampByte(level.maximum), low = std::min(clampByte(level.minimum), high), range = high - low;
    const int outputHigh = clampByte(level.outputMaximum),
              outputLow = std::min(clampByte(level.outputMinimum), outputHigh);
    const float gamma = std::max(float(level.gamma) / 100, 0.001f);
    const auto applyGamma = [gamma](int i) { return std::min(255, int(std::pow(float(i) / 255, 1 / gamma) * 255)); };
    for (int c = 0; c < 256; ++c) {
        const int position = range ? (c - low) * 256 / range : c < low ? 0 : 255;
        tables[0][size_t(c)] =
            uint8_t((applyGamma(std::clamp(position, 0, 255)) * (outputHigh - outputLow) + outputLow * 256) >> 8);
        tables[3][size_t(c)] = uint8_t(c);
    }
    tables[1] = tables[2] = tables[0];
}

TableRule::TableRule(const FloatColorScale& filter) {
    const auto& [scale, offset] = filter;
    const float scales[] = {scale.blue, scale.green, scale.red, scale.alpha};
    const float offsets[] = {offset.blue, offset.green, offset.red, offset.alpha};
    for (size_t i = 0; i < 4; ++i)
        for (size_t c = 0; c < 256; ++c) {
            const float value = float(c) * scales[i] + offsets[i] * 255;
            tables[i][c] = value >= 255 ? 255 : value > 0 ? uint8_t(value + .5f) : 0;
        }
}

TwoColorRule::TwoColorRule(const TwoColor& filter)
    : threshold(std::clamp(filter.threshold, 0, 256) * 4096),
      dark(ToFilterPixel(filter.dark)),
      bright(ToFilterPixel(filter.bright)) {}

GradientRule::GradientRule(const GradientMap& filter, const ImageView& gradient) {
    for (int i = 0; i < 256; ++i)
        colors[size_t(i)] =
            gradient.Row<uint32_t>(0)[GradientColumn(filter.reverse, i, gradient.width)] | MissingAlpha(gradient);
}

ReplacementRule::ReplacementRule(const Replacement& filter, bool premultiplied)
    : find(ToFilterPixel(filter.find)), replacement(ToFilterPixel(filter.replacement)), premultiplied(premultiplied) {
    if (premultiplied) replacement = Premultiplied(replacement);
}

HsbRule::HsbRule(const Hsb& hsb) {
    const auto normalized = [](int value) { return std::clamp(float(value) * 100 / 255 / 100, -1.0f, 1.0f); };
    const float turn = float(hsb.hue) / 360, strength = normalized(hsb.saturation);
    hueWeight = !hsb.absoluteHue;
    hue = int((hsb.absoluteHue ? std::clamp(turn, 0.0f, 1.0f) : std::clamp(turn, -0.5f, 0.5f)) * 6 * 256) % 1536;
    saturation = int((strength > 0 ? strength * 5 : strength) * 256) + 256;
    brightness = int(normalized(hsb.brightness) * 256);
}

BrightnessScaleRule::BrightnessScaleRule(const BrightnessScale& filter) : low(std::clamp(filter.low, 0, 254)) {
    const int high = std::clamp(filter.high, 1, 255);
    scale = 0xFF000 / (high == low ? 1 : high - low);
}

const std::array<uint8_t, 65536>& GetSoftLightTable() {
    static const auto table = [] {
        std::array<uint8_t, 65536> values;
        for (int a = 0; a < 256; ++a)
            for (int b = 0; b < 256; ++b) {
                const float gamma = b < 128 ? 2 * (1 - float(b) / 255) : 0.5f / (float(b) / 255);
                values[size_t(a << 8 | b)] = uint8_t(std::clamp(int(255 * std::pow(float(a) / 255, gamma)), 0, 255));
            }
        return values;
    }();
    return table;
}

}  // namespace library
