// Points, sizes and rectangles in pixels, with integer or floating-point coordinates.
#pragma once
#include <algorithm>
#include <cstdint>
#include <limits>

#include "platform/geometry.h"

namespace library {

using platform::Point;
using platform::Rect;
using platform::Size;

struct PointF {  // can be constructed from any numeric type, since most positions are integers
    float x = 0, y = 0;
    constexpr PointF() = default;
    constexpr PointF(auto x, auto y) : x(float(x)), y(float(y)) {}
    constexpr PointF(Point p) : PointF(p.x, p.y) {}
    bool operator==(const PointF&) const = default;
};
struct Flip {  // x mirrors horizontally, y vertically
    bool x = false, y = false;
    bool operator==(const Flip&) const = default;
};
struct RectF : platform::RectOf<float> {  // can be constructed from any numeric type, like PointF
    constexpr RectF() = default;
    constexpr RectF(auto left, auto top, auto right, auto bottom)
        : RectOf{float(left), float(top), float(right), float(bottom)} {}
    constexpr RectF(const Rect& r) : RectF(r.left, r.top, r.right, r.bottom) {}
    bool operator==(const RectF&) const = default;
};

// Clamps a value to the range of int. Use it to add or subtract caller-supplied coordinates without overflow.
constexpr int ClampToInt(int64_t value) {
    return int(std::clamp<int64_t>(value, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
}
constexpr Size SizeOf(const Rect& r) {
    return {ClampToInt(int64_t{r.right} - r.left), ClampToInt(int64_t{r.bottom} - r.top)};
}
constexpr Rect AreaAt(Point corner, Size size) {
    return {corner.x, corner.y, ClampToInt(int64_t{corner.x} + size.width),
            ClampToInt(int64_t{corner.y} + size.height)};
}

// Converts a position to a pixel, rounding towards zero. Coordinates are clamped to +/-2^30, which leaves headroom for
// int arithmetic. NaN becomes -2^30.
inline Point ToPixel(PointF p) {
    const auto toInt = [](float value) { return int(value > -0x1p30f ? std::min(value, 0x1p30f) : -0x1p30f); };
    return {toInt(p.x), toInt(p.y)};
}

// Clips `area` to `bounds`. The result is empty if `area` has a negative size or is entirely outside.
inline void ClipRectToRect(Rect& area, const Rect& bounds) {
    area.right = std::max(area.left, area.right);
    area.bottom = std::max(area.top, area.bottom);
    area = {std::clamp(area.left, bounds.left, bounds.right), std::clamp(area.top, bounds.top, bounds.bottom),
            std::clamp(area.right, bounds.left, bounds.right), std::clamp(area.bottom, bounds.top, bounds.bottom)};
}

}  // namespace library
