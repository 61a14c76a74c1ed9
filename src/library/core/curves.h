// Rasterises lines, circles and ellipses into spans of adjacent pixels. All renderers fill these spans, so they draw
// identical shapes. Spans are clipped to `clip`, and for very large curves only the visible rows are computed.
#pragma once
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "library/core/geometry.h"
#include "library/core/math.h"

namespace library {

// An ellipse that extends `rx` and `ry` pixels to each side of its centre pixel. If both radii are 0, it is a single
// pixel. If only one is 0, or if either is negative, it is empty.
//
// `evenWidth` and `evenHeight` make it one pixel narrower or shorter, by shifting the right half one pixel left or the
// lower half one pixel up. This removes the centre column or row that the two halves would otherwise share.
struct PixelEllipse {
    int64_t x, y, rx, ry;
    bool evenWidth = false, evenHeight = false;
};

// Walks one quadrant of an outline, calling row(distance, inner, outer) for each row. The row is `distance` rows from
// the centre, and its pixels are `inner` to `outer` columns from the centre.
//
// The algorithm traces a circle of the larger radius, and scales down its steps along the other axis to fit the smaller
// radius.
void WalkQuadrant(int64_t rx, int64_t ry, auto row) {
    const bool wide = rx >= ry;
    const int64_t large = std::max(rx, ry), rate = std::min(rx, ry), limit = large * large / rate;
    // `near` and `far` are Bresenham's decision variables. The next step is along the minor axis if `near` is negative,
    // along the major axis if `far` isn't, and diagonal otherwise.
    int64_t major = large, minor = 0, sum = 0, near = 3 - 2 * large, far = 3 - 4 * large;
    const auto stepMinor = [&] {
        sum += rate;
        if (sum >= limit) ++minor, sum -= limit;
    };
    for (int64_t start = wide ? large : 0; major >= 0;) {
        const int64_t lastMajor = major, lastMinor = minor;
        if (near < 0) {
            // In a flat ellipse, many consecutive steps don't move at all. Skip them in one go.
            const int64_t step = 4 * minor + 2, idle = std::min((step - 1 - near) / step, (limit - sum - 1) / rate);
            sum += idle * rate;
            near += idle * step;
            far += idle * 4 * minor;
        }
        if (near < 0) {
            stepMinor();
            near += 4 * minor + 2;
            far += 4 * minor;
        } else if (--major; far >= 0) {
            near -= 4 * major;
            far += 2 - 4 * major;
        } else {
            stepMinor();
            near += 4 * (minor - major) + 2;
            far += 4 * (minor - major) + 2;
        }
        if (wide && (minor != lastMinor || major < 0)) {
            row(lastMinor, lastMajor, start);
            start = major;
        } else if (!wide && major != lastMajor) {
            row(lastMajor, start, lastMinor);
            start = minor;
        }
    }
}

// Computes a row's outermost column from the ellipse equation, for curves that are too large to walk quickly.
inline int64_t FarthestColumn(int64_t rx, int64_t ry, int64_t distance) {
    const auto columnAt = [&](double row) {
        const double part = std::clamp(row / double(ry), 0.0, 1.0);
        return double(rx) * std::sqrt((1 - part) * (1 + part));
    };
    // Match WalkQuadrant, which switches halfway to the next pixel and takes smaller steps along the shorter axis.
    const double flatness = double(std::min(rx, ry)) / double(std::max(rx, ry)), small = flatness * flatness / 2;
    const bool wide = rx >= ry;
    return int64_t(
        std::max(columnAt(double(distance)) + (wide ? 0.5 : small), columnAt(double(distance) - (wide ? small : 0.5))));
}

// Calls row(y, inner, outer) for each visible row.
void WalkEllipse(const PixelEllipse& ellipse, const Rect& clip, auto row) {
    constexpr int64_t MaxWalkedRadius = 4096;
    const auto [x, y, rx, ry, evenWidth, evenHeight] = ellipse;
    if (rx < 0 || ry < 0 || !rx != !ry || clip.IsEmpty()) return;
    const auto draw = [&](int64_t distance, int64_t inner, int64_t outer) {
        const int64_t above = y - distance, below = y + distance - evenHeight;
        if (above <= below && above >= clip.top && above < clip.bottom) row(int(above), inner, outer);
        if (above < below && below >= clip.top && below < clip.bottom) row(int(below), inner, outer);
    };
    if (!rx) return draw(0, 0, 0);
    const int64_t bottom = y + ry + 1 - evenHeight;
    if (std::min(rx, ry) == 1 && evenWidth && evenHeight) {  // too thin for a curve, so draw a box
        for (int64_t at = std::max<int64_t>(clip.top, y - ry); at < std::min<int64_t>(clip.bottom, bottom); ++at)
            row(int(at), 0, rx);
        return;
    }
    if (std::max(rx, ry) <= MaxWalkedRadius) return WalkQuadrant(rx, ry, draw);
    for (int64_t at = std::max<int64_t>(clip.top, y - ry); at < std::min<int64_t>(clip.bottom, bottom); ++at) {
        const int64_t distance = at < y ? y - at : at - y + evenHeight, outer = FarthestColumn(rx, ry, distance);
        row(int(at), distance < ry ? std::min(outer, FarthestColumn(rx, ry, distance + 1) + 1) : 0, outer);
    }
}

// Calls span(left, right, y) once for each row of a filled ellipse. `right` is exclusive.
void RasterizeEllipse(const PixelEllipse& ellipse, const Rect& clip, auto span) {
    WalkEllipse(ellipse, clip, [&](int y, int64_t, int64_t outer) {
        const int64_t left = std::max<int64_t>(clip.left, ellipse.x - outer);
        const int64_t right = std::min<int64_t>(clip.right, ellipse.x + outer + 1 - ellipse.evenWidth);
        if (left < right) span(int(left), int(right), y);
    });
}

// Emits the clipped spans of one row that are `inner` to `outer` columns from the centre, on both sides.
void ClipSides(const PixelEllipse& ellipse, const Rect& clip, int y, int64_t inner, int64_t outer, auto span) {
    const auto addSpan = [&](int64_t first, int64_t last) {
        const int64_t left = std::max<int64_t>(clip.left, first), right = std::min<int64_t>(clip.right, last + 1);
        if (left < right) span(int(left), int(right), y);
    };
    if (!inner) return addSpan(ellipse.x - outer, ellipse.x + outer - ellipse.evenWidth);
    addSpan(ellipse.x - outer, ellipse.x - inner);
    addSpan(ellipse.x + inner - ellipse.evenWidth, ellipse.x + outer - ellipse.evenWidth);
}

// Like RasterizeEllipse, but for the outline. Each pixel is visited once. A thick outline covers everything between a
// larger and a smaller curve, inclusive, so it is exactly `thickness` pixels thick on the axes. If that leaves no hole,
// a circle is filled and any other ellipse isn't drawn.
void RasterizeEllipseOutline(const PixelEllipse& ellipse, const Rect& clip, auto span, int64_t thickness = 1) {
    if (thickness <= 1)
        return WalkEllipse(ellipse, clip, [&](int y, int64_t inner, int64_t outer) {
            ClipSides(ellipse, clip, y, inner, outer, span);
        });
    if (ellipse.rx < 0 || ellipse.ry < 0 || !ellipse.rx != !ellipse.ry || clip.IsEmpty()) return;
    PixelEllipse hole = ellipse, larger = ellipse;
    const int64_t outwards = thickness / 2, inwards = (thickness - 1) / 2;
    larger.rx += outwards, larger.ry += outwards, hole.rx -= inwards, hole.ry -= inwards;
    const bool hasHole = std::min(hole.rx, hole.ry) > 0;
    if (!hasHole && ellipse.rx != ellipse.ry) return;
    std::vector<int64_t> inner(size_t(clip.Height()));  // per row, the column where the hole ends; 0 means no hole
    if (hasHole) WalkEllipse(hole, clip, [&](int y, int64_t first, int64_t) { inner[size_t(y - clip.top)] = first; });
    WalkEllipse(larger, clip, [&](int y, int64_t, int64_t outer) {
        ClipSides(larger, clip, y, inner[size_t(y - clip.top)], outer, span);
    });
}

// Calls span(area) for each horizontal or vertical span of a line. The end point `to` is excluded.
void RasterizeLine(Point from, Point to, const Rect& clip, auto span) {
    auto [x1, y1] = from;
    auto [x2, y2] = to;
    if (clip.IsEmpty() || std::min(y1, y2) >= clip.bottom || std::min(x1, x2) >= clip.right ||
        std::max(y1, y2) < clip.top || std::max(x1, x2) < clip.left)
        return;

    // Clip horizontally, then vertically. The excluded end point is clipped to one pixel outside `clip`.
    const double dx = double(x2) - x1, dy = double(y2) - y1;
    const double xByY = dy ? dx / dy : 0, yByX = dx ? dy / dx : 0;
    const double xAtZero = x1 - y1 * xByY, yAtZero = y1 - x1 * yByX;
    const auto clipAxis = [](int& along, int& across, int low, int high, int outside, double slope, double atZero) {
        if (along >= low && along < high) return;
        along = along < low ? low - outside : high - 1 + outside;
        across = TruncateToInt(along * slope + atZero);
    };
    clipAxis(x1, y1, clip.left, clip.right, 0, yByX, yAtZero);
    clipAxis(x2, y2, clip.left, clip.right, 1, yByX, yAtZero);
    clipAxis(y1, x1, clip.top, clip.bottom, 0, xByY, xAtZero);
    clipAxis(y2, x2, clip.top, clip.bottom, 1, xByY, xAtZero);
    x1 = std::clamp(x1, clip.left, clip.right - 1);
    y1 = std::clamp(y1, clip.top, clip.bottom - 1);
    x2 = std::clamp(x2, clip.left - 1, clip.right);
    y2 = std::clamp(y2, clip.top - 1, clip.bottom);

    const int width = std::abs(x2 - x1), height = std::abs(y2 - y1);
    const int stepX = x2 < x1 ? -1 : 1, stepY = y2 < y1 ? -1 : 1;
    const int length = std::max(width, height), rise = std::min(width, height);
    for (int i = 0, start = 0, error = length / 2; i < length; ++i) {
        error += rise;
        if (error < length && i + 1 < length) continue;
        // Steps `start` to `i` form one span.
        if (width >= height) {
            const int first = x1 + stepX * start, last = x1 + stepX * i;
            if (y1 >= clip.top && y1 < clip.bottom)
                span(Rect{std::min(first, last), y1, std::max(first, last) + 1, y1 + 1});
            y1 += stepY;
        } else {
            const int first = y1 + stepY * start, last = y1 + stepY * i;
            if (x1 >= clip.left && x1 < clip.right)
                span(Rect{x1, std::min(first, last), x1 + 1, std::max(first, last) + 1});
            x1 += stepX;
        }
        start = i + 1;
        error -= length;
    }
}

}  // namespace library
