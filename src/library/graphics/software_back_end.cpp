// Drawing without a device: graphs and the screen are images in memory.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/math.h"
#include "graphics/back_end.h"
#include "platform/window.h"
#include "software/draw.h"
#include "window/window.h"

namespace library {
namespace software {

static struct {
    MemoryImage screen;
    MemoryImage graph;              // the part of a screen graph that is drawn on
    MemoryImage* target = nullptr;  // one of these
    MemoryImage text;               // that is drawn as a picture

    MemoryImage strengths;  // the rule image's, when it is an ordinary graph: one byte a pixel
    // Of draws that join two pictures: the result, the numbers of the pixels, and where each is seen.
    MemoryImage joined, numbers, seen;
    MemoryPixels opaque = {.format = &XRGB32, .hasKeyColor = false};  // what a picture with alpha counts as for some

    const ImageView* mask = nullptr;
    MemoryImage covered;  // what a masked draw must not change

    // What the window shows.
    std::vector<uint8_t> shown;
    Appearance appearance;
} state;

static bool MakeImage(MemoryImage& image, Size size, int pixelKind, bool alpha) {
    MemoryImage made;
    if (!SetupPixels(made, size.width, size.height, pixelKind, alpha)) return false;
    made.data->hasKeyColor = alpha;  // without alpha no colour is transparent
    FillPixels(made, made.Bounds(), 0);
    image = std::move(made);
    return true;
}

// An image of this size, its pixels left from before.
static MemoryImage TakeWork(MemoryImage& work, Size size, bool alpha = false) {
    if (work.width < size.width || work.height < size.height)
        if (!MakeImage(work, {std::max(work.width, size.width), std::max(work.height, size.height)}, 1, alpha))
            return {};
    return BorrowPart(work, AreaAt({}, size));
}

// ---- service ----

static bool ResizeScreen() {
    state.shown.clear();
    return MakeImage(state.screen, QueryScreenSize(), 1, false);
}

static bool Open(bool /*cardOnly*/) {
    state.target = &state.screen;
    return ResizeScreen();
}
static void Close() { state = {}; }

static void Show(std::optional<platform::Window::Rows> changed) {
    state.appearance = GetAppearance();
    if (state.appearance.hidden || state.shown.empty()) return;
    const MemoryImage& screen = state.screen;
    const auto& [left, top, right, bottom] = state.appearance.place;
    GetMainWindow()->ShowPicture(reinterpret_cast<const uint32_t*>(state.shown.data()), screen.width, screen.height,
                                 screen.data->rowBytes, {left, top, right, bottom}, state.appearance.smooth, changed);
}
static void ShowAgain() { Show({}); }

static void ShowScreen() {
    const size_t rowBytes = size_t(state.screen.data->rowBytes), bytes = rowBytes * size_t(state.screen.height);
    if (state.shown.size() != bytes || state.appearance != GetAppearance()) {
        state.shown.assign(state.screen.pixels, state.screen.pixels + bytes);
        return ShowAgain();
    }
    const auto isSame = [&](int y) {
        return !std::memcmp(&state.shown[size_t(y) * rowBytes], state.screen.At(0, y), rowBytes);
    };
    platform::Window::Rows changed = {0, state.screen.height};
    while (changed.begin < changed.end && isSame(changed.begin)) ++changed.begin;
    while (changed.begin < changed.end && isSame(changed.end - 1)) --changed.end;
    if (changed.begin == changed.end) return;
    std::copy_n(state.screen.At(0, changed.begin), size_t(changed.end - changed.begin) * rowBytes,
                &state.shown[size_t(changed.begin) * rowBytes]);
    Show(changed);
}

// ---- pixels ----

static const Fault NoMemory = {"There is no memory for the picture"};

static MemoryImage PreparePixels(const ImageView& picture) {
    const bool alpha = picture.format.HasAlpha();
    MemoryImage made;
    if (!SetupPixels(made, picture.width, picture.height, 1, alpha)) return {};
    made.data->hasKeyColor = alpha;
    return Transfer(picture, picture.Bounds(), made, {}) ? made : MemoryImage();
}
static Result<void> MakePixels(GraphImage& image) {
    if (image.memory.data) return {};
    if (image.target && image.HasAlpha()) return Fault{"Without a graphics device nothing with alpha can be drawn on"};
    constexpr GraphFormat formats[] = {GraphFormat::XRGB8, GraphFormat::R8, GraphFormat::RG8, {}, GraphFormat::ARGB8};
    if (const int channels = CountChannels(image.format)) image.format = formats[channels];
    const int pixelKind = image.format == GraphFormat::R8 ? 2 : image.format == GraphFormat::RG8 ? 3 : 1;
    return MakeImage(image.memory, image.size, pixelKind, image.HasAlpha()) ? Result<void>() : NoMemory;
}
static void ReleasePixels(GraphImage& image) { image.memory = {}; }

static Rect WholeOf(const Graph& graph) { return AreaAt({}, graph.size); }
static MemoryImage PixelsOf(const Graph& graph) { return BorrowPart(graph.image->memory, graph.Pixels()); }

static ImageView ViewPixels(const Graph* graph, Rect area) {
    ImageView view = ViewOf(BorrowPart(graph ? PixelsOf(*graph) : state.screen, area));
    // The renderer knows such pixels as one value for all channels.
    if (graph && graph->image->format == GraphFormat::R8) view.format = R8;
    if (graph && graph->image->format == GraphFormat::RG8) view.format = RG8;
    return view;
}
static ImageView ViewPixels(const Graph& graph) {
    return ViewPixels(&graph, {0, 0, graph.size.width, graph.size.height});
}
static Result<ImageView> ReadPixels(Graph* graph, Rect area) { return ViewPixels(graph, area); }

static Result<void> WritePixels(Graph& graph, Point at, const ImageView& image, Rect area) {
    if (image.format.blockType) {
        BaseImage pixels = MakeBaseImage(image.width, image.height, ARGB32);
        if (!pixels || !BltWholeBaseImage(image, pixels)) return NoMemory;
        return WritePixels(graph, at, pixels, area);
    }
    MemoryImage target = PixelsOf(graph);
    ImageView pixels = ViewPixels(graph);
    const bool written = graph.image->format == GraphFormat::RG8 ? BltBaseImage(image, area, pixels, at)
                                                                 : Transfer(image, area, target, at);
    return written ? Result<void>() : Fault{"Such pixels can't be written into the graph"};
}

static Result<void> CopyPixels(Graph* source, Rect area, Graph& target, Point at) {
    const MemoryImage from = BorrowPart(source ? PixelsOf(*source) : state.screen, area);
    MemoryImage to = PixelsOf(target);
    // Areas of one image may overlap.
    const bool same = from.data.get() == to.data.get();
    const BaseImage copy = same ? CopyBaseImage(ViewOf(from)) : BaseImage();
    if (same && !copy) return NoMemory;
    same ? Transfer(copy, copy.Bounds(), to, at) : CopyRect(to, from, from.Bounds(), at);
    return {};
}

static void Clear(Rect area) { FillPixels(*state.target, area, 0); }
static void Fill(Graph& graph, Rect area, Color color) {
    MemoryImage image = PixelsOf(graph);
    const bool hasColors = image.data->format->bytesPerPixel == 4;
    FillPixels(image, area, hasColors ? ToARGB(color) : uint32_t(color.green << 8 | color.red));
}

static bool FilterGraph(const FilterJob& job) {
    const auto [x, y] = job.position;
    const bool planes = std::holds_alternative<YuvToRgb>(job.filter);  // they belong together as a whole
    if (x < 0 || y < 0 || (planes && (job.area.left || job.area.top))) return false;
    const Size size = planes ? SizeOf(job.area) : GetFilteredSize(job.filter, SizeOf(job.area));
    Rect place = AreaAt(job.position, size);
    ClipRectToRect(place, AreaAt({}, job.target ? job.target->size : QueryScreenSize()));
    const ImageView source = ViewPixels(job.source, planes ? WholeOf(*job.source) : job.area);
    const ImageView second = job.second ? ViewPixels(job.second, job.secondArea) : ImageView();
    ImageView target = ViewPixels(job.target, place);
    return bool(FilterBaseImage(source, target, job.filter, job.second ? &second : nullptr, job.multiplied));
}

// ---- settings ----

static void SetArea() { SetPixelClip(GetDrawSettings().area); }

static void SetScreen(Graph* screen, int /*face*/, int /*level*/) {
    state.graph = screen ? PartOf(screen->image->memory, screen->Pixels()) : MemoryImage();
    state.target = screen ? &state.graph : &state.screen;
}

// A wipe on the picture is a matter of strength, which all draws know. With any other rule the two pictures are joined
// first, in a work image that is then drawn like all pictures.
static bool JoinsPictures() {
    const Rule& rule = GetDrawSettings().rule;
    return rule.kind != Rule::Wipe || rule.onScreen;
}

static void SetRule() {
    const Rule& wanted = GetDrawSettings().rule;
    BuildBorderTable(wanted.border, wanted.range);
    state.strengths = {};
    const Graph* rule = FindRuleGraph();
    if (!rule || JoinsPictures() || rule->image->format == GraphFormat::R8) return;
    const ImageView pixels = ViewPixels(*rule);
    if (!MakeImage(state.strengths, rule->size, 2, false)) return;
    // Its alpha counts, or the red of one without.
    const int channel = pixels.format.bytesPerPixel < 4 ? 0 : rule->image->HasAlpha() ? 3 : 2;
    for (int y = 0; y < pixels.height; ++y)
        for (int x = 0; x < pixels.width; ++x) *state.strengths.At(x, y) = pixels.At(x, y)[channel];
}

// Of a wipe; one byte a pixel; for one draw.
static MemoryImage StrengthsOf(const Graph& rule) { return state.strengths.data ? state.strengths : PixelsOf(rule); }

// From a place on the picture to that on the rule's.
static Rect PlaceOnRule(const Rect& part) {
    const auto [x, y] = GetDrawSettings().rule.at;
    return AreaAt({CutToInt(int64_t{part.left} - x), CutToInt(int64_t{part.top} - y)}, SizeOf(part));
}

// ---- mask ----

static void SetMask(const ImageView* mask, Rect /*changed*/) { state.mask = mask; }

// What the mask covers of the area is put back after the draw.
static void DrawBehindMask(Rect area, const auto& draw) {
    ClipRectToRect(area, GetDrawSettings().area);
    const MemoryImage from = BorrowPart(*state.target, area);
    if (!from.data) return;
    MemoryImage covered = TakeWork(state.covered, {from.width, from.height});
    if (!covered.data) return;
    CopyRect(covered, from, from.Bounds(), {});
    draw(*state.target);
    ClipRectToRect(area, state.mask->Bounds());
    for (int y = area.top; y < area.bottom; ++y) {
        const uint8_t* mask = state.mask->Row(y) + area.left;
        const auto* old = reinterpret_cast<const uint32_t*>(covered.At(0, y - area.top));
        auto* row = reinterpret_cast<uint32_t*>(state.target->At(area.left, y));
        for (int x = 0; x < area.Width(); ++x) row[x] = mask[x] ? old[x] : row[x];
    }
}

// ---- draws ----

// Nothing that a draw touches lies outside, when these are its points.
static Rect Around(std::span<const Point> reach) {
    const auto [left, right] = std::ranges::minmax(reach, {}, &Point::x);
    const auto [top, bottom] = std::ranges::minmax(reach, {}, &Point::y);
    return {CutToInt(left.x - int64_t{2}), CutToInt(top.y - int64_t{2}), CutToInt(right.x + int64_t{3}),
            CutToInt(bottom.y + int64_t{3})};
}

template <class Draw>
static void DrawMasked(Ink ink, std::span<const Point> reach, const Draw& draw) {
    if (!state.mask || !(ink.masked || GetDrawSettings().masked)) return draw(*state.target);
    DrawBehindMask(Around(reach), draw);
}

static uint32_t PixelAt(const MemoryImage& image, int x, int y) {  // 0xAARRGGBB
    const uint8_t* pixel = image.At(x, y);
    if (image.data->pixelKind > 1) return 0xFF000000 | pixel[0] << 16 | (image.data->pixelKind > 2 ? pixel[1] << 8 : 0);
    return (image.data->hasAlpha ? 0 : 0xFF000000) | *reinterpret_cast<const uint32_t*>(pixel);
}

// A pixel of the drawn picture with the one of the other that lies on it.
class Joining {
public:
    explicit Joining(const Graph& graph) : other(PixelsOf(graph)) {
        const bool isRule = graph.image->format == GraphFormat::R8;
        strengthShift = isRule || (rule.kind == Rule::Wipe && !graph.image->HasAlpha()) ? 16 : 24;
    }
    // A place where the other picture lies; its outermost pixels go on beyond its sides.
    uint32_t operator()(uint32_t pixel, int x, int y) const {
        const Rect place = PlaceOnRule({x, y, x, y});
        const uint32_t second =
            PixelAt(other, std::clamp(place.left, 0, other.width - 1), std::clamp(place.top, 0, other.height - 1));
        const auto over255 = [](uint32_t product) { return (product + 127) / 255; };
        if (rule.kind == Rule::CrossFade) {
            const uint32_t ratio = rule.ratio.value;
            uint32_t mixed = 0;
            for (int shift = 0; shift < 32; shift += 8)
                mixed |= over255((pixel >> shift & 255) * (255 - ratio) + (second >> shift & 255) * ratio) << shift;
            return mixed;
        }
        const uint8_t value = uint8_t(second >> strengthShift);
        const uint32_t strength = rule.kind == Rule::Wipe ? GetBorderStrength(value) : value;
        return (pixel & 0xFFFFFF) | over255((pixel >> 24) * strength) << 24;
    }

private:
    const Rule& rule = GetDrawSettings().rule;
    const MemoryImage other;
    int strengthShift;
};

// The pixels begin at this place of the picture. `draw` gets what to draw on, the pixels, the ink, and the strengths
// over them or null.
template <class Draw>
static void DrawJoined(MemoryImage& target, const MemoryImage& pixels, Point place, Ink ink, Rect reach,
                       const Draw& draw) {
    const Joining join(*FindRuleGraph());
    ink.opaque = false;  // the other picture may leave nothing
    const auto at = [](const MemoryImage& image, int x, int y) -> uint32_t& {
        return *reinterpret_cast<uint32_t*>(image.At(x, y));
    };
    if (!GetDrawSettings().rule.onScreen) {
        const MemoryImage joined = TakeWork(state.joined, {pixels.width, pixels.height}, true);
        for (int y = 0; y < joined.height; ++y)
            for (int x = 0; x < joined.width; ++x)
                at(joined, x, y) = join(PixelAt(pixels, x, y), place.x + x, place.y + y);
        return draw(target, joined, ink, nullptr);
    }
    // On the screen it matters where each pixel comes to lie: a draw of their numbers tells it.
    ClipRectToRect(reach, GetDrawSettings().area);
    const Size size = SizeOf(reach);
    const MemoryImage numbers = TakeWork(state.numbers, {pixels.width, pixels.height}),
                      joined = TakeWork(state.joined, size, true);
    MemoryImage seen = TakeWork(state.seen, {target.width, target.height});
    if (!numbers.data || !joined.data || !seen.data) return;
    for (int y = 0; y < numbers.height; ++y)
        for (int x = 0; x < numbers.width; ++x) at(numbers, x, y) = uint32_t(y * numbers.width + x + 1);
    FillPixels(seen, reach, 0);
    draw(seen, numbers, {.blend = Blend::Copy, .opaque = true}, nullptr);
    const bool replaces = ink.blend == Blend::Replace;  // also with what is invisible
    if (replaces) ink.blend = Blend::Copy;
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) {
            const int left = reach.left + x, top = reach.top + y, number = int(at(seen, left, top)) - 1;
            at(joined, x, y) = number < 0
                                   ? 0
                                   : join(PixelAt(pixels, number % pixels.width, number / pixels.width), left, top) |
                                         (replaces ? 0xFF000000 : 0);
        }
    Blit(target, joined, {reach.left, reach.top}, ink);
}

// The same pixels without their alpha, for one draw.
static void TakeAsOpaque(MemoryImage& pixels) {
    state.opaque.rowBytes = pixels.data->rowBytes;
    pixels.data = {std::shared_ptr<void>(), &state.opaque};
}

// `draw` as above.
template <class Draw>
static void DrawPixels(const Graph& graph, Ink ink, const Rect& part, std::span<const Point> reach, const Draw& draw) {
    MemoryImage pixels = BorrowPart(PixelsOf(graph), part);
    if (!pixels.data) return;
    if (ink.opaque && pixels.data->hasAlpha) TakeAsOpaque(pixels);
    const Graph* rule = FindRuleGraph();
    if (!rule) return DrawMasked(ink, reach, [&](MemoryImage& target) { draw(target, pixels, ink, nullptr); });
    const bool joins = JoinsPictures();
    const MemoryImage over = BorrowPart(joins ? PixelsOf(*rule) : StrengthsOf(*rule), PlaceOnRule(part));
    if (!over.data && !GetDrawSettings().rule.onScreen) return;  // it has to cover the picture
    DrawMasked(ink, reach, [&](MemoryImage& target) {
        if (joins)
            DrawJoined(target, pixels, {part.left, part.top}, ink, Around(reach), draw);
        else
            draw(target, pixels, ink, &over);
    });
}

static void DrawPlain(Graph& graph, Ink ink, Rect part, PointF at) {
    const Point corner = ToWhole(at);
    const Rect place = AreaAt(corner, SizeOf(part));
    DrawPixels(graph, ink, part, std::array<Point, 2>{{corner, {place.right, place.bottom}}},
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* rule) {
                   Blit(target, pixels, corner, ink, rule);
               });
}

