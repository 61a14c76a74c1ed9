#include "library/image/image.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstring>
#include <new>
#include <span>

#include "library/core/curves.h"
#include "library/core/limits.h"
#include "library/image/convert.h"
#include "library/image/filter_rules.h"

namespace library {

namespace {

std::unique_ptr<PixelBlock[]> AllocatePixels(size_t bytes) {
    try {
        return std::make_unique_for_overwrite<PixelBlock[]>(bytes / sizeof(PixelBlock) + 1);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

size_t LevelSize(const ColorFormat& format, size_t width, size_t height, size_t pitch) {
    return format.blockType ? (width + 3) / 4 * ((height + 3) / 4) * (format.blockType == 1 ? 8 : 16) : pitch * height;
}

// Returns the size of a row in bytes, without padding.
size_t RowBytes(const ColorFormat& format, int width) {
    const bool packed = format.bitsPerPixel == 4 && !format.blockType;
    return packed ? (size_t(width) + 1) / 2 : size_t(width) * format.bytesPerPixel;
}

// A colour encoded as one pixel of some format. Only the first `bytesPerPixel` bytes are used.
using PixelBytes = std::array<uint8_t, 16>;
PixelBytes BytesOf(const ColorFormat& format, Color color) {
    const auto normalized = [](uint8_t value) { return double(value) / 255; };
    PixelBytes bytes = {};
    WritePixelValues(format,
                     {normalized(color.red), normalized(color.green), normalized(color.blue), normalized(color.alpha)},
                     bytes.data());
    return bytes;
}

void FillRow(uint8_t* row, int count, int bytesPerPixel, const PixelBytes& pixel) {
    const auto fill = [&]<class Pixel>(Pixel value) {
        std::memcpy(&value, pixel.data(), sizeof value);
        std::fill_n(reinterpret_cast<Pixel*>(row), count, value);
    };
    switch (bytesPerPixel) {
        case 1: fill(uint8_t()); break;
        case 2: fill(uint16_t()); break;
        case 4: fill(uint32_t()); break;
        default:
            for (int x = 0; x < count; ++x) row = std::copy_n(pixel.data(), bytesPerPixel, row);
    }
}

template <int Bytes>
void MirrorRows(const ImageView& image) {
    struct Pixel {
        uint8_t bytes[Bytes];
    };
    for (int y = 0; y < image.height; ++y) std::reverse(image.Row<Pixel>(y), image.Row<Pixel>(y) + image.width);
}

// Called by functions that change only the first level of the first face.
void DropOtherLevels(Image& image) { image.mipMapCount = 0, image.cubeMap = false; }

}  // namespace

ImageView ImageView::Part(Rect area) const {
    ClipRectToRect(area, Bounds());
    ImageView part = *this;
    part.width = area.Width();
    part.height = area.Height();
    part.pixels = At(area.left, area.top);
    return part;
}

Image MakeImage(int width, int height, const ColorFormat& format, size_t spareBytes) {
    Image image;
    image.format = format;
    if (width < 0 || height < 0 || int64_t(width) * height > limits::ImagePixels) return image;
    if (!format.blockType && !RowBytes(format, 1)) return image;
    const int64_t pitch = format.blockType ? 0 : (int64_t(RowBytes(format, width)) + 3) / 4 * 4;
    if (pitch > INT_MAX || (pitch && height > INT_MAX / pitch)) return image;
    image.pixelMemory = AllocatePixels(LevelSize(format, width, height, pitch) + spareBytes);
    if (!image.pixelMemory) return image;
    image.pixels = image.pixelMemory[0].bytes;
    image.width = width;
    image.height = height;
    image.pitch = int(pitch);
    if (format.palette) {
        image.ownPalette = std::make_unique<Palette>(*format.palette);
        image.format.palette = image.ownPalette.get();
    }
    return image;
}

Image CloneImage(const ImageView& source) {
    Image copy = MakeImage(source.width, source.height, source.format);
    if (!copy) return copy;
    if (source.format.blockType) std::memcpy(copy.pixels, source.pixels, GetDataSize(source));
    for (int y = 0; y < source.height && !source.format.blockType; ++y)
        std::memcpy(copy.Row(y), source.Row(y), RowBytes(source.format, source.width));
    return copy;
}

size_t GetDataSize(const ImageView& image, int mipMapCount) {
    size_t bytes = LevelSize(image.format, image.width, image.height, image.pitch);
    size_t width = image.width, height = image.height;
    for (int level = 1; level < mipMapCount; ++level) {
        width = std::max<size_t>(width / 2, 1);
        height = std::max<size_t>(height / 2, 1);
        bytes += LevelSize(image.format, width, height, width * image.format.bytesPerPixel);
    }
    return bytes;
}

bool ClipCopy(Rect& area, Point& position, const ImageView& source, const ImageView& target) {
    // Clip in the source's coordinates.
    const int64_t dx = int64_t(position.x) - area.left, dy = int64_t(position.y) - area.top;
    const int64_t left = std::max({int64_t(area.left), int64_t(0), -dx});
    const int64_t top = std::max({int64_t(area.top), int64_t(0), -dy});
    const int64_t right = std::min({int64_t(area.right), int64_t(source.width), target.width - dx});
    const int64_t bottom = std::min({int64_t(area.bottom), int64_t(source.height), target.height - dy});
    if (right <= left || bottom <= top) return false;
    area = {int(left), int(top), int(right), int(bottom)};
    position = {int(left + dx), int(top + dy)};
    return true;
}

bool CopyArea(const ImageView& source, Rect area, ImageView& target, Point position) {
    if (target.format.blockType) return false;
    if (source.format.blockType) {
        Image decoded = CloneImage(source);
        return decoded && DecompressBlocks(decoded) && CopyArea(decoded, area, target, position);
    }
    return !ClipCopy(area, position, source, target) ||
           ConvertPixels(
               {.source = source, .target = target, .area = area, .position = position, .remapPalette = true});
}

bool CopyImage(const ImageView& source, ImageView& target, Point position) {
    return CopyArea(source, source.Bounds(), target, position);
}

Image ConvertedCopy(const ImageView& source, const ColorFormat& format) {
    Image copy = MakeImage(source.width, source.height, format);
    return copy && CopyImage(source, copy) ? std::move(copy) : Image();
}

void FillImage(ImageView& image, Color color) {
    if (image.format.blockType) return;
    PixelBytes pixel = BytesOf(image.format, color);
    if (image.format.bytesPerPixel == 1) pixel[0] = color.red;
    for (int y = 0; y < image.height; ++y) FillRow(image.Row(y), image.width, image.format.bytesPerPixel, pixel);
}

bool FillArea(ImageView& image, Rect area, Color color) {
    if (image.format.blockType) return false;
    ImageView part = image.Part(area);
    FillImage(part, color);
    return part.width && part.height;
}

bool ClearArea(ImageView& image, Rect area) {
    if (image.format.blockType) return false;
    const ImageView part = image.Part(area);
    for (int y = 0; y < part.height; ++y) std::memset(part.Row(y), 0, size_t(part.width) * part.format.bytesPerPixel);
    return part.width && part.height;
}

void DrawCircle(ImageView& image, Point centre, int radius, Color color, bool fill) {
    if (image.format.blockType) return;
    const PixelBytes pixel = BytesOf(image.format, color);
    const auto span = [&](int left, int right, int y) {
        FillRow(image.At(left, y), right - left, image.format.bytesPerPixel, pixel);
    };
    const PixelEllipse circle = {centre.x, centre.y, radius, radius};
    fill ? RasterizeEllipse(circle, image.Bounds(), span) : RasterizeEllipseOutline(circle, image.Bounds(), span);
}

bool MirrorImage(Image& image) {
    if (!image.width || !image.height || !DecompressBlocks(image)) return false;
    switch (image.format.bytesPerPixel) {
        case 1: MirrorRows<1>(image); break;
        case 2: MirrorRows<2>(image); break;
        case 3: MirrorRows<3>(image); break;
        case 4: MirrorRows<4>(image); break;
        case 6: MirrorRows<6>(image); break;
        case 8: MirrorRows<8>(image); break;
        case 12: MirrorRows<12>(image); break;
        case 16: MirrorRows<16>(image); break;
        default: return false;
    }
    DropOtherLevels(image);
    return true;
}

Result<void> FlipVertically(Image& image) {
    if (!DecompressBlocks(image)) return Error{"The block-compressed image can't be decompressed"};
    for (int y = 0; y < image.height / 2; ++y)
        std::swap_ranges(image.Row(y), image.Row(y) + image.pitch, image.Row(image.height - 1 - y));
    DropOtherLevels(image);
    return {};
}

Result<void> PremultiplyAlpha(Image& image) {
    if (!image.format.HasAlpha()) return {};
    if (!image.format.SameLayout(ARGB32)) {
        Image result = ConvertedCopy(image, ARGB32);
        if (!result) return Error{"Not enough memory for the image"};
        image = std::move(result);
    }
    for (int y = 0; y < image.height; ++y)
        for (uint32_t& pixel : std::span(image.Row<uint32_t>(y), size_t(image.width)))
            pixel = FromFilterPixel(Premultiplied(ToFilterPixel(pixel)));
    DropOtherLevels(image);
    return {};
}

// Returns a pixel's address, or null if it is outside the image or the format has no addressable pixels.
static uint8_t* FindPixel(const ImageView& image, Point at) {
    const bool inside = at.x >= 0 && at.y >= 0 && at.x < image.width && at.y < image.height;
    return inside && !image.format.blockType && image.format.bytesPerPixel ? image.At(at.x, at.y) : nullptr;
}

std::optional<ColorF> GetPixelF(const ImageView& image, Point at) {
    const uint8_t* pixel = FindPixel(image, at);
    if (!pixel) return {};
    const auto [red, green, blue, alpha] = ReadPixelValues(image.format, pixel);
    return ColorF{float(red), float(green), float(blue), float(alpha)};
}

std::optional<Color> GetPixel(const ImageView& image, Point at) {
    const uint8_t* pixel = FindPixel(image, at);
    if (!pixel) return {};
    const PixelValues values = ReadPixelValues(image.format, pixel);
    const auto byte = [&](size_t i) {  // the epsilon keeps exact values from being truncated to the step below
        return values[i] > 0 ? uint8_t(std::min(values[i], 1.) * 255 + 1e-6) : uint8_t(0);
    };
    return Color{byte(0), byte(1), byte(2), byte(3)};
}

bool SetPixel(ImageView& image, Point at, const ColorF& color) {
    uint8_t* pixel = FindPixel(image, at);
    if (pixel) WritePixelValues(image.format, {color.red, color.green, color.blue, color.alpha}, pixel);
    return pixel;
}

std::optional<int> GetMaxPaletteIndex(const ImageView& image) {
    if (!image.format.palette || image.format.bytesPerPixel != 1) return {};
    uint8_t highest = 0;
    for (int y = 0; y < image.height; ++y)
        for (const uint8_t index : std::span(image.Row(y), size_t(image.width))) highest = std::max(highest, index);
    return highest;
}

}  // namespace library
