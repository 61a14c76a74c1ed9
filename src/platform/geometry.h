// Points, sizes and rectangles in pixels. A rectangle excludes its right and bottom edges.
#pragma once

namespace platform {

struct Point {
    int x = 0, y = 0;
    bool operator==(const Point&) const = default;
};
struct Size {
    int width = 0, height = 0;
    bool operator==(const Size&) const = default;
};

template <class Number>
struct RectOf {
    Number left = 0, top = 0, right = 0, bottom = 0;
    Number Width() const { return right - left; }
    Number Height() const { return bottom - top; }
    bool IsEmpty() const { return right <= left || bottom <= top; }
    bool Contains(Point p) const {
        const auto x = Number(p.x), y = Number(p.y);
        return x >= left && x < right && y >= top && y < bottom;
    }
    bool operator==(const RectOf&) const = default;
};
using Rect = RectOf<int>;

}  // namespace platform
