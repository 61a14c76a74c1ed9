#include "library/core/math.h"

#include <bit>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

namespace library {

void FastSinCos(float angle, float& sine, float& cosine) {
    constexpr uint32_t Steps = 65536;
    constexpr double FullTurn = 2 * std::numbers::pi;
    static const std::vector<float> table = [] {
        std::vector<float> t(Steps);
        for (uint32_t i = 0; i < Steps; ++i) t[i] = float(std::sin(FullTurn * i / Steps));
        return t;
    }();
    if (!(angle >= -10 && angle <= 10)) {
        sine = float(std::sin(double(angle)));
        cosine = float(std::cos(double(angle)));
        return;
    }
    // Adding 1.5 x 2^23 leaves the rounded step in the low bits of the sum.
    const auto step = std::bit_cast<uint32_t>(angle * 10430.3779296875F + 12582912.0F);
    sine = table[step % Steps];
    cosine = table[(step + Steps / 4) % Steps];
}

}  // namespace library
