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
static Rect GetBounds(const MemoryGlyphs& text) {
    if (text.glyphs.empty()) return {};
    Rect bounds = AreaAt(text.glyphs[0].position, text.glyphs[0].size);
    for (const MemoryGlyph& glyph : text.glyphs) {
        const Rect area = AreaAt(glyph.position, glyph.size);
        bounds = {std::min(bounds.left, area.left), std::min(bounds.top, area.top), std::max(bounds.right, area.right),
                  std::max(bounds.bottom, area.bottom)};
    }
    return bounds;
}

static bool MayBeVisible(const TextAxes& axes, const RectF& bounds) {
    const std::array corners = {axes.Place(bounds.left, bounds.top), axes.Place(bounds.right, bounds.top),
                                axes.Place(bounds.right, bounds.bottom), axes.Place(bounds.left, bounds.bottom)};
    const auto [lowX, highX] = std::ranges::minmax(corners, {}, &PointF::x);
    const auto [lowY, highY] = std::ranges::minmax(corners, {}, &PointF::y);
    constexpr float margin = 2;  // for rounding, in pixels
    const RectF area = GetDrawSettings().area;
    return lowX.x <= area.right + margin && highX.x >= area.left - margin && lowY.y <= area.bottom + margin &&
           highY.y >= area.top - margin;
}

// Writes glyphs directly to the target if that gives the same result, and otherwise draws them via a scratch image.
void DrawMemoryGlyphs(const MemoryGlyphs& text, const Rotation& rotation, Ink ink) {
    const TextAxes axes(rotation);
    const Texture* second = FindSecondTexture();
    const Rect& clip = GetDrawSettings().area;
    const bool copies = ink.blend == Blend::Copy || (ink.blend == Blend::Mix && ink.opacity == 255);
    const bool is32 = state.target->data->pixelKind == PixelKind::XRGB32;  // the format that WriteGlyphs writes
    const bool hasSolidColors =
        std::ranges::all_of(text.colors, [](uint32_t color) { return !color || color >> 24 == 255; }) &&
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
        const auto draw = [&](MemoryImage& onto, const MemoryImage& pixels, Ink ink, const MemoryImage* wipeValues) {
            if (rotation.angle != 0)
                BlitRotated(onto, pixels,
                            {.centre = ToPixel({(first.x + last.x) / 2, (first.y + last.y) / 2}),
                             .angle = float(rotation.angle),
                             .scaleX = rotation.scale.x,
                             .scaleY = rotation.scale.y},
                            ink, wipeValues);
            else if (rotation.scale != PointF{1, 1})
                BlitScaled(onto, pixels, {from.x, from.y, to.x, to.y}, ink, wipeValues);
            else
                Blit(onto, pixels, from, ink, wipeValues);
        };
        if (second && CombinesTextures()) return DrawCombined(target, image, {part.left, part.top}, ink, clip, draw);
        const MemoryImage wipeValues = second ? WipeValuesOf(*second, MapToSecond(part)) : MemoryImage();
        draw(target, image, ink, wipeValues.data ? &wipeValues : nullptr);
    };

    DrawMasked(ink, std::array<Point, 2>{{{clip.left, clip.top}, {clip.right, clip.bottom}}}, [&](MemoryImage& target) {
        if (axes.ArePixelAligned() && hasSolidColors && copies && !second && is32)
            return WriteGlyphs(target, clip, text, ToPixel(axes.origin));
        const Size scratchSize = GetScreenSize();  // larger text is drawn in pieces
        if (state.text.width != scratchSize.width || state.text.height != scratchSize.height)
            if (!MakeEmpty(state.text, scratchSize, PixelKind::XRGB32, true)) return;
        const Rect all = GetBounds(text);
        for (int top = all.top, bottom; top < all.bottom; top = bottom) {
            bottom = std::min(top + scratchSize.height, all.bottom);
            for (int left = all.left; left < all.right; left += scratchSize.width)
                drawPart(target, {left, top, std::min(left + scratchSize.width, all.right), bottom});
        }
    });
}

}  // namespace library::software
