#include "library/software/pixel_areas.h"

#include <cstring>
#include <type_traits>
#include <utility>
#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "library/image/lanes.h"
#include "library/software/pixels.h"

namespace library {

namespace {

// Returns one bit per pixel, set if the pixel's masked bits equal `value`. Sprites mostly consist of long stretches of
// transparent or opaque pixels, and testing the bits avoids blending those.
template <int count>
uint32_t Matches(const uint32_t* pixels, uint32_t mask, uint32_t value) {
    uint32_t bits = 0;
    for (int i = 0; i < count; ++i) bits |= uint32_t((pixels[i] & mask) == value) << i;
    return bits;
}
template <int count>
constexpr uint32_t AllBits = (1 << count) - 1;
#ifdef __x86_64__
template <>
inline uint32_t Matches<4>(const uint32_t* pixels, uint32_t mask, uint32_t value) {
    const __m128i bits =
        _mm_and_si128(_mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels)), _mm_set1_epi32(int(mask)));
    return uint32_t(_mm_movemask_ps(_mm_castsi128_ps(_mm_cmpeq_epi32(bits, _mm_set1_epi32(int(value))))));
}
template <>
[[gnu::target("avx2")]] inline uint32_t Matches<8>(const uint32_t* pixels, uint32_t mask, uint32_t value) {
    const __m256i bits =
        _mm256_and_si256(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(pixels)), _mm256_set1_epi32(int(mask)));
    return uint32_t(_mm256_movemask_ps(_mm256_castsi256_ps(_mm256_cmpeq_epi32(bits, _mm256_set1_epi32(int(value))))));
}
template <>
[[gnu::target(AVX512)]] inline uint32_t Matches<16>(const uint32_t* pixels, uint32_t mask, uint32_t value) {
    const __m512i bits = _mm512_and_si512(_mm512_loadu_si512(pixels), _mm512_set1_epi32(int(mask)));
    return _mm512_cmpeq_epi32_mask(bits, _mm512_set1_epi32(int(value)));
}
#endif

template <class Words>
void Load(Words& words, const uint32_t* pixels) {
    std::memcpy(&words, pixels, sizeof words);
#if defined __x86_64__ && !defined __NO_INLINE__ && !defined __clang__
    asm("" : "+v"(words));  // stops the compiler from reloading from memory for each use
#endif
}

// Copies the pixels that don't match the colour key. `keys` has a bit set for each pixel that does.
template <int count>
void CopyUnkeyed(uint32_t* target, const uint32_t* source, uint32_t key, uint32_t keys) {
    typename Lanes<count>::Words color, old;
    Load(color, source);
    if (keys) {
        Load(old, target);
        color = color == key ? old : color;
    }
    std::memcpy(target, &color, sizeof color);
}
#ifdef __x86_64__
template <>
[[gnu::target(AVX512)]] inline void CopyUnkeyed<16>(uint32_t* target, const uint32_t* source, uint32_t, uint32_t keys) {
    _mm512_mask_storeu_epi32(target, __mmask16(~keys), _mm512_loadu_si512(source));
}
#endif

// Each of these operations draws one group of pixels.
struct Copy {
    static constexpr bool ReadsAll = true;
    explicit Copy(const PixelArea&) {}
    template <int count>
    void Draw(uint32_t* target, const uint32_t* source) const {
        std::memcpy(target, source, count * 4);
    }
};

struct CopyKeyed {
    static constexpr bool ReadsAll = false;
    uint32_t key;
    explicit CopyKeyed(const PixelArea& area) : key(area.keyColor) {}
    template <int count>
    void Draw(uint32_t* target, const uint32_t* source) const {
        const uint32_t keys = Matches<count>(source, ~0u, key);
        if (keys != AllBits<count>) CopyUnkeyed<count>(target, source, key, keys);
    }
};

constexpr uint32_t AlphaBits = 0xFF000000;

