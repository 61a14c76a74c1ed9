// Drawing without a device: graphs and the screen are images in memory.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/math.h"
#include "graphics/back_end.h"
#include "graphics/masks.h"
#include "platform/window.h"
#include "software/draw.h"
#include "window/window.h"

namespace library {

static struct {
    MemoryImage screen;
    MemoryImage graph;              // the part of a screen graph that is drawn on
    MemoryImage* target = nullptr;  // one of these
    MemoryImage texts[2];

    MemoryImage strengths;  // the rule image's, when it is an ordinary graph: one byte a pixel

    const ImageView* mask = nullptr;
    MemoryImage covered;  // what a masked draw must not change

    // What the window shows.
    std::vector<uint8_t> shown;
    Appearance appearance;
} state;

static int MakeImage(MemoryImage& image, Size size, int pixelKind, bool alpha) {
    MemoryImage made;
    if (SetupPixels(made, size.width, size.height, pixelKind, alpha)) return -1;
    made.data->hasKeyColor = alpha;  // without alpha no colour is transparent
    FillPixels(made, made.Bounds(), 0);
    image = std::move(made);
    return 0;
}

// ---- service ----

static int Soft_ResizeScreen() {
    state.shown.clear();
    return MakeImage(state.screen, QueryScreenSize(), 1, false);
}

static int Soft_InitializeGraphics() {
    state.target = &state.screen;
    return Soft_ResizeScreen();
}

static int Soft_TerminateGraphics() {
    state = {};
    return 0;
}

static int Soft_RefreshWindow() {
    state.appearance = GetAppearance();
    if (state.appearance.hidden || state.shown.empty()) return 0;
    const MemoryImage& screen = state.screen;
    const auto& [left, top, right, bottom] = state.appearance.place;
    const bool shown =
        GetMainWindow()->ShowPicture(reinterpret_cast<const uint32_t*>(state.shown.data()), screen.width, screen.height,
                                     screen.data->rowBytes, {left, top, right, bottom}, state.appearance.smooth);
    return shown ? 0 : -1;
}

static int Soft_FlipScreen() {
    const size_t bytes = size_t(state.screen.data->rowBytes) * state.screen.height;
    const bool changed = state.shown.size() != bytes || std::memcmp(state.shown.data(), state.screen.pixels, bytes);
    if (!changed && state.appearance == GetAppearance()) return 0;
    if (changed) state.shown.assign(state.screen.pixels, state.screen.pixels + bytes);
    return Soft_RefreshWindow();
}

// ---- pixels ----

static int Soft_CreateGraphTextures(GraphImage& image) {
    const int pixelKind = image.format == GraphFormat::R8 ? 2 : image.format == GraphFormat::RG8 ? 3 : 1;
    return MakeImage(image.memory, image.size, pixelKind, image.HasAlpha());
}

static int Soft_ReleaseGraphTextures(GraphImage& image) {
    image.memory = {};
    return 0;
}

static MemoryImage PixelsOf(const Graph& graph) { return BorrowPart(graph.image->memory, graph.Pixels()); }

static int Soft_ReadDrawScreenImage(Rect area, ImageView& view, Graph* graph) {
    view = ViewOf(BorrowPart(graph ? PixelsOf(*graph) : state.screen, area));
    if (graph && graph->image->format == GraphFormat::RG8)
        view.format = RG8;  // the renderer knows one value of 16 bits
    return view.pixels ? 0 : -1;
}

static int Soft_BlitImageToGraphTexture(const ImageView& image, Rect area, Graph& graph, Point position) {
    if (graph.image->format == GraphFormat::RG8) {
        ImageView pixels;
        Soft_ReadDrawScreenImage({0, 0, graph.size.width, graph.size.height}, pixels, &graph);
        return BltBaseImage(image, area, pixels, position);
    }
    MemoryImage target = PixelsOf(graph);
    return Transfer(image, area, target, position);
}

static int Soft_ClearDrawScreen(const Rect* area) {
    FillPixels(*state.target, area ? *area : state.target->Bounds(), 0);
    return 0;
}

static int Soft_CopyGraphRect(Graph* source, Rect area, Graph& target, Point position) {
    const MemoryImage from = BorrowPart(source ? PixelsOf(*source) : state.screen, area);
    MemoryImage to = PixelsOf(target);
    if (!from.data || !to.data) return -1;
    if (from.data.get() != to.data.get()) return CopyRect(to, from, from.Bounds(), position);
    // Areas of one image may overlap.
    const BaseImage copy = CopyBaseImage(ViewOf(from));
    return copy ? Transfer(copy, copy.Bounds(), to, position) : -1;
}

// ---- settings ----

static int Soft_ApplyDrawArea() {
    SetPixelClip(CurrentDrawSettings().area);
    return 0;
}

static int Soft_UpdateVertexColor() {
    const DrawSettings& settings = CurrentDrawSettings();
    SetPixelBlend(settings.blend.mode, settings.blend.parameter);
    SetPixelBright(uint32_t(settings.bright[0]) << 16 | settings.bright[1] << 8 | settings.bright[2]);
    return 0;
}

static int Soft_SetDrawScreen(Graph* screen) {
    state.graph = screen ? PartOf(screen->image->memory, screen->Pixels()) : MemoryImage();
    state.target = screen ? &state.graph : &state.screen;
    return Soft_UpdateVertexColor();
}

static int Soft_SetBlendGraph() {
    const DrawSettings& settings = CurrentDrawSettings();
    BuildBorderTable(settings.border, settings.range);
    state.strengths = {};
    Graph* rule = settings.blendGraph > 0 ? LookupHandle<Graph>(settings.blendGraph) : nullptr;
    if (!rule || rule->image->format == GraphFormat::R8) return 0;
    ImageView pixels;
    if (Soft_ReadDrawScreenImage({0, 0, rule->size.width, rule->size.height}, pixels, rule) ||
        MakeImage(state.strengths, rule->size, 2, false))
        return -1;
    // Its alpha counts, or the red of one without.
    const int channel = pixels.format.bytesPerPixel < 4 ? 0 : rule->image->HasAlpha() ? 3 : 2;
    for (int y = 0; y < pixels.height; ++y)
        for (int x = 0; x < pixels.width; ++x) *state.strengths.At(x, y) = pixels.At(x, y)[channel];
    return 0;
}

MemoryImage SoftRuleImage() {
    const int graph = CurrentDrawSettings().blendGraph;
    const Graph* rule = graph > 0 ? LookupHandle<Graph>(graph) : nullptr;
    return !rule ? MemoryImage() : state.strengths.data ? state.strengths : PixelsOf(*rule);
}

// ---- draws ----

static Point ToWhole(PointF p) { return {TruncateToInt(p.x), TruncateToInt(p.y)}; }

// Draws behind the mask, if there is one. Nothing that the draw touches lies outside of the points.
template <class Draw>
static int DrawMasked(std::span<const Point> reach, const Draw& draw) {
    if (!state.mask) return draw(*state.target), 0;
    const auto [left, right] = std::ranges::minmax(reach, {}, &Point::x);
    const auto [top, bottom] = std::ranges::minmax(reach, {}, &Point::y);
    const Rect area = {CutToInt(left.x - int64_t{2}), CutToInt(top.y - int64_t{2}), CutToInt(right.x + int64_t{3}),
                       CutToInt(bottom.y + int64_t{3})};
    BeginMaskedDraw(area);
    draw(*state.target);
    EndMaskedDraw(area);
    return 0;
}
static std::array<Point, 2> Around(Point centre, int64_t x, int64_t y) {
    return {{{CutToInt(centre.x - x), CutToInt(centre.y - y)}, {CutToInt(centre.x + x), CutToInt(centre.y + y)}}};
}

template <class Draw>
static int DrawImage(const ImageDraw& image, std::span<const Point> reach, const Draw& draw) {
    const RectF& p = image.part;
    const Rect part = {int(p.left), int(p.top), int(p.right), int(p.bottom)};
    const MemoryImage pixels = BorrowPart(PixelsOf(image.graph), part);
    if (!image.rule)
        return DrawMasked(reach,
                          [&](MemoryImage& target) { draw(target, pixels, static_cast<const MemoryImage*>(nullptr)); });
    const MemoryImage rule = BorrowPart(SoftRuleImage(), part);
    if (!rule.data) return -1;  // it has to cover the picture
    return DrawMasked(reach, [&](MemoryImage& target) { draw(target, pixels, &rule); });
}

static int Soft_RenderGraph(PointF position, const ImageDraw& image) {
    const Point corner = ToWhole(position);
    const Rect place = AreaAt(corner, {int(image.part.Width()), int(image.part.Height())});
    return DrawImage(image, std::array<Point, 2>{{corner, {place.right, place.bottom}}},
                     [&](MemoryImage& target, const MemoryImage& pixels, const MemoryImage* rule) {
                         Blit(target, pixels, corner.x, corner.y, image.trans, rule);
                     });
}

static int Soft_RenderGraphStretched(RectF place, const ImageDraw& image) {
    const std::array corners = {ToWhole({place.left, place.top}), ToWhole({place.right, place.bottom})};
    return DrawImage(image, corners, [&](MemoryImage& target, const MemoryImage& pixels, const MemoryImage* rule) {
        BlitScaled(target, pixels, {corners[0].x, corners[0].y, corners[1].x, corners[1].y}, image.trans, rule);
    });
}

static int Soft_RenderGraphQuad(const std::array<PointF, 4>& corners, const ImageDraw& image) {
    std::array<Point, 4> whole;
    std::ranges::transform(corners, whole.begin(), ToWhole);
    return DrawImage(image, whole, [&](MemoryImage& target, const MemoryImage& pixels, const MemoryImage* rule) {
        BlitQuad(target, pixels, whole, image.trans, rule);
    });
}

static int Soft_RenderGraphRotated(PointF centre, double scale, double angle, const ImageDraw& image) {
    const Rotation rotation = {.centre = ToWhole(centre),
                               .angle = float(angle),
                               .scaleX = float(scale),
                               .scaleY = float(scale),
                               .flip = image.flip};
    const int64_t reach = int64_t(std::min(1e10, (image.part.Width() + image.part.Height()) * std::abs(scale))) + 5;
    return DrawImage(image, Around(rotation.centre, reach, reach),
                     [&](MemoryImage& target, const MemoryImage& pixels, const MemoryImage* rule) {
                         BlitRotated(target, pixels, rotation, image.trans, rule);
                     });
}

static int Soft_RenderFilledBox(int x1, int y1, int x2, int y2, int color) {
    return DrawMasked(std::array<Point, 2>{{{x1, y1}, {x2, y2}}}, [&](MemoryImage& target) {
        FillBox(target, {x1, y1, x2, y2}, uint32_t(color));
    });
}

// Lines leave their second end out, so a closed shape has every corner once.
static int DrawOutline(std::span<const Point> corners, int color) {
    return DrawMasked(corners, [&](MemoryImage& target) {
        for (size_t i = 0; i < corners.size(); ++i) {
            const Point from = corners[i], to = corners[(i + 1) % corners.size()];
            DrawLine(target, from.x, from.y, to.x, to.y, uint32_t(color));
        }
    });
}

static int Soft_RenderBoxFrame(int x1, int y1, int x2, int y2, int color) {
    if (x1 > x2) std::swap(x1, x2);
    if (y1 > y2) std::swap(y1, y2);
    // A box one pixel wide or high is filled by its frame.
    if (x2 - x1 < 2 || y2 - y1 < 2) return Soft_RenderFilledBox(x1, y1, x2, y2, color);
    return DrawOutline(std::array<Point, 4>{{{x1, y1}, {x2 - 1, y1}, {x2 - 1, y2 - 1}, {x1, y2 - 1}}}, color);
}

static int Soft_RenderLine(int x1, int y1, int x2, int y2, int color) {
    return DrawMasked(std::array<Point, 2>{{{x1, y1}, {x2, y2}}},
                      [&](MemoryImage& target) { DrawLine(target, x1, y1, x2, y2, uint32_t(color)); });
}

static void FillTriangle(MemoryImage& target, Point a, Point b, Point c, int color) {
    const std::array<TexturedPoint, 3> corners = {{{a.x, a.y}, {b.x, b.y}, {c.x, c.y}}};
    DrawTriangle(target, nullptr, corners, false, nullptr, uint32_t(color));
}

static int Soft_RenderTriangle(const std::array<Point, 3>& p, int color, bool fill) {
    if (!fill) return DrawOutline(p, color);
    return DrawMasked(p, [&](MemoryImage& target) { FillTriangle(target, p[0], p[1], p[2], color); });
}

static int Soft_RenderQuad(const std::array<PointF, 4>& corners, int color) {
    const std::array p = {ToWhole(corners[0]), ToWhole(corners[1]), ToWhole(corners[2]), ToWhole(corners[3])};
    return DrawMasked(p, [&](MemoryImage& target) {
        FillTriangle(target, p[0], p[1], p[3], color);
        FillTriangle(target, p[2], p[3], p[1], color);
    });
}

static int Soft_RenderOval(int x, int y, int rx, int ry, int color, bool fill) {
    return DrawMasked(Around({x, y}, rx, ry),
                      [&](MemoryImage& target) { DrawOval(target, x, y, rx, ry, fill, uint32_t(color)); });
}

static int Soft_RenderCircle(int x, int y, int radius, int color, bool fill) {
    return DrawMasked(Around({x, y}, radius, radius),
                      [&](MemoryImage& target) { DrawCircle(target, x, y, radius, fill, uint32_t(color)); });
}

// ---- mask ----

static int Soft_UpdateMask(const ImageView* mask, Rect /*changed*/) {
    state.mask = mask;
    return 0;
}

static int Soft_BeginMaskedDraw(Rect area) {
    const MemoryImage from = BorrowPart(*state.target, area);
    if (!from.data) return 0;
    const MemoryImage& covered = state.covered;
    if (covered.width < from.width || covered.height < from.height) {
        const Size size = {std::max(covered.width, from.width), std::max(covered.height, from.height)};
        if (MakeImage(state.covered, size, 1, false)) return -1;
    }
    return CopyRect(state.covered, from, from.Bounds(), {});
}

static int Soft_EndMaskedDraw(Rect area) {
    ClipRectToRect(area, state.mask->Bounds());
    if (area.IsEmpty()) return 0;
    for (int y = area.top; y < area.bottom; ++y) {
        const uint8_t* mask = state.mask->Row(y) + area.left;
        const auto* old = reinterpret_cast<const uint32_t*>(state.covered.At(0, y - area.top));
        auto* row = reinterpret_cast<uint32_t*>(state.target->At(area.left, y));
        for (int x = 0; x < area.Width(); ++x) row[x] = mask[x] ? old[x] : row[x];
    }
    return 0;
}

// ---- texts ----

MemoryImage* SoftDrawTarget() { return state.target; }

MemoryImage* SoftTextImage(bool alpha) {
    if (!state.target) return nullptr;
    MemoryImage& image = state.texts[alpha];
    const Size size = QueryScreenSize();
    if ((image.width != size.width || image.height != size.height) && MakeImage(image, size, 1, alpha)) return nullptr;
    return &image;
}

const BackEnd SoftwareBackEnd = {
    .initializeGraphics = Soft_InitializeGraphics,
    .terminateGraphics = Soft_TerminateGraphics,
    .resizeScreen = Soft_ResizeScreen,
    .flipScreen = Soft_FlipScreen,
    .refreshWindow = Soft_RefreshWindow,

    .createGraphTextures = Soft_CreateGraphTextures,
    .releaseGraphTextures = Soft_ReleaseGraphTextures,
    .blitImageToGraphTexture = Soft_BlitImageToGraphTexture,
    .readDrawScreenImage = Soft_ReadDrawScreenImage,
    .clearDrawScreen = Soft_ClearDrawScreen,
    .copyGraphRect = Soft_CopyGraphRect,
    .filterGraph = nullptr,  // filters.cpp does it

    .setDrawScreen = Soft_SetDrawScreen,
    .applyDrawArea = Soft_ApplyDrawArea,
    .updateVertexColor = Soft_UpdateVertexColor,
    .setDrawMode = nullptr,  // always the nearest pixel
    .setBlendGraph = Soft_SetBlendGraph,

    .renderGraph = Soft_RenderGraph,
    .renderGraphStretched = Soft_RenderGraphStretched,
    .renderGraphQuad = Soft_RenderGraphQuad,
    .renderGraphRotated = Soft_RenderGraphRotated,
    .renderGraphRotatedFast = Soft_RenderGraphRotated,
    .renderTexturedQuadList = nullptr,  // texts are written into images
    .renderFilledBox = Soft_RenderFilledBox,
    .renderBoxFrame = Soft_RenderBoxFrame,
    .renderLine = Soft_RenderLine,
    .renderQuad = Soft_RenderQuad,
    .renderTriangle = Soft_RenderTriangle,
    .renderCircle = Soft_RenderCircle,
    .renderOval = Soft_RenderOval,

    .updateMask = Soft_UpdateMask,
    .beginMaskedDraw = Soft_BeginMaskedDraw,
    .endMaskedDraw = Soft_EndMaskedDraw,
};

}  // namespace library
