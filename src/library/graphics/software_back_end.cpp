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

namespace DoRir {

static struct {
    MEMIMG screen;
    MEMIMG* target = nullptr;  // this, or a screen graph's
    MEMIMG texts[2];

    const ImageView* mask = nullptr;
    MEMIMG covered;  // what a masked draw must not change

    // What the window shows.
    std::vector<uint8_t> shown;
    Appearance appearance;
} state;

static int MakeImage(MEMIMG& image, Size size, int pixelKind, bool alpha) {
    MEMIMG made;
    if (SetupMemImg(made, size.width, size.height, pixelKind, alpha)) return -1;
    made.data->hasKeyColor = alpha;  // without alpha no colour is transparent
    FillMemImg(made, made.Bounds(), 0);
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
    const MEMIMG& screen = state.screen;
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

static int Soft_CreateGraphTextures(GraphOriginalImage& image) {
    const int pixelKind = image.format == GraphFormat::R8 ? 2 : image.format == GraphFormat::RG8 ? 3 : 1;
    return MakeImage(image.memory, image.size, pixelKind, image.HasAlpha());
}

static int Soft_ReleaseGraphTextures(GraphOriginalImage& image) {
    image.memory = {};
    return 0;
}

static Rect ToWhole(const RectF& r) { return {int(r.left), int(r.top), int(r.right), int(r.bottom)}; }
static MEMIMG PixelsOf(const GraphHandleData& graph) { return BorrowMemImg(graph.image->memory, ToWhole(graph.part)); }

static int Soft_BlitImageToGraphTexture(const ImageView& image, Rect area, GraphHandleData& graph, Point position) {
    MEMIMG target = PixelsOf(graph);
    return TransferBaseImageToMemImg(image, area, target, position);
}

static int Soft_ReadDrawScreenImage(Rect area, ImageView& view, GraphHandleData* graph) {
    view = ViewOfMemImg(BorrowMemImg(graph ? PixelsOf(*graph) : *state.target, area));
    return view.pixels ? 0 : -1;
}

static int Soft_ClearDrawScreen(const Rect* area) {
    FillMemImg(*state.target, area ? *area : state.target->Bounds(), GetBackgroundColor());
    return 0;
}

static int Soft_CopyGraphRect(GraphHandleData* source, Rect area, GraphHandleData& target, Point position) {
    const MEMIMG from = BorrowMemImg(source ? PixelsOf(*source) : *state.target, area);
    MEMIMG to = PixelsOf(target);
    if (!from.data || !to.data) return -1;
    if (from.data.get() != to.data.get()) return CopyMemImgRect(to, from, from.Bounds(), position);
    // Areas of one image may overlap.
    const BASEIMAGE copy = CopyBaseImage(ViewOfMemImg(from));
    return copy ? TransferBaseImageToMemImg(copy, copy.Bounds(), to, position) : -1;
}

// ---- settings ----

static int Soft_ApplyDrawArea() {
    SetMemImgClipRect(CurrentDrawSettings().area);
    return 0;
}

static int Soft_UpdateVertexColor() {
    const DrawSettings& settings = CurrentDrawSettings();
    SetMemImgDrawBlendMode(settings.blend.mode, settings.blend.parameter);
    SetMemImgDrawBright(uint32_t(settings.bright[0]) << 16 | settings.bright[1] << 8 | settings.bright[2]);
    return 0;
}

static int Soft_SetDrawScreen(GraphHandleData* screen) {
    state.target = screen ? &screen->image->memory : &state.screen;
    return Soft_UpdateVertexColor();
}

static int Soft_SetBlendGraph() {
    const DrawSettings& settings = CurrentDrawSettings();
    BuildMemImgBlendBorderTable(settings.border, settings.range);
    return 0;
}

// ---- draws ----

// The pixels that lie in a box around the points, each a little more than touched.
template <class Points>
static Rect BoxAround(const Points& points) {
    const auto [left, right] = std::ranges::minmax(points, {}, [](const auto& p) { return p.x; });
    const auto [top, bottom] = std::ranges::minmax(points, {}, [](const auto& p) { return p.y; });
    return {TruncateToInt(left.x) - 1, TruncateToInt(top.y) - 1, TruncateToInt(right.x) + 2,
            TruncateToInt(bottom.y) + 2};
}

// `box` gives what the draw can reach; only masks ask for it.
template <class Box, class Draw>
static int DrawMasked(const Box& box, const Draw& draw) {
    if (!state.mask) return draw(*state.target), 0;
    const Rect area = box();
    BeginMaskedDraw(area);
    draw(*state.target);
    EndMaskedDraw(area);
    return 0;
}

template <class Box, class Draw>
static int DrawImage(const ImageDraw& image, const Box& box, const Draw& draw) {
    const MEMIMG pixels = BorrowMemImg(image.image.memory, ToWhole(image.part));
    if (!image.blendGraph)
        return DrawMasked(box, [&](MEMIMG& target) { draw(target, pixels, static_cast<const MEMIMG*>(nullptr)); });
    const MEMIMG rule = PixelsOf(*image.blendGraph);
    if (rule.width < pixels.width || rule.height < pixels.height) return -1;
    return DrawMasked(box, [&](MEMIMG& target) { draw(target, pixels, &rule); });
}

static int Soft_RenderGraph(PointF position, const ImageDraw& image) {
    const int x = TruncateToInt(position.x), y = TruncateToInt(position.y);
    return DrawImage(
        image,
        [&] {
            return Rect{x, y, x + int(image.part.Width()), y + int(image.part.Height())};
        },
        [&](MEMIMG& target, const MEMIMG& pixels, const MEMIMG* rule) {
            MemImgBlit(target, pixels, x, y, image.trans, rule);
        });
}

static int Soft_RenderGraphStretched(RectF place, const ImageDraw& image) {
    const Rect whole = {TruncateToInt(place.left), TruncateToInt(place.top), TruncateToInt(place.right),
                        TruncateToInt(place.bottom)};
    return DrawImage(
        image,
        [&] {
            return BoxAround(std::array<Point, 2>{{{whole.left, whole.top}, {whole.right, whole.bottom}}});
        },
        [&](MEMIMG& target, const MEMIMG& pixels, const MEMIMG* rule) {
            MemImgBlitScaled(target, pixels, whole, image.trans, rule);
        });
}

static int Soft_RenderGraphQuad(const std::array<PointF, 4>& corners, const ImageDraw& image) {
    std::array<Point, 4> whole;
    std::ranges::transform(corners, whole.begin(), [](PointF p) {
        return Point{TruncateToInt(p.x), TruncateToInt(p.y)};
    });
    return DrawImage(
        image, [&] { return BoxAround(whole); },
        [&](MEMIMG& target, const MEMIMG& pixels, const MEMIMG* rule) {
            MemImgBlitQuad(target, pixels, whole, image.trans, rule);
        });
}

static int Soft_RenderGraphRotated(PointF centre, double scale, double angle, const ImageDraw& image) {
    const int x = TruncateToInt(centre.x), y = TruncateToInt(centre.y);
    const MemImgRotation rotation = {
        .centre = {x, y}, .angle = float(angle), .scaleX = float(scale), .scaleY = float(scale), .flip = image.flip};
    return DrawImage(
        image,
        [&] {
            const int reach = TruncateToInt((image.part.Width() + image.part.Height()) * std::abs(scale)) + 5;
            return Rect{x - reach, y - reach, x + reach, y + reach};
        },
        [&](MEMIMG& target, const MEMIMG& pixels, const MEMIMG* rule) {
            MemImgBlitRotated(target, pixels, rotation, image.trans, rule);
        });
}

static int Soft_RenderFilledBox(int x1, int y1, int x2, int y2, int color) {
    const std::array<Point, 2> corners = {{{x1, y1}, {x2, y2}}};
    return DrawMasked([&] { return BoxAround(corners); },
                      [&](MEMIMG& target) {
                          MemImgFillBox(target, {x1, y1, x2, y2}, uint32_t(color));
                      });
}

// Lines leave their second end out, so a closed shape has every corner once.
static int DrawOutline(std::span<const Point> corners, int color) {
    return DrawMasked([&] { return BoxAround(corners); },
                      [&](MEMIMG& target) {
                          for (size_t i = 0; i < corners.size(); ++i) {
                              const Point from = corners[i], to = corners[(i + 1) % corners.size()];
                              MemImgDrawLine(target, from.x, from.y, to.x, to.y, uint32_t(color));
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
    return DrawMasked(
        [&] {
            return BoxAround(std::array<Point, 2>{{{x1, y1}, {x2, y2}}});
        },
        [&](MEMIMG& target) { MemImgDrawLine(target, x1, y1, x2, y2, uint32_t(color)); });
}

static void FillTriangle(MEMIMG& target, Point a, Point b, Point c, int color) {
    const std::array<MemImgTriVertex, 3> corners = {{{a.x, a.y}, {b.x, b.y}, {c.x, c.y}}};
    MemImgDrawTriangle(target, nullptr, corners, false, nullptr, uint32_t(color));
}

static int Soft_RenderTriangle(const std::array<Point, 3>& p, int color, bool fill) {
    if (!fill) return DrawOutline(p, color);
    return DrawMasked([&] { return BoxAround(p); },
                      [&](MEMIMG& target) { FillTriangle(target, p[0], p[1], p[2], color); });
}

static int Soft_RenderQuad(const std::array<PointF, 4>& corners, int color) {
    const auto at = [&](int i) { return Point{TruncateToInt(corners[i].x), TruncateToInt(corners[i].y)}; };
    return DrawMasked([&] { return BoxAround(corners); },
                      [&](MEMIMG& target) {
                          FillTriangle(target, at(0), at(1), at(3), color);
                          FillTriangle(target, at(2), at(3), at(1), color);
                      });
}

static int Soft_RenderOval(int x, int y, int rx, int ry, int color, bool fill) {
    return DrawMasked(
        [&] {
            return Rect{x - rx - 1, y - ry - 1, x + rx + 2, y + ry + 2};
        },
        [&](MEMIMG& target) { MemImgDrawOval(target, x, y, rx, ry, fill, uint32_t(color)); });
}

static int Soft_RenderCircle(int x, int y, int radius, int color, bool fill) {
    return DrawMasked(
        [&] {
            return Rect{x - radius - 1, y - radius - 1, x + radius + 2, y + radius + 2};
        },
        [&](MEMIMG& target) { MemImgDrawCircle(target, x, y, radius, fill, uint32_t(color)); });
}

// ---- mask ----

static int Soft_UpdateMask(const ImageView* mask, Rect /*changed*/) {
    state.mask = mask;
    return 0;
}

static int Soft_BeginMaskedDraw(Rect area) {
    const MEMIMG from = BorrowMemImg(*state.target, area);
    if (!from.data) return 0;
    const MEMIMG& covered = state.covered;
    if (covered.width < from.width || covered.height < from.height) {
        const Size size = {std::max(covered.width, from.width), std::max(covered.height, from.height)};
        if (MakeImage(state.covered, size, 1, false)) return -1;
    }
    return CopyMemImgRect(state.covered, from, from.Bounds(), {});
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

MEMIMG* SoftDrawTarget() { return state.target; }

MEMIMG* SoftTextImage(bool alpha) {
    if (!state.target) return nullptr;
    MEMIMG& image = state.texts[alpha];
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

}  // namespace DoRir
