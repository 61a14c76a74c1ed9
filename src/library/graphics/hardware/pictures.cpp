#include <algorithm>
#include <cmath>
#include <optional>

#include "core/math.h"
#include "graphics/hardware/operations.h"
#include "graphics/hardware/run.h"

namespace library::hardware {

// A part of the graph in its texture.
static RectF PlaceInTexture(const GraphTexture& t, const Graph& graph, const RectF& part) {
    const float u = t.left + graph.corner.x, v = t.top + graph.corner.y;
    return {(u + part.left) * t.pixelWidth, (v + part.top) * t.pixelHeight, (u + part.right) * t.pixelWidth,
            (v + part.bottom) * t.pixelHeight};
}

static PointF PlaceInTexture(const GraphTexture& t, const Graph& graph, PointF part) {
    return {(part.x + (t.left + graph.corner.x)) * t.pixelWidth, (part.y + (t.top + graph.corner.y)) * t.pixelHeight};
}

// Does a draw of a picture in pieces, or under such a rule image, for each of them: `draw` gets the piece as if it were
// the same graph, and what it shows as the part. Both may lie in pieces: then a draw of a piece comes here again.
template <class Draw>
static void DrawPieces(const Layer& layer, const RectF& part, const Draw& draw) {
    const bool cutsRule = !IsInPieces(*layer.graph.image);
    const Graph* whole = cutsRule ? layer.rule : &layer.graph;
    if (!whole) return;
    const auto [x, y] = whole->corner;
    const auto asWhole = [&](const Piece& piece) {
        return Graph{.image = piece.image,
                     .size = whole->size,
                     .corner = {x - float(piece.held.left), y - float(piece.held.top)}};
    };
    if (cutsRule && GetDrawSettings().rule.onScreen) {
        // Each piece lies over a part of the screen. The outermost ones go on beyond their sides.
        const PointF corner = {float(GetDrawSettings().rule.at.x) - x, float(GetDrawSettings().rule.at.y) - y};
        const RectF before = run.area;
        for (const Piece& piece : whole->image->texture->pieces) {
            const auto& [left, top, right, bottom] = piece.area;
            run.area = {
                left ? std::max(before.left, corner.x + float(left)) : before.left,
                top ? std::max(before.top, corner.y + float(top)) : before.top,
                right < whole->image->size.width ? std::min(before.right, corner.x + float(right)) : before.right,
                bottom < whole->image->size.height ? std::min(before.bottom, corner.y + float(bottom)) : before.bottom};
            const Graph own = asWhole(piece);
            if (!run.area.IsEmpty()) draw(Layer{layer.graph, layer.ink, &own, {}, layer.running}, part);
        }
        run.area = before;
        return;
    }
    const PointF shift = cutsRule ? layer.toRule : PointF();
    for (const Piece& piece : whole->image->texture->pieces) {
        const RectF area = {float(piece.area.left) - x - shift.x, float(piece.area.top) - y - shift.y,
                            float(piece.area.right) - x - shift.x, float(piece.area.bottom) - y - shift.y};
        const RectF seen = {std::max(part.left, area.left), std::max(part.top, area.top),
                            std::min(part.right, area.right), std::min(part.bottom, area.bottom)};
        if (seen.IsEmpty()) continue;
        Graph own = asWhole(piece);
        draw(Layer{cutsRule ? layer.graph : own, layer.ink, cutsRule ? &own : layer.rule, layer.toRule, layer.running},
             seen);
    }
}

// Smaller copies of a picture are as wide as they are high. One that is squeezed along one side needs several samples
// to stay sharp across.
static bool TakesLevels(const Graph& graph, Ink ink) { return ink.smooth && graph.image->levels > 1; }
static bool AreUneven(float scaleX, float scaleY) {
    const auto [less, more] = std::minmax({std::abs(scaleX), std::abs(scaleY)});
    return less < .75f * more;
}

// Upright pictures.

// In a run of its own.
static void DrawLayer(const Layer& layer, const RectF& part, const RectF& place) {
    if (const GraphTexture* picture = run.Begin(layer))
        return run.AddRectangle(place, PlaceInTexture(*picture, layer.graph, part), run.ColorOf(layer.ink));
    const float x = place.Width() / part.Width(), y = place.Height() / part.Height();
    DrawPieces(layer, part, [&](const Layer& piece, const RectF& seen) {
        DrawLayer(piece, seen,
                  {place.left + (seen.left - part.left) * x, place.top + (seen.top - part.top) * y,
                   place.left + (seen.right - part.left) * x, place.top + (seen.bottom - part.top) * y});
    });
}

[[gnu::always_inline]] static inline void DrawUpright(Graph& graph, Ink ink, const RectF& part, const RectF& place) {
    if (TakesLevels(graph, ink) && AreUneven(place.Width() / part.Width(), place.Height() / part.Height())) [[unlikely]]
        return DrawLayer(LayerOf(graph, ink, {}, false, true), part, place);
    if (const GraphTexture* picture = run.Take(graph, ink)) [[likely]]
        run.AddRectangle(place, PlaceInTexture(*picture, graph, part), run.ColorOf(ink));
    else
        DrawLayer(LayerOf(graph, ink), part, place);
}
void DrawPlain(Graph& graph, Ink ink, Rect part, PointF at) {
    DrawUpright(graph, ink, part, {at.x, at.y, at.x + float(part.Width()), at.y + float(part.Height())});
}
void DrawPicture(Graph& graph, Ink ink, RectF part, RectF place) { DrawUpright(graph, ink, part, place); }

// Any other ones.

// A quad whose u and v are pixels of the graph, for `add` as the run takes it. `picture`: what that gave for the layer.
template <class Add>
static void AddParts(const Layer& layer, const GraphTexture* picture, QuadCorners quad, const Add& add) {
    if (picture) [[likely]] {
        for (Corner& corner : quad) {
            const PointF place = PlaceInTexture(*picture, layer.graph, {corner.u, corner.v});
            corner.u = place.x, corner.v = place.y;
        }
        return add(quad);
    }
    const auto [left, right] = std::ranges::minmax(quad, {}, &Corner::u);
    const auto [top, bottom] = std::ranges::minmax(quad, {}, &Corner::v);
    DrawPieces(layer, {left.u, top.v, right.u, bottom.v}, [&](const Layer& piece, const RectF& seen) {
        const GraphTexture* own = run.Begin(piece);
        CutQuadrangle(quad, seen, &Corner::u, &Corner::v,
                      [&](const QuadCorners& part) { AddParts(piece, own, part, add); });
    });
}
static void AddPart(const Layer& layer, const GraphTexture* picture, const QuadCorners& quad, uint32_t color) {
    AddParts(layer, picture, quad, [color](const QuadCorners& part) { run.AddQuadrangle(part, color); });
}

void DrawQuad(Graph& graph, Ink ink, const Corners& p) {
    const auto scale = [&](size_t from, size_t to, int length) {
        return std::hypot(p[to].x - p[from].x, p[to].y - p[from].y) / float(length);
    };
    const bool squeezed =
        TakesLevels(graph, ink) && AreUneven(scale(0, 1, graph.size.width), scale(0, 3, graph.size.height));
    const Layer layer = LayerOf(graph, ink, {}, false, squeezed);
    const GraphTexture* picture = squeezed ? run.Begin(layer) : run.Take(graph, ink);
    // A sixteenth of a pixel stays out on each side, so that rounding never shows what lies next to the picture.
    constexpr float side = 1 / 16.f;
    const float width = float(graph.size.width) - 2 * side, height = float(graph.size.height) - 2 * side;

    const auto near = [](float a, float b) { return std::abs(a - b) < 1; };
    const bool parallelogram = near(p[1].x - p[0].x, p[2].x - p[3].x) && near(p[1].y - p[0].y, p[2].y - p[3].y);
    // Other shapes are bent evenly over a grid; two triangles would show a fold.
    const int cells = parallelogram ? 1 : 7;
    const auto corner = [&](int column, int row) -> Corner {
        const float s = float(column) / float(cells), t = float(row) / float(cells);
        const auto at = [s, t](float a, float b, float c, float d) {
            const float left = a + (d - a) * t, right = b + (c - b) * t;
            return left + (right - left) * s;
        };
        return {at(p[0].x, p[1].x, p[2].x, p[3].x), at(p[0].y, p[1].y, p[2].y, p[3].y), side + width * s,
                side + height * t};
    };
    for (int row = 0; row < cells; ++row)
        for (int column = 0; column < cells; ++column)
            AddPart(
                layer, picture,
                {corner(column, row), corner(column + 1, row), corner(column + 1, row + 1), corner(column, row + 1)},
                run.ColorOf(ink));
}

static Placing FindPlacing(PointF centre, Size size, float scale) {
    const PointF half = {float(size.width) * .5f, float(size.height) * .5f};
    const PointF whole = {std::trunc(centre.x), std::trunc(centre.y)};
    if (std::abs(centre.x - whole.x) >= 1e-5f || std::abs(centre.y - whole.y) >= 1e-5f)
        return {{whole.x + .5f, whole.y + .5f}, half, true};
    const bool oddWidth = size.width % 2, oddHeight = size.height % 2;
    if (scale != 1 || (!oddWidth && !oddHeight)) return {whole, half};
    if (oddWidth && oddHeight) return {{whole.x - .5f, whole.y - .5f}, half};
    return {whole, {half.x - (oddWidth ? .5f : 0), half.y - (oddHeight ? .5f : 0)}};
}

void DrawTurned(Graph& graph, Ink ink, const Turn& turn) {
    const auto [width, height] = graph.size;
    const bool snaps = !turn.fast && !ink.smooth;
    DrawTurned(graph, ink, turn,
               snaps ? FindPlacing(turn.at, graph.size, turn.scale.x)
                     : Placing{turn.at, {float(width) * .5f, float(height) * .5f}});
}

void DrawTurned(Graph& graph, Ink ink, const Turn& turn, const Placing& placing) {
    const auto [width, height] = graph.size;
    const auto& [centre, half, shifted] = placing;
    const float scale = turn.scale.x;
    float sine, cosine;
    SinCos(float(turn.angle), turn.fast, sine, cosine);
    const float scaleX = turn.flip.x ? -scale : scale, scaleY = turn.flip.y ? -scale : scale;
    const auto corner = [&](int u, int v) -> Corner {
        const float dx = (float(u) - half.x) * scaleX, dy = (float(v) - half.y) * scaleY;
        return {dx * cosine - dy * sine + centre.x, dy * cosine + dx * sine + centre.y, float(u), float(v)};
    };
    QuadCorners quad = {corner(0, 0), corner(width, 0), corner(width, height), corner(0, height)};
    if (shifted) {
        // Turned by quarters, sides that lie in the middle of pixels move half a pixel back.
        const auto isHalf = [](float value) { return std::abs(value - std::floor(value) - .5f) < .001f; };
        const auto equal = [](float a, float b) { return std::abs(a - b) < .01f; };
        const bool x = isHalf(quad[0].x) && (equal(quad[0].x, quad[3].x) || equal(quad[0].x, quad[1].x));
        const bool y = isHalf(quad[0].y) && (equal(quad[0].y, quad[3].y) || equal(quad[0].y, quad[1].y));
        for (Corner& c : quad) c.x -= x ? .5f : 0, c.y -= y ? .5f : 0;
    }
    const GraphTexture* picture = run.Take(graph, ink);
    AddPart(LayerOf(graph, ink), picture, quad, run.ColorOf(ink));
}

static bool AreUpright(const Corners& c) {
    return c[0].x == c[3].x && c[1].x == c[2].x && c[0].y == c[1].y && c[2].y == c[3].y;
}
void DrawQuads(Graph& graph, Ink ink, std::span<const GraphQuad> quads) {
    const Layer layer = LayerOf(graph, ink);
    const bool ruled = layer.rule != nullptr;
    const GraphTexture* picture = run.Take(graph, ink);
    const uint32_t inkColor = run.ColorOf(ink);
    for (const GraphQuad& quad : quads) {
        const auto& [p, t, own, toRule] = quad;
        const uint32_t color = own == Color{255, 255, 255} ? inkColor : MultiplyColors(PackColor(own), inkColor);
        if (picture && !ruled && AreUpright(p) && AreUpright(t)) {
            run.AddRectangle({p[0].x, p[0].y, p[2].x, p[2].y},
                             PlaceInTexture(*picture, graph, {t[0].x, t[0].y, t[2].x, t[2].y}), color);
            continue;
        }
        const auto corner = [&](size_t i) {
            return Corner{quad.places[i].x, quad.places[i].y, quad.parts[i].x, quad.parts[i].y};
        };
        const QuadCorners corners = {corner(0), corner(1), corner(2), corner(3)};
        if (!ruled) {
            AddPart(layer, picture, corners, color);
            continue;
        }
        // Each quad is a run of its own: the rule image lies elsewhere over every letter.
        const Layer under = LayerOf(graph, ink, toRule);
        AddPart(under, run.Begin(under), corners, color);
    }
}

void DrawPageLetters(Graph& graph, Ink ink, std::span<const PageLetter> letters) {
    const GraphTexture* picture = run.Take(graph, ink);
    const uint32_t inkColor = run.ColorOf(ink);
    const auto drawBoth = [](const PageLetter& letter, const auto& draw) {  // the edge lies below
        const RectF& part = letter.part;
        if (const float toEdge = letter.toEdge; toEdge != 0)
            draw(RectF(part.left + toEdge, part.top, part.right + toEdge, part.bottom), letter.edge);
        draw(part, letter.color);
    };
    const auto colorOf = [inkColor](Color own) { return MultiplyColors(PackColor(own), inkColor); };
    for (const PageLetter& letter : letters) {
        const RectF& place = letter.place;
        if (picture && run.IsInside(place)) [[likely]] {
            drawBoth(letter, [&](const RectF& part, Color own) {
                run.AddInside(place, PlaceInTexture(*picture, graph, part), colorOf(own));
            });
            continue;
        }
        drawBoth(letter, [&](const RectF& part, Color own) {
            if (picture) return run.AddRectangle(place, PlaceInTexture(*picture, graph, part), colorOf(own));
            AddPart(LayerOf(graph, ink), nullptr,
                    {{{place.left, place.top, part.left, part.top},
                      {place.right, place.top, part.right, part.top},
                      {place.right, place.bottom, part.right, part.bottom},
                      {place.left, place.bottom, part.left, part.bottom}}},
                    colorOf(own));
        });
    }
}

// Triangles.

// A colour that changes evenly over the triangle.
class Gradient {
public:
    Gradient(const QuadCorners& c, const std::array<uint32_t, 3>& colors) : from(c[0]) {
        const float x1 = c[1].x - from.x, y1 = c[1].y - from.y, x2 = c[2].x - from.x, y2 = c[2].y - from.y;
        const float area = x1 * y2 - x2 * y1;
        hasArea = std::isnormal(area);
        if (!hasArea) return;
        for (size_t i = 0; i < 4; ++i) {
            const auto part = [&](size_t corner) { return float(colors[corner] >> 8 * i & 255); };
            const float one = part(1) - part(0), two = part(2) - part(0);
            start[i] = part(0), byX[i] = (one * y2 - two * y1) / area, byY[i] = (two * x1 - one * x2) / area;
        }
    }
    explicit operator bool() const { return hasArea; }
    uint32_t operator()(const Corner& c) const {
        uint32_t color = 0;
        for (size_t i = 0; i < 4; ++i) {
            const float value = start[i] + (c.x - from.x) * byX[i] + (c.y - from.y) * byY[i];
            color |= uint32_t(std::clamp(value, 0.f, 255.f) + .5f) << 8 * i;
        }
        return color;
    }

private:
    const Corner from;
    bool hasArea;
    std::array<float, 4> start, byX, byY;
};

void DrawTriangles(Graph* graph, Ink ink, std::span<const ScreenVertex> corners) {
    std::optional<Layer> layer;
    if (graph) layer.emplace(LayerOf(*graph, ink, {}, true));
    const GraphTexture* picture = graph ? run.Begin(*layer) : nullptr;
    const PointF flat = graph ? PointF() : run.BeginRunning(ink);
    const uint32_t inkColor = run.ColorOf(ink);
    std::vector<Triangle>& waiting = WaitingTriangles();
    for (size_t i = 0; i < corners.size(); i += 3) {
        const auto vertex = [&](size_t number) -> Vertex {
            const auto& [at, part, color] = corners[i + number];
            const PointF place = picture ? PlaceInTexture(*picture, *graph, part) : graph ? part : flat;
            return {{at.x, at.y, place.x, place.y}, MultiplyColors(PackColor(color), inkColor)};
        };
        const Triangle triangle = {vertex(0), vertex(1), vertex(2)};
        const auto& [a, b, c] = triangle;
        const bool inPieces = graph && !picture;
        if (!inPieces && run.IsInside(a.corner) && run.IsInside(b.corner) && run.IsInside(c.corner)) {
            waiting.push_back(triangle);
            continue;
        }
        const QuadCorners quad = {a.corner, b.corner, c.corner, c.corner};
        const Gradient colorAt(quad, {a.color, b.color, c.color});
        if (!colorAt) continue;
        const auto add = [&](const QuadCorners& part) {
            CutQuadrangle(part, run.area, &Corner::x, &Corner::y, [&](const QuadCorners& seen) {
                const auto at = [&](size_t corner) { return Vertex{seen[corner], colorAt(seen[corner])}; };
                waiting.push_back({at(0), at(1), at(2)});
                waiting.push_back({at(0), at(2), at(3)});
            });
        };
        inPieces ? AddParts(*layer, nullptr, quad, add) : add(quad);
    }
}

// Shapes.

void FillAreas(std::span<const Rect> areas, Color color, Ink ink) {
    const PointF flat = run.TakeFlat(ink);
    const uint32_t packed = MultiplyColors(PackColor(color), run.ColorOf(ink));
    for (const Rect& area : areas) run.AddRectangle(area, {flat.x, flat.y, flat.x, flat.y}, packed);
}

void FillQuad(const Corners& p, Color color, Ink ink) {
    const PointF flat = run.TakeFlat(ink);
    const auto corner = [&](size_t i) { return Corner{p[i].x, p[i].y, flat.x, flat.y}; };
    run.AddQuadrangle({corner(0), corner(1), corner(2), corner(3)}, MultiplyColors(PackColor(color), run.ColorOf(ink)));
}

}  // namespace library::hardware
