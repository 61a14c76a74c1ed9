#include <algorithm>
#include <cmath>

#include "core/math.h"
#include "graphics/hardware/operations.h"
#include "graphics/hardware/painting.h"

namespace library::hardware {

// A part of the graph in its texture.
static RectF PlaceInTexture(const GraphTexture& t, const Graph& graph, const RectF& part) {
    const float u = t.left + graph.corner.x, v = t.top + graph.corner.y;
    return {(u + part.left) * t.pixelWidth, (v + part.top) * t.pixelHeight, (u + part.right) * t.pixelWidth,
            (v + part.bottom) * t.pixelHeight};
}

static bool IsInPieces(const ImageDraw& draw) {
    return IsInPieces(*draw.graph.image) || (draw.rule && IsInPieces(*draw.rule->image));
}

// Does a draw of a picture in pieces, or under such a rule image, for each of them: `render` gets the piece as if it
// were the same graph, and what it shows as the part. Both may lie in pieces: then a draw of a piece comes here again.
template <class Render>
static void RenderPieces(const ImageDraw& draw, const Render& render) {
    const bool cutsRule = !IsInPieces(*draw.graph.image);
    const Graph& whole = cutsRule ? *draw.rule : draw.graph;
    const auto [x, y] = whole.corner;
    for (const Piece& piece : whole.image->texture->pieces) {
        const RectF &part = draw.part, area = {float(piece.area.left) - x, float(piece.area.top) - y,
                                               float(piece.area.right) - x, float(piece.area.bottom) - y};
        const RectF seen = {std::max(part.left, area.left), std::max(part.top, area.top),
                            std::min(part.right, area.right), std::min(part.bottom, area.bottom)};
        if (seen.IsEmpty()) continue;
        Graph own = {.image = piece.image,
                     .size = whole.size,
                     .corner = {x - float(piece.held.left), y - float(piece.held.top)}};
        render(ImageDraw{.graph = cutsRule ? draw.graph : own,
                         .part = seen,
                         .rule = cutsRule ? &own : draw.rule,
                         .trans = draw.trans,
                         .flip = draw.flip});
    }
}

int RenderGraph(PointF position, const ImageDraw& draw) {
    return RenderGraphStretched(
        {position.x, position.y, position.x + draw.part.Width(), position.y + draw.part.Height()}, draw);
}

int RenderGraphStretched(RectF place, const ImageDraw& draw) {
    if (const GraphTexture* picture = BeginPicture(draw)) {
        AddRectangle(place, PlaceInTexture(*picture, draw.graph, draw.part), painting.color);
    } else if (IsInPieces(draw)) {
        const RectF& all = draw.part;
        const float x = place.Width() / all.Width(), y = place.Height() / all.Height();
        RenderPieces(draw, [&](const ImageDraw& piece) {
            const RectF& part = piece.part;
            RenderGraphStretched({place.left + (part.left - all.left) * x, place.top + (part.top - all.top) * y,
                                  place.left + (part.right - all.left) * x, place.top + (part.bottom - all.top) * y},
                                 piece);
        });
    }
    return 0;
}

// A quad whose u and v are pixels of the graph. `picture`: what BeginPicture gave for the draw.
static void AddPart(const ImageDraw& draw, const GraphTexture* picture, Quad quad) {
    if (picture) [[likely]] {
        const float u = picture->left + draw.graph.corner.x, v = picture->top + draw.graph.corner.y;
        for (Vertex& corner : quad) {
            corner.u = (corner.u + u) * picture->pixelWidth;
            corner.v = (corner.v + v) * picture->pixelHeight;
        }
        return AddQuadrangle(quad);
    }
    if (!IsInPieces(draw)) return;
    RenderPieces(draw, [&](const ImageDraw& piece) {
        const GraphTexture* own = BeginPicture(piece);
        CutQuadrangle(quad, piece.part, &Vertex::u, &Vertex::v, [&](const Quad& part) { AddPart(piece, own, part); });
    });
}

int RenderGraphQuad(const std::array<PointF, 4>& p, const ImageDraw& draw) {
    const GraphTexture* picture = BeginPicture(draw);
    // A sixteenth of a pixel stays out on each side, so that rounding never shows what lies next to the picture.
    constexpr float side = 1 / 16.f;
    const RectF part = {draw.part.left + side, draw.part.top + side, draw.part.right - side, draw.part.bottom - side};

    const auto near = [](float a, float b) { return std::abs(a - b) < 1; };
    const bool parallelogram = near(p[1].x - p[0].x, p[2].x - p[3].x) && near(p[1].y - p[0].y, p[2].y - p[3].y);
    // Other shapes are bent evenly over a grid; two triangles would show a fold.
    const int cells = parallelogram ? 1 : 7;
    const uint32_t color = painting.color;
    const auto corner = [&](int column, int row) -> Vertex {
        const float s = float(column) / cells, t = float(row) / cells;
        const auto at = [s, t](float a, float b, float c, float d) {
            const float left = a + (d - a) * t, right = b + (c - b) * t;
            return left + (right - left) * s;
        };
        return {at(p[0].x, p[1].x, p[2].x, p[3].x), at(p[0].y, p[1].y, p[2].y, p[3].y), part.left + part.Width() * s,
                part.top + part.Height() * t, color};
    };
    for (int row = 0; row < cells; ++row)
        for (int column = 0; column < cells; ++column)
            AddPart(
                draw, picture,
                {corner(column, row), corner(column + 1, row), corner(column + 1, row + 1), corner(column, row + 1)});
    return 0;
}

static void AddRotated(PointF centre, PointF half, double scale, float sine, float cosine, const ImageDraw& draw,
                       bool align = false) {
    const GraphTexture* picture = BeginPicture(draw);
    const RectF& part = draw.part;
    const float width = part.Width(), height = part.Height();
    const float scaleX = float(draw.flip.x ? -scale : scale), scaleY = float(draw.flip.y ? -scale : scale);
    const auto corner = [&](float x, float y, float u, float v) -> Vertex {
        const float dx = (x - half.x) * scaleX, dy = (y - half.y) * scaleY;
        return {dx * cosine - dy * sine + centre.x, dy * cosine + dx * sine + centre.y, u, v, painting.color};
    };
    Quad quad = {corner(0, 0, part.left, part.top), corner(width, 0, part.right, part.top),
                 corner(width, height, part.right, part.bottom), corner(0, height, part.left, part.bottom)};
    if (align) {
        // Turned by quarters, sides that lie in the middle of pixels move half a pixel back.
        const auto isHalf = [](float value) { return std::abs(value - std::floor(value) - .5f) < .001f; };
        const auto equal = [](float a, float b) { return std::abs(a - b) < .01f; };
        const bool x = isHalf(quad[0].x) && (equal(quad[0].x, quad[3].x) || equal(quad[0].x, quad[1].x));
        const bool y = isHalf(quad[0].y) && (equal(quad[0].y, quad[3].y) || equal(quad[0].y, quad[1].y));
        for (Vertex& v : quad) v.x -= x ? .5f : 0, v.y -= y ? .5f : 0;
    }
    AddPart(draw, picture, quad);
}

int RenderGraphRotated(PointF centre, double scale, double angle, const ImageDraw& draw) {
    if (scale == 0) return -1;
    const int width = int(draw.part.Width()), height = int(draw.part.Height());
    PointF half = {width * .5f, height * .5f};
    bool align = false;
    if (CurrentDrawSettings().sampling == 0) {
        // So that the picture's pixels fall on the screen's.
        const PointF whole = {std::trunc(centre.x), std::trunc(centre.y)};
        align = std::abs(centre.x - whole.x) >= 1e-5f || std::abs(centre.y - whole.y) >= 1e-5f;
        centre = whole;
        if (align) {
            centre = {whole.x + .5f, whole.y + .5f};
        } else if (scale == 1) {
            if (width % 2 && height % 2)
                centre = {whole.x - .5f, whole.y - .5f};
            else if (width % 2)
                half.x -= .5f;
            else if (height % 2)
                half.y -= .5f;
        }
    }
    AddRotated(centre, half, scale, std::sin(float(angle)), std::cos(float(angle)), draw, align);
    return 0;
}

int RenderGraphRotatedFast(PointF centre, double scale, double angle, const ImageDraw& draw) {
    if (scale == 0) return -1;
    float sine, cosine;
    FastSinCos(float(angle), sine, cosine);
    AddRotated(centre, {draw.part.Width() * .5f, draw.part.Height() * .5f}, scale, sine, cosine, draw);
    return 0;
}

// Under a rule image each quad begins a run of its own: the image lies elsewhere over every letter.
static void AddUnderRule(const TexturedQuad& quad, const ImageDraw& draw, const Quad& corners) {
    Graph rule = {.image = draw.rule->image,
                  .size = draw.rule->size,
                  .corner = {draw.rule->corner.x + quad.toRule.x, draw.rule->corner.y + quad.toRule.y}};
    const ImageDraw own = {.graph = draw.graph, .part = draw.part, .rule = &rule, .trans = draw.trans};
    AddPart(own, BeginPicture(own), corners);
}

int RenderTexturedQuadList(const TexturedQuadList& list, const ImageDraw& draw) {
    const GraphTexture* picture = BeginPicture(draw);
    if (!picture && !IsInPieces(draw)) return 0;
    for (const TexturedQuad& quad : list.quads) {
        const auto& c = quad.corners;
        const uint32_t color = quad.color == 0xFFFFFFFF ? painting.color : MultiplyColors(quad.color, painting.color);
        const auto corner = [&](const TexturedCorner& c) -> Vertex { return {c.x, c.y, c.u, c.v, color}; };
        const Quad corners = {corner(c[0]), corner(c[1]), corner(c[2]), corner(c[3])};
        if (draw.rule)
            AddUnderRule(quad, draw, corners);
        else if (picture && c[0].x == c[3].x && c[1].x == c[2].x && c[0].y == c[1].y && c[2].y == c[3].y)
            AddRectangle({c[0].x, c[0].y, c[2].x, c[2].y},
                         PlaceInTexture(*picture, draw.graph, {c[0].u, c[0].v, c[2].u, c[2].v}), color);
        else
            AddPart(draw, picture, corners);
    }
    return 0;
}

}  // namespace library::hardware