struct CopyAlpha {
    static constexpr bool ReadsAll = false;
    explicit CopyAlpha(const PixelArea&) {}
    template <int count>
    void Draw(uint32_t* target, const uint32_t* source) const {
        using Halves = typename Lanes<count>::Halves;
        if (Matches<count>(source, AlphaBits, 0) == AllBits<count>) return;
        typename Lanes<count>::Words color, old;
        Load(color, source);
        if (Matches<count>(source, AlphaBits, AlphaBits) != AllBits<count>) {
            const auto alpha = color >> 24;
            Load(old, target);
            Mix(old, color, Halves(alpha | alpha << 16), Halves(alpha));
            color = color >= AlphaBits ? color : old;
        }
        std::memcpy(target, &color, sizeof color);
    }
};

struct MixAlpha {
    static constexpr bool ReadsAll = false;
    uint32_t opacity;
    explicit MixAlpha(const PixelArea& area) : opacity(area.opacity) {}
    template <int count>
    void Draw(uint32_t* target, const uint32_t* source) const {
        if (Matches<count>(source, AlphaBits, 0) == AllBits<count>) return;
        typename Lanes<count>::Words color, old;
        Load(color, source), Load(old, target);
        // A vector comparison yields -1 for true, so an alpha of 255 has a weight of 256.
        const auto alpha = color >> 24, weight = (alpha - (alpha == 255)) * opacity;
        auto mixed = old & AlphaBits;
        for (const int shift : {0, 8, 16}) {
            const auto d = old >> shift & 255, s = color >> shift & 255;
            mixed |= ((d << 16) + (s - d) * weight) >> 16 << shift;
        }
        std::memcpy(target, &mixed, sizeof mixed);
    }
};

struct MixTexels {
    static constexpr bool ReadsAll = true;
    uint32_t weight;
    explicit MixTexels(const PixelArea& area) : weight(area.opacity) {}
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
    static constexpr bool ReadsAll = true;
    explicit AddTexels(const PixelArea&) {}
    template <int count>
    void Draw(uint32_t* target, const uint32_t* source) const {
        typename Lanes<count>::Words color, old;
        Load(color, source), Load(old, target);
        const auto sum = (color & 0xFEFEFF) + (old & 0xFEFEFF), carries = sum & 0x01010100;
        old = sum | (carries - (carries >> 8)) | ((color | old) & 0x010100);
        std::memcpy(target, &old, sizeof old);
    }
};

// Draws the last one to three pixels.
template <class Operation>
void DrawRest(const Operation& operation, uint32_t* target, const uint32_t* source, int width) {
    uint32_t colors[4] = {}, pixels[4] = {};
    for (int i = 0; i < width; ++i) colors[i] = source[i], pixels[i] = target[i];
    operation.template Draw<4>(pixels, colors);
    for (int i = 0; i < width; ++i) target[i] = pixels[i];
}

template <int count, class Operation>
void DrawRow(const Operation& operation, uint32_t* target, const uint32_t* source, int width) {
#ifdef __x86_64__
    if (std::is_same_v<Operation, Copy> && width >= 256) {  // the string instruction avoids reading the target first
        auto remaining = size_t(width);
        asm volatile("rep movsl" : "+D"(target), "+S"(source), "+c"(remaining) : : "memory");
        return;
    }
#endif
    constexpr int Ahead = 256;  // hardware prefetching doesn't reach far enough ahead at this speed
    for (; width >= count; width -= count, target += count, source += count) {
        __builtin_prefetch(source + Ahead);
        if (Operation::ReadsAll) __builtin_prefetch(target + Ahead, 1);
        operation.template Draw<count>(target, source);
    }
    if constexpr (count > 4) return DrawRow<4>(operation, target, source, width);
    if (width) DrawRest(operation, target, source, width);
}

