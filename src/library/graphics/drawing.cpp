#include "library/graphics/drawing.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "library/core/curves.h"
#include "library/core/math.h"
#include "library/core/triangles.h"
#include "library/graphics/state.h"
#include "library/window/window.h"

namespace library {

// Every draw starts with this check. It also returns true before the graphics system has started.
static bool CanSkipDraw() {
    if (graphics.settings.area.IsEmpty()) return true;
    WaitWhileInactive();
    return false;
}

// The same check for images and text. A wipe that hasn't started draws nothing, regardless of the blend mode.
static inline bool CanSkipTexture() {
    if (CanSkipDraw()) return true;
    const SecondTexture& second = graphics.settings.second;
    return second.texture && LookupForReading(second.texture) && second.threshold == 255 &&
           second.kind == SecondTexture::Wipe;
}

// Returns null if there is nothing to draw.
static inline Texture* LookupForDrawing(int texture) { return CanSkipTexture() ? nullptr : LookupForReading(texture); }

static RectF Mirrored(RectF destination, Flip flip) {
    if (flip.x) std::swap(destination.left, destination.right);
    if (flip.y) std::swap(destination.top, destination.bottom);
    return destination;
}
static RectF RectAt(PointF at, float width, float height) { return {at.x, at.y, at.x + width, at.y + height}; }

static bool HasSize(const RectF& destination) {  // returns false if the width or height is zero or NaN
    return std::islessgreater(destination.left, destination.right) &&
           std::islessgreater(destination.top, destination.bottom);
}

static void DrawWhole(Texture& texture, Ink ink, const RectF& destination) {
    if (HasSize(destination)) graphics.backEnd->drawImage(texture, ink, AreaAt({}, texture.size), destination);
}
// Stretches `part` over `destination`, omitting any of it that is outside the texture.
static void DrawPartOf(Texture& texture, Ink ink, const Rect& part, RectF destination) {
    Rect clipped = part;
    ClipRectToRect(clipped, {0, 0, texture.size.width, texture.size.height});
    if (clipped.IsEmpty() || !HasSize(destination)) return;
    if (clipped != part) {
        const RectF all = part, kept = clipped;
        const float x = destination.Width() / all.Width(), y = destination.Height() / all.Height();
        destination = {destination.left + (kept.left - all.left) * x, destination.top + (kept.top - all.top) * y,
                       destination.left + (kept.right - all.left) * x, destination.top + (kept.bottom - all.top) * y};
    }
    graphics.backEnd->drawImage(texture, ink, clipped, destination);
}

void DrawTexture(int texture, PointF at, Ink ink, Flip flip) {
    Texture* data = LookupForDrawing(texture);
    if (!data) return;
    const auto [width, height] = data->size;
    if (flip == Flip{})
        graphics.backEnd->drawPlain(*data, ink, {0, 0, width, height}, at);
    else
        DrawWhole(*data, ink, Mirrored(RectAt(at, float(width), float(height)), flip));
}
void DrawStretched(int texture, RectF destination, Ink ink) {
    if (Texture* data = LookupForDrawing(texture)) DrawWhole(*data, ink, destination);
}

static void DrawPlainPart(Texture& texture, Ink ink, Rect part, PointF at) {
    if (!Contains(texture.size, part)) [[unlikely]] {
        const PointF corner = {part.left, part.top};
        ClipRectToRect(part, {0, 0, texture.size.width, texture.size.height});
        if (part.IsEmpty()) return;
        at = {at.x + (float(part.left) - corner.x), at.y + (float(part.top) - corner.y)};
    }
    graphics.backEnd->drawPlain(texture, ink, part, at);
}
void DrawPart(int texture, Rect part, PointF at, Ink ink, Flip flip) {
    Texture* data = LookupForDrawing(texture);
    if (!data || part.IsEmpty()) return;
    if (flip == Flip{}) return DrawPlainPart(*data, ink, part, at);
    const RectF all = part;
    DrawPartOf(*data, ink, part, Mirrored(RectAt(at, all.Width(), all.Height()), flip));
}
void DrawParts(int texture, std::span<const TexturePart> parts, Ink ink) {
    Texture* data = LookupForDrawing(texture);
    if (!data) return;
    for (const auto& [part, at] : parts)
        if (!part.IsEmpty()) DrawPlainPart(*data, ink, part, at);
}
void DrawPartStretched(int texture, Rect part, RectF destination, Ink ink) {
    Texture* data = LookupForDrawing(texture);
    if (data && !part.IsEmpty()) DrawPartOf(*data, ink, part, destination);
}

void DrawQuad(int texture, const Corners& corners, Ink ink) {
    if (std::ranges::any_of(corners, [](PointF p) { return std::isnan(p.x) || std::isnan(p.y); })) return;
    if (Texture* data = LookupForDrawing(texture)) graphics.backEnd->drawQuad(*data, ink, corners);
}

void DrawRotated(int texture, const Rotation& rotation, Ink ink) {
    Texture* data = LookupForDrawing(texture);
    const auto& [at, angle, scale, customPivot, flip, fast] = rotation;
    if (!data || scale.x == 0 || scale.y == 0) return;
    if (!customPivot && scale.x == scale.y) return graphics.backEnd->drawRotated(*data, ink, rotation);

    // Only an image that is both rotated and scaled needs a general quad.
    const float width = float(data->size.width), height = float(data->size.height);
    const PointF centre = {width * .5f, height * .5f}, pivot = customPivot.value_or(centre);
    if (angle == 0) {
        // Exactly halfway between two pixels, rounding errors would duplicate some texels and drop others.
        const bool exact = scale == PointF{1, 1} && !ink.smooth;
        const auto snapHalf = [exact](float side) {
            return exact && std::abs(side - std::floor(side) - .5f) < .001f ? std::trunc(side) : side;
        };
        const PointF corner = {snapHalf(at.x - pivot.x * scale.x), snapHalf(at.y - pivot.y * scale.y)};
        return DrawWhole(*data, ink, Mirrored(RectAt(corner, width * scale.x, height * scale.y), flip));
    }
    if (scale == PointF{1, 1} && pivot == centre) return graphics.backEnd->drawRotated(*data, ink, rotation);
    float sine, cosine;
    SinCos(float(angle), fast, sine, cosine);
    const auto rotate = [&](float x, float y) -> PointF {
        return {rotation.at.x + x * cosine - y * sine, rotation.at.y + x * sine + y * cosine};
    };
    if (scale == PointF{1, 1}) {
        const PointF middle = rotate(centre.x - pivot.x, centre.y - pivot.y);
        return graphics.backEnd->drawRotated(*data, ink, {.at = middle, .angle = angle, .flip = flip, .fast = fast});
    }
    const float left = -pivot.x * scale.x, right = (width - pivot.x) * scale.x;
    const float top = -pivot.y * scale.y, bottom = (height - pivot.y) * scale.y;
    Corners corners = {rotate(left, top), rotate(right, top), rotate(right, bottom), rotate(left, bottom)};
    if (flip.x) std::swap(corners[0], corners[1]), std::swap(corners[2], corners[3]);
    if (flip.y) std::swap(corners[0], corners[3]), std::swap(corners[1], corners[2]);
    graphics.backEnd->drawQuad(*data, ink, corners);
}

void DrawTiled(int texture, Rect area, const Tiling& tiling, Ink ink) {
    Texture* data = LookupForDrawing(texture);
    if (!data) return;
    if (area.left > area.right) std::swap(area.left, area.right);
    if (area.top > area.bottom) std::swap(area.top, area.bottom);
    const auto [columns, rows] = data->size;
    const double angle = columns == 1 && rows == 1 ? 0 : tiling.angle, scale = std::max(tiling.scale, .0001);
    // Stretching a side of one pixel gives the same result as repeating it.
    const auto length = [&](int pixels, double from, double to) {
        return pixels == 1 && angle == 0 ? to - from : pixels * scale;
    };

    const double sine = std::sin(angle), cosine = std::cos(angle);
    const double width = length(columns, area.left, area.right), height = length(rows, area.top, area.bottom);
    const double centreX = (double(area.left) + area.right) / 2, centreY = (double(area.top) + area.bottom) / 2;
    double startX = tiling.offset.x % columns * scale - width / 2, startY = tiling.offset.y % rows * scale - height / 2;
    if (angle == 0)  // start on a whole pixel, because the renderers round halves differently
        startX = std::floor(centreX + startX) - centreX, startY = std::floor(centreY + startY) - centreY;
    const Rect before = graphics.settings.area;
    ClipRectToRect(area, before);
    if (area.IsEmpty()) return;

    // Find the copies that overlap the area by converting its corners to columns and rows.
    double left = INFINITY, top = INFINITY, right = -INFINITY, bottom = -INFINITY;
    for (const double x : {area.left - centreX, area.right - centreX})
        for (const double y : {area.top - centreY, area.bottom - centreY}) {
            const double column = (x * cosine + y * sine - startX) / width,
                         row = (y * cosine - x * sine - startY) / height;
            left = std::min(left, column), right = std::max(right, column);
            top = std::min(top, row), bottom = std::max(bottom, row);
        }
    left = std::floor(left), top = std::floor(top);
    if (std::min(width, height) < 1 && (right - left) * (bottom - top) > 1e6) return;  // smaller than a pixel

    const auto corner = [&](double column, double row) -> PointF {
        const double x = startX + column * width, y = startY + row * height;
        return {centreX + x * cosine - y * sine, centreY + x * sine + y * cosine};
    };
    SetDrawArea(area);
    for (double row = top; row < bottom; ++row)
        for (double column = left; column < right; ++column) {
            const PointF first = corner(column, row), last = corner(column + 1, row + 1);
            if (angle == 0)
                DrawWhole(*data, ink, {first.x, first.y, last.x, last.y});
            else
                graphics.backEnd->drawQuad(*data, ink, {first, corner(column + 1, row), last, corner(column, row + 1)});
        }
    SetDrawArea(before);
}

void DrawQuads(int texture, std::span<const TextureQuad> quads, Ink ink) {
    if (Texture* data = LookupForDrawing(texture)) graphics.backEnd->drawQuads(*data, ink, quads);
}

// Vertex lists. Points and lines are drawn pixel by pixel, each pixel with its own ink.
static void DrawPixel(Texture* texture, Point at, PointF texturePosition, Color color, Ink ink) {
    if (ink.blend == Blend::Copy) ink.blend = Blend::Mix, ink.opacity = 255;  // so that the colour's alpha applies
    ink.opacity = ink.opacity * color.alpha / 255;
    if (!texture) return DrawBox(AreaAt(at, {1, 1}), {color.red, color.green, color.blue}, ink);
    const int factors[] = {color.red, color.green, color.blue};
    for (size_t i = 0; i < 3; ++i) ink.tint[i] = ink.tint[i] * factors[i] / 255;
    const auto [x, y] = ToPixel(texturePosition);
    const Point texel = {std::clamp(x, 0, texture->size.width - 1), std::clamp(y, 0, texture->size.height - 1)};
    graphics.backEnd->drawPlain(*texture, ink, AreaAt(texel, {1, 1}), at);
}

static void DrawColoredLine(Texture* texture, const ScreenVertex& from, const ScreenVertex& to, Ink ink) {
    const Point first = ToPixel(from.at), last = ToPixel(to.at);
    const double width = double(last.x) - first.x, height = double(last.y) - first.y;
    const bool wide = std::abs(width) >= std::abs(height);
    RasterizeLine(first, last, graphics.settings.area, [&](const Rect& run) {
        for (int y = run.top; y < run.bottom; ++y)
            for (int x = run.left; x < run.right; ++x) {
                const double fraction = wide ? (double(x) - first.x) / width : (double(y) - first.y) / height;
                const auto lerp = [fraction](float a, float b) { return a + float(fraction) * (b - a); };
                const auto color = [&](uint8_t a, uint8_t b) { return uint8_t(lerp(a, b) + .5f); };
                const Color &a = from.color, &b = to.color;
                DrawPixel(
                    texture, {x, y}, {lerp(from.texel.x, to.texel.x), lerp(from.texel.y, to.texel.y)},
                    {color(a.red, b.red), color(a.green, b.green), color(a.blue, b.blue), color(a.alpha, b.alpha)},
                    ink);
            }
    });
}

void DrawVertices(int texture, std::span<const ScreenVertex> vertices, PrimitiveType type, Ink ink) {
    if (CanSkipDraw() || !graphics.backEnd->drawTriangles) return;
    Texture* data = texture ? LookupForDrawing(texture) : nullptr;
    if (texture && !data) return;
    const size_t count = vertices.size();
    switch (type) {
        case PrimitiveType::Points:
            for (const ScreenVertex& vertex : vertices)
                DrawPixel(data, ToPixel(vertex.at), vertex.texel, vertex.color, ink);
            return;
        case PrimitiveType::Lines:
        case PrimitiveType::LineStrip:
            for (size_t i = 0; i + 1 < count; i += type == PrimitiveType::Lines ? 2 : 1)
                DrawColoredLine(data, vertices[i], vertices[i + 1], ink);
            return;
        case PrimitiveType::Triangles:
            return graphics.backEnd->drawTriangles(data, ink, vertices.first(count - count % 3));
        case PrimitiveType::TriangleStrip:
        case PrimitiveType::TriangleFan: break;
    }
    std::vector<ScreenVertex> triangles;
    for (size_t i = 0; i + 2 < count; ++i) {
        const size_t first = type == PrimitiveType::TriangleFan ? 0 : i;
        triangles.insert(triangles.end(), {vertices[first], vertices[i + 1], vertices[i + 2]});
    }
    graphics.backEnd->drawTriangles(data, ink, triangles);
}

void DrawImage(const ImageView& image, PointF at, Ink ink) {
    const auto texture = MakeTemporaryTexture(image);
    if (!texture) return;
    ink.opaque |= !image.format.HasAlpha();
    DrawTexture(*texture, at, ink);
    DeleteHandle(*texture);
}

void DrawMemoryGlyphs(const MemoryGlyphs& text, const Rotation& rotation, Ink ink) {
    if (!CanSkipTexture() && graphics.backEnd->drawMemoryGlyphs)
        graphics.backEnd->drawMemoryGlyphs(text, rotation, ink);
}
void DrawPageGlyphs(int texture, std::span<const PageGlyph> glyphs, Ink ink) {
    Texture* data = LookupForDrawing(texture);
    if (data && graphics.backEnd->drawPageGlyphs) graphics.backEnd->drawPageGlyphs(*data, ink, glyphs);
}

// Shapes are broken into solid rectangles, which are passed to the renderer in batches. `walk` receives the draw area
// and a function to call with each rectangle inside it.
template <class Walk>
static void DrawAreas(Color color, Ink ink, const Walk& walk) {
    if (CanSkipDraw()) return;
    std::array<Rect, 256> areas;
    size_t count = 0;
    const auto flush = [&] {
        if (count) graphics.backEnd->fillAreas({areas.data(), std::exchange(count, 0)}, color, ink);
    };
    walk(graphics.settings.area, [&](const Rect& area) {
        areas[count++] = area;
        if (count == areas.size()) flush();
    });
    flush();
}

static void NormalizeRect(Rect& area) {
    if (area.left > area.right) std::swap(area.left, area.right);
    if (area.top > area.bottom) std::swap(area.top, area.bottom);
}

void DrawBox(Rect area, Color color, Ink ink) {
    if (CanSkipDraw()) return;
    NormalizeRect(area);
    ClipRectToRect(area, graphics.settings.area);
    if (!area.IsEmpty()) graphics.backEnd->fillAreas({&area, 1}, color, ink);
}

void DrawBoxOutline(Rect area, Color color, Ink ink) {
    NormalizeRect(area);
    const auto [left, top, right, bottom] = area;
    if (area.IsEmpty()) return;
    // Avoid drawing any pixel twice, even when opposite sides touch.
    const int upper = top + 1, lower = std::max(bottom - 1, upper), inner = left + 1;
    const Rect sides[] = {{left, top, right, upper},
                          {left, lower, right, bottom},
                          {left, upper, inner, lower},
                          {std::max(right - 1, inner), upper, right, lower}};
    DrawAreas(color, ink, [&](const Rect& clip, const auto& add) {
        for (Rect side : sides) {
            ClipRectToRect(side, clip);
            if (!side.IsEmpty()) add(side);
        }
    });
}

// Draws a slanted shape as two triangles. The GPU rasterises it only on multisampled render targets.
static void DrawSolidQuad(const Corners& corners, Color color, Ink ink) {
    if (CanSkipDraw()) return;
    if (graphics.backEnd->fillQuad && graphics.target && graphics.target->image->samples > 1)
        return graphics.backEnd->fillQuad(corners, color, ink);
    std::array<Point, 4> p;
    std::ranges::transform(corners, p.begin(), [](PointF corner) { return ToPixel(corner); });
    const TriangleRows triangles[] = {TriangleRows({p[0], p[1], p[3]}), TriangleRows({p[2], p[3], p[1]})};
    // Apply the tint to the colour here, so that the result matches an image drawn with the same ink.
    const auto [red, green, blue] = std::exchange(ink.tint, Ink().tint);
    color = {uint8_t(color.red * red / 255), uint8_t(color.green * green / 255), uint8_t(color.blue * blue / 255)};
    DrawAreas(color, ink, [&](const Rect& clip, const auto& add) { RasterizeTriangles(triangles, clip, add); });
}

void DrawLine(Point from, Point to, Color color, Ink ink, int thickness) {
    if (thickness <= 1)
        return DrawAreas(color, ink, [&](const Rect& clip, const auto& add) { RasterizeLine(from, to, clip, add); });
    if (from == to) return;
    // Axis-aligned lines are drawn as boxes.
    const int64_t half = thickness / 2;
    const auto around = [&](int middle) {
        return std::pair(ClampToInt(middle - half), ClampToInt(middle - half + thickness));
    };
    if (from.x == to.x) {
        const auto [left, right] = around(from.x);
        return DrawBox({left, from.y, right, to.y}, color, ink);
    }
    if (from.y == to.y) {
        const auto [top, bottom] = around(from.y);
        return DrawBox({from.x, top, to.x, bottom}, color, ink);
    }
    const float dx = float(int64_t{to.x} - from.x), dy = float(int64_t{to.y} - from.y);
    const float k = float(thickness) * .5f / std::sqrt(dx * dx + dy * dy), x = dy * k, y = -dx * k;
    const PointF a = from, b = to;
    DrawSolidQuad({{{a.x + x, a.y + y}, {b.x + x, b.y + y}, {b.x - x, b.y - y}, {a.x - x, a.y - y}}}, color, ink);
}

void DrawTriangle(const std::array<Point, 3>& corners, Color color, Ink ink) {
    DrawSolidQuad({corners[0], corners[1], corners[2], corners[2]}, color, ink);
}
void DrawTriangleOutline(const std::array<Point, 3>& corners, Color color, Ink ink) {
    DrawAreas(color, ink, [&](const Rect& clip, const auto& add) {
        for (size_t i = 0; i < 3; ++i) RasterizeLine(corners[i], corners[(i + 1) % 3], clip, add);
    });
}

static PixelEllipse ToPixelEllipse(const Ellipse& ellipse) {
    return {ellipse.centre.x,     ellipse.centre.y,  ellipse.radii.width,
            ellipse.radii.height, ellipse.evenWidth, ellipse.evenHeight};
}
static auto RowCallback(const auto& add) {
    return [&add](int left, int right, int y) { add({left, y, right, y + 1}); };
}
void DrawDisc(const Ellipse& ellipse, Color color, Ink ink) {
    DrawAreas(color, ink, [&](const Rect& clip, const auto& add) {
        RasterizeEllipse(ToPixelEllipse(ellipse), clip, RowCallback(add));
    });
}
void DrawRing(const Ellipse& ellipse, Color color, Ink ink, int thickness) {
    DrawAreas(color, ink, [&](const Rect& clip, const auto& add) {
        RasterizeEllipseOutline(ToPixelEllipse(ellipse), clip, RowCallback(add), thickness);
    });
}

}  // namespace library
