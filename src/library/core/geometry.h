// Places and sizes in pixels. Rectangles exclude their right and bottom side.
#pragma once
#include <algorithm>
#include <cstdint>
#include <limits>

namespace library {

struct Point {
    int x = 0, y = 0;
    bool operator==(const Point&) const = default;
};
struct PointF {
    float x = 0, y = 0;
    bool operator==(const PointF&) const = default;
};
struct Size {
    int width = 0, height = 0;
    bool operator==(const Size&) const = default;
};
struct Flip {  // mirrored left-right, top-bottom
    bool x = false, y = false;
    bool operator==(const Flip&) const = default;
};

template <class Number>
struct RectOf {
    Number left = 0, top = 0, right = 0, bottom = 0;
    Number Width() const { return right - left; }
    Number Height() const { return bottom - top; }
    bool IsEmpty() const { return right <= left || bottom <= top; }
    bool operator==(const RectOf&) const = default;
};
using Rect = RectOf<int>;
using RectF = RectOf<float>;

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

// Collapses reversed sides, then clamps into the bounds; what lies outside becomes empty.
inline void ClipRectToRect(Rect& area, const Rect& bounds) {
    area.right = std::max(area.left, area.right);
    area.bottom = std::max(area.top, area.bottom);
    area = {std::clamp(area.left, bounds.left, bounds.right), std::clamp(area.top, bounds.top, bounds.bottom),
            std::clamp(area.right, bounds.left, bounds.right), std::clamp(area.bottom, bounds.top, bounds.bottom)};
}

}  // namespace library
