// Images in main memory for the software renderer: every texture, the draw screen and the text images are these when no
// graphics device draws. What draws into them is in draw.h.
//
// A MemoryImage is a view: a size and the first pixel. Views of one image share its pixels, which live as long as the
// last of them; copying a view copies no pixels. A view without `data` belongs to no image: nothing is drawn from it or
// into it.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>

#include "library/core/geometry.h"
#include "library/image/image.h"

namespace library {

// The last two have one channel, of 8 and 16 bits, and neither alpha nor palette.
enum class PixelKind : uint8_t { R5G6B5, XRGB32, Byte, TwoBytes };
constexpr bool HasColors(PixelKind kind) { return kind < PixelKind::Byte; }

struct MemoryPixels {
    int rowBytes = 0;  // from one row to the next
    const ColorFormat* format = nullptr;
    bool hasKeyColor = true;  // pixels equal to keyColor are transparent in draws that ask for it
    uint32_t keyColor = 0;    // as pixels are stored: a palette index, a 16-bit or a whole 32-bit pixel
    PixelKind pixelKind = PixelKind::XRGB32;
    bool hasPalette = false;               // pixels are indexes of one byte
    bool hasAlpha = false;                 // ARGB32, or four bytes: R5G6B5, alpha, one unused
    Palette palette = {};                  // the indexes' colours, as the kind stores them
    std::unique_ptr<PixelBlock[]> buffer;  // null: somebody else keeps the pixels
};

struct MemoryImage {
    int width = 0, height = 0;
    uint8_t* pixels = nullptr;  // the top-left one
    std::shared_ptr<MemoryPixels> data;

    uint8_t* At(int x, int y) const {
        return pixels + ptrdiff_t(y) * data->rowBytes + ptrdiff_t(x) * data->format->bytesPerPixel;
    }
    Rect Bounds() const { return {0, 0, width, height}; }
};

// The pixels of a new image are not cleared. False when the view belongs to an image already, when the size can't be,
// or when memory is short.
bool SetupPixels(MemoryImage& image, int width, int height, PixelKind kind, bool alpha, bool palette = false);
// An image over pixels that the caller keeps for as long as it and its views live: a foreign frame to draw into. False
// also when rows overlap or begin between two pixels.
bool SetupPixels(MemoryImage& image, int width, int height, PixelKind kind, bool alpha, uint8_t* pixels, int rowBytes);

// An area that leaves the source gives an empty view.
MemoryImage PartOf(const MemoryImage& source, Rect area);
// The same for one draw, many times cheaper: it doesn't keep the pixels alive.
inline MemoryImage BorrowPart(const MemoryImage& source, Rect area) {
    if (!source.data || area.left < 0 || area.top < 0 || area.right > source.width || area.bottom > source.height ||
        area.IsEmpty())
        return {};
    return {area.Width(), area.Height(), source.At(area.left, area.top), {std::shared_ptr<void>(), source.data.get()}};
}

ImageView ViewOf(const MemoryImage& image);

struct TransparentParts {
    const ImageView* alpha = nullptr;  // its red is the alpha of the pixels at the same places
    bool keyed = false;                // so are pixels of the target's keyColor
};
// Pixels of any format, converted and cut at the edges. One channel takes the image's red. Afterwards a target without
// alpha has a transparent colour only when `keyed` says so. False when nothing was copied.
bool Transfer(const ImageView& image, Rect area, MemoryImage& target, Point position,
              const TransparentParts& parts = {});
// Between palette images the indexes are copied. False as above.
bool CopyRect(MemoryImage& target, const MemoryImage& source, Rect area, Point position);

// One stored pixel value over the area, whatever the draw state says.
void FillPixels(MemoryImage& image, Rect area, uint32_t color);

const ColorFormat& FormatOfKind(PixelKind kind, bool alpha, bool palette);

}  // namespace library
