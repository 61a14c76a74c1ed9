// Applies lookup tables to channels. A 256-byte table fits in the CPU's vector registers.
#include <algorithm>
#include <cstring>
#include <numeric>
#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "library/image/filter_work.h"

namespace library {

namespace {

// One pass over a row. The bits of `set` are set in each pixel, then the selected channels are looked up in the table.
struct Pass {
    std::array<uint8_t, 256> table;
    uint32_t channels, set;  // bit masks
};

void LookUp(const Pass& pass, const uint32_t* source, uint32_t* target, int count) {
    for (int x = 0; x < count; ++x) {
        const uint32_t pixel = source[x] | pass.set;
        uint32_t changed = 0;
        for (int shift = 0; shift < 32; shift += 8) changed |= uint32_t(pass.table[pixel >> shift & 255]) << shift;
        target[x] = (changed & pass.channels) | (pixel & ~pass.channels);
    }
}

#ifdef __x86_64__
// Looks up 64 bytes with two permutations, one for each half of the table.
__attribute__((target("avx512f,avx512bw,avx512vbmi"))) void LookUp64(const Pass& pass, const uint32_t* source,
                                                                     uint32_t* target, int count) {
    const auto* table = reinterpret_cast<const __m512i*>(pass.table.data());
    const __m512i a = _mm512_loadu_si512(table), b = _mm512_loadu_si512(table + 1), c = _mm512_loadu_si512(table + 2),
                  d = _mm512_loadu_si512(table + 3);
    const __m512i set = _mm512_set1_epi32(int(pass.set));
    const __mmask64 channels = _mm512_movepi8_mask(_mm512_set1_epi32(int(pass.channels)));
    for (int x = 0; x < count; x += 16) {
        const auto inside = __mmask16(count - x >= 16 ? 0xFFFF : (1 << (count - x)) - 1);
        const __m512i pixels = _mm512_or_si512(_mm512_maskz_loadu_epi32(inside, source + x), set);
        const __m512i low = _mm512_permutex2var_epi8(a, pixels, b), high = _mm512_permutex2var_epi8(c, pixels, d);
        const __m512i changed = _mm512_mask_blend_epi8(_mm512_movepi8_mask(pixels), low, high);
        _mm512_mask_storeu_epi32(target + x, inside, _mm512_mask_mov_epi8(pixels, channels, changed));
    }
}

// Looks up 32 bytes with 16 shuffles, one for each sixteenth of the table. An index outside that part yields 0.
__attribute__((target("avx2"))) void LookUp32(const Pass& pass, const uint32_t* source, uint32_t* target, int count) {
    __m256i parts[16];
    for (int i = 0; i < 16; ++i)
        parts[i] =
            _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(pass.table.data() + 16 * i)));
    const __m256i set = _mm256_set1_epi32(int(pass.set)), channels = _mm256_set1_epi32(int(pass.channels));
    int x = 0;
    for (; x + 8 <= count; x += 8) {
        const __m256i pixels = _mm256_or_si256(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(source + x)), set);
        __m256i changed = _mm256_setzero_si256();
        for (int i = 0; i < 16; ++i) {
            const __m256i index = _mm256_xor_si256(pixels, _mm256_set1_epi8(char(16 * i)));
            changed = _mm256_or_si256(changed,
                                      _mm256_shuffle_epi8(parts[i], _mm256_adds_epu8(index, _mm256_set1_epi8(0x70))));
        }
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(target + x), _mm256_blendv_epi8(pixels, changed, channels));
    }
    LookUp(pass, source + x, target + x, count - x);
}

const auto lookUpRow = __builtin_cpu_supports("avx512vbmi") ? LookUp64
                       : __builtin_cpu_supports("avx2")     ? LookUp32
                                                            : LookUp;
#else
constexpr auto lookUpRow = LookUp;
#endif

}  // namespace

Result<void> LookUpPixels(const FilterWork& work, const TableRule& rule) {
    // Channels with the same table share a pass. Channels with an identity table need none.
    std::vector<Pass> passes;
    std::array<uint8_t, 256> identity;
    std::iota(identity.begin(), identity.end(), uint8_t(0));
    for (size_t i = 0; i < 4; ++i) {
        const uint32_t channel = 0xFFu << 8 * i;
        const auto found = std::ranges::find(passes, rule.tables[i], &Pass::table);
        if (found != passes.end())
            found->channels |= channel;
        else if (rule.tables[i] != identity)
            passes.push_back({rule.tables[i], channel, 0});
    }
    if (passes.empty()) passes.push_back({identity, 0, 0});
    passes.front().set = MissingAlpha(work.source);

    const auto& target = work.target;
    ForRowBands(target.height, target.width, PixelCost::Cheap, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y) {
            const uint32_t* from = work.source.Row<uint32_t>(y);
            for (const Pass& pass : passes) {
                lookUpRow(pass, from, target.Row<uint32_t>(y), target.width);
                from = target.Row<uint32_t>(y);
            }
        }
    });
    return {};
}

}  // namespace library
