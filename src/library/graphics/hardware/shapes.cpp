// Flat shapes. Curves and slanting lines are walked on the processor and come as runs of pixels, so that they look the
// same on every device.
#include <algorithm>

#include "core/curves.h"
#include "graphics/hardware/operations.h"
#include "graphics/hardware/painting.h"

namespace library::hardware {

static void AddFlat(const Vertex& flat, int left, int top, int right, int bottom) {
    AddRectangle({float(left), float(top), float(right), float(bottom)}, {flat.u, flat.v, flat.u, flat.v}, flat.color);
}

int RenderFilledBox(int x1, int y1, int x2, int y2, int color) {
    if (x1 != x2 && y1 != y2) AddFlat(BeginFlat(color), x1, y1, x2, y2);
    return 0;
}

int RenderBoxFrame(int x1, int y1, int x2, int y2, int color) {
    if (x1 == x2 || y1 == y2) return 0;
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
    const Vertex flat = BeginFlat(color);
    WalkLine({x1, y1}, {x2, y2}, CurrentDrawSettings().area,
             [&flat](const Rect& run) { AddFlat(flat, run.left, run.top, run.right, run.bottom); });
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

static int RenderCurve(const Curve& curve, int color, bool fill) {
    const Vertex flat = BeginFlat(color);
    const auto span = [&flat](int left, int right, int y) { AddFlat(flat, left, y, right, y + 1); };
    const Rect& seen = CurrentDrawSettings().area;
    fill ? WalkDisc(curve, seen, span) : WalkOutline(curve, seen, span);
    return 0;
}

int RenderCircle(int x, int y, int radius, int color, bool fill) {
    return RenderCurve({x, y, radius, radius}, color, fill);
}
int RenderOval(int x, int y, int rx, int ry, int color, bool fill) { return RenderCurve({x, y, rx, ry}, color, fill); }

}  // namespace library::hardware
