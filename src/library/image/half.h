// Half floats as the image formats count them: no infinities, no tiny values, cut in place of rounded.
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>

namespace DoRir {

constexpr float HalfToFloat(uint16_t half) {
    if (!half) return 0;
    return std::bit_cast<float>(uint32_t(half & 0x8000) << 16 | ((half >> 10 & 31) + 112) << 23 | (half & 0x3FF) << 13);
}

constexpr uint16_t FloatToHalf(float value) {
    const uint32_t bits = std::bit_cast<uint32_t>(value);
    const int exponent = int(bits >> 23 & 0xFF) - 112;
    if (!bits || exponent < 0) return 0;
    return uint16_t(bits >> 16 & 0x8000) | uint16_t(std::min(exponent, 31) << 10) | uint16_t(bits >> 13 & 0x3FF);
}

}  // namespace DoRir