static void DrawPicture(Graph& graph, Ink ink, RectF part, RectF place) {
    const std::array ends = {ToWhole({place.left, place.top}), ToWhole({place.right, place.bottom})};
    DrawPixels(graph, ink, {int(part.left), int(part.top), int(part.right), int(part.bottom)}, ends,
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* rule) {
                   BlitScaled(target, pixels, {ends[0].x, ends[0].y, ends[1].x, ends[1].y}, ink, rule);
               });
}

static void DrawQuad(Graph& graph, Ink ink, const Corners& corners) {
    std::array<Point, 4> whole;
    std::ranges::transform(corners, whole.begin(), ToWhole);
    DrawPixels(graph, ink, WholeOf(graph), whole,
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* rule) {
                   BlitQuad(target, pixels, whole, ink, rule);
               });
}

static void DrawTurned(Graph& graph, Ink ink, const Turn& turn) {
    const Rotation rotation = {.centre = ToWhole(turn.at),
                               .angle = float(turn.angle),
                               .scaleX = turn.scale.x,
                               .scaleY = turn.scale.y,
                               .flip = turn.flip};
    const auto [x, y] = rotation.centre;
    const double length = (double(graph.size.width) + graph.size.height) * std::abs(turn.scale.x);
    const int64_t far = int64_t(std::min(1e10, length)) + 5;
    const std::array<Point, 2> reach = {
        {{CutToInt(x - far), CutToInt(y - far)}, {CutToInt(x + far), CutToInt(y + far)}}};
    DrawPixels(graph, ink, WholeOf(graph), reach,
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* rule) {
                   BlitRotated(target, pixels, rotation, ink, rule);
               });
}

