#include <cstdlib>
#include <utility>

#include "core/curves.h"
#include "software/pixels.h"

namespace library {

void FillBox(MemoryImage& target, Rect area, uint32_t color) {
    FlatPen pen(target, color);
    if (!pen) return;
    if (area.left > area.right) std::swap(area.left, area.right);
    if (area.top > area.bottom) std::swap(area.top, area.bottom);
    pen.Box(area);
}

void DrawLine(MemoryImage& target, int x1, int y1, int x2, int y2, uint32_t color) {
    FlatPen pen(target, color);
    if (pen) WalkLine({x1, y1}, {x2, y2}, pen.clip, [&pen](Rect run) { pen.Box(run); });
}

static void DrawCurve(MemoryImage& target, const Curve& curve, bool fill, uint32_t color) {
    FlatPen pen(target, color);
    if (!pen) return;
    const auto span = [&pen](int left, int right, int y) { pen.Box({left, y, right, y + 1}); };
    fill ? WalkDisc(curve, pen.clip, span) : WalkOutline(curve, pen.clip, span);
}

void DrawCircle(MemoryImage& target, int x, int y, int radius, bool fill, uint32_t color) {
    DrawCurve(target, {x, y, radius, radius}, fill, color);
}

void DrawOval(MemoryImage& target, int x, int y, int rx, int ry, bool fill, uint32_t color) {
    if (rx && ry) DrawCurve(target, {x, y, std::abs(int64_t(rx)), std::abs(int64_t(ry))}, fill, color);
}

}  // namespace library
