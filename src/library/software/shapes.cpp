#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>
#include <vector>

#include "core/math.h"
#include "software/pixels.h"

namespace DoRir {

namespace {

// Draws every row once, with the first span that names it: translucent discs have no darker rows.
class RowFiller {
public:
    explicit RowFiller(FlatPen& pen) : pen(pen), filled(std::max(pen.clip.Height(), 0)) {}
    void Span(int64_t y, int64_t first, int64_t last) {  // last is drawn too
        if (y < pen.clip.top || y >= pen.clip.bottom || last < pen.clip.left || first >= pen.clip.right) return;
        if (filled[size_t(y - pen.clip.top)]) return;
        filled[size_t(y - pen.clip.top)] = true;
        pen.Span(y, first, last + 1);
    }

private:
    FlatPen& pen;
    std::vector<bool> filled;
};

constexpr int LargestRadius = 1 << 24;

// The ellipse as the circle of its larger radius, whose steps along the other axis count only at the smaller one's
// rate. `major` and `minor` are the offsets from the centre.
struct OvalWalk {
    int64_t major, minor = 0, rate, limit, sum = 0, near, far;
    OvalWalk(int64_t large, int64_t small)
        : major(large), rate(small), limit(large * large / small), near(3 - 2 * large), far(3 - 4 * large) {}

