// Images in memory, rows from the top down, and the plain work on them.
//
// An ImageView is any pixels that somebody else keeps: a locked screen, a movie frame, a part of an image. An Image
// owns its pixels. Functions that take an area clip it to the image; an area that lies outside is no error unless said.
// What tells whether it was done returns true.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "library/core/geometry.h"
#include "library/core/result.h"
#include "library/image/color_format.h"

namespace library {

struct ImageView {
    ColorFormat format;
    int width = 0, height = 0;
    int pitch = 0;  // bytes from one row to the next, negative when it lies before; 0 for blocks
    uint8_t* pixels = nullptr;

    template <class Pixel = uint8_t>
    Pixel* Row(int y) const {
        return reinterpret_cast<Pixel*>(pixels + ptrdiff_t(y) * pitch);
    }
    uint8_t* At(int x, int y) const { return Row(y) + ptrdiff_t(x) * format.bytesPerPixel; }
    Rect Bounds() const { return {0, 0, width, height}; }
    ImageView Part(Rect area) const;  // clipped; shares the pixels
    ImageView UpsideDown() const {
        ImageView view = *this;
        if (height) view.pixels = Row(height - 1);
        view.pitch = -pitch;
        return view;
    }
};

struct alignas(64) PixelBlock {  // a line of the processor's cache: many pixels at once never lie in two
    uint8_t bytes[64];
};

struct Image : ImageView {
    std::unique_ptr<PixelBlock[]> pixelMemory;
    std::unique_ptr<Palette> ownPalette;  // `format.palette` points here
    // What only some files bring: smaller levels behind the first, without padding; six such faces in a row.
    int mipMapCount = 0;  // 0 and 1: one level
    bool cubeMap = false;

    Image() = default;
    Image(Image&& other) noexcept { *this = std::move(other); }
    Image& operator=(Image&& other) noexcept {
        static_cast<ImageView&>(*this) = std::exchange(static_cast<ImageView&>(other), {});
        pixelMemory = std::move(other.pixelMemory);
        ownPalette = std::move(other.ownPalette);
        mipMapCount = std::exchange(other.mipMapCount, 0);
        cubeMap = std::exchange(other.cubeMap, false);
        return *this;
    }
    explicit operator bool() const { return pixels != nullptr; }
};

// Rows are padded to 4 bytes (pixels of 4 bits share one); the pixels are not cleared, a palette is copied. Empty
// (false) when memory is short, when the format's pixels have no size, or when the image's can't be: negative, above
// limits::ImagePixels, or more bytes than an int counts.
Image MakeImage(int width, int height, const ColorFormat& format, size_t spareBytes = 0);
Image CloneImage(const ImageView& source);

// Bytes of one face with all its levels.
size_t GetDataSize(const ImageView& image, int mipMapCount = 0);

// Cuts the area of a copy so that it lies inside the source and, moved to the position, inside the target. False when
// nothing is left.
bool ClipCopy(Rect& area, Point& position, const ImageView& source, const ImageView& target);

// Copies an area between images, converting the format. Blocks are decoded on the way; they can't be a target.
bool CopyArea(const ImageView& source, Rect area, ImageView& target, Point position);
bool CopyImage(const ImageView& source, ImageView& target, Point position = {});
Image ConvertedCopy(const ImageView& source, const ColorFormat& format);  // empty when it can't be made

// Filling, clearing and drawing fail on a block-compressed image and leave it unchanged: call DecompressBlocks first.
void FillImage(ImageView& image, Color color);            // pixels of one byte become `color.red` itself
bool FillArea(ImageView& image, Rect area, Color color);  // false when nothing of it lies inside
bool ClearArea(ImageView& image, Rect area);              // to zero bytes; false as above
void DrawCircle(ImageView& image, Point centre, int radius, Color color, bool fill);

bool MirrorImage(Image& image);       // left-right
bool DecompressBlocks(Image& image);  // blocks become ARGB32, only their largest level
Result<void> FlipVertically(Image& image);
Result<void> PremultiplyAlpha(Image& image);  // colours times alpha / 255, to ARGB32; not without alpha

// Single pixels; those of blocks are there once they are decompressed. A missing colour or alpha reads as the whole,
// one or two channels of 8 bits as if they stood twice.
std::optional<Color> GetPixel(const ImageView& image, Point at);    // empty outside
std::optional<ColorF> GetPixelF(const ImageView& image, Point at);  // floats as they stand, all else 0 to 1
bool SetPixel(ImageView& image, Point at, const ColorF& color);     // false outside
std::optional<int> GetMaxPaletteIndex(const ImageView& image);      // empty without a palette

}  // namespace library
