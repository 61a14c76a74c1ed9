// Arithmetic with fully defined results, so that rendering is the same on every machine.
#pragma once
#include <cmath>
#include <limits>

namespace library {

// Rounds towards zero. Returns the lowest int if the value is out of range or NaN.
inline int TruncateToInt(double value) {
    return value > -2147483649.0 && value < 2147483648.0 ? int(value) : std::numeric_limits<int>::min();
}

// Uses a lookup table with 65536 steps per revolution. Angles beyond +/-10 radians are computed exactly instead.
void FastSinCos(float angle, float& sine, float& cosine);

inline void SinCos(float angle, bool fast, float& sine, float& cosine) {
    if (fast)
        FastSinCos(angle, sine, cosine);
    else
        sine = std::sin(angle), cosine = std::cos(angle);
}

}  // namespace library
