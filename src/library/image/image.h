// Images in CPU memory, stored top row first, and basic operations on them.
//
// An Image owns its pixels. An ImageView refers to pixels owned by something else, such as the screen, a movie frame or
// part of an image. Functions that take an area clip it to the image. An area outside the image isn't an error unless
// the function says so. Functions that return bool return true on success.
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
    int pitch = 0;  // bytes from one row to the next; negative if stored bottom-up, 0 if block-compressed
    uint8_t* pixels = nullptr;

    template <class Pixel = uint8_t>
    Pixel* Row(int y) const {
        return reinterpret_cast<Pixel*>(pixels + ptrdiff_t(y) * pitch);
    }
    uint8_t* At(int x, int y) const { return Row(y) + ptrdiff_t(x) * format.bytesPerPixel; }
    Rect Bounds() const { return {0, 0, width, height}; }
    ImageView Part(Rect area) const;  // clipped to the image; shares its pixels
    ImageView UpsideDown() const {
        ImageView view = *this;
        if (height) view.pixels = Row(height - 1);
        view.pitch = -pitch;
        return view;
    }
};

struct alignas(64) PixelBlock {  // one cache line; the alignment keeps vector accesses from straddling two lines
    uint8_t bytes[64];
};

struct Image : ImageView {
    std::unique_ptr<PixelBlock[]> pixelMemory;
    std::unique_ptr<Palette> ownPalette;  // `format.palette` points here
    // Set only by some file formats. Mipmaps follow the first level, unpadded. A cube map has six consecutive faces.
    int mipMapCount = 0;  // both 0 and 1 mean a single level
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

// Creates an image with uninitialised pixels and a copy of the format's palette. Rows are padded to a multiple of 4
// bytes, and 4-bit pixels are packed two to a byte. `spareBytes` more bytes are allocated after the pixels, for example
// for mipmaps. Returns an empty image, which converts to false, if:
// - there isn't enough memory;
// - the format has no pixel size;
// - the size is negative, exceeds limits::ImagePixels or needs more than INT_MAX bytes.
Image MakeImage(int width, int height, const ColorFormat& format, size_t spareBytes = 0);
Image CloneImage(const ImageView& source);

// Returns the size in bytes of one face with all its mipmap levels.
size_t GetDataSize(const ImageView& image, int mipMapCount = 0);

// Clips the area of a copy so that it is inside the source and, when moved to `position`, inside the target. Adjusts
// `position` to match. Returns false if nothing is left.
bool ClipCopy(Rect& area, Point& position, const ImageView& source, const ImageView& target);

// Copies an area between images, converting the format, or to another position in the same image. The source can be
// block-compressed, but the target can't.
bool CopyArea(const ImageView& source, Rect area, ImageView& target, Point position);
bool CopyImage(const ImageView& source, ImageView& target, Point position = {});
Image ConvertedCopy(const ImageView& source, const ColorFormat& format);  // returns an empty image on failure

// Filling, clearing and drawing fail on a block-compressed image and leave it unchanged: call DecompressBlocks first.
void FillImage(ImageView& image, Color color);            // sets one-byte pixels directly to `color.red`
bool FillArea(ImageView& image, Rect area, Color color);  // returns false if the area is entirely outside
bool ClearArea(ImageView& image, Rect area);              // sets all bytes to zero; returns false like FillArea
void DrawCircle(ImageView& image, Point centre, int radius, Color color, bool fill);

bool DecompressBlocks(Image& image);  // decodes a block-compressed image to ARGB32, discarding its mipmaps
// The next three functions discard the mipmaps and all cube map faces except the first.
bool MirrorImage(Image& image);  // mirrors horizontally
Result<void> FlipVertically(Image& image);
// Converts the image to ARGB32 and multiplies its colours by alpha / 255. Does nothing if the image has no alpha.
Result<void> PremultiplyAlpha(Image& image);

// Single-pixel access. Decompress a block-compressed image first. A missing channel reads as full intensity, except
// that formats with one or two 8-bit channels repeat them to fill all four.
std::optional<Color> GetPixel(const ImageView& image, Point at);    // returns nothing outside the image
std::optional<ColorF> GetPixelF(const ImageView& image, Point at);  // 0 to 1, but float formats aren't clamped
bool SetPixel(ImageView& image, Point at, const ColorF& color);     // returns false outside the image
std::optional<int> GetMaxPaletteIndex(const ImageView& image);      // returns nothing if there is no palette

}  // namespace library
