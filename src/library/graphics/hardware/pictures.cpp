#include <algorithm>
#include <cmath>

#include "core/math.h"
#include "graphics/hardware/operations.h"
#include "graphics/hardware/painting.h"

namespace DoRir::hardware {

// The part of the picture that a draw shows, in its texture.
static RectF PlaceInTexture(const GraphTexture& t, const RectF& part) {
    return {(t.left + part.left) * t.pixelWidth, (t.top + part.top) * t.pixelHeight,
            (t.left + part.right) * t.pixelWidth, (t.top + part.bottom) * t.pixelHeight};
}

int RenderGraph(PointF position, const ImageDraw& draw) {
    return RenderGraphStretched(
        {position.x, position.y, position.x + draw.part.Width(), position.y + draw.part.Height()}, draw);
}

int RenderGraphStretched(RectF place, const ImageDraw& draw) {
    if (const GraphTexture* picture = BeginPicture(draw))
        AddRectangle(place, PlaceInTexture(*picture, draw.part), painting.color);
    return 0;
}

int RenderGraphQuad(const std::array<PointF, 4>& p, const ImageDraw& draw) {
    const GraphTexture* picture = BeginPicture(draw);
    if (!picture) return 0;
    // A sixteenth of a pixel stays out on each side, so that rounding never shows what lies next to the picture.
    RectF texture = PlaceInTexture(*picture, draw.part);
    const float x = picture->pixelWidth / 16, y = picture->pixelHeight / 16;
    texture = {texture.left + x, texture.top + y, texture.right - x, texture.bottom - y};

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
        return {at(p[0].x, p[1].x, p[2].x, p[3].x), at(p[0].y, p[1].y, p[2].y, p[3].y),
                texture.left + texture.Width() * s, texture.top + texture.Height() * t, color};
    };
    for (int row = 0; row < cells; ++row)
        for (int column = 0; column < cells; ++column)
            AddQuadrangle(
                {corner(column, row), corner(column + 1, row), corner(column + 1, row + 1), corner(column, row + 1)});
    return 0;
}

static void AddRotated(PointF centre, PointF half, double scale, float sine, float cosine, const ImageDraw& draw,
                       bool align = false) {
    const GraphTexture* picture = BeginPicture(draw);
    if (!picture) return;
    const RectF texture = PlaceInTexture(*picture, draw.part);
    const float width = draw.part.Width(), height = draw.part.Height();
    const float scaleX = float(draw.flip.x ? -scale : scale), scaleY = float(draw.flip.y ? -scale : scale);
    const auto corner = [&](float x, float y, float u, float v) -> Vertex {
        const float dx = (x - half.x) * scaleX, dy = (y - half.y) * scaleY;
        return {dx * cosine - dy * sine + centre.x, dy * cosine + dx * sine + centre.y, u, v, painting.color};
    };
    Quad quad = {corner(0, 0, texture.left, texture.top), corner(width, 0, texture.right, texture.top),
                 corner(width, height, texture.right, texture.bottom), corner(0, height, texture.left, texture.bottom)};
    if (align) {
        // Turned by quarters, sides that lie on whole pixels move half a pixel back.
        const auto isWhole = [](float value) { return std::abs(value - std::round(value)) < .001f; };
        const auto equal = [](float a, float b) { return std::abs(a - b) < .01f; };
        const bool x = isWhole(quad[0].x) && (equal(quad[0].x, quad[3].x) || equal(quad[0].x, quad[1].x));
        const bool y = isWhole(quad[0].y) && (equal(quad[0].y, quad[3].y) || equal(quad[0].y, quad[1].y));
        for (Vertex& v : quad) v.x -= x ? .5f : 0, v.y -= y ? .5f : 0;
    }
    AddQuadrangle(quad);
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

int RenderTexturedQuadList(const TexturedQuadList& list, const ImageDraw& draw) {
    const GraphTexture* picture = BeginPicture(draw);
    if (!picture) return 0;
    const float left = picture->left + draw.part.left, top = picture->top + draw.part.top;
    const float pixelWidth = picture->pixelWidth, pixelHeight = picture->pixelHeight;
    for (const TexturedQuad& quad : list.quads) {
        const auto& c = quad.corners;
        const uint32_t color = quad.color == 0xFFFFFFFF ? painting.color : MultiplyColors(quad.color, painting.color);
        const auto corner = [&](const TexturedCorner& c) -> Vertex {
            return {c.x, c.y, (c.u + left) * pixelWidth, (c.v + top) * pixelHeight, color};
        };
        const Quad q = {corner(c[0]), corner(c[1]), corner(c[2]), corner(c[3])};
        if (c[0].x == c[3].x && c[1].x == c[2].x && c[0].y == c[1].y && c[2].y == c[3].y)
            AddRectangle({q[0].x, q[0].y, q[2].x, q[2].y}, {q[0].u, q[0].v, q[2].u, q[2].v}, color);
        else
            AddQuadrangle(q);
    }
    return 0;
}

}  // namespace DoRir::hardware
