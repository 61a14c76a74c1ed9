// Places and sizes in pixels, also between whole ones.
#pragma once
#include <algorithm>
#include <cstdint>
#include <limits>

#include "platform/geometry.h"

namespace library {

using platform::Point;
using platform::Rect;
using platform::Size;

struct PointF {  // takes any numbers: most places are whole pixels
    float x = 0, y = 0;
    constexpr PointF() = default;
    constexpr PointF(auto x, auto y) : x(float(x)), y(float(y)) {}
    constexpr PointF(Point p) : PointF(p.x, p.y) {}
    bool operator==(const PointF&) const = default;
};
struct Flip {  // mirrored left-right, top-bottom
    bool x = false, y = false;
    bool operator==(const Flip&) const = default;
};
struct RectF : platform::RectOf<float> {  // the same
    constexpr RectF() = default;
    constexpr RectF(auto left, auto top, auto right, auto bottom)
        : RectOf{float(left), float(top), float(right), float(bottom)} {}
    constexpr RectF(const Rect& r) : RectF(r.left, r.top, r.right, r.bottom) {}
    bool operator==(const RectF&) const = default;
};

// Numbers of callers can be summed up here: what is too large for an int becomes its largest or lowest.
constexpr int CutToInt(int64_t value) {
    return int(std::clamp<int64_t>(value, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
}
constexpr Size SizeOf(const Rect& r) {
    return {CutToInt(int64_t{r.right} - r.left), CutToInt(int64_t{r.bottom} - r.top)};
}
constexpr Rect AreaAt(Point corner, Size size) {
    return {corner.x, corner.y, CutToInt(int64_t{corner.x} + size.width), CutToInt(int64_t{corner.y} + size.height)};
}

// The pixel of a place, toward zero. What lies far beyond all screens, or is no number, is cut where ints can still be
// counted from.
inline Point ToPixel(PointF p) {
    const auto cut = [](float value) { return int(value > -0x1p30f ? std::min(value, 0x1p30f) : -0x1p30f); };
    return {cut(p.x), cut(p.y)};
}

// Collapses reversed sides, then clamps into the bounds; what lies outside becomes empty.
inline void ClipRectToRect(Rect& area, const Rect& bounds) {
    area.right = std::max(area.left, area.right);
    area.bottom = std::max(area.top, area.bottom);
    area = {std::clamp(area.left, bounds.left, bounds.right), std::clamp(area.top, bounds.top, bounds.bottom),
            std::clamp(area.right, bounds.left, bounds.right), std::clamp(area.bottom, bounds.top, bounds.bottom)};
}

}  // namespace library
