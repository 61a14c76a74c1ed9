#include "library/software/pixels.h"

#include <algorithm>
#include <optional>
#include <type_traits>

#include "library/core/cpu_dispatch.h"

namespace library {

PixelDrawState drawState;
int pixelVersion = LimitPixelInstructions(2);

namespace {

// The maximum weight, and a special weight that leaves the target pixel unchanged.
constexpr uint32_t FullWeight = 256 * 256, Skip = ~0u;

// ---- Formats ----

struct Channel {
    int shift, width, tint;  // `tint` is the bit offset of this channel's factor in the packed tint
    constexpr uint32_t Of(uint32_t pixel) const { return pixel >> shift & ((1u << width) - 1); }
};

// `guards` is a mask of the bit just above each colour channel. These bits catch carries and borrows when whole pixels
// are added or subtracted.
struct Xrgb32 {
    using Pixel = uint32_t;
    static constexpr Channel blue{0, 8, 0}, green{8, 8, 8}, red{16, 8, 16}, alpha{24, 8, 0};
    static constexpr uint32_t colors = 0xFFFFFF, guards = 0x01010100;
    static constexpr int guardShift = 8;
};
struct Rgb565 {
    using Pixel = uint16_t;
    static constexpr Channel blue{0, 5, 0}, green{5, 6, 8}, red{11, 5, 16};
    static constexpr uint32_t colors = 0xFFFF, guards = 0x010820;
    static constexpr int guardShift = 5;
};

template <class Format, class Change>
constexpr uint32_t EachChannel(Change change) {
    return change(Format::blue) << Format::blue.shift | change(Format::green) << Format::green.shift |
           change(Format::red) << Format::red.shift;
}

// Converts a pixel like ToPixel and FromPixel (image/color_format.h).
template <class From, class To>
constexpr uint32_t Convert(uint32_t pixel) {
    if constexpr (std::is_same_v<From, To>) return pixel;
    const auto channel = [pixel](Channel from, Channel to) {
        const uint32_t value = from.Of(pixel), full = (1u << from.width) - 1;
        return (from.width > to.width ? value >> (from.width - to.width) : value * 255 / full) << to.shift;
    };
    return channel(From::blue, To::blue) | channel(From::green, To::green) | channel(From::red, To::red);
}

// Exact up to 255 x 255.
constexpr uint32_t DivideBy255(uint32_t product) { return (product + 1 + (product >> 8)) >> 8; }

// ---- First stage ----

enum class Texel { Index, Rgb565, Xrgb32, Argb32 };

template <class Format, Texel texel>
void PrepareRun(const PixelRule& rule, PixelRun& run, const uint8_t* texels, const uint8_t* wipeTexels, int count) {
    using Source = std::conditional_t<texel == Texel::Rgb565, Rgb565, Xrgb32>;
    using Stored = std::conditional_t<texel == Texel::Index, uint8_t, typename Source::Pixel>;
    const auto* stored = reinterpret_cast<const Stored*>(texels);
    uint32_t *colors = run.colorMemory.data(), *weights = run.weightMemory.data();
    const uint32_t keyColor = rule.keyColor, invert = rule.invert, tint = rule.tint, *palette = rule.palette;
    const bool skipsTransparent = rule.transparency.skips, alphaInColor = rule.alphaInColor;

    constexpr bool matchesTarget = texel == Texel::Xrgb32 && std::is_same_v<Format, Xrgb32>;  // needs no conversion
    if (matchesTarget && !skipsTransparent && !wipeTexels && !invert && tint == 0xFFFFFF) {
        run.colors = reinterpret_cast<const uint32_t*>(texels);
        return;
    }
    if constexpr (texel == Texel::Argb32) {
        const uint32_t full = !rule.transparency.alpha ? 0
                              : skipsTransparent       ? 255
                                                       : 256;  // alphas from this value up are opaque
        for (int i = 0; i < count; ++i) {
            uint32_t alpha = Source::alpha.Of(stored[i]);
            const bool skip = skipsTransparent && alpha == 0;
            alpha = alpha >= full ? 256 : alpha;
            colors[i] = Convert<Source, Format>(stored[i]);
            if (alphaInColor) {
                colors[i] = EachChannel<Format>([&](Channel c) { return c.Of(colors[i]) * alpha >> 8; });
                alpha = 256;
            }
            weights[i] = skip ? Skip : alpha << 8;
        }
    } else {
        for (int i = 0; i < count; ++i) {
            weights[i] = skipsTransparent && stored[i] == keyColor ? Skip : FullWeight;
            colors[i] = texel == Texel::Index ? palette[stored[i]] : Convert<Source, Format>(stored[i]);
        }
    }
    if (invert || tint != 0xFFFFFF)
        for (int i = 0; i < count; ++i)
            colors[i] = EachChannel<Format>(
                [&](Channel c) { return DivideBy255((tint >> c.tint & 255) * c.Of(colors[i] ^ invert)); });
    if (wipeTexels)
        for (int i = 0; i < count; ++i) {
            const uint32_t opacity = drawState.wipeTable[wipeTexels[i]];
            weights[i] = weights[i] == Skip || !opacity ? Skip : opacity * (weights[i] >> 8);
        }
    run.colors = colors;
    run.weights = weights;
}

// ---- Second stage ----

enum class Blending { Store, Mix, MixProduct, Multiply, Add, Subtract };

template <class Format, Blending blending>
constexpr uint32_t BlendPixel(uint32_t color, uint32_t old, uint32_t weight, uint32_t opacity, bool exactGreen) {
    constexpr bool Is32 = sizeof(typename Format::Pixel) == 4;
    constexpr uint32_t Kept = Is32 ? ~Format::colors : 0;

    if constexpr (blending == Blending::Store)
        if (weight == FullWeight) return color;
    if constexpr (blending == Blending::Store || blending == Blending::Mix || blending == Blending::MixProduct) {
        return (old & Kept) | EachChannel<Format>([&](Channel c) {
                   const uint32_t d = c.Of(old);
                   uint32_t s = c.Of(color);
                   if constexpr (blending == Blending::MixProduct) {
                       if (!Is32 && exactGreen && weight != FullWeight && c.width == 6)
                           return d + uint32_t(int32_t(((s * d >> 1) - 32 * d) * (weight >> 8) * opacity) >> 21);
                       s = s * d >> c.width;
                   }
                   if (!Is32 && blending != Blending::Store && weight == FullWeight)
                       return s < d ? d - DivideBy255(opacity * (d - s)) : d + DivideBy255(opacity * (s - d));
                   return ((d << 24) + (s - d) * (weight * opacity)) >> 24;
               });
    } else if constexpr (blending == Blending::Multiply) {
        return (old & Kept) | EachChannel<Format>([&](Channel c) {
                   return uint32_t(c.Of(color) * c.Of(old) * weight) >> (c.width + 16);
               });
    } else {
        const uint32_t amount = EachChannel<Format>([&](Channel c) {
            const uint32_t s = c.Of(color);
            if (!Is32) return DivideBy255(opacity * (s * weight >> 16));
            return weight == FullWeight ? DivideBy255(opacity * s) : s * weight * opacity >> 24;
        });
        constexpr uint32_t Guards = Format::guards, Low = Guards & Format::colors;
        if constexpr (blending == Blending::Add) {
            const uint32_t sum = (amount & Format::colors & ~Guards) + (old & Format::colors & ~Guards);
            const uint32_t carries = sum & Guards;
            return sum | (carries - (carries >> Format::guardShift)) | ((amount | old) & Low);
        }
        const uint32_t difference = (old | Guards) - (amount & ~Guards);
        const uint32_t unborrowed = difference & Guards;
        return difference & (unborrowed - (unborrowed >> Format::guardShift));
    }
}

template <class Format, Blending blending, bool weighted>
void BlendRun(const PixelRule& rule, uint8_t* target, const PixelRun& run, int count) {
    auto* pixels = reinterpret_cast<typename Format::Pixel*>(target);
    const uint32_t *colors = run.colors, *weights = run.weights, opacity = rule.opacity;
    const bool exactGreen = rule.exactGreen;
#pragma GCC ivdep
    for (int i = 0; i < count; ++i) {
        const uint32_t old = pixels[i], weight = weighted ? weights[i] : FullWeight;
        const uint32_t blended = BlendPixel<Format, blending>(colors[i], old, weight, opacity, exactGreen);
        pixels[i] = typename Format::Pixel(weighted && weight == Skip ? old : blended);
    }
}

// ---- Function selection ----

template <class Format>
struct Functions {
    using PrepareVersions = Versions<void(const PixelRule&, PixelRun&, const uint8_t*, const uint8_t*, int)>;
    using BlendVersions = std::array<Versions<void(const PixelRule&, uint8_t*, const PixelRun&, int)>, 2>;
    template <Blending blending>
    static constexpr BlendVersions PlainAndWeighted = {VersionsOf<BlendRun<Format, blending, false>>,
                                                       VersionsOf<BlendRun<Format, blending, true>>};

