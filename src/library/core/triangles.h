// Rasterises triangles into rows of pixels. All renderers fill these rows, so they draw identical shapes.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <utility>

#include "library/core/geometry.h"

namespace library {

// The rows of one triangle. Its edges run through the centres of the vertices' pixels and are computed in fixed point.
// The bottom row is excluded, so that adjacent triangles meet without overlapping.
class TriangleRows {
public:
    int top = 0, bottom = 0;  // equal if the triangle is empty

    explicit TriangleRows(std::array<Point, 3> vertices) {
        // The order of vertices with the same y doesn't matter.
        std::ranges::sort(vertices, {}, &Point::y);
        const auto [a, b, c] = vertices;
        const double x1 = double(b.x) - a.x, y1 = double(b.y) - a.y, x2 = double(c.x) - a.x, y2 = double(c.y) - a.y;
        if (x1 * y2 == x2 * y1) return;
        top = a.y, bottom = c.y;
        const Edge longEdge(a, c);
        left = right = {longEdge, longEdge};
        if (a.y == b.y) {
            const Edge other(b, c);
            (a.x < b.x ? right : left) = {other, other};
        } else if (b.y == c.y) {
            const Edge other(a, b);
            (b.x < c.x ? left : right) = {other, other};
        } else if (x2 / y2 > x1 / y1) {
            left = {{a, b}, {b, c}};
        } else {
            right = {{a, b}, {b, c, 1}};
        }
    }

    struct Span {
        int64_t first, last;  // columns, inclusive
    };
    Span At(int64_t row) const { return {left.ColumnAt(row), right.ColumnAt(row)}; }  // `row` must be in range

private:
    static constexpr int FractionBits = 18;  // stored in 64 bits, so far off-screen vertices don't overflow
    struct Edge {
        int64_t row = 0, x = 0, step = 0;
        Edge() = default;
        // `nudge` offsets the starting x, in fixed-point units.
        Edge(Point from, Point to, int nudge = 0) : row(from.y), x(PixelCenter(from) + nudge) {
            step = (PixelCenter(to) - x) / (int64_t{to.y} - from.y);
        }
        static int64_t PixelCenter(Point p) { return (int64_t{p.x} * 2 + 1) << (FractionBits - 1); }
    };
    struct Side {
        Edge upper, lower;  // two edges that meet at the middle vertex, or the same edge twice
        int64_t ColumnAt(int64_t row) const {
            const Edge& edge = row < lower.row ? upper : lower;
            return (edge.x + (row - edge.row) * edge.step) >> FractionBits;
        }
    };
    Side left, right;
};

// Calls span(area) once for each row, with the pixels that the triangles cover in it. The triangles must be adjacent.
// No pixel is drawn twice where they meet.
void RasterizeTriangles(std::span<const TriangleRows> triangles, const Rect& clip, auto span) {
    int top = clip.bottom, bottom = clip.top;
    for (const TriangleRows& triangle : triangles)
        if (triangle.top < triangle.bottom)
            top = std::min(top, triangle.top), bottom = std::max(bottom, triangle.bottom);
    for (int y = std::max(top, clip.top); y < std::min(bottom, clip.bottom); ++y) {
        int64_t first = clip.right, last = int64_t{clip.left} - 1;
        for (const TriangleRows& triangle : triangles)
            if (y >= triangle.top && y < triangle.bottom) {
                const auto [left, right] = triangle.At(y);
                if (left <= right) first = std::min(first, left), last = std::max(last, right);
            }
        first = std::max<int64_t>(first, clip.left), last = std::min<int64_t>(last, clip.right - 1);
        if (first <= last) span(Rect{int(first), y, int(last) + 1, y + 1});
    }
}

}  // namespace library