static Ink Colored(Ink ink, Color color) {
    const int factors[] = {color.red, color.green, color.blue};
    for (size_t i = 0; i < 3; ++i) ink.bright[i] = ink.bright[i] * factors[i] / 255;
    return ink;
}

static void DrawQuads(Graph& graph, Ink ink, std::span<const GraphQuad> quads) {
    for (const GraphQuad& quad : quads) {
        std::array<Point, 4> places;
        std::array<TexturedPoint, 4> p;
        for (size_t i = 0; i < 4; ++i) {
            const Point part = ToWhole(quad.parts[i]);
            places[i] = ToWhole(quad.places[i]);
            p[i] = {places[i].x, places[i].y, part.x, part.y};
        }
        DrawPixels(graph, Colored(ink, quad.color), WholeOf(graph), places,
                   [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* rule) {
                       BlitTriangle(target, pixels, {p[0], p[1], p[3]}, ink, rule);
                       BlitTriangle(target, pixels, {p[1], p[3], p[2]}, ink, rule);
                   });
    }
}

static void FillSeenAreas(std::span<const Rect> areas, Color color, Ink ink) {
    Rect all = areas.front();
    for (const Rect& area : areas)
        all = {std::min(all.left, area.left), std::min(all.top, area.top), std::max(all.right, area.right),
               std::max(all.bottom, area.bottom)};
    DrawMasked(ink, std::array<Point, 2>{{{all.left, all.top}, {all.right, all.bottom}}},
               [&](MemoryImage& target) { FillAreas(target, areas, ToARGB(color), ink); });
}

