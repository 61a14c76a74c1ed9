#include "graphics/drawing.h"

#include <algorithm>
#include <cmath>

#include "core/math.h"
#include "graphics/masks.h"
#include "graphics/state.h"
#include "window/window.h"

namespace library {

static uint8_t ToByte(int value) { return uint8_t(std::clamp(value, 0, 255)); }

DrawSettings SaveDrawSettings() { return graphics.settings; }

void RestoreDrawSettings(const DrawSettings& settings) {
    if (settings == graphics.settings) return;
    if (settings.screen != graphics.settings.screen) SelectDrawScreen(settings.screen);
    SetDrawClipRect(settings.area);
    ChangeBlendMode(settings.blend.mode, settings.blend.parameter);
    ChangeDrawBrightness(settings.bright[0], settings.bright[1], settings.bright[2]);
    ChangeDrawSampling(settings.sampling);
    if (SetBlendGraph(settings.blendGraph, settings.border, settings.range)) SetBlendGraph(0);
    SetMaskScreenEnabled(settings.masked);
}

void ResetDrawSettings() {
    RestoreDrawSettings(
        {.screen = graphics.settings.screen, .area = {0, 0, graphics.targetSize.width, graphics.targetSize.height}});
}

int SelectDrawScreen(int screen) {
    if (!graphics.backEnd) return -1;
    WaitWhileInactive();
    Graph* graph = nullptr;
    if (screen != BackScreen && screen != FrontScreen) {
        graph = LookupHandle<Graph>(screen);
        if (!graph || !graph->image->target) return -1;
    }
    if (graphics.settings.screen == FrontScreen) PresentFrame();
    graphics.settings.screen = screen;
    graphics.screenGraph = graph;
    graphics.targetSize = graph ? graph->size : graphics.screen;
    Do(graphics.backEnd->setDrawScreen, graph);
    FitMaskToTarget();
    SetDrawClipRect({0, 0, graphics.targetSize.width, graphics.targetSize.height});
    return 0;
}
int GetCurrentDrawScreen() { return graphics.settings.screen; }

void SetDrawClipRect(Rect area) {
    if (!graphics.backEnd) return;
    if (area.left > area.right) std::swap(area.left, area.right);
    if (area.top > area.bottom) std::swap(area.top, area.bottom);
    ClipRectToRect(area, {0, 0, graphics.targetSize.width, graphics.targetSize.height});
    graphics.settings.area = area;
    Do(graphics.backEnd->applyDrawArea);
}
Rect GetDrawClipRect() { return graphics.settings.area; }

template <class Value>
static void Change(Value& setting, const Value& value, int (*BackEnd::*takeOver)()) {
    if (setting == value) return;
    setting = value;
    if (graphics.backEnd) Do(graphics.backEnd->*takeOver);
}

void ChangeBlendMode(int mode, int parameter) {
    Change(graphics.settings.blend, {mode, ToByte(parameter)}, &BackEnd::updateVertexColor);
}
DrawBlendMode QueryDrawBlendMode() { return graphics.settings.blend; }

void ChangeDrawBrightness(int red, int green, int blue) {
    Change(graphics.settings.bright, {ToByte(red), ToByte(green), ToByte(blue)}, &BackEnd::updateVertexColor);
}
void ChangeDrawSampling(int mode) { Change(graphics.settings.sampling, uint8_t(mode != 0), &BackEnd::setDrawMode); }

int SetBlendGraph(int graph, int border, int range) {
    if (graph > 0 && !LookupHandle<Graph>(graph)) return -1;
    DrawSettings& settings = graphics.settings;
    settings.blendGraph = std::max(graph, 0);
    settings.border = ToByte(border);
    settings.range = ToByte(range);
    return graphics.backEnd ? Do(graphics.backEnd->setBlendGraph) : 0;
}

void ClearWholeDrawScreen() {
    if (graphics.backEnd) Do(graphics.backEnd->clearDrawScreen, nullptr);
}
void ClearDrawScreenArea(Rect area) {
    if (!graphics.backEnd) return;
    ClipRectToRect(area, {0, 0, graphics.targetSize.width, graphics.targetSize.height});
    if (!area.IsEmpty()) Do(graphics.backEnd->clearDrawScreen, &area);
}

// What every draw begins with. `draw` gets the graph as an ImageDraw; without a visible area it isn't called.
template <class Draw>
[[gnu::always_inline]] static inline int DrawGraph(int graph, bool trans, const Draw& draw) {
    if (graphics.settings.area.IsEmpty()) return 0;
    WaitWhileInactive();
    Graph* data = LookupHandle<Graph>(graph);
    if (!data) return -1;
    const Size size = data->size;
    ImageDraw image = {.graph = *data, .part = {0, 0, float(size.width), float(size.height)}, .trans = trans};
    if (graphics.settings.blendGraph > 0) image.rule = LookupHandle<Graph>(graphics.settings.blendGraph);
    if (data->image->movie >= 0 && graphics.movies.update) graphics.movies.update(data->image->movie);
    return draw(image);
}
// The same for flat shapes.
template <class Draw>
static int DrawShape(const Draw& draw) {
    if (graphics.settings.area.IsEmpty()) return 0;
    WaitWhileInactive();
    return draw();
}

static PointF ToFloat(Point p) { return {float(p.x), float(p.y)}; }
static RectF ToFloat(const Rect& r) { return {float(r.left), float(r.top), float(r.right), float(r.bottom)}; }

int RenderGraph(int x, int y, int graph, bool trans) { return RenderGraphF(float(x), float(y), graph, trans); }
int RenderGraphF(float x, float y, int graph, bool trans) {
    return DrawGraph(graph, trans, [=](ImageDraw& image) {
        return Do(graphics.backEnd->renderGraph, PointF{x, y}, image);
    });
}

static int DrawStretched(const RectF& place, int graph, bool trans) {
    return DrawGraph(graph, trans, [&](ImageDraw& image) {
        if (place.left == place.right || place.top == place.bottom) return -1;
        return Do(graphics.backEnd->renderGraphStretched, place, image);
    });
}
int RenderGraphStretched(int x1, int y1, int x2, int y2, int graph, bool trans) {
    return DrawStretched(ToFloat(Rect{x1, y1, x2, y2}), graph, trans);
}
int RenderGraphStretchedF(float x1, float y1, float x2, float y2, int graph, bool trans) {
    return DrawStretched({x1, y1, x2, y2}, graph, trans);
}

// A part of the graph, as far as the graph has it. False: it has nothing of it.
static bool TakePart(ImageDraw& image, Rect& source) {
    const Size size = image.graph.size;
    if (source.left < 0 || source.top < 0 || source.right > size.width || source.bottom > size.height) {
        ClipRectToRect(source, {0, 0, size.width, size.height});
        if (source.IsEmpty()) return false;
    }
    image.part = ToFloat(source);
    return true;
}

// Draws the area `source` of the graph where the whole area would fill `place`; reversed sides mirror.
static int DrawRegion(RectF place, const Rect source, int graph, bool trans) {
    if (source.IsEmpty()) return -1;
    return DrawGraph(graph, trans, [&](ImageDraw& image) {
        Rect seen = source;
        if (!TakePart(image, seen) || place.left == place.right || place.top == place.bottom) return 0;
        if (seen != source) {
            const RectF all = ToFloat(source), part = image.part;
            const float x = place.Width() / all.Width(), y = place.Height() / all.Height();
            place = {place.left + (part.left - all.left) * x, place.top + (part.top - all.top) * y,
                     place.left + (part.right - all.left) * x, place.top + (part.bottom - all.top) * y};
        }
        return Do(graphics.backEnd->renderGraphStretched, place, image);
    });
}

static RectF Mirrored(RectF place, Flip flip) {
    if (flip.x) std::swap(place.left, place.right);
    if (flip.y) std::swap(place.top, place.bottom);
    return place;
}

// The same at its own size: what tiles and characters do.
[[gnu::flatten]] int RenderGraphRegionF(float x, float y, Point source, Size size, int graph, bool trans, Flip flip) {
    if (flip != Flip{})
        return DrawRegion(Mirrored({x, y, x + size.width, y + size.height}, flip), AreaAt(source, size), graph, trans);
    if (size.width <= 0 || size.height <= 0) return -1;
    return DrawGraph(graph, trans, [&](ImageDraw& image) {
        Rect seen = AreaAt(source, size);
        if (!TakePart(image, seen)) return 0;
        const float right = image.part.left - float(source.x), down = image.part.top - float(source.y);
        return Do(graphics.backEnd->renderGraph, PointF{x + right, y + down}, image);
    });
}
int RenderGraphRegion(int x, int y, Point source, Size size, int graph, bool trans, Flip flip) {
    return RenderGraphRegionF(float(x), float(y), source, size, graph, trans, flip);
}
int RenderGraphRegionStretched(Rect place, Point source, Size size, int graph, bool trans) {
    return DrawRegion(ToFloat(place), AreaAt(source, size), graph, trans);
}
int RenderGraphRegionStretchedF(RectF place, Point source, Size size, int graph, bool trans) {
    return DrawRegion(place, AreaAt(source, size), graph, trans);
}

int RenderGraphQuadF(const std::array<PointF, 4>& corners, int graph, bool trans) {
    return DrawGraph(graph, trans,
                     [&](ImageDraw& image) { return Do(graphics.backEnd->renderGraphQuad, corners, image); });
}

static int DrawRotated(PointF centre, double scale, double angle, int graph, bool trans, Flip flip, bool fast) {
    return DrawGraph(graph, trans, [&](ImageDraw& image) {
        image.flip = flip;
        const BackEnd& backEnd = *graphics.backEnd;
        return Do(fast ? backEnd.renderGraphRotatedFast : backEnd.renderGraphRotated, centre, scale, angle, image);
    });
}
int RenderGraphRotatedF(float x, float y, double scale, double angle, int graph, bool trans, Flip flip) {
    return DrawRotated({x, y}, scale, angle, graph, trans, flip, false);
}

// Only what is both turned and scaled unevenly needs free corners.
static int DrawAroundPivot(PointF position, PointF pivot, PointF scale, double angle, int graph, bool trans, Flip flip,
                           bool fast) {
    Size size;
    if (GetGraphDimensions(graph, size)) return -1;
    const float width = float(size.width), height = float(size.height);
    if (angle == 0) {
        // Between two pixels the nearest one is a matter of rounding: some would be seen twice, others never.
        const bool exact = scale == PointF{1, 1} && graphics.settings.sampling == 0;
        const auto whole = [exact](float side) {
            return exact && std::abs(side - std::floor(side) - .5f) < .001f ? std::trunc(side) : side;
        };
        const float x = whole(position.x - pivot.x * scale.x), y = whole(position.y - pivot.y * scale.y);
        return DrawRegion(Mirrored({x, y, x + width * scale.x, y + height * scale.y}, flip),
                          {0, 0, size.width, size.height}, graph, trans);
    }
    float sine, cosine;
    if (fast)
        FastSinCos(float(angle), sine, cosine);
    else
        sine = std::sin(float(angle)), cosine = std::cos(float(angle));
    const auto turn = [&](float x, float y) -> PointF {
        return {position.x + x * cosine - y * sine, position.y + x * sine + y * cosine};
    };
    if (scale == PointF{1, 1})
        return DrawRotated(turn(width * .5f - pivot.x, height * .5f - pivot.y), 1, angle, graph, trans, flip, fast);

    const float left = -pivot.x * scale.x, right = (width - pivot.x) * scale.x;
    const float top = -pivot.y * scale.y, bottom = (height - pivot.y) * scale.y;
    std::array<PointF, 4> corners = {turn(left, top), turn(right, top), turn(right, bottom), turn(left, bottom)};
    if (flip.x) std::swap(corners[0], corners[1]), std::swap(corners[2], corners[3]);
    if (flip.y) std::swap(corners[0], corners[3]), std::swap(corners[1], corners[2]);
    return RenderGraphQuadF(corners, graph, trans);
}

int RenderGraphRotatedScaledXY(Point position, Point pivot, PointF scale, double angle, int graph, bool trans,
                               Flip flip) {
    return DrawAroundPivot(ToFloat(position), ToFloat(pivot), scale, angle, graph, trans, flip, false);
}
int RenderGraphRotatedScaledXYF(PointF position, PointF pivot, PointF scale, double angle, int graph, bool trans,
                                Flip flip) {
    return DrawAroundPivot(position, pivot, scale, angle, graph, trans, flip, false);
}
int RenderGraphRotatedScaledXYFast(Point position, Point pivot, PointF scale, double angle, int graph, bool trans,
                                   Flip flip) {
    return DrawAroundPivot(ToFloat(position), ToFloat(pivot), scale, angle, graph, trans, flip, true);
}
int RenderGraphRotatedScaledXYFastF(PointF position, PointF pivot, PointF scale, double angle, int graph, bool trans,
                                    Flip flip) {
    return DrawAroundPivot(position, pivot, scale, angle, graph, trans, flip, true);
}

// One copy of the graph has its middle in the middle of the area, moved by the offset; the others join it.
int RenderGraphTiledRotated(Rect area, Point offset, double scale, double angle, int graph, bool trans) {
    Size size;
    if (GetGraphDimensions(graph, size)) return -1;
    if (area.left > area.right) std::swap(area.left, area.right);
    if (area.top > area.bottom) std::swap(area.top, area.bottom);
    if (area.IsEmpty()) return 0;
    scale = std::max(scale, .0001);

    const double sine = std::sin(angle), cosine = std::cos(angle);
    const double width = size.width * scale, height = size.height * scale;
    const double centreX = (double(area.left) + area.right) / 2, centreY = (double(area.top) + area.bottom) / 2;
    const double startX = offset.x % size.width * scale - width / 2,
                 startY = offset.y % size.height * scale - height / 2;
    const DrawSettings settings = SaveDrawSettings();
    ClipRectToRect(area, settings.area);
    if (area.IsEmpty()) return 0;

    // The copies that meet the area: its corners, counted in copies.
    double left = 1e9, top = 1e9, right = -1e9, bottom = -1e9;
    for (const double x : {area.left - centreX, area.right - centreX})
        for (const double y : {area.top - centreY, area.bottom - centreY}) {
            const double column = (x * cosine + y * sine - startX) / width,
                         row = (y * cosine - x * sine - startY) / height;
            left = std::min(left, column), right = std::max(right, column);
            top = std::min(top, row), bottom = std::max(bottom, row);
        }
    left = std::floor(left), top = std::floor(top);
    if ((right - left) * (bottom - top) > 1e6) return -1;  // copies far smaller than a pixel

    SetDrawClipRect(area);
    int result = 0;
    for (double row = top; row < bottom; ++row)
        for (double column = left; column < right; ++column) {
            const auto corner = [&](double c, double r) -> PointF {
                const double x = startX + c * width, y = startY + r * height;
                return {float(centreX + x * cosine - y * sine), float(centreY + x * sine + y * cosine)};
            };
            const PointF first = corner(column, row), last = corner(column + 1, row + 1);
            result |= angle == 0 ? RenderGraphStretchedF(first.x, first.y, last.x, last.y, graph, trans)
                                 : RenderGraphQuadF({first, corner(column + 1, row), last, corner(column, row + 1)},
                                                    graph, trans);
        }
    SetDrawClipRect(settings.area);
    return result;
}

int RenderTexturedQuadList(const TexturedQuadList& list) {
    return DrawGraph(list.graph, list.trans,
                     [&](ImageDraw& image) { return Do(graphics.backEnd->renderTexturedQuadList, list, image); });
}

int RenderGraphWithBlendGraph(int x, int y, int graph, bool trans, int rule, int border, int range) {
    const DrawSettings& settings = graphics.settings;
    const int oldRule = settings.blendGraph, oldBorder = settings.border, oldRange = settings.range;
    if (SetBlendGraph(rule, border, range)) return -1;
    const int result = RenderGraph(x, y, graph, trans);
    SetBlendGraph(oldRule, oldBorder, oldRange);
    return result;
}

int RenderBaseImage(int x, int y, const ImageView& image) {
    const int graph = CreateGraphFromBaseImage(image);
    const int result = RenderGraph(x, y, graph, image.format.HasAlpha());
    DeleteHandle(graph);
    return result;
}

int RenderBox(int x1, int y1, int x2, int y2, int color, bool fill) {
    // A side so far out is never seen, and the sizes of what is left fit an int.
    const auto near = [](int side) { return std::clamp(side, -1 << 29, 1 << 29); };
    return DrawShape([=] {
        return Do(fill ? graphics.backEnd->renderFilledBox : graphics.backEnd->renderBoxFrame, near(x1), near(y1),
                  near(x2), near(y2), color);
    });
}

int RenderLine(int x1, int y1, int x2, int y2, int color, int thickness) {
    if (thickness <= 1) return DrawShape([=] { return Do(graphics.backEnd->renderLine, x1, y1, x2, y2, color); });
    if (x1 == x2 && y1 == y2) return 0;
    // Odd lines along an axis are boxes around their pixels.
    const int64_t side = thickness / 2;
    const int left = CutToInt(x1 - side), right = CutToInt(x1 - side + thickness);
    const int top = CutToInt(y1 - side), bottom = CutToInt(y1 - side + thickness);
    if (thickness % 2 && x1 == x2) return RenderBox(left, y1, right, y2, color, true);
    if (thickness % 2 && y1 == y2) return RenderBox(x1, top, x2, bottom, color, true);
    return DrawShape([=] {
        const float dx = float(int64_t{x2} - x1), dy = float(int64_t{y2} - y1);
        const float k = thickness * .5f / std::sqrt(dx * dx + dy * dy);
        const float ax = dy * k, ay = -dx * k;
        const std::array<PointF, 4> corners = {
            {{x1 + ax, y1 + ay}, {x2 + ax, y2 + ay}, {x2 - ax, y2 - ay}, {x1 - ax, y1 - ay}}};
        return Do(graphics.backEnd->renderQuad, corners, color);
    });
}

int RenderCircle(int x, int y, int radius, int color, bool fill) {
    if (radius < 0) return 0;
    return DrawShape([=] { return Do(graphics.backEnd->renderCircle, x, y, radius, color, fill); });
}
int RenderOval(int x, int y, int rx, int ry, int color, bool fill) {
    if (rx <= 0 || ry <= 0) return 0;
    return DrawShape([=] { return Do(graphics.backEnd->renderOval, x, y, rx, ry, color, fill); });
}
int RenderTriangle(const std::array<Point, 3>& corners, int color, bool fill) {
    return DrawShape([&] { return Do(graphics.backEnd->renderTriangle, corners, color, fill); });
}

}  // namespace library