// Draws tiles and small sprites one column of groups at a time, since their rows are too short for an inner loop.
template <int count, class Operation>
void DrawColumns(const Operation& operation, PixelArea area) {
    constexpr int Ahead = 64;
    const auto eachRow = [&area](auto draw) {
        uint8_t* target = area.target;
        const uint8_t* source = area.source;
        for (int rows = area.height; rows > 0; --rows, target += area.targetStep, source += area.sourceStep)
            draw(reinterpret_cast<uint32_t*>(target), reinterpret_cast<const uint32_t*>(source));
    };
    for (; area.width >= count; area.width -= count, area.target += 4 * count, area.source += 4 * count)
        eachRow([&](uint32_t* target, const uint32_t* source) {
            __builtin_prefetch(source + Ahead);
            __builtin_prefetch(target + Ahead, 1);
            operation.template Draw<count>(target, source);
        });
    if constexpr (count > 4) return DrawColumns<4>(operation, area);
    if (area.width)
        eachRow([&](uint32_t* target, const uint32_t* source) { DrawRest(operation, target, source, area.width); });
}

template <int count, class Operation>
void DrawArea(const PixelArea& area) {
    const Operation operation(area);
    if (area.width <= 64) return DrawColumns<count>(operation, area);
    int width = area.width, rows = area.height;
    if (area.targetStep == 4 * width && area.sourceStep == 4 * width) width *= std::exchange(rows, 1);  // no gaps
    uint8_t* target = area.target;
    const uint8_t* source = area.source;
    for (; rows > 0; --rows, target += area.targetStep, source += area.sourceStep)
        DrawRow<count>(operation, reinterpret_cast<uint32_t*>(target), reinterpret_cast<const uint32_t*>(source),
                       width);
}

template <class Operation>
constexpr auto VersionsOfArea =
    VersionsByWidth<DrawArea<4, Operation>, DrawArea<8, Operation>, DrawArea<16, Operation>>;

#ifdef __x86_64__
[[gnu::noinline]] void CopyNonTile(const PixelArea& area) { VersionsOfArea<Copy>[1](area); }  // keeps CopyTile small

// Copies a 16 x 16 map tile with one register per row. All rows are loaded before the first is stored, so that no load
// waits for a store.
[[gnu::target(AVX512)]] void CopyTile(const PixelArea& area) {
    constexpr int Side = 16, Ahead = 192;  // `Side` is in pixels, `Ahead` in bytes
    if (area.width != Side || area.height != Side) return CopyNonTile(area);
    __m512i rows[Side];
    const uint8_t* source = area.source;
    uint8_t* target = area.target;
    const ptrdiff_t sourceStep = area.sourceStep, targetStep = area.targetStep;
#pragma GCC unroll 16
    for (__m512i& row : rows) {
        row = _mm512_loadu_si512(source);
        __builtin_prefetch(source + Ahead);
        source += sourceStep;
    }
#pragma GCC unroll 16
    for (const __m512i& row : rows) {
        _mm512_storeu_si512(target, row);
        target += targetStep;
    }
}
constexpr Versions<DrawPixelArea> CopyVersions = {VersionsOfArea<Copy>[0], VersionsOfArea<Copy>[1], CopyTile};
#else
constexpr Versions<DrawPixelArea> CopyVersions = VersionsOfArea<Copy>;
#endif

}  // namespace

constexpr Versions<DrawPixelArea> None = {};
const PixelAreaDraws areaCopies = {{{CopyVersions, VersionsOfArea<CopyKeyed>}, {None, VersionsOfArea<CopyAlpha>}}};
const PixelAreaDraws areaMixes = {{{VersionsOfArea<MixTexels>, None}, {None, VersionsOfArea<MixAlpha>}}};
const PixelAreaDraws areaSums = {{{VersionsOfArea<AddTexels>, None}, {None, None}}};

bool IsCopy(DrawPixelArea* draw) { return draw == CopyVersions[size_t(pixelVersion)]; }

}  // namespace library