// ---- texts ----

static void WriteLetters(MemoryImage& image, Rect clip, const Letters& text, Point origin) {
    ClipRectToRect(clip, image.Bounds());
    for (const Letter& letter : text.letters) {
        const Point at = {origin.x + letter.place.x, origin.y + letter.place.y};
        Rect area = AreaAt(at, letter.size);
        ClipRectToRect(area, clip);
        const auto write = [&](const auto* pixels, auto colorOf) {
            for (int y = area.top; y < area.bottom; ++y) {
                const auto* from = pixels + ptrdiff_t(y - at.y) * letter.size.width;
                auto* to = reinterpret_cast<uint32_t*>(image.At(0, y));
                for (int x = area.left; x < area.right; ++x)
                    if (const uint32_t pixel = colorOf(from[x - at.x])) to[x] = pixel;
            }
        };
        if (letter.pixels)
            write(letter.pixels, [](uint32_t pixel) { return pixel >> 24 ? pixel : 0; });
        else
            write(letter.values, [&text](uint8_t value) { return text.colors[value]; });
    }
}

// What the letters cover, from the top left of the text.
static Rect FindInk(const Letters& text) {
    if (text.letters.empty()) return {};
    Rect ink = AreaAt(text.letters[0].place, text.letters[0].size);
    for (const Letter& letter : text.letters) {
        const Rect area = AreaAt(letter.place, letter.size);
        ink = {std::min(ink.left, area.left), std::min(ink.top, area.top), std::max(ink.right, area.right),
               std::max(ink.bottom, area.bottom)};
    }
    return ink;
}