    bool StepMinor() {
        sum += rate;
        if (sum < limit) return false;
        sum -= limit;
        ++minor;
        return true;
    }
    struct Change {
        bool major, minor;
    };
    Change Step() {
        if (near < 0) {
            // The flatter the oval, the more steps in a row move nothing. They are taken at once.
            const int64_t step = 4 * minor + 2, count = std::min((step - 1 - near) / step, (limit - sum - 1) / rate);
            if (count > 0) {
                sum += count * rate;
                near += count * step;
                far += count * 4 * minor;
                return {};
            }
            const bool stepped = StepMinor();
            near += 4 * minor + 2;
            far += 4 * minor;
            return {false, stepped};
        }
        --major;
        if (far >= 0) {
            near -= 4 * major;
            far += 2 - 4 * major;
            return {true, false};
        }
        const bool stepped = StepMinor();
        near += 4 * (minor - major) + 2;
        far += 4 * (minor - major) + 2;
        return {true, stepped};
    }
};

}  // namespace

void MemImgFillBox(MEMIMG& target, Rect area, uint32_t color) {
    FlatPen pen(target, color);
    if (!pen) return;
    if (area.left > area.right) std::swap(area.left, area.right);
    if (area.top > area.bottom) std::swap(area.top, area.bottom);
    pen.Box(area);
}

void MemImgDrawLine(MEMIMG& target, int x1, int y1, int x2, int y2, uint32_t color) {
    FlatPen pen(target, color);
    const Rect& clip = pen.clip;
    if (!pen || clip.IsEmpty() || std::min(y1, y2) >= clip.bottom || std::min(x1, x2) >= clip.right ||
        std::max(y1, y2) < clip.top || std::max(x1, x2) < clip.left)
        return;

    // Cut at the clip rectangle, first left and right, then top and bottom. The second end is not drawn: it is put one
    // pixel outside.
    const double dx = double(x2) - x1, dy = double(y2) - y1;
    const double xByY = dy ? dx / dy : 0, yByX = dx ? dy / dx : 0;
    const double xAtZero = x1 - y1 * xByY, yAtZero = y1 - x1 * yByX;
    const auto cut = [](int& along, int& across, int low, int high, int outside, double slope, double atZero) {
        if (along >= low && along < high) return;
        along = along < low ? low - outside : high - 1 + outside;
        across = TruncateToInt(along * slope + atZero);
    };
    cut(x1, y1, clip.left, clip.right, 0, yByX, yAtZero);
    cut(x2, y2, clip.left, clip.right, 1, yByX, yAtZero);
    cut(y1, x1, clip.top, clip.bottom, 0, xByY, xAtZero);
    cut(y2, x2, clip.top, clip.bottom, 1, xByY, xAtZero);
    x1 = std::clamp(x1, clip.left, clip.right - 1);
    y1 = std::clamp(y1, clip.top, clip.bottom - 1);
    x2 = std::clamp(x2, clip.left - 1, clip.right);
    y2 = std::clamp(y2, clip.top - 1, clip.bottom);

    const int width = std::abs(x2 - x1), height = std::abs(y2 - y1);
    const int stepX = x2 < x1 ? -1 : 1, stepY = y2 < y1 ? -1 : 1;
    if (height == 0) return pen.Span(y1, stepX > 0 ? x1 : x2 + 1, stepX > 0 ? x2 : x1 + 1);
    const bool flat = width >= height;
    const int length = std::max(width, height), rise = std::min(width, height);
    for (int i = 0, error = length / 2; i < length; ++i) {
        pen.Point(x1, y1);
        error += rise;
        const bool both = error >= length;
        if (both) error -= length;
        if (flat || both) x1 += stepX;
        if (!flat || both) y1 += stepY;
    }
}

void MemImgDrawLines(MEMIMG& target, std::span<const MemImgLine> lines) {
    for (const MemImgLine& line : lines) MemImgDrawLine(target, line.x1, line.y1, line.x2, line.y2, line.color);
}

void MemImgDrawCircle(MEMIMG& target, int centreX, int centreY, int radius, bool fill, uint32_t color) {
    FlatPen pen(target, color);
    if (!pen || radius < 0 || radius > LargestRadius) return;
    const int64_t cx = centreX, cy = centreY;
    RowFiller rows(pen);
    const auto spans = [&](int64_t up, int64_t side) {
        rows.Span(cy + up, cx - side, cx + side);
        rows.Span(cy - up, cx - side, cx + side);
    };
    const auto points = [&](int64_t up, int64_t side) {
        for (const int64_t y : {cy + up, cy - up}) pen.Point(cx - side, y), pen.Point(cx + side, y);
    };

    int64_t x = 0, y = radius, decision = 3 - 2 * y;
    const auto step = [&] {
        if (decision >= 0) {
            decision += 4 * (x - y) + 10;
            --y;
        } else {
            decision += 4 * x + 6;
        }
        ++x;
    };
    if (fill) {
        do {  // the rows far from the centre wait for their widest span
            spans(x, y);
            if (decision >= 0) spans(y, x);
            step();
        } while (y >= x && y > 0);
        return;
    }
    pen.Point(cx - y, cy), pen.Point(cx + y, cy), pen.Point(cx, cy + y), pen.Point(cx, cy - y);
    for (step(); y >= x && y > 0; step()) points(x, y), points(y, x);
}

void MemImgDrawOval(MEMIMG& target, int centreX, int centreY, int rx, int ry, bool fill, uint32_t color) {
    const int64_t cx = centreX, cy = centreY, width = std::abs(int64_t(rx)), height = std::abs(int64_t(ry));
    if (!width || !height || std::max(width, height) > LargestRadius) return;
    FlatPen pen(target, color);
    if (!pen) return;
    const bool wide = width >= height;
    OvalWalk walk(std::max(width, height), std::min(width, height));

    if (fill) {
        RowFiller rows(pen);
        const auto spans = [&](int64_t up, int64_t side) {
            rows.Span(cy - up, cx - side, cx + side);
            rows.Span(cy + up, cx - side, cx + side);
        };
        if (wide) {
            spans(0, walk.major);
            for (auto change = walk.Step(); walk.major >= 0; change = walk.Step())
                if (change.minor) spans(walk.minor, walk.major);
        } else {
            for (; walk.major >= 0; walk.Step())
                if (walk.near >= 0) spans(walk.major, walk.minor);
        }
        return;
    }
    const auto point = [&](int64_t major, int64_t minor) {
        wide ? pen.Point(cx + major, cy + minor) : pen.Point(cx + minor, cy + major);
    };
    point(-walk.major, 0), point(walk.major, 0);
    for (auto change = walk.Step(); walk.major > 0; change = walk.Step())
        if (change.major || change.minor)
            for (const int64_t major : {-walk.major, walk.major}) point(major, walk.minor), point(major, -walk.minor);
    point(0, -walk.minor), point(0, walk.minor);
}

}  // namespace DoRir
