// Combines the drawn image with the second texture, as a wipe, a cross-fade or a stencil.
#include <algorithm>

#include "library/graphics/software/state.h"

namespace library::software {

bool CombinesTextures() {
    const SecondTexture& settings = GetDrawSettings().second;
    return settings.kind != SecondTexture::Wipe || settings.onScreen;
}

void UpdateDrawSettings() {
    const SecondTexture& wanted = GetDrawSettings().second;
    BuildWipeTable(wanted.threshold, wanted.softness);
}

MemoryImage WipeValuesOf(const Texture& second, const Rect& part) {
    const MemoryImage pixels = PixelsOf(second);
    if (!pixels.data) return {};
    if (const MemoryImage bytes = BorrowPart(pixels, part); bytes.data && bytes.data->pixelKind == PixelKind::Byte)
        return bytes;
    const MemoryImage copy = GetScratchImage(state.wipeValues, SizeOf(part), false, PixelKind::Byte);
    const int step = pixels.data->format->bytesPerPixel;
    // Use the alpha channel, or red if there is no alpha. A 16-bit pixel has red in its high byte, above some of green.
    const int channel = !HasColors(pixels.data->pixelKind) ? 0 : second.image->HasAlpha() ? 3 : step / 2;
    const int width = copy.width, left = part.left, last = pixels.width - 1;
    for (int y = 0; y < copy.height; ++y) {
        const uint8_t* from = pixels.At(0, std::clamp(part.top + y, 0, pixels.height - 1)) + channel;
        uint8_t* to = copy.At(0, y);
        for (int x = 0; x < width; ++x) to[x] = from[std::clamp(left + x, 0, last) * step];
    }
    return copy;
}

Rect MapToSecond(const Rect& part) {
    const auto [x, y] = GetDrawSettings().second.at;
    return AreaAt({ClampToInt(int64_t{part.left} - x), ClampToInt(int64_t{part.top} - y)}, SizeOf(part));
}

// Returns 0xAARRGGBB. As on the GPU, one channel reads as grey, and a second one as alpha.
static uint32_t PixelAt(const MemoryImage& image, int x, int y) {
    const uint8_t* pixel = image.At(x, y);
    const PixelKind kind = image.data->pixelKind;
    if (kind == PixelKind::XRGB32)
        return (image.data->hasAlpha ? 0 : 0xFF000000) | *reinterpret_cast<const uint32_t*>(pixel);
    if (kind == PixelKind::R5G6B5) return ToARGB(FromPixel(R5G6B5, *reinterpret_cast<const uint16_t*>(pixel)));
    return uint32_t(kind == PixelKind::Byte ? 255 : pixel[1]) << 24 | pixel[0] * 0x010101u;
}

// Combines a pixel of the drawn image with the corresponding pixel of the second texture.
class PixelCombiner {
public:
    explicit PixelCombiner(const Texture& texture) : other(PixelsOf(texture)) {
        opacityShift =
            texture.image->wipe || (settings.kind == SecondTexture::Wipe && !texture.image->HasAlpha()) ? 16 : 24;
    }
    // `x` and `y` are in the same coordinates as SecondTexture::at. The second texture is clamped at its edges.
    uint32_t operator()(uint32_t pixel, int x, int y) const {
        const Rect inSecond = MapToSecond({x, y, x, y});
        const uint32_t second = PixelAt(other, std::clamp(inSecond.left, 0, other.width - 1),
                                        std::clamp(inSecond.top, 0, other.height - 1));
        const auto over255 = [](uint32_t product) { return (product + 127) / 255; };
        if (settings.kind == SecondTexture::CrossFade) {
            const uint32_t ratio = settings.ratio.value;
            uint32_t mixed = 0;
            for (int shift = 0; shift < 32; shift += 8)
                mixed |= over255((pixel >> shift & 255) * (255 - ratio) + (second >> shift & 255) * ratio) << shift;
            return mixed;
        }
        const uint8_t value = uint8_t(second >> opacityShift);
        const uint32_t opacity = settings.kind == SecondTexture::Wipe ? GetWipeOpacity(value) : value;
        return (pixel & 0xFFFFFF) | over255((pixel >> 24) * opacity) << 24;
    }

private:
    const SecondTexture& settings = GetDrawSettings().second;
    const MemoryImage other;
    int opacityShift;
};

static uint32_t& ValueAt(const MemoryImage& image, int x, int y) {
    return *reinterpret_cast<uint32_t*>(image.At(x, y));
}

// Finds which source pixel lands on each target pixel. Only the draw itself can determine that, so it is run with pixel
// indices instead of colours. Returns an image the size of the target, or an empty one if out of memory. Within
// `bounds`, each pixel holds the index of the source pixel drawn there, counted row by row from 1, or 0 for none.
static MemoryImage FindDrawnIndices(Size image, const MemoryImage& target, Rect bounds, const DrawOnto& draw) {
    const MemoryImage sourceIndices = GetScratchImage(state.sourceIndices, image);
    MemoryImage drawnIndices = GetScratchImage(state.drawnIndices, {target.width, target.height});
    if (!sourceIndices.data || !drawnIndices.data) return {};
    for (int y = 0; y < sourceIndices.height; ++y)
        for (int x = 0; x < sourceIndices.width; ++x)
            ValueAt(sourceIndices, x, y) = uint32_t(y * sourceIndices.width + x + 1);
    FillPixels(drawnIndices, bounds, 0);
    draw(drawnIndices, sourceIndices, {.blend = Blend::Copy, .opaque = true}, nullptr);
    return drawnIndices;
}

void DrawCombined(MemoryImage& target, const MemoryImage& pixels, Point position, Ink ink, Rect bounds,
                  const DrawOnto& draw) {
    const PixelCombiner combine(*FindSecondTexture());
    ink.opaque = false;  // the second texture can make pixels transparent
    if (!GetDrawSettings().second.onScreen) {
        const MemoryImage combined = GetScratchImage(state.combined, {pixels.width, pixels.height}, true);
        for (int y = 0; y < combined.height; ++y)
            for (int x = 0; x < combined.width; ++x)
                ValueAt(combined, x, y) = combine(PixelAt(pixels, x, y), position.x + x, position.y + y);
        return draw(target, combined, ink, nullptr);
    }
    // The second texture is positioned on the screen, so the result depends on where each pixel lands.
    ClipRectToRect(bounds, GetDrawSettings().area);
    const Size size = SizeOf(bounds);
    const MemoryImage combined = GetScratchImage(state.combined, size, true);
    if (!combined.data) return;  // the image is not visible, or out of memory
    const MemoryImage drawnIndices = FindDrawnIndices({pixels.width, pixels.height}, target, bounds, draw);
    if (!drawnIndices.data) return;
    // Replace also writes transparent pixels, but not those that a wipe hides.
    const uint32_t opaque = ink.blend == Blend::Replace ? 0xFF000000 : 0;
    const bool wipes = GetDrawSettings().second.kind == SecondTexture::Wipe;
    if (opaque) ink.blend = Blend::Copy;
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) {
            const int left = bounds.left + x, top = bounds.top + y, index = int(ValueAt(drawnIndices, left, top)) - 1;
            uint32_t& pixel = ValueAt(combined, x, y);
            pixel = 0;
            if (index < 0) continue;
            pixel = combine(PixelAt(pixels, index % pixels.width, index / pixels.width) | opaque, left, top);
            if (!wipes || pixel >> 24) pixel |= opaque;
        }
    Blit(target, combined, {bounds.left, bounds.top}, ink);
}

}  // namespace library::software