// A part of the rule image as if its outermost pixels went on beyond its sides: texts may reach over it.
static MemoryImage CopyRule(const MemoryImage& rule, Rect part) {
    MemoryImage copy;
    if (!SetupPixels(copy, part.Width(), part.Height(), 2, false)) return {};
    for (int y = 0; y < copy.height; ++y)
        for (int x = 0; x < copy.width; ++x)
            *copy.At(x, y) =
                *rule.At(std::clamp(part.left + x, 0, rule.width - 1), std::clamp(part.top + y, 0, rule.height - 1));
    return copy;
}

static bool MayBeSeen(const TextAxes& axes, const RectF& ink) {
    const std::array corners = {axes.Place(ink.left, ink.top), axes.Place(ink.right, ink.top),
                                axes.Place(ink.right, ink.bottom), axes.Place(ink.left, ink.bottom)};
    const auto [lowX, highX] = std::ranges::minmax(corners, {}, &PointF::x);
    const auto [lowY, highY] = std::ranges::minmax(corners, {}, &PointF::y);
    constexpr float near = 2;  // pixels that rounding may move it
    const RectF area = GetDrawSettings().area;
    return lowX.x <= area.right + near && highX.x >= area.left - near && lowY.y <= area.bottom + near &&
           highY.y >= area.top - near;
}

