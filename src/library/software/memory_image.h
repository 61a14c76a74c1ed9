// Images in CPU memory. The software renderer stores every texture, the draw screen and text images in this form. The
// functions that draw into them are in draw.h.
//
// A MemoryImage is a view, consisting of a size and a pointer to the first pixel. Views of the same image share its
// pixels, which are released with the last view; copying a view doesn't copy pixels. A view without `data` is empty,
// and drawing from it or into it does nothing.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>

#include "library/core/geometry.h"
#include "library/image/image.h"

namespace library {

// Byte and TwoBytes have a single channel of 8 or 16 bits, and no palette. Only XRGB32 can have alpha.
enum class PixelKind : uint8_t { R5G6B5, XRGB32, Byte, TwoBytes };
constexpr bool HasColors(PixelKind kind) { return kind < PixelKind::Byte; }

struct MemoryPixels {
    int rowBytes = 0;  // offset from one row to the next
    const ColorFormat* format = nullptr;
    bool hasKeyColor = true;  // pixels equal to `keyColor` are transparent unless the ink is opaque
    uint32_t keyColor = 0;    // in the stored format: a palette index, or a 16-bit or full 32-bit pixel
    PixelKind pixelKind = PixelKind::XRGB32;
    bool hasPalette = false;               // pixels are one-byte palette indices
    bool hasAlpha = false;                 // pixels are ARGB32
    Palette palette = {};                  // colours in the format of `pixelKind`
    std::unique_ptr<PixelBlock[]> buffer;  // null if the caller owns the pixels
};

struct MemoryImage {
    int width = 0, height = 0;
    uint8_t* pixels = nullptr;  // points to the top-left pixel
    std::shared_ptr<MemoryPixels> data;

    uint8_t* At(int x, int y) const {
        return pixels + ptrdiff_t(y) * data->rowBytes + ptrdiff_t(x) * data->format->bytesPerPixel;
    }
    Rect Bounds() const { return {0, 0, width, height}; }
};

// Allocates an image with uninitialised pixels. Returns false if `image` is not empty, the size is invalid or there is
// not enough memory.
bool SetupPixels(MemoryImage& image, int width, int height, PixelKind kind, bool alpha, bool palette = false);
// Wraps existing pixels, such as an external frame to draw into. The caller must keep them alive as long as the image
// and its views. Also returns false if the rows would overlap or are not aligned to the pixel size.
bool SetupPixels(MemoryImage& image, int width, int height, PixelKind kind, bool alpha, uint8_t* pixels, int rowBytes);

// Returns a view of an area, or an empty view if the area is empty or not entirely inside the source.
MemoryImage PartOf(const MemoryImage& source, Rect area);
// Like PartOf, but much cheaper because it doesn't keep the pixels alive. Intended for a single draw.
inline MemoryImage BorrowPart(const MemoryImage& source, Rect area) {
    if (!source.data || area.left < 0 || area.top < 0 || area.right > source.width || area.bottom > source.height ||
        area.IsEmpty())
        return {};
    return {area.Width(), area.Height(), source.At(area.left, area.top), {std::shared_ptr<void>(), source.data.get()}};
}

ImageView ViewOf(const MemoryImage& image);

struct TransferOptions {
    const ImageView* alpha = nullptr;  // its red channel supplies the alpha of the corresponding pixels
    bool keyed = false;                // pixels that match the target's `keyColor` become transparent
};
// Copies pixels of any format, converting them and clipping at the edges. A single-channel target receives the image's
// red channel. Afterwards, a target without alpha has a colour key only if `keyed` is set. Returns false if nothing was
// copied.
bool Transfer(const ImageView& image, Rect area, MemoryImage& target, Point position,
              const TransferOptions& options = {});
// Copies an area; between palette images, copies the indices. Returns false if nothing was copied.
bool CopyRect(MemoryImage& target, const MemoryImage& source, Rect area, Point position);

// Fills an area with a raw pixel value, ignoring the draw state.
void FillPixels(MemoryImage& image, Rect area, uint32_t color);

const ColorFormat& FormatOfKind(PixelKind kind, bool alpha, bool palette);

}  // namespace library
