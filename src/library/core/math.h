// Arithmetic with fixed rules: the same picture on every machine.
#pragma once
#include <cmath>
#include <limits>

namespace library {

// Toward zero; out of range or not a number gives the lowest int.
inline int TruncateToInt(double value) {
    return value > -2147483649.0 && value < 2147483648.0 ? int(value) : std::numeric_limits<int>::min();
}

// A table of 65536 steps for the full turn; exact beyond 10 radians.
void FastSinCos(float angle, float& sine, float& cosine);

inline void SinCos(float angle, bool fast, float& sine, float& cosine) {
    if (fast)
        FastSinCos(angle, sine, cosine);
    else
        sine = std::sin(angle), cosine = std::cos(angle);
}

}  // namespace library