// Letters go straight into the target where that gives the same pixels, else into a picture that is then drawn.
static void DrawLetters(const Letters& text, const Turn& turn, Ink ink) {
    const TextAxes axes(turn);
    const Graph* rule = FindRuleGraph();
    const Rect& seen = GetDrawSettings().area;
    const bool copies = ink.blend == Blend::Copy || (ink.blend == Blend::Mix && ink.strength == 255);
    const bool hard = std::ranges::all_of(text.colors, [](uint32_t color) { return !color || color >> 24 == 255; }) &&
                      std::ranges::none_of(text.letters, &Letter::pixels);

    const auto drawPart = [&](MemoryImage& target, Rect part) {
        if (!MayBeSeen(axes, part)) return;
        const PointF first = axes.Place(float(part.left), float(part.top));
        const PointF last = axes.Place(float(part.right), float(part.bottom));
        const Rect area = {0, 0, part.Width(), part.Height()};
        FillPixels(state.text, area, 0);
        WriteLetters(state.text, area, text, {-part.left, -part.top});
        const MemoryImage image = BorrowPart(state.text, area);
        const Point from = ToWhole(first), to = ToWhole(last);
        const auto draw = [&](MemoryImage& onto, const MemoryImage& pixels, Ink ink, const MemoryImage* over) {
            if (turn.angle != 0)
                BlitRotated(onto, pixels,
                            {.centre = ToWhole({(first.x + last.x) / 2, (first.y + last.y) / 2}),
                             .angle = float(turn.angle),
                             .scaleX = turn.scale.x,
                             .scaleY = turn.scale.y},
                            ink, over);
            else if (turn.scale != PointF{1, 1})
                BlitScaled(onto, pixels, {from.x, from.y, to.x, to.y}, ink, over);
            else
                Blit(onto, pixels, from, ink, over);
        };
        if (rule && JoinsPictures()) return DrawJoined(target, image, {part.left, part.top}, ink, seen, draw);
        const MemoryImage over = rule ? CopyRule(StrengthsOf(*rule), PlaceOnRule(part)) : MemoryImage();
        draw(target, image, ink, over.data ? &over : nullptr);
    };

    DrawMasked(ink, std::array<Point, 2>{{{seen.left, seen.top}, {seen.right, seen.bottom}}}, [&](MemoryImage& target) {
        if (axes.AreWhole() && hard && copies && !rule) return WriteLetters(target, seen, text, ToWhole(axes.origin));
        const Size room = QueryScreenSize();  // a text may be larger
        if (state.text.width != room.width || state.text.height != room.height)
            if (!MakeImage(state.text, room, 1, true)) return;
        const Rect all = FindInk(text);
        for (int top = all.top, bottom; top < all.bottom; top = bottom) {
            bottom = std::min(top + room.height, all.bottom);
            for (int left = all.left; left < all.right; left += room.width)
                drawPart(target, {left, top, std::min(left + room.width, all.right), bottom});
        }
    });
}

}  // namespace software

const BackEnd SoftwareBackEnd = {
    .open = software::Open,
    .close = software::Close,
    .resizeScreen = software::ResizeScreen,
    .showScreen = software::ShowScreen,
    .showAgain = software::ShowAgain,

    .makePixels = software::MakePixels,
    .preparePixels = software::PreparePixels,
    .releasePixels = software::ReleasePixels,
    .writePixels = software::WritePixels,
    .readPixels = software::ReadPixels,
    .readSurface = nullptr,
    .copyPixels = software::CopyPixels,
    .clear = software::Clear,
    .fill = software::Fill,
    .filterGraph = software::FilterGraph,

    .setScreen = software::SetScreen,
    .setArea = software::SetArea,
    .setRule = software::SetRule,

    .drawPlain = software::DrawPlain,
    .drawPicture = software::DrawPicture,
    .drawQuad = software::DrawQuad,
    .drawTurned = software::DrawTurned,
    .drawQuads = software::DrawQuads,
    .drawLetters = software::DrawLetters,
    .drawPageLetters = nullptr,
    .drawTriangles = nullptr,
    .fillAreas = software::FillSeenAreas,
    .fillQuad = nullptr,

    .setMask = software::SetMask,
};

}  // namespace library
