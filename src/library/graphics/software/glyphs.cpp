// Draws text from glyph bitmaps.
#include <algorithm>
#include <array>

#include "library/graphics/software/state.h"

namespace library::software {

static void WriteGlyphs(MemoryImage& image, Rect clip, const MemoryGlyphs& text, Point origin) {
    ClipRectToRect(clip, image.Bounds());
    for (const MemoryGlyph& glyph : text.glyphs) {
        const Point at = {origin.x + glyph.position.x, origin.y + glyph.position.y};
        Rect area = AreaAt(at, glyph.size);
        ClipRectToRect(area, clip);
        const auto write = [&](const auto* pixels, auto colorOf) {
            for (int y = area.top; y < area.bottom; ++y) {
                const auto* from = pixels + ptrdiff_t(y - at.y) * glyph.size.width;
                auto* to = reinterpret_cast<uint32_t*>(image.At(0, y));
                for (int x = area.left; x < area.right; ++x)
                    if (const uint32_t pixel = colorOf(from[x - at.x])) to[x] = pixel;
            }
        };
        if (glyph.pixels)
            write(glyph.pixels, [](uint32_t pixel) { return pixel >> 24 ? pixel : 0; });
        else
            write(glyph.values, [&text](uint8_t value) { return text.colors[value]; });
    }
}

// Returns the bounding box of the glyphs, relative to the text's top-left corner.
static Rect FindInk(const MemoryGlyphs& text) {
    if (text.glyphs.empty()) return {};
    Rect ink = AreaAt(text.glyphs[0].position, text.glyphs[0].size);
    for (const MemoryGlyph& glyph : text.glyphs) {
        const Rect area = AreaAt(glyph.position, glyph.size);
        ink = {std::min(ink.left, area.left), std::min(ink.top, area.top), std::max(ink.right, area.right),
               std::max(ink.bottom, area.bottom)};
    }
    return ink;
}

static bool MayBeVisible(const TextAxes& axes, const RectF& ink) {
    const std::array corners = {axes.Place(ink.left, ink.top), axes.Place(ink.right, ink.top),
                                axes.Place(ink.right, ink.bottom), axes.Place(ink.left, ink.bottom)};
    const auto [lowX, highX] = std::ranges::minmax(corners, {}, &PointF::x);
    const auto [lowY, highY] = std::ranges::minmax(corners, {}, &PointF::y);
    constexpr float near = 2;  // margin for rounding, in pixels
    const RectF area = GetDrawSettings().area;
    return lowX.x <= area.right + near && highX.x >= area.left - near && lowY.y <= area.bottom + near &&
           highY.y >= area.top - near;
}

// Writes glyphs directly to the target if that gives the same result, and otherwise draws them via a scratch image.
void DrawMemoryGlyphs(const MemoryGlyphs& text, const Rotation& rotation, Ink ink) {
    const TextAxes axes(rotation);
    const Texture* second = FindSecondTexture();
    const Rect& seen = GetDrawSettings().area;
    const bool copies = ink.blend == Blend::Copy || (ink.blend == Blend::Mix && ink.opacity == 255);
    const bool is32 = state.target->data->pixelKind == PixelKind::XRGB32;  // the format that WriteGlyphs writes
    const bool hard = std::ranges::all_of(text.colors, [](uint32_t color) { return !color || color >> 24 == 255; }) &&
                      std::ranges::none_of(text.glyphs, &MemoryGlyph::pixels);

    const auto drawPart = [&](MemoryImage& target, Rect part) {
        if (!MayBeVisible(axes, part)) return;
        const PointF first = axes.Place(float(part.left), float(part.top));
        const PointF last = axes.Place(float(part.right), float(part.bottom));
        const Rect area = {0, 0, part.Width(), part.Height()};
        FillPixels(state.text, area, 0);
        WriteGlyphs(state.text, area, text, {-part.left, -part.top});
        const MemoryImage image = BorrowPart(state.text, area);
        const Point from = ToPixel(first), to = ToPixel(last);
        const auto draw = [&](MemoryImage& onto, const MemoryImage& pixels, Ink ink, const MemoryImage* over) {
            if (rotation.angle != 0)
                BlitRotated(onto, pixels,
                            {.centre = ToPixel({(first.x + last.x) / 2, (first.y + last.y) / 2}),
                             .angle = float(rotation.angle),
                             .scaleX = rotation.scale.x,
                             .scaleY = rotation.scale.y},
                            ink, over);
            else if (rotation.scale != PointF{1, 1})
                BlitScaled(onto, pixels, {from.x, from.y, to.x, to.y}, ink, over);
            else
                Blit(onto, pixels, from, ink, over);
        };
        if (second && CombinesTextures()) return DrawCombined(target, image, {part.left, part.top}, ink, seen, draw);
        const MemoryImage over = second ? WipeValuesOf(*second, MapToSecond(part)) : MemoryImage();
        draw(target, image, ink, over.data ? &over : nullptr);
    };

    DrawMasked(ink, std::array<Point, 2>{{{seen.left, seen.top}, {seen.right, seen.bottom}}}, [&](MemoryImage& target) {
        if (axes.AreWhole() && hard && copies && !second && is32)
            return WriteGlyphs(target, seen, text, ToPixel(axes.origin));
        const Size room = GetScreenSize();  // larger text is drawn in pieces
        if (state.text.width != room.width || state.text.height != room.height)
            if (!MakeEmpty(state.text, room, PixelKind::XRGB32, true)) return;
        const Rect all = FindInk(text);
        for (int top = all.top, bottom; top < all.bottom; top = bottom) {
            bottom = std::min(top + room.height, all.bottom);
            for (int left = all.left; left < all.right; left += room.width)
                drawPart(target, {left, top, std::min(left + room.width, all.right), bottom});
        }
    });
}

}  // namespace library::software
