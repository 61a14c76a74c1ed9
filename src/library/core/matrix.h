// 3D vectors and 4 x 4 matrices. Points are row vectors: `MultiplyMatrix(a, b)` applies `a` first, and the last row
// holds the translation. x points right, y up and z away from the viewer. Angles are in radians.
#pragma once
#include <array>
#include <cmath>
#include <optional>
#include <utility>

namespace library {

template <class Number>
struct VectorOf {
    Number x = 0, y = 0, z = 0;
    VectorOf operator+(const VectorOf& b) const { return {x + b.x, y + b.y, z + b.z}; }
    VectorOf operator-(const VectorOf& b) const { return {x - b.x, y - b.y, z - b.z}; }
    VectorOf operator*(Number k) const { return {x * k, y * k, z * k}; }
    bool operator==(const VectorOf&) const = default;
    template <class Other>
    explicit operator VectorOf<Other>() const {
        return {Other(x), Other(y), Other(z)};
    }
};
using Vector = VectorOf<float>;
using VectorD = VectorOf<double>;

template <class Number>
Number Dot(const VectorOf<Number>& a, const VectorOf<Number>& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
template <class Number>
VectorOf<Number> Cross(const VectorOf<Number>& a, const VectorOf<Number>& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
// Returns the unit vector, or `fallback` if `v` has (almost) zero length.
template <class Number>
VectorOf<Number> Normalize(const VectorOf<Number>& v, const VectorOf<Number>& fallback = {0, 0, 1}) {
    const Number length = std::sqrt(Dot(v, v));
    return length > Number(1e-12) ? v * (1 / length) : fallback;
}

template <class Number>
struct Matrix4Of {
    std::array<std::array<Number, 4>, 4> rows = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    bool operator==(const Matrix4Of&) const = default;
    template <class Other>
    explicit operator Matrix4Of<Other>() const {
        Matrix4Of<Other> m;
        for (int r = 0; r < 4; ++r)
            for (int c = 0; c < 4; ++c) m.rows[r][c] = Other(rows[r][c]);
        return m;
    }
};
using Matrix4 = Matrix4Of<float>;
using Matrix4D = Matrix4Of<double>;

template <class Number>
Matrix4Of<Number> MultiplyMatrix(const Matrix4Of<Number>& a, const Matrix4Of<Number>& b) {
    Matrix4Of<Number> m;
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 4; ++c)
            m.rows[r][c] = a.rows[r][0] * b.rows[0][c] + a.rows[r][1] * b.rows[1][c] + a.rows[r][2] * b.rows[2][c] +
                           a.rows[r][3] * b.rows[3][c];
    return m;
}

// Returns x, y, z and w. Pass w = 1 for a position, or w = 0 for a direction, which isn't translated.
template <class Number>
std::array<Number, 4> TransformVector(const VectorOf<Number>& v, const Matrix4Of<Number>& m, Number w = 1) {
    std::array<Number, 4> result;
    for (int c = 0; c < 4; ++c)
        result[c] = v.x * m.rows[0][c] + v.y * m.rows[1][c] + v.z * m.rows[2][c] + w * m.rows[3][c];
    return result;
}

// Returns nothing if the matrix is singular.
inline std::optional<Matrix4D> InvertMatrix(Matrix4D m) {
    Matrix4D inverse;
    for (int c = 0; c < 4; ++c) {
        int pivot = c;
        for (int r = c + 1; r < 4; ++r)
            if (std::abs(m.rows[r][c]) > std::abs(m.rows[pivot][c])) pivot = r;
        if (!(std::abs(m.rows[pivot][c]) > 0)) return {};
        std::swap(m.rows[c], m.rows[pivot]), std::swap(inverse.rows[c], inverse.rows[pivot]);
        const double k = 1 / m.rows[c][c];
        for (int i = 0; i < 4; ++i) m.rows[c][i] *= k, inverse.rows[c][i] *= k;
        for (int r = 0; r < 4; ++r) {
            if (r == c) continue;
            const double f = m.rows[r][c];
            for (int i = 0; i < 4; ++i) {
                m.rows[r][i] -= f * m.rows[c][i];
                inverse.rows[r][i] -= f * inverse.rows[c][i];
            }
        }
    }
    return inverse;
}

// Returns the view matrix of a camera at `eye` that looks at `target`.
inline Matrix4D BuildLookAtMatrix(const VectorD& eye, const VectorD& target, const VectorD& up) {
    const VectorD z = Normalize(target - eye), x = Normalize(Cross(up, z), {1, 0, 0}), y = Cross(z, x);
    return {
        {{{x.x, y.x, z.x, 0}, {x.y, y.y, z.y, 0}, {x.z, y.z, z.z, 0}, {-Dot(x, eye), -Dot(y, eye), -Dot(z, eye), 1}}}};
}

// Projection matrices. They map the visible volume to the range -1 to 1 in x and y, and 0 to 1 in z. `fieldOfView` is
// the vertical angle, and `aspect` is height / width.
inline Matrix4D BuildPerspectiveMatrix(double fieldOfView, double nearPlane, double farPlane, double aspect) {
    const double y = 1 / std::tan(fieldOfView / 2), depth = farPlane / (farPlane - nearPlane);
    return {{{{y * aspect, 0, 0, 0}, {0, y, 0, 0}, {0, 0, depth, 1}, {0, 0, -nearPlane * depth, 0}}}};
}
inline Matrix4D BuildOrthoMatrix(double height, double nearPlane, double farPlane, double aspect) {
    const double y = 2 / height, depth = 1 / (farPlane - nearPlane);
    return {{{{y * aspect, 0, 0, 0}, {0, y, 0, 0}, {0, 0, depth, 0}, {0, 0, -nearPlane * depth, 1}}}};
}

// Returns the matrix that maps projected coordinates to the pixels of a viewport centred on (x, y).
inline Matrix4D BuildViewportMatrix(double x, double y, double width, double height) {
    return {{{{width / 2, 0, 0, 0}, {0, -height / 2, 0, 0}, {0, 0, 1, 0}, {x, y, 0, 1}}}};
}

}  // namespace library
