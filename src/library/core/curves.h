// The pixels of lines, circles and ovals, as runs of neighbours: every way to draw fills these and so shows the same
// shape. Only what lies in `seen` is worked out: a curve of any size costs no more than the rows that are seen of it.
#pragma once
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "library/core/geometry.h"
#include "library/core/math.h"

namespace library {

// A disc reaches as many pixels to each side of its centre as the radii say. Without any radius it is one pixel; with
// one of them 0, or below, there is nothing.
//
// An even one is a pixel narrower or lower: its right half lies one pixel further left, its lower one further up. A row
// or column that both halves would share is gone then.
struct Curve {
    int64_t x, y, rx, ry;
    bool evenWidth = false, evenHeight = false;
};

// One quarter of an outline, row by row: row(distance, inner, outer) names the pixels that lie `distance` rows and
// `inner` to `outer` columns from the centre.
//
// It is the circle of the larger radius, whose steps along the other axis count only at the smaller one's rate.
void WalkQuarter(int64_t rx, int64_t ry, auto row) {
    const bool wide = rx >= ry;
    const int64_t large = std::max(rx, ry), rate = std::min(rx, ry), limit = large * large / rate;
    int64_t major = large, minor = 0, sum = 0, near = 3 - 2 * large, far = 3 - 4 * large;
    const auto stepMinor = [&] {
        sum += rate;
        if (sum >= limit) ++minor, sum -= limit;
    };
    for (int64_t start = wide ? large : 0; major >= 0;) {
        const int64_t lastMajor = major, lastMinor = minor;
        if (near < 0) {
            // The flatter the oval, the more steps in a row move nothing. They are taken at once.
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

// The same for one row by the equation, for curves so large that walking there would take long.
inline int64_t FarthestColumn(int64_t rx, int64_t ry, int64_t distance) {
    const auto columnAt = [&](double row) {
        const double part = std::clamp(row / double(ry), 0.0, 1.0);
        return double(rx) * std::sqrt((1 - part) * (1 + part));
    };
    // A step of the walk ends half way to the next pixel; along the shorter axis its steps are smaller.
    const double flatness = double(std::min(rx, ry)) / double(std::max(rx, ry)), small = flatness * flatness / 2;
    const bool wide = rx >= ry;
    return int64_t(
        std::max(columnAt(double(distance)) + (wide ? 0.5 : small), columnAt(double(distance) - (wide ? small : 0.5))));
}

// row(y, inner, outer) for each row that is seen.
void WalkCurve(const Curve& curve, const Rect& seen, auto row) {
    constexpr int64_t LargestWalked = 4096;
    const auto [x, y, rx, ry, evenWidth, evenHeight] = curve;
    if (rx < 0 || ry < 0 || !rx != !ry || seen.IsEmpty()) return;
    const auto draw = [&](int64_t distance, int64_t inner, int64_t outer) {
        const int64_t above = y - distance, below = y + distance - evenHeight;
        if (above <= below && above >= seen.top && above < seen.bottom) row(int(above), inner, outer);
        if (above < below && below >= seen.top && below < seen.bottom) row(int(below), inner, outer);
    };
    if (!rx) return draw(0, 0, 0);
    const int64_t bottom = y + ry + 1 - evenHeight;
    if (std::min(rx, ry) == 1 && evenWidth && evenHeight) {  // a curve has no pixel there, so it is a box
        for (int64_t at = std::max<int64_t>(seen.top, y - ry); at < std::min<int64_t>(seen.bottom, bottom); ++at)
            row(int(at), 0, rx);
        return;
    }
    if (std::max(rx, ry) <= LargestWalked) return WalkQuarter(rx, ry, draw);
    for (int64_t at = std::max<int64_t>(seen.top, y - ry); at < std::min<int64_t>(seen.bottom, bottom); ++at) {
        const int64_t distance = at < y ? y - at : at - y + evenHeight, outer = FarthestColumn(rx, ry, distance);
        row(int(at), distance < ry ? std::min(outer, FarthestColumn(rx, ry, distance + 1) + 1) : 0, outer);
    }
}

// span(left, right, y), `right` left out; each row once.
void WalkDisc(const Curve& curve, const Rect& seen, auto span) {
    WalkCurve(curve, seen, [&](int y, int64_t, int64_t outer) {
        const int64_t left = std::max<int64_t>(seen.left, curve.x - outer);
        const int64_t right = std::min<int64_t>(seen.right, curve.x + outer + 1 - curve.evenWidth);
        if (left < right) span(int(left), int(right), y);
    });
}

// The pixels of one row that lie `inner` to `outer` columns from the centre.
void CutSides(const Curve& curve, const Rect& seen, int y, int64_t inner, int64_t outer, auto span) {
    const auto cut = [&](int64_t first, int64_t last) {
        const int64_t left = std::max<int64_t>(seen.left, first), right = std::min<int64_t>(seen.right, last + 1);
        if (left < right) span(int(left), int(right), y);
    };
    if (!inner) return cut(curve.x - outer, curve.x + outer - curve.evenWidth);
    cut(curve.x - outer, curve.x - inner);
    cut(curve.x + inner - curve.evenWidth, curve.x + outer - curve.evenWidth);
}

// The same for the outline, each pixel once. A thick one runs from the outline of a larger curve to that of a smaller
// one, both included, so that it is as thick as it says on the axes. A circle without a hole is a disc; an oval without
// one isn't drawn.
void WalkOutline(const Curve& curve, const Rect& seen, auto span, int64_t thickness = 1) {
    if (thickness <= 1)
        return WalkCurve(curve, seen,
                         [&](int y, int64_t inner, int64_t outer) { CutSides(curve, seen, y, inner, outer, span); });
    if (curve.rx < 0 || curve.ry < 0 || !curve.rx != !curve.ry || seen.IsEmpty()) return;
    Curve hole = curve, whole = curve;
    const int64_t outwards = thickness / 2, inwards = (thickness - 1) / 2;
    whole.rx += outwards, whole.ry += outwards, hole.rx -= inwards, hole.ry -= inwards;
    const bool hasHole = std::min(hole.rx, hole.ry) > 0;
    if (!hasHole && curve.rx != curve.ry) return;
    std::vector<int64_t> inner(size_t(seen.Height()));  // where each row's hole ends; 0: it has none
    if (hasHole) WalkCurve(hole, seen, [&](int y, int64_t first, int64_t) { inner[size_t(y - seen.top)] = first; });
    WalkCurve(whole, seen, [&](int y, int64_t, int64_t outer) {
        CutSides(whole, seen, y, inner[size_t(y - seen.top)], outer, span);
    });
}

// run(area) for pixels side by side in one row or column. The second end is left out.
void WalkLine(Point from, Point to, const Rect& seen, auto run) {
    auto [x1, y1] = from;
    auto [x2, y2] = to;
    if (seen.IsEmpty() || std::min(y1, y2) >= seen.bottom || std::min(x1, x2) >= seen.right ||
        std::max(y1, y2) < seen.top || std::max(x1, x2) < seen.left)
        return;

    // Cut first left and right, then top and bottom. The second end is put one pixel outside.
    const double dx = double(x2) - x1, dy = double(y2) - y1;
    const double xByY = dy ? dx / dy : 0, yByX = dx ? dy / dx : 0;
    const double xAtZero = x1 - y1 * xByY, yAtZero = y1 - x1 * yByX;
    const auto cut = [](int& along, int& across, int low, int high, int outside, double slope, double atZero) {
        if (along >= low && along < high) return;
        along = along < low ? low - outside : high - 1 + outside;
        across = TruncateToInt(along * slope + atZero);
    };
    cut(x1, y1, seen.left, seen.right, 0, yByX, yAtZero);
    cut(x2, y2, seen.left, seen.right, 1, yByX, yAtZero);
    cut(y1, x1, seen.top, seen.bottom, 0, xByY, xAtZero);
    cut(y2, x2, seen.top, seen.bottom, 1, xByY, xAtZero);
    x1 = std::clamp(x1, seen.left, seen.right - 1);
    y1 = std::clamp(y1, seen.top, seen.bottom - 1);
    x2 = std::clamp(x2, seen.left - 1, seen.right);
    y2 = std::clamp(y2, seen.top - 1, seen.bottom);

    const int width = std::abs(x2 - x1), height = std::abs(y2 - y1);
    const int stepX = x2 < x1 ? -1 : 1, stepY = y2 < y1 ? -1 : 1;
    const int length = std::max(width, height), rise = std::min(width, height);
    for (int i = 0, start = 0, error = length / 2; i < length; ++i) {
        error += rise;
        if (error < length && i + 1 < length) continue;
        // The steps from `start` to `i` lie side by side.
        if (width >= height) {
            const int first = x1 + stepX * start, last = x1 + stepX * i;
            if (y1 >= seen.top && y1 < seen.bottom)
                run(Rect{std::min(first, last), y1, std::max(first, last) + 1, y1 + 1});
            y1 += stepY;
        } else {
            const int first = y1 + stepY * start, last = y1 + stepY * i;
            if (x1 >= seen.left && x1 < seen.right)
                run(Rect{x1, std::min(first, last), x1 + 1, std::max(first, last) + 1});
            x1 += stepX;
        }
        start = i + 1;
        error -= length;
    }
}

}  // namespace library
