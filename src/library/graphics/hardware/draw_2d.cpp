#include <algorithm>
#include <cmath>
#include <optional>

#include "library/core/math.h"
#include "library/graphics/hardware/batch.h"
#include "library/graphics/hardware/operations.h"

namespace library::hardware {

// Converts an area of a Texture to coordinates in the GPU texture.
static RectF ToUv(const DeviceImage& t, const Texture& texture, const RectF& part) {
    const float u = t.left + texture.offset.x, v = t.top + texture.offset.y;
    return {(u + part.left) * t.texelWidth, (v + part.top) * t.texelHeight, (u + part.right) * t.texelWidth,
            (v + part.bottom) * t.texelHeight};
}

static PointF ToUv(const DeviceImage& t, const Texture& texture, PointF texel) {
    return {(texel.x + (t.left + texture.offset.x)) * t.texelWidth,
            (texel.y + (t.top + texture.offset.y)) * t.texelHeight};
}

// Splits a draw whose image or second texture is in pieces. Calls `draw` for each piece, passing a layer in which the
// piece replaces the whole texture, and the part that the piece displays. If both are in pieces, drawing a piece calls
// this function again.
template <class Draw>
static void DrawPieces(const Layer& layer, const RectF& part, const Draw& draw) {
    const bool splitsSecond = !IsInPieces(*layer.texture.image);
    const Texture* whole = splitsSecond ? layer.second : &layer.texture;
    if (!whole) return;
    const auto [x, y] = whole->offset;
    const auto asWhole = [&](const Piece& piece) {
        return Texture{.image = piece.image,
                       .size = whole->size,
                       .offset = {x - float(piece.stored.left), y - float(piece.stored.top)}};
    };
    if (splitsSecond && GetDrawSettings().second.onScreen) {
        // Each piece covers part of the screen. The outermost pieces extend beyond their edges.
        const PointF corner = {float(GetDrawSettings().second.at.x) - x, float(GetDrawSettings().second.at.y) - y};
        const RectF before = batch.area;
        for (const Piece& piece : whole->image->onDevice->pieces) {
            const auto& [left, top, right, bottom] = piece.area;
            batch.area = {
                left ? std::max(before.left, corner.x + float(left)) : before.left,
                top ? std::max(before.top, corner.y + float(top)) : before.top,
                right < whole->image->size.width ? std::min(before.right, corner.x + float(right)) : before.right,
                bottom < whole->image->size.height ? std::min(before.bottom, corner.y + float(bottom)) : before.bottom};
            const Texture pieceTexture = asWhole(piece);
            if (!batch.area.IsEmpty())
                draw(Layer{layer.texture, layer.ink, &pieceTexture, {}, layer.interpolated}, part);
        }
        batch.area = before;
        return;
    }
    const PointF shift = splitsSecond ? layer.toSecond : PointF();
    for (const Piece& piece : whole->image->onDevice->pieces) {
        const RectF area = {float(piece.area.left) - x - shift.x, float(piece.area.top) - y - shift.y,
                            float(piece.area.right) - x - shift.x, float(piece.area.bottom) - y - shift.y};
        const RectF visible = {std::max(part.left, area.left), std::max(part.top, area.top),
                               std::min(part.right, area.right), std::min(part.bottom, area.bottom)};
        if (visible.IsEmpty()) continue;
        Texture pieceTexture = asWhole(piece);
        draw(Layer{splitsSecond ? layer.texture : pieceTexture, layer.ink, splitsSecond ? &pieceTexture : layer.second,
                   layer.toSecond, layer.interpolated},
             visible);
    }
}

// Mipmaps shrink both axes equally, so an image that is minified much more along one axis needs anisotropic filtering
// to stay sharp along the other.
static bool UsesMipmaps(const Texture& texture, Ink ink) { return ink.smooth && texture.image->levels > 1; }
static bool AreUneven(float scaleX, float scaleY) {
    const auto [less, more] = std::minmax({std::abs(scaleX), std::abs(scaleY)});
    return less < .75f * more;
}

// ---- Axis-aligned images ----

// Draws a layer at the start of a new batch.
static void DrawLayer(const Layer& layer, const RectF& part, const RectF& destination) {
    if (const DeviceImage* image = batch.Begin(layer))
        return batch.AddRectangle(destination, ToUv(*image, layer.texture, part), batch.ColorOf(layer.ink));
    const float x = destination.Width() / part.Width(), y = destination.Height() / part.Height();
    DrawPieces(layer, part, [&](const Layer& piece, const RectF& visible) {
        DrawLayer(
            piece, visible,
            {destination.left + (visible.left - part.left) * x, destination.top + (visible.top - part.top) * y,
             destination.left + (visible.right - part.left) * x, destination.top + (visible.bottom - part.top) * y});
    });
}

[[gnu::always_inline]] static inline void DrawAxisAligned(Texture& texture, Ink ink, const RectF& part,
                                                          const RectF& destination) {
    if (UsesMipmaps(texture, ink) &&
        AreUneven(destination.Width() / part.Width(), destination.Height() / part.Height())) [[unlikely]]
        return DrawLayer(LayerOf(texture, ink, {}, false, true), part, destination);
    if (const DeviceImage* image = batch.Bind(texture, ink)) [[likely]]
        batch.AddRectangle(destination, ToUv(*image, texture, part), batch.ColorOf(ink));
    else
        DrawLayer(LayerOf(texture, ink), part, destination);
}
void DrawPlain(Texture& texture, Ink ink, Rect part, PointF at) {
    DrawAxisAligned(texture, ink, part, {at.x, at.y, at.x + float(part.Width()), at.y + float(part.Height())});
}
void DrawImage(Texture& texture, Ink ink, RectF part, RectF destination) {
    DrawAxisAligned(texture, ink, part, destination);
}

// ---- Rotated and distorted images ----

// Converts a quad's u and v from pixels to texture coordinates and passes it to `add`, splitting it if the layer is in
// pieces. `image` is the value that `batch` returned for the layer.
template <class Add>
static void AddParts(const Layer& layer, const DeviceImage* image, QuadCorners quad, const Add& add) {
    if (image) [[likely]] {
        for (Corner& corner : quad) {
            const PointF uv = ToUv(*image, layer.texture, {corner.u, corner.v});
            corner.u = uv.x, corner.v = uv.y;
        }
        return add(quad);
    }
    const auto [left, right] = std::ranges::minmax(quad, {}, &Corner::u);
    const auto [top, bottom] = std::ranges::minmax(quad, {}, &Corner::v);
    DrawPieces(layer, {left.u, top.v, right.u, bottom.v}, [&](const Layer& piece, const RectF& visible) {
        const DeviceImage* pieceImage = batch.Begin(piece);
        ClipQuad(quad, visible, &Corner::u, &Corner::v,
                 [&](const QuadCorners& part) { AddParts(piece, pieceImage, part, add); });
    });
}
static void AddPart(const Layer& layer, const DeviceImage* image, const QuadCorners& quad, uint32_t color) {
    AddParts(layer, image, quad, [color](const QuadCorners& part) { batch.AddQuad(part, color); });
}

void DrawQuad(Texture& texture, Ink ink, const Corners& p) {
    const auto scale = [&](size_t from, size_t to, int length) {
        return std::hypot(p[to].x - p[from].x, p[to].y - p[from].y) / float(length);
    };
    const bool anisotropic =
        UsesMipmaps(texture, ink) && AreUneven(scale(0, 1, texture.size.width), scale(0, 3, texture.size.height));
    const Layer layer = LayerOf(texture, ink, {}, false, anisotropic);
    const DeviceImage* image = anisotropic ? batch.Begin(layer) : batch.Bind(texture, ink);
    // Inset each side by 1/16 of a pixel, so that rounding never samples outside the image.
    constexpr float inset = 1 / 16.f;
    const float width = float(texture.size.width) - 2 * inset, height = float(texture.size.height) - 2 * inset;

    const auto near = [](float a, float b) { return std::abs(a - b) < 1; };
    const bool parallelogram = near(p[1].x - p[0].x, p[2].x - p[3].x) && near(p[1].y - p[0].y, p[2].y - p[3].y);
    // Other shapes are interpolated bilinearly over a grid, because two triangles would show a crease.
    const int cells = parallelogram ? 1 : 7;
    const auto corner = [&](int column, int row) -> Corner {
        const float s = float(column) / float(cells), t = float(row) / float(cells);
        const auto bilinear = [s, t](float a, float b, float c, float d) {
            const float left = a + (d - a) * t, right = b + (c - b) * t;
            return left + (right - left) * s;
        };
        return {bilinear(p[0].x, p[1].x, p[2].x, p[3].x), bilinear(p[0].y, p[1].y, p[2].y, p[3].y), inset + width * s,
                inset + height * t};
    };
    for (int row = 0; row < cells; ++row)
        for (int column = 0; column < cells; ++column)
            AddPart(
                layer, image,
                {corner(column, row), corner(column + 1, row), corner(column + 1, row + 1), corner(column, row + 1)},
                batch.ColorOf(ink));
}

static PixelAlignment AlignToPixels(PointF centre, Size size, float scale) {
    const PointF pivot = {float(size.width) * .5f, float(size.height) * .5f};
    const PointF whole = {std::trunc(centre.x), std::trunc(centre.y)};
    if (std::abs(centre.x - whole.x) >= 1e-5f || std::abs(centre.y - whole.y) >= 1e-5f)
        return {{whole.x + .5f, whole.y + .5f}, pivot, true};
    const bool oddWidth = size.width % 2, oddHeight = size.height % 2;
    if (scale != 1 || (!oddWidth && !oddHeight)) return {whole, pivot};
    if (oddWidth && oddHeight) return {{whole.x - .5f, whole.y - .5f}, pivot};
    return {whole, {pivot.x - (oddWidth ? .5f : 0), pivot.y - (oddHeight ? .5f : 0)}};
}

void DrawRotated(Texture& texture, Ink ink, const Rotation& rotation) {
    const auto [width, height] = texture.size;
    const bool snaps = !rotation.fast && !ink.smooth;
    DrawRotated(texture, ink, rotation,
                snaps ? AlignToPixels(rotation.at, texture.size, rotation.scale.x)
                      : PixelAlignment{rotation.at, {float(width) * .5f, float(height) * .5f}});
}

void DrawRotated(Texture& texture, Ink ink, const Rotation& rotation, const PixelAlignment& alignment) {
    const auto [width, height] = texture.size;
    const auto& [centre, pivot, shifted] = alignment;
    const float scale = rotation.scale.x;
    float sine, cosine;
    SinCos(float(rotation.angle), rotation.fast, sine, cosine);
    const float scaleX = rotation.flip.x ? -scale : scale, scaleY = rotation.flip.y ? -scale : scale;
    const DeviceImage* image = batch.Bind(texture, ink);
    const RectF whole = AreaAt({}, texture.size), part = image ? ToUv(*image, texture, whole) : whole;
    const auto corner = [&](int x, int y, float u, float v) -> Corner {
        const float dx = (float(x) - pivot.x) * scaleX, dy = (float(y) - pivot.y) * scaleY;
        return {dx * cosine - dy * sine + centre.x, dy * cosine + dx * sine + centre.y, u, v};
    };
    QuadCorners quad = {corner(0, 0, part.left, part.top), corner(width, 0, part.right, part.top),
                        corner(width, height, part.right, part.bottom), corner(0, height, part.left, part.bottom)};
    if (shifted) {
        // At multiples of 90 degrees, move edges that fall on pixel centres back by half a pixel.
        const auto isHalf = [](float value) { return std::abs(value - std::floor(value) - .5f) < .001f; };
        const auto equal = [](float a, float b) { return std::abs(a - b) < .01f; };
        const bool x = isHalf(quad[0].x) && (equal(quad[0].x, quad[3].x) || equal(quad[0].x, quad[1].x));
        const bool y = isHalf(quad[0].y) && (equal(quad[0].y, quad[3].y) || equal(quad[0].y, quad[1].y));
        for (Corner& c : quad) c.x -= x ? .5f : 0, c.y -= y ? .5f : 0;
    }
    if (image)
        batch.AddQuad(quad, batch.ColorOf(ink));
    else
        AddPart(LayerOf(texture, ink), nullptr, quad, batch.ColorOf(ink));
}

static bool AreAxisAligned(const Corners& c) {
    return c[0].x == c[3].x && c[1].x == c[2].x && c[0].y == c[1].y && c[2].y == c[3].y;
}
static bool IsInside(PointF point, Size size) {
    return point.x >= 0 && point.y >= 0 && point.x <= float(size.width) && point.y <= float(size.height);
}
void DrawQuads(Texture& texture, Ink ink, std::span<const TextureQuad> quads) {
    const Layer layer = LayerOf(texture, ink);
    const bool hasSecond = layer.second != nullptr;
    const DeviceImage* image = batch.Bind(texture, ink);
    const uint32_t inkColor = batch.ColorOf(ink);
    const auto isInside = [size = texture.size](PointF texel) { return IsInside(texel, size); };
    for (const TextureQuad& quad : quads) {
        const auto& [p, t, quadColor, toSecond] = quad;
        const uint32_t color =
            quadColor == Color{255, 255, 255} ? inkColor : MultiplyColors(PackColor(quadColor), inkColor);
        if (image && !hasSecond && AreAxisAligned(p) && AreAxisAligned(t) && isInside(t[0]) && isInside(t[2])) {
            batch.AddRectangle({p[0].x, p[0].y, p[2].x, p[2].y},
                               ToUv(*image, texture, {t[0].x, t[0].y, t[2].x, t[2].y}), color);
            continue;
        }
        const auto corner = [&](size_t i) {
            return Corner{quad.positions[i].x, quad.positions[i].y, quad.texels[i].x, quad.texels[i].y};
        };
        const QuadCorners corners = {corner(0), corner(1), corner(2), corner(3)};
        const auto add = [&](const QuadCorners& visible) {
            if (!hasSecond) return AddPart(layer, image, visible, color);
            // Each quad needs its own batch, because the second texture has a different offset for each glyph.
            const Layer quadLayer = LayerOf(texture, ink, quad.toSecond);
            AddPart(quadLayer, batch.Begin(quadLayer), visible, color);
        };
        if (std::ranges::all_of(t, isInside))
            add(corners);
        else  // clip to the image, as the software renderer does, since an atlas holds other images around it
            ClipQuad(corners, AreaAt({}, texture.size), &Corner::u, &Corner::v, add);
    }
}

void DrawPageGlyphs(Texture& texture, Ink ink, std::span<const PageGlyph> glyphs) {
    const DeviceImage* image = batch.Bind(texture, ink);
    const uint32_t inkColor = batch.ColorOf(ink);
    const auto drawBoth = [](const PageGlyph& glyph, const auto& draw) {  // the outline is drawn first
        const RectF& part = glyph.part;
        if (const float toOutline = glyph.toOutline; toOutline != 0)
            draw(RectF(part.left + toOutline, part.top, part.right + toOutline, part.bottom), glyph.outline);
        draw(part, glyph.color);
    };
    const auto colorOf = [inkColor](Color glyphColor) { return MultiplyColors(PackColor(glyphColor), inkColor); };
    for (const PageGlyph& glyph : glyphs) {
        const RectF& destination = glyph.destination;
        if (image && batch.IsInside(destination)) [[likely]] {
            drawBoth(glyph, [&](const RectF& part, Color glyphColor) {
                batch.AddInside(destination, ToUv(*image, texture, part), colorOf(glyphColor));
            });
            continue;
        }
        drawBoth(glyph, [&](const RectF& part, Color glyphColor) {
            if (image) return batch.AddRectangle(destination, ToUv(*image, texture, part), colorOf(glyphColor));
            AddPart(LayerOf(texture, ink), nullptr,
                    {{{destination.left, destination.top, part.left, part.top},
                      {destination.right, destination.top, part.right, part.top},
                      {destination.right, destination.bottom, part.right, part.bottom},
                      {destination.left, destination.bottom, part.left, part.bottom}}},
                    colorOf(glyphColor));
        });
    }
}

// ---- Triangles ----

// Interpolates a colour linearly across a triangle.
class Gradient {
public:
    Gradient(const QuadCorners& c, const std::array<uint32_t, 3>& colors) : from(c[0]) {
        const float x1 = c[1].x - from.x, y1 = c[1].y - from.y, x2 = c[2].x - from.x, y2 = c[2].y - from.y;
        const float area = x1 * y2 - x2 * y1;
        hasArea = std::isnormal(area);
        if (!hasArea) return;
        for (size_t i = 0; i < 4; ++i) {
            const auto channel = [&](size_t corner) { return float(colors[corner] >> 8 * i & 255); };
            const float one = channel(1) - channel(0), two = channel(2) - channel(0);
            start[i] = channel(0), byX[i] = (one * y2 - two * y1) / area, byY[i] = (two * x1 - one * x2) / area;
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

void DrawTriangles(Texture* texture, Ink ink, std::span<const ScreenVertex> corners) {
    // Coordinates outside the image are clamped to its edge, which requires a dedicated texture.
    const auto isInside = [texture](const ScreenVertex& corner) { return IsInside(corner.texel, texture->size); };
    if (texture && texture->image->onDevice->atlas && !std::ranges::all_of(corners, isInside))
        GetDedicatedTexture(*texture->image);
    std::optional<Layer> layer;
    if (texture) layer.emplace(LayerOf(*texture, ink, {}, true));
    const DeviceImage* image = texture ? batch.Begin(*layer) : nullptr;
    const PointF white = texture ? PointF() : batch.BeginInterpolated(ink);
    const uint32_t inkColor = batch.ColorOf(ink);
    std::vector<Triangle>& queued = QueuedTriangles();
    for (size_t i = 0; i < corners.size(); i += 3) {
        const auto vertex = [&](size_t number) -> Vertex {
            const auto& [at, texel, color] = corners[i + number];
            const PointF uv = image ? ToUv(*image, *texture, texel) : texture ? texel : white;
            return {{at.x, at.y, uv.x, uv.y}, MultiplyColors(PackColor(color, color.alpha), inkColor)};
        };
        const Triangle triangle = {vertex(0), vertex(1), vertex(2)};
        const auto& [a, b, c] = triangle;
        const bool inPieces = texture && !image;
        if (!inPieces && batch.IsInside(a.corner) && batch.IsInside(b.corner) && batch.IsInside(c.corner)) {
            queued.push_back(triangle);
            continue;
        }
        const QuadCorners quad = {a.corner, b.corner, c.corner, c.corner};
        const Gradient colorAt(quad, {a.color, b.color, c.color});
        if (!colorAt) continue;
        const auto add = [&](const QuadCorners& part) {
            ClipQuad(part, batch.area, &Corner::x, &Corner::y, [&](const QuadCorners& visible) {
                const auto at = [&](size_t corner) { return Vertex{visible[corner], colorAt(visible[corner])}; };
                queued.push_back({at(0), at(1), at(2)});
                queued.push_back({at(0), at(2), at(3)});
            });
        };
        inPieces ? AddParts(*layer, nullptr, quad, add) : add(quad);
    }
}

// ---- Shapes ----

void FillAreas(std::span<const Rect> areas, Color color, Ink ink) {
    const PointF white = batch.BindFlat(ink);
    const uint32_t packed = MultiplyColors(PackColor(color), batch.ColorOf(ink));
    for (const Rect& area : areas) batch.AddRectangle(area, {white.x, white.y, white.x, white.y}, packed);
}

void FillQuad(const Corners& p, Color color, Ink ink) {
    const PointF white = batch.BindFlat(ink);
    const auto corner = [&](size_t i) { return Corner{p[i].x, p[i].y, white.x, white.y}; };
    batch.AddQuad({corner(0), corner(1), corner(2), corner(3)}, MultiplyColors(PackColor(color), batch.ColorOf(ink)));
}

}  // namespace library::hardware
