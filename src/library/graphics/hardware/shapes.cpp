// Flat shapes. Curves and slanting lines are walked on the processor and come as runs of pixels, so that they look the
// same on every device.
#include <algorithm>
#include <vector>

#include "graphics/hardware/operations.h"
#include "graphics/hardware/painting.h"

namespace DoRir::hardware {

static void AddFlat(const Vertex& flat, int left, int top, int right, int bottom) {
    AddRectangle({float(left), float(top), float(right), float(bottom)}, {flat.u, flat.v, flat.u, flat.v}, flat.color);
}

int RenderFilledBox(int x1, int y1, int x2, int y2, int color) {
    if (x1 != x2 && y1 != y2) AddFlat(BeginFlat(color), x1, y1, x2, y2);
    return 0;
}

int RenderBoxFrame(int x1, int y1, int x2, int y2, int color) {
    if (x1 > x2) std::swap(x1, x2);
    if (y1 > y2) std::swap(y1, y2);
    const Vertex flat = BeginFlat(color);
    // No pixel twice, also when the sides touch.
    const int top = std::min(y1 + 1, y2), bottom = std::max(y2 - 1, top), left = std::min(x1 + 1, x2);
    AddFlat(flat, x1, y1, x2, top);
    AddFlat(flat, x1, bottom, x2, y2);
    AddFlat(flat, x1, top, left, bottom);
    AddFlat(flat, std::max(x2 - 1, left), top, x2, bottom);
    return 0;
}

int RenderLine(int x1, int y1, int x2, int y2, int color) {
    const int64_t dx = int64_t(x2) - x1, dy = int64_t(y2) - y1, length = std::max(std::abs(dx), std::abs(dy));
    if (!length || length > 1 << 30) return 0;
    const Vertex flat = BeginFlat(color);
    const bool wide = std::abs(dx) >= std::abs(dy), forward = (wide ? dx : dy) > 0;
    const int64_t aside = wide ? dy : dx;
    const auto offset = [=](int64_t i) {
        const int64_t doubled = 2 * i * aside + length;
        return (doubled - (doubled < 0 ? 2 * length - 1 : 0)) / (2 * length);
    };
    // Only what lies between two sides of the draw area is walked. The last pixel is left out.
    const Rect& area = CurrentDrawSettings().area;
    const int64_t start = wide ? x1 : y1, low = wide ? area.left : area.top, high = wide ? area.right : area.bottom;
    const int64_t end = std::min(length, forward ? high - start : start - low + 1);
    // Pixels that lie in one row, or column, come as one box.
    for (int64_t from = std::max<int64_t>(0, forward ? low - start : start - high + 1); from < end;) {
        int64_t to = from + 1;
        while (to < end && offset(to) == offset(from)) ++to;
        const int first = int(start + (forward ? from : 1 - to)), last = int(start + (forward ? to : 1 - from));
        const int side = int((wide ? y1 : x1) + offset(from));
        if (wide)
            AddFlat(flat, first, side, last, side + 1);
        else
            AddFlat(flat, side, first, side + 1, last);
        from = to;
    }
    return 0;
}

int RenderQuad(const std::array<PointF, 4>& corners, int color) {
    Quad quad;
    quad.fill(BeginFlat(color));
    for (int i = 0; i < 4; ++i) quad[i].x = corners[i].x, quad[i].y = corners[i].y;
    AddQuadrangle(quad);
    return 0;
}

int RenderTriangle(const std::array<Point, 3>& p, int color, bool fill) {
    if (fill) {
        const auto at = [&p](int i) { return PointF{float(p[i].x), float(p[i].y)}; };
        return RenderQuad({at(0), at(1), at(2), at(2)}, color);
    }
    for (int i = 0; i < 3; ++i) RenderLine(p[i].x, p[i].y, p[(i + 1) % 3].x, p[(i + 1) % 3].y, color);
    return 0;
}

// A quarter of the outline, as distances from the centre.
static std::vector<Point> TraceCircle(int radius) {
    std::vector<Point> trace = {{radius, 0}, {0, radius}};
    int x = 1, y = radius, d = 3 - 2 * radius;
    if (d >= 0)
        d += 10 - 4 * y--;
    else
        d += 6;
    for (; y >= x; ++x) {
        trace.insert(trace.end(), {{x, y}, {y, x}});
        if (d >= 0)
            d += 4 * (x - y--) + 10;
        else
            d += 4 * x + 6;
    }
    return trace;
}

static std::vector<Point> TraceOval(int rx, int ry) {
    // Along the longer radius inward, `side` grows from 0 to the shorter one.
    const bool wide = rx >= ry;
    const int64_t longer = wide ? rx : ry, shorter = wide ? ry : rx, unit = longer * longer / shorter;
    int64_t main = longer, side = 0, rest = 0, d1 = 3 - 2 * longer, d2 = 3 - 4 * longer;
    const auto widen = [&] {
        rest += shorter;
        if (rest >= unit) ++side, rest -= unit;
    };
    std::vector<Point> trace = {{rx, 0}, {0, ry}};
    if (longer < 2) return trace;
    widen();
    d1 = 5 - 2 * longer + 4 * side, d2 += 4 * side;
    while (main > 0) {
        trace.push_back(wide ? Point{int(main), int(side)} : Point{int(side), int(main)});
        if (d1 < 0) {
            // The flatter the oval, the more steps in a row move nothing. They are taken at once.
            const int64_t step = 4 * side + 2, count = std::min((step - 1 - d1) / step, (unit - rest - 1) / shorter);
            rest += count * shorter, d1 += count * step, d2 += count * 4 * side;
        }
        int64_t change;
        if (d1 < 0) {
            widen();
            change = 4 * side, d1 += 2 + change;
        } else if (--main, d2 < 0) {
            widen();
            change = 4 * (side - main), d1 += 2 + change, d2 += 2;
        } else {
            d1 -= 4 * main, change = 2 - 4 * main;
        }
        d2 += change;
    }
    return trace;
}

static int RenderCurve(int x, int y, std::vector<Point> trace, int color, bool fill) {
    const Vertex flat = BeginFlat(color);
    // From the centre row outward, the widest point of each row first.
    std::ranges::sort(trace, [](Point a, Point b) { return a.y != b.y ? a.y < b.y : a.x > b.x; });
    Point last = {-1, -1};
    for (const Point p : trace) {
        if (p == last || (fill && p.y == last.y)) continue;
        last = p;
        for (const int row : {y - p.y, y + p.y}) {
            if (fill) {
                AddFlat(flat, x - p.x, row, x + p.x + 1, row + 1);
            } else {
                AddFlat(flat, x - p.x, row, x - p.x + 1, row + 1);
                if (p.x) AddFlat(flat, x + p.x, row, x + p.x + 1, row + 1);
            }
            if (!p.y) break;
        }
    }
    return 0;
}

constexpr int LargestRadius = 1 << 24;

int RenderCircle(int x, int y, int radius, int color, bool fill) {
    if (radius > LargestRadius) return 0;
    return RenderCurve(x, y, TraceCircle(radius), color, fill);
}
int RenderOval(int x, int y, int rx, int ry, int color, bool fill) {
    if (std::max(rx, ry) > LargestRadius) return 0;
    return RenderCurve(x, y, TraceOval(rx, ry), color, fill);
}

}  // namespace DoRir::hardware