    static constexpr PrepareVersions prepare[] = {
        VersionsOf<PrepareRun<Format, Texel::Index>>,
        VersionsOf<PrepareRun<Format, Texel::Rgb565>>,
        VersionsOf<PrepareRun<Format, Texel::Xrgb32>>,
        VersionsOf<PrepareRun<Format, Texel::Argb32>>,
    };
    static constexpr BlendVersions blend[] = {
        PlainAndWeighted<Blending::Store>,    PlainAndWeighted<Blending::Mix>, PlainAndWeighted<Blending::MixProduct>,
        PlainAndWeighted<Blending::Multiply>, PlainAndWeighted<Blending::Add>, PlainAndWeighted<Blending::Subtract>,
    };
};

uint32_t TintOf(Ink ink) { return uint32_t(ink.tint[0] << 16 | ink.tint[1] << 8 | ink.tint[2]); }

// Chooses the blending for a textured or flat draw, using a cheaper equivalent where there is one. Returns nothing if
// the target can't be drawn into, or the ink is unsupported or has no effect.
std::optional<Blending> ChooseBlending(PixelRule& rule, const MemoryImage& target, Ink ink, bool fromPalette) {
    if (!target.data || !HasColors(target.data->pixelKind) || target.data->hasPalette || target.data->hasAlpha)
        return {};
    const uint32_t opacity = ink.opacity.value;
    rule.opacity = opacity;
    switch (ink.blend) {
        case Blend::Mix:
            if (opacity == 0) return {};
            if (opacity < 255) return Blending::Mix;
            [[fallthrough]];
        case Blend::Copy:
        case Blend::Replace: rule.opacity = 256; return Blending::Store;
        case Blend::Add: return opacity ? std::optional(Blending::Add) : std::nullopt;
        case Blend::Subtract: return opacity || fromPalette ? std::optional(Blending::Subtract) : std::nullopt;
        case Blend::Multiply: return Blending::Multiply;
        case Blend::Inverted:
            rule.invert = target.data->pixelKind == PixelKind::XRGB32 ? Xrgb32::colors : Rgb565::colors;
            return Blending::Mix;
        case Blend::Fade: return Blending::MixProduct;
        default: return {};
    }
}

template <class Format>
void SetFunctions(PixelRule& rule, Texel texel, Blending blending, bool weighted) {
    rule.prepare = Functions<Format>::prepare[int(texel)][pixelVersion];
    rule.blend = Functions<Format>::blend[int(blending)][weighted][pixelVersion];
}

}  // namespace

bool ChoosePixelRule(PixelRule& rule, const MemoryImage& target, const MemoryImage& source, Ink ink,
                     const MemoryImage* wipe, BlitKind kind) {
    if (!source.data || (wipe && (!wipe->data || wipe->data->format->bytesPerPixel != 1))) return false;
    const MemoryPixels& data = *source.data;
    std::optional<Blending> blending = ChooseBlending(rule, target, ink, data.hasPalette);
    if (!blending || !HasColors(data.pixelKind)) return false;
    if (data.hasPalette && data.pixelKind != target.data->pixelKind) return false;

    const bool is32 = target.data->pixelKind == PixelKind::XRGB32, tint = IsTinted(ink);
    rule.transparency = FindTransparency(source, ink, wipe, kind);
    rule.keyColor = data.keyColor;
    rule.palette = data.palette.data();
    rule.tint = TintOf(ink);
    if (data.hasAlpha) {
        rule.alphaInColor = !is32 && tint && !wipe && (*blending == Blending::Add || *blending == Blending::Subtract);
        rule.exactGreen = !is32 && !tint && !wipe;
    }
    if (is32 && tint && *blending == Blending::Store) blending = Blending::Mix;  // preserves the fourth byte

    const Texel texel = data.hasPalette                       ? Texel::Index
                        : data.hasAlpha                       ? Texel::Argb32
                        : data.pixelKind == PixelKind::XRGB32 ? Texel::Xrgb32
                                                              : Texel::Rgb565;
    if (source.data.get() == target.data.get()) rule.longestRun = 1;
    const bool weighted = rule.transparency.skips || rule.transparency.alpha || wipe;
    is32 ? SetFunctions<Xrgb32>(rule, texel, *blending, weighted)
         : SetFunctions<Rgb565>(rule, texel, *blending, weighted);
    return true;
}

FlatPen::FlatPen(MemoryImage& target, uint32_t color, Ink ink) : clip(GetPixelClip(target)), target(target) {
    const std::optional<Blending> blending = ChooseBlending(rule, target, ink, false);
    if (!blending) return;
    const auto setFormat = [&]<class Format>(Format) {
        SetFunctions<Format>(rule, Texel::Xrgb32, *blending, false);
        if (!IsTinted(ink)) return;
        color = (color & ~Format::colors) |
                EachChannel<Format>([&](Channel c) { return c.Of(color) * (TintOf(ink) >> c.tint & 255) >> 8; });
    };
    target.data->pixelKind == PixelKind::XRGB32 ? setFormat(Xrgb32{}) : setFormat(Rgb565{});
    run.colorMemory.fill(color ^ rule.invert);
    run.colors = run.colorMemory.data();
    fills = *blending == Blending::Store;
}

void FlatPen::Box(Rect area) {
    ClipRectToRect(area, clip);
    if (fills) return FillPixels(target, area, run.colors[0]);
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; x += LongestRun)
            rule.Blend(target.At(x, y), run, std::min(area.right - x, LongestRun));
}

void FillAreas(MemoryImage& target, std::span<const Rect> areas, uint32_t color, Ink ink) {
    FlatPen pen(target, color, ink);
    if (!pen) return;
    for (const Rect& area : areas) pen.Box(area);
}

int LimitPixelInstructions(int highest) { return pixelVersion = std::min(highest, BestVersion()); }

void SetPixelClip(Rect clip) { drawState.clip = clip; }

uint8_t GetWipeOpacity(uint8_t value) { return drawState.wipeTable[value]; }
void BuildWipeTable(Byte threshold, Byte softness) {
    const int width = softness + 1, start = threshold * (65536 / width + 256) / 256;
    for (int i = 0; i < 256; ++i) drawState.wipeTable[i] = uint8_t(std::clamp(i * 256 / width + 256 - start, 0, 255));
}

}  // namespace library
