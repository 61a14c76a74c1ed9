// Draws images and shapes, and applies the mask. Everything on the path of a plain draw is defined here or in state.h,
// so that the compiler can inline it into one function.
#include <algorithm>
#include <array>
#include <cmath>

#include "library/graphics/software/state.h"

namespace library::software {

void SetMask(const ImageView* mask, Rect /*changed*/) { state.mask = mask; }

void DrawBehindMask(Rect area, const std::function<void(MemoryImage& target)>& draw) {
    ClipRectToRect(area, GetDrawSettings().area);
    const MemoryImage from = BorrowPart(*state.target, area);
    if (!from.data || !HasColors(from.data->pixelKind)) return;
    MemoryImage maskedBackup =
        GetScratchImage(state.maskedBackup, {from.width, from.height}, false, from.data->pixelKind);
    if (!maskedBackup.data) return;
    CopyRect(maskedBackup, from, from.Bounds(), {});
    draw(*state.target);
    ClipRectToRect(area, state.mask->Bounds());
    const auto restore = [&]<class Pixel>(Pixel) {
        for (int y = area.top; y < area.bottom; ++y) {
            const uint8_t* mask = state.mask->Row(y) + area.left;
            const auto* old = reinterpret_cast<const Pixel*>(maskedBackup.At(0, y - area.top));
            auto* row = reinterpret_cast<Pixel*>(state.target->At(area.left, y));
            for (int x = 0; x < area.Width(); ++x) row[x] = mask[x] ? old[x] : row[x];
        }
    };
    from.data->pixelKind == PixelKind::XRGB32 ? restore(uint32_t()) : restore(uint16_t());
}

Rect BoundsOf(std::span<const Point> corners) {
    const auto [left, right] = std::ranges::minmax(corners, {}, &Point::x);
    const auto [top, bottom] = std::ranges::minmax(corners, {}, &Point::y);
    return {ClampToInt(left.x - int64_t{2}), ClampToInt(top.y - int64_t{2}), ClampToInt(right.x + int64_t{3}),
            ClampToInt(bottom.y + int64_t{3})};
}

// Makes `pixels` ignore its alpha channel. The result is valid for one draw.
static void TreatAsOpaque(MemoryImage& pixels) {
    state.opaque.rowBytes = pixels.data->rowBytes;
    pixels.data = {std::shared_ptr<void>(), &state.opaque};
}

// `draw` has the signature of DrawOnto (state.h).
template <class Draw>
static void DrawPixels(const Texture& texture, Ink ink, const Rect& part, std::span<const Point> corners,
                       const Draw& draw) {
    MemoryImage pixels = BorrowPart(PixelsOf(texture), part);
    if (!pixels.data) return;
    if (ink.opaque && pixels.data->hasAlpha) TreatAsOpaque(pixels);
    const Texture* second = FindSecondTexture();
    if (!second) return DrawMasked(ink, corners, [&](MemoryImage& target) { draw(target, pixels, ink, nullptr); });
    const bool combines = CombinesTextures();
    const bool covers = BorrowPart(PixelsOf(*second), MapToSecond(part)).data != nullptr;
    if (!covers && !GetDrawSettings().second.onScreen) return;
    const MemoryImage wipeValues = combines ? MemoryImage() : WipeValuesOf(*second, MapToSecond(part));
    if (!combines && !wipeValues.data) return;  // out of memory
    DrawMasked(ink, corners, [&](MemoryImage& target) {
        if (combines)
            DrawCombined(target, pixels, {part.left, part.top}, ink, BoundsOf(corners), draw);
        else
            draw(target, pixels, ink, &wipeValues);
    });
}

void DrawPlain(Texture& texture, Ink ink, Rect part, PointF at) {
    const Point corner = ToPixel(at);
    const Rect destination = AreaAt(corner, SizeOf(part));
    DrawPixels(texture, ink, part, std::array<Point, 2>{{corner, {destination.right, destination.bottom}}},
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* wipe) {
                   Blit(target, pixels, corner, ink, wipe);
               });
}

void DrawImage(Texture& texture, Ink ink, RectF part, RectF destination) {
    const std::array ends = {ToPixel({destination.left, destination.top}),
                             ToPixel({destination.right, destination.bottom})};
    DrawPixels(texture, ink, {int(part.left), int(part.top), int(part.right), int(part.bottom)}, ends,
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* wipe) {
                   BlitScaled(target, pixels, {ends[0].x, ends[0].y, ends[1].x, ends[1].y}, ink, wipe);
               });
}

void DrawQuad(Texture& texture, Ink ink, const Corners& corners) {
    std::array<Point, 4> rounded;
    std::ranges::transform(corners, rounded.begin(), [](PointF corner) { return ToPixel(corner); });
    DrawPixels(texture, ink, WholeOf(texture), rounded,
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* wipe) {
                   BlitQuad(target, pixels, rounded, ink, wipe);
               });
}

void DrawRotated(Texture& texture, Ink ink, const Rotation& rotation) {
    const BlitRotation blit = {.centre = ToPixel(rotation.at),
                               .angle = float(rotation.angle),
                               .scaleX = rotation.scale.x,
                               .scaleY = rotation.scale.y,
                               .flip = rotation.flip};
    const auto [x, y] = blit.centre;
    const double length = (double(texture.size.width) + texture.size.height) * std::abs(rotation.scale.x);
    const int64_t radius = int64_t(std::min(1e10, length)) + 5;
    const std::array<Point, 2> corners = {
        {{ClampToInt(x - radius), ClampToInt(y - radius)}, {ClampToInt(x + radius), ClampToInt(y + radius)}}};
    DrawPixels(texture, ink, WholeOf(texture), corners,
               [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* wipe) {
                   BlitRotated(target, pixels, blit, ink, wipe);
               });
}

static Ink Colored(Ink ink, Color color) {
    const int factors[] = {color.red, color.green, color.blue};
    for (size_t i = 0; i < 3; ++i) ink.tint[i] = ink.tint[i] * factors[i] / 255;
    return ink;
}

void DrawQuads(Texture& texture, Ink ink, std::span<const TextureQuad> quads) {
    for (const TextureQuad& quad : quads) {
        std::array<Point, 4> positions;
        std::array<TexturedPoint, 4> p;
        for (size_t i = 0; i < 4; ++i) {
            const Point texel = ToPixel(quad.texels[i]);
            positions[i] = ToPixel(quad.positions[i]);
            p[i] = {positions[i].x, positions[i].y, texel.x, texel.y};
        }
        DrawPixels(texture, Colored(ink, quad.color), WholeOf(texture), positions,
                   [&](MemoryImage& target, const MemoryImage& pixels, Ink ink, const MemoryImage* wipe) {
                       BlitTriangle(target, pixels, {p[0], p[1], p[3]}, ink, wipe);
                       BlitTriangle(target, pixels, {p[1], p[3], p[2]}, ink, wipe);
                   });
    }
}

void FillVisibleAreas(std::span<const Rect> areas, Color color, Ink ink) {
    Rect all = areas.front();
    for (const Rect& area : areas)
        all = {std::min(all.left, area.left), std::min(all.top, area.top), std::max(all.right, area.right),
               std::max(all.bottom, area.bottom)};
    DrawMasked(ink, std::array<Point, 2>{{{all.left, all.top}, {all.right, all.bottom}}},
               [&](MemoryImage& target) { FillAreas(target, areas, ToStored(target, color), ink); });
}

}  // namespace library::software
