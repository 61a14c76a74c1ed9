#include "software/pixel_areas.h"

#include <cstring>
#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace DoRir {

namespace {

// Some pixels, worked on together: as words, or as 16-bit halves when products of two bytes are enough.
template <int count>
struct Lanes;
template <>
struct Lanes<4> {
    using Words [[gnu::vector_size(16)]] = uint32_t;
    using Halves [[gnu::vector_size(16)]] = uint16_t;
};
template <>
struct Lanes<8> {
    using Words [[gnu::vector_size(32)]] = uint32_t;
    using Halves [[gnu::vector_size(32)]] = uint16_t;
};
template <>
struct Lanes<16> {
    using Words [[gnu::vector_size(64)]] = uint32_t;
    using Halves [[gnu::vector_size(64)]] = uint16_t;
};

// Whether a group of pixels is empty or opaque throughout, as most of a sprite is.
enum class Alphas { Empty, Opaque, Mixed };
template <int count>
Alphas AlphasOf(const uint32_t* pixels) {
    uint32_t any = 0, all = ~0u;
    for (int i = 0; i < count; ++i) any |= pixels[i], all &= pixels[i];
    return any >> 24 == 0 ? Alphas::Empty : all >> 24 == 255 ? Alphas::Opaque : Alphas::Mixed;
}
#ifdef __x86_64__
template <>
[[gnu::target("avx2")]] inline Alphas AlphasOf<8>(const uint32_t* pixels) {
    const __m256i alpha = _mm256_set1_epi32(int(0xFF000000));
    const __m256i group = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(pixels));
    if (_mm256_testz_si256(group, alpha)) return Alphas::Empty;
    return _mm256_testc_si256(group, alpha) ? Alphas::Opaque : Alphas::Mixed;
}
template <>
[[gnu::target("arch=x86-64-v4")]] inline Alphas AlphasOf<16>(const uint32_t* pixels) {
    const __m512i alpha = _mm512_set1_epi32(int(0xFF000000)), group = _mm512_loadu_si512(pixels);
    if (!_mm512_test_epi32_mask(group, alpha)) return Alphas::Empty;
    return _mm512_cmpge_epu32_mask(group, alpha) == 0xFFFF ? Alphas::Opaque : Alphas::Mixed;
}
#endif

template <class Words>
void Load(Words& words, const uint32_t* pixels) {
    std::memcpy(&words, pixels, sizeof words);
}

// old + (color - old) x weight / 256 for the three colours; the fourth byte stays. `weights` has one number in both
// halves of a pixel, `green` in the lower one.
template <class Words, class Halves>
void Mix(Words& old, const Words& color, const Halves& weights, const Halves& green) {
    const Halves s = Halves(color), d = Halves(old);
    const Halves redBlue = ((d & 0xFF) * (256 - weights) + (s & 0xFF) * weights) >> 8;
    const Halves greenRest = ((d >> 8) * (256 - green) + (s >> 8) * green) & 0xFF00;
    old = Words(redBlue | greenRest);
}

// Each draws one group of pixels.
struct Copy {
    explicit Copy(const PixelRule&) {}
    template <int count>
    void Draw(uint32_t* target, const uint32_t* source) const {
        std::memcpy(target, source, count * 4);
    }
};

struct CopyKeyed {
    uint32_t key;
    explicit CopyKeyed(const PixelRule& rule) : key(rule.keyColor) {}
    template <int count>
    void Draw(uint32_t* target, const uint32_t* source) const {
        typename Lanes<count>::Words color, old;
        Load(color, source), Load(old, target);
        color = color == key ? old : color;
        std::memcpy(target, &color, sizeof color);
    }
};

struct CopyAlpha {
    explicit CopyAlpha(const PixelRule&) {}
    template <int count>
    void Draw(uint32_t* target, const uint32_t* source) const {
        using Halves = typename Lanes<count>::Halves;
        const Alphas alphas = AlphasOf<count>(source);
        if (alphas == Alphas::Empty) return;
        typename Lanes<count>::Words color, old;
        Load(color, source);
        if (alphas == Alphas::Mixed) {
            const auto alpha = color >> 24;
            Load(old, target);
            Mix(old, color, Halves(alpha | alpha << 16), Halves(alpha));
            color = color >= 0xFF000000 ? color : old;
        }
        std::memcpy(target, &color, sizeof color);
    }
};

struct MixTexels {
    uint32_t weight;
    explicit MixTexels(const PixelRule& rule) : weight(rule.strength) {}
    template <int count>
    void Draw(uint32_t* target, const uint32_t* source) const {
        using Halves = typename Lanes<count>::Halves;
        typename Lanes<count>::Words color, old, weights = {};
        weights += weight;
        Load(color, source), Load(old, target);
        Mix(old, color, Halves(weights | weights << 16), Halves(weights));
        std::memcpy(target, &old, sizeof old);
    }
};

struct AddTexels {
    explicit AddTexels(const PixelRule&) {}
    template <int count>
    void Draw(uint32_t* target, const uint32_t* source) const {
        typename Lanes<count>::Words color, old;
        Load(color, source), Load(old, target);
        const auto sum = (color & 0xFEFEFF) + (old & 0xFEFEFF), carries = sum & 0x01010100;
        old = sum | (carries - (carries >> 8)) | ((color | old) & 0x010100);
        std::memcpy(target, &old, sizeof old);
    }
};

template <int count, class Operation>
void DrawRow(const Operation& operation, uint32_t* target, const uint32_t* source, int width) {
    for (; width >= count; width -= count, target += count, source += count)
        operation.template Draw<count>(target, source);
    if (width == 0) return;
    if constexpr (count > 4) {
        DrawRow<4>(operation, target, source, width);
    } else {
        uint32_t colors[4] = {}, pixels[4] = {};
        for (int i = 0; i < width; ++i) colors[i] = source[i], pixels[i] = target[i];
        operation.template Draw<4>(pixels, colors);
        for (int i = 0; i < width; ++i) target[i] = pixels[i];
    }
}

template <int count, class Operation>
void DrawArea(const PixelRule& rule, const PixelArea& area) {
    const Operation operation(rule);
    uint8_t* target = area.target;
    const uint8_t* source = area.source;
    const ptrdiff_t targetStep = area.targetStep, sourceStep = area.sourceStep;
    const int width = area.width;
    for (int rows = area.height; rows > 0; --rows, target += targetStep, source += sourceStep)
        DrawRow<count>(operation, reinterpret_cast<uint32_t*>(target), reinterpret_cast<const uint32_t*>(source),
                       width);
}

template <class Operation>
constexpr AreaVersions VersionsOfArea = {
    DrawArea<4, Operation>,
#ifdef __x86_64__
    VersionsOfFunction<DrawArea<8, Operation>>::Avx2,
    VersionsOfFunction<DrawArea<16, Operation>>::Avx512,
#endif
};

}  // namespace

constinit const AreaVersions CopyArea = VersionsOfArea<Copy>;
constinit const AreaVersions CopyKeyedArea = VersionsOfArea<CopyKeyed>;
constinit const AreaVersions CopyAlphaArea = VersionsOfArea<CopyAlpha>;
constinit const AreaVersions MixArea = VersionsOfArea<MixTexels>;
constinit const AreaVersions AddArea = VersionsOfArea<AddTexels>;

}  // namespace DoRir
