// The calls of before on the new ones, until their last callers use these.
#pragma once
#include <string_view>

#include "core/handles.h"
#include "graphics/drawing.h"
#include "graphics/graphs.h"
#include "graphics/masks.h"
#include "graphics/screens.h"

namespace library {

struct DrawBlendMode {
    int mode = 0, parameter = 255;
    bool operator==(const DrawBlendMode&) const = default;
};
struct OldSettings : DrawSettings {
    DrawBlendMode blend;
    std::array<uint8_t, 3> bright = {255, 255, 255};
    uint8_t sampling = 0;
};
inline OldSettings oldSettings;  // blend, bright and sampling of it

inline Ink OldInk(bool trans = true) {
    const OldSettings& s = oldSettings;
    return {.blend = Blend(s.blend.mode),
            .strength = s.blend.mode ? s.blend.parameter : 255,
            .bright = {s.bright[0], s.bright[1], s.bright[2]},
            .smooth = s.sampling != 0,
            .opaque = !trans};
}

inline OldSettings SaveDrawSettings() {
    OldSettings saved = oldSettings;
    static_cast<DrawSettings&>(saved) = GetDrawSettings();
    return saved;
}
inline void RestoreDrawSettings(const OldSettings& settings) {
    oldSettings = settings;
    if (settings.screen != GetDrawSettings().screen) SetDrawScreen(settings.screen);
    SetDrawArea(settings.area);
    SetRule(settings.rule);
    SetMasked(settings.masked);
}
inline Rect OldArea(Point corner, Size size) { return AreaAt(corner, size); }
inline void ResetDrawSettings() {
    oldSettings = {};
    SetDrawArea(OldArea({}, GetGraphSize(GetDrawSettings().screen).value_or(Size{})));
    SetRule();
    SetMasked(false);
}
inline int SelectDrawScreen(int screen) {
    SetDrawScreen(screen);
    return GetDrawSettings().area.IsEmpty() ? -1 : 0;
}
inline int GetCurrentDrawScreen() { return GetDrawSettings().screen; }
inline void SetDrawClipRect(Rect area) { SetDrawArea(area); }
inline Rect GetDrawClipRect() { return GetDrawSettings().area; }
inline void ChangeBlendMode(int mode, int parameter) { oldSettings.blend = {mode, Byte(parameter)}; }
inline DrawBlendMode QueryDrawBlendMode() { return oldSettings.blend; }
inline void ChangeDrawBrightness(int red, int green, int blue) {
    oldSettings.bright = {Byte(red).value, Byte(green).value, Byte(blue).value};
}
inline void ChangeDrawSampling(int mode) { oldSettings.sampling = mode != 0; }
inline int SetBlendGraph(int graph, int border = 0, int range = 0) { return SetRule({graph, border, range}), 0; }
inline void ClearWholeDrawScreen() { ClearScreen(); }
inline void ClearDrawScreenArea(Rect area) { ClearArea(area); }

inline int RenderGraph(int x, int y, int graph, bool trans) { return DrawGraph(graph, {x, y}, OldInk(trans)), 0; }
inline int RenderGraphF(float x, float y, int graph, bool trans) { return DrawGraph(graph, {x, y}, OldInk(trans)), 0; }
inline int RenderGraphStretched(int x1, int y1, int x2, int y2, int graph, bool trans) {
    return DrawStretched(graph, {x1, y1, x2, y2}, OldInk(trans)), 0;
}
inline int RenderGraphStretchedF(float x1, float y1, float x2, float y2, int graph, bool trans) {
    return DrawStretched(graph, {x1, y1, x2, y2}, OldInk(trans)), 0;
}
inline int RenderGraphRegion(int x, int y, Point source, Size size, int graph, bool trans, Flip flip = {}) {
    return DrawPart(graph, OldArea(source, size), {x, y}, OldInk(trans), flip), 0;
}
inline int RenderGraphRegionF(float x, float y, Point source, Size size, int graph, bool trans, Flip flip = {}) {
    return DrawPart(graph, OldArea(source, size), {x, y}, OldInk(trans), flip), 0;
}
inline int RenderGraphRegionStretched(Rect place, Point source, Size size, int graph, bool trans) {
    return DrawPartStretched(graph, OldArea(source, size), place, OldInk(trans)), 0;
}
inline int RenderGraphRegionStretchedF(RectF place, Point source, Size size, int graph, bool trans) {
    return DrawPartStretched(graph, OldArea(source, size), place, OldInk(trans)), 0;
}
inline int RenderGraphQuadF(const Corners& corners, int graph, bool trans) {
    return DrawQuad(graph, corners, OldInk(trans)), 0;
}
inline int RenderGraphRotatedF(float x, float y, double scale, double angle, int graph, bool trans, Flip flip = {}) {
    return DrawTurned(graph, {.at = {x, y}, .angle = angle, .scale = {scale, scale}, .flip = flip}, OldInk(trans)), 0;
}
inline int RenderGraphRotatedScaledXY(Point position, Point pivot, PointF scale, double angle, int graph, bool trans,
                                      Flip flip = {}) {
    return DrawTurned(graph, {position, angle, scale, PointF(pivot), flip}, OldInk(trans)), 0;
}
inline int RenderGraphRotatedScaledXYF(PointF position, PointF pivot, PointF scale, double angle, int graph, bool trans,
                                       Flip flip = {}) {
    return DrawTurned(graph, {position, angle, scale, pivot, flip}, OldInk(trans)), 0;
}
inline int RenderGraphRotatedScaledXYFast(Point position, Point pivot, PointF scale, double angle, int graph,
                                          bool trans, Flip flip = {}) {
    return DrawTurned(graph, {position, angle, scale, PointF(pivot), flip, true}, OldInk(trans)), 0;
}
inline int RenderGraphRotatedScaledXYFastF(PointF position, PointF pivot, PointF scale, double angle, int graph,
                                           bool trans, Flip flip = {}) {
    return DrawTurned(graph, {position, angle, scale, pivot, flip, true}, OldInk(trans)), 0;
}
inline int RenderGraphTiledRotated(Rect area, Point offset, double scale, double angle, int graph, bool trans) {
    return DrawTiled(graph, area, {offset, scale, angle}, OldInk(trans)), 0;
}
inline int RenderGraphWithBlendGraph(int x, int y, int graph, bool trans, int rule, int border, int range) {
    const Rule before = GetDrawSettings().rule;
    SetRule({rule, border, range});
    DrawGraph(graph, {x, y}, OldInk(trans));
    SetRule(before);
    return 0;
}
inline int RenderBaseImage(int x, int y, const ImageView& image) { return DrawImage(image, {x, y}, OldInk()), 0; }

struct TexturedCorner {
    float x = 0, y = 0, u = 0, v = 0;
};
struct TexturedQuad {
    std::array<TexturedCorner, 4> corners;
    uint32_t color = 0xFFFFFFFF;
};
struct TexturedQuadList {
    std::span<const TexturedQuad> quads;
    int graph = -1;
    bool trans = true;
};
inline int RenderTexturedQuadList(const TexturedQuadList& list) {
    for (const auto& q : list.quads) {
        const auto& c = q.corners;
        const GraphQuad quad = {{{{c[0].x, c[0].y}, {c[1].x, c[1].y}, {c[2].x, c[2].y}, {c[3].x, c[3].y}}},
                                {{{c[0].u, c[0].v}, {c[1].u, c[1].v}, {c[2].u, c[2].v}, {c[3].u, c[3].v}}},
                                FromARGB(q.color)};
        DrawQuads(list.graph, {&quad, 1}, OldInk(list.trans));
    }
    return 0;
}

inline int RenderBox(int x1, int y1, int x2, int y2, int color, bool fill) {
    fill ? DrawBox({x1, y1, x2, y2}, SplitColorCode(color), OldInk())
         : DrawFrame({x1, y1, x2, y2}, SplitColorCode(color), OldInk());
    return 0;
}
inline int RenderLine(int x1, int y1, int x2, int y2, int color, int thickness = 1) {
    return DrawLine({x1, y1}, {x2, y2}, SplitColorCode(color), OldInk(), thickness), 0;
}
inline int RenderCircle(int x, int y, int radius, int color, bool fill) {
    const Round round = {{x, y}, {radius, radius}};
    fill ? DrawDisc(round, SplitColorCode(color), OldInk()) : DrawRing(round, SplitColorCode(color), OldInk());
    return 0;
}
inline int RenderOval(int x, int y, int rx, int ry, int color, bool fill) {
    const Round round = {{x, y}, {rx, ry}};
    if (rx <= 0 || ry <= 0) return 0;
    fill ? DrawDisc(round, SplitColorCode(color), OldInk()) : DrawRing(round, SplitColorCode(color), OldInk());
    return 0;
}
inline int RenderTriangle(const std::array<Point, 3>& corners, int color, bool fill) {
    fill ? DrawTriangle(corners, SplitColorCode(color), OldInk())
         : DrawTriangleFrame(corners, SplitColorCode(color), OldInk());
    return 0;
}

// Graphs.
inline int LoadGraphFromFile(std::string_view path) { return LoadGraph(path).Or(-1); }
inline int CreateGraphFromMemoryFile(FileBytes file) { return LoadGraph(file).Or(-1); }
inline int ReloadGraphFromFile(std::string_view path, int graph) { return ReloadGraph(graph, path) ? 0 : -1; }
inline int ReloadGraphFromMemoryFile(FileBytes file, int graph) { return ReloadGraph(graph, file) ? 0 : -1; }
inline int LoadBlendImageGraph(std::string_view path) { return LoadRule(path).Or(-1); }
inline int CreateSheetFromMemoryFile(FileBytes file, SheetLayout layout, std::span<int> graphs) {
    layout.count = int(graphs.size());
    const auto cells = LoadSheet(file, layout);
    std::ranges::fill(graphs, -1);
    if (cells) std::ranges::copy(*cells, graphs.begin());
    return cells ? 0 : -1;
}
inline int CreateGraphOfSize(int width, int height, const GraphOptions& options = {}) {
    return MakeGraph(Size{width, height}, options).Or(-1);
}
inline int CreateScreenGraph(int width, int height, bool alpha) {
    return MakeGraph(Size{width, height}, {.format = alpha ? GraphFormat::ARGB8 : GraphFormat::XRGB8, .target = true})
        .Or(-1);
}
inline int CreateGraphFromBaseImage(const ImageView& image) { return MakeGraph(image).Or(-1); }
inline int DeriveSubGraph(int x, int y, int width, int height, int source) {
    return MakePart(source, OldArea({x, y}, {width, height})).Or(-1);
}
inline int DeriveSubGraphF(float x, float y, float width, float height, int source) {
    return MakePart(source, {x, y, x + width, y + height}).Or(-1);
}
inline int GetGraphDimensions(int graph, Size& size) {
    const auto known = GetGraphSize(graph);
    if (known) size = *known;
    return known ? 0 : -1;
}
inline int TransferBaseImageToGraph(const ImageView& image, Rect area, int graph, Point position) {
    return WriteGraph(graph, position, image, area) ? 0 : -1;
}
inline int CaptureDrawScreenToGraph(Rect area, int graph) {
    return CopyGraph(GetDrawSettings().screen, area, graph) ? 0 : -1;
}
inline int CopyGraphRect(int source, Rect area, int target, Point position) {
    return CopyGraph(source, area, target, position) ? 0 : -1;
}
inline int ReadDrawScreenToBaseImage(Rect area, ImageView& image) {
    const auto pixels = ReadGraph(GetDrawSettings().screen, area);
    return pixels ? BltWholeBaseImage(*pixels, image) : -1;
}
inline int SaveDrawScreenRegionAsPng(Rect area, std::string_view path, int level) {
    return SaveGraph(GetDrawSettings().screen, path, {.compression = level}, area) ? 0 : -1;
}
inline int CreateSoftImage(int width, int height) { return MakeSoftImage({width, height}).Or(-1); }
inline int CaptureScreenToSoftImage(Rect area, int image) { return CaptureToSoftImage(image, area) ? 0 : -1; }
inline int ConvertSoftImageToGraph(int image) { return MakeGraphOfSoftImage(image).Or(-1); }

// Masks.
inline int CreateFullScreenMask() { return MakeScreenMask() ? 0 : -1; }
inline int DeleteFullScreenMask() { return DeleteScreenMask(), 0; }
inline int SetMaskScreenEnabled(bool enabled) { return SetMasked(enabled), 0; }
inline int FillFullScreenMask(int value) { return FillScreenMask(value != 0), 0; }
inline int LoadMaskFromFile(std::string_view path) { return LoadMask(path).Or(-1); }
inline int GetMaskSize(int mask, Size& size) {
    const auto known = GetMaskSize(mask);
    if (known) size = *known;
    return known ? 0 : -1;
}
inline int DrawMaskToScreen(int x, int y, int mask, int mode) {
    if (mode >= 0 && mode <= 2) DrawMask(mask, {x, y}, MaskMode(mode));
    return 0;
}

}  // namespace library
