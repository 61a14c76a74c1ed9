// Arithmetic with fixed rules: the same picture on every machine.
#pragma once
#include <array>
#include <cmath>
#include <limits>

namespace DoRir {

// Toward zero; out of range or not a number gives the lowest int.
inline int TruncateToInt(double value) {
    return value > -2147483649.0 && value < 2147483648.0 ? int(value) : std::numeric_limits<int>::min();
}

// A table of 65536 steps for the full turn; exact beyond 10 radians.
void FastSinCos(float angle, float& sine, float& cosine);

// 4 x 4, row vectors: v x M; element [row][column].
template <class Number>
struct Matrix4Of {
    std::array<std::array<Number, 4>, 4> m = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    bool operator==(const Matrix4Of&) const = default;
};
using Matrix4 = Matrix4Of<float>;
using Matrix4D = Matrix4Of<double>;

template <class Number>
Matrix4Of<Number> MultiplyMatrix(const Matrix4Of<Number>& a, const Matrix4Of<Number>& b) {
    Matrix4Of<Number> result;
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column)
            result.m[row][column] = a.m[row][0] * b.m[0][column] + a.m[row][1] * b.m[1][column] +
                                    a.m[row][2] * b.m[2][column] + a.m[row][3] * b.m[3][column];
    return result;
}

}  // namespace DoRir
