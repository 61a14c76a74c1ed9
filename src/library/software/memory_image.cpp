#include "library/software/memory_image.h"

#include <algorithm>
#include <climits>
#include <new>
#include <utility>

#include "library/core/limits.h"
#include "library/image/convert.h"

namespace library {

namespace {

constexpr ColorFormat MakePaletteFormat(ColorFormat entryFormat) {
    entryFormat.bitsPerPixel = 8;
    entryFormat.bytesPerPixel = 1;
    return entryFormat;
}

constexpr ColorFormat Channel8 = SetupColorFormat(8, 0xFF, 0xFF, 0xFF, 0xFF);
constexpr ColorFormat Channel16 = SetupColorFormat(16, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF);
// Indexed by PixelKind, then by variant: without alpha, with alpha, with a palette.
constexpr ColorFormat Formats[][3] = {{R5G6B5, R5G6B5, MakePaletteFormat(R5G6B5)},
                                      {XRGB32, ARGB32, MakePaletteFormat(XRGB32)},
                                      {Channel8, Channel8, Channel8},
                                      {Channel16, Channel16, Channel16}};

void CopyPalette(MemoryPixels& data, const Palette& palette) {
    std::ranges::transform(palette, data.palette.begin(), [&](uint32_t color) {
        return data.pixelKind == PixelKind::R5G6B5 ? ToPixel(R5G6B5, FromARGB(color)) : color & 0xFFFFFF;
    });
}

bool CanSetUp(const MemoryImage& image, int width, int height) {
    return !image.data && width >= 0 && height >= 0 && int64_t(width) * height <= limits::ImagePixels;
}

std::shared_ptr<MemoryPixels> MakeMemoryPixels(PixelKind kind, bool alpha, bool palette, int rowBytes) {
    auto data = std::make_shared<MemoryPixels>();
    data->rowBytes = rowBytes;
    data->format = &FormatOfKind(kind, alpha, palette);
    data->pixelKind = kind;
    data->hasPalette = palette && HasColors(kind);
    data->hasAlpha = alpha && !palette && kind == PixelKind::XRGB32;
    return data;
}

}  // namespace

const ColorFormat& FormatOfKind(PixelKind kind, bool alpha, bool palette) {
    return Formats[size_t(kind)][palette ? 2 : alpha];
}

bool SetupPixels(MemoryImage& image, int width, int height, PixelKind kind, bool alpha, bool palette) {
    if (!CanSetUp(image, width, height)) return false;
    const int64_t rowBytes = (int64_t(width) * FormatOfKind(kind, alpha, palette).bytesPerPixel + 15) / 16 * 16;
    if (rowBytes > INT_MAX) return false;
    try {
        auto data = MakeMemoryPixels(kind, alpha, palette, int(rowBytes));
        data->buffer = std::make_unique_for_overwrite<PixelBlock[]>(size_t(rowBytes) * height / sizeof(PixelBlock) + 1);
        image = {width, height, data->buffer[0].bytes, std::move(data)};
    } catch (const std::bad_alloc&) {
        return false;
    }
    return true;
}

bool SetupPixels(MemoryImage& image, int width, int height, PixelKind kind, bool alpha, uint8_t* pixels, int rowBytes) {
    if (!CanSetUp(image, width, height) || !pixels) return false;
    const int size = FormatOfKind(kind, alpha, false).bytesPerPixel;
    if (rowBytes < int64_t(width) * size || rowBytes % size || uintptr_t(pixels) % size) return false;
    image = {width, height, pixels, MakeMemoryPixels(kind, alpha, false, rowBytes)};
    return true;
}

MemoryImage PartOf(const MemoryImage& source, Rect area) {
    MemoryImage part = BorrowPart(source, area);
    if (part.data) part.data = source.data;
    return part;
}

ImageView ViewOf(const MemoryImage& image) {
    if (!image.data) return {};
    ImageView view{*image.data->format, image.width, image.height, image.data->rowBytes, image.pixels};
    if (image.data->hasPalette) view.format.palette = &image.data->palette;
    return view;
}

// Copies the red channel of `image` to the target's alpha.
static bool TransferAlpha(const ImageView& image, Rect area, const MemoryImage& target, Point position) {
    Image colors = MakeImage(area.Width(), area.Height(), XRGB32);
    if (!colors || !CopyArea(image, area, colors, {})) return false;
    const int alpha = target.data->format->alpha.shift / 8;
    for (int y = 0; y < colors.height; ++y)
        for (int x = 0; x < colors.width; ++x) target.At(position.x + x, position.y + y)[alpha] = colors.At(x, y)[2];
    return true;
}

bool Transfer(const ImageView& image, Rect area, MemoryImage& target, Point position, const TransferOptions& options) {
    ImageView view = ViewOf(target);
    if (!target.data || !ClipCopy(area, position, image, view)) return false;
    MemoryPixels& data = *target.data;
    if (data.hasPalette) {
        if (!image.format.palette) return false;
        CopyPalette(data, *image.format.palette);
    }
    const bool oneChannel = !HasColors(data.pixelKind);
    if (options.alpha && (options.alpha->width < area.right || options.alpha->height < area.bottom)) return false;
    if (!ConvertPixels({.source = image,
                        .target = view,
                        .area = area,
                        .position = position,
                        .keyToAlpha = options.keyed && data.hasAlpha && !image.format.HasAlpha(),
                        .keyColor = ToARGB(FromPixel(*data.format, data.keyColor)) & 0xFFFFFF,
                        .redToAlpha = oneChannel,
                        .alphaOnly = oneChannel}))
        return false;
    if (!data.hasAlpha) data.hasKeyColor = options.keyed;
    return !options.alpha || !data.hasAlpha || TransferAlpha(*options.alpha, area, target, position);
}

bool CopyRect(MemoryImage& target, const MemoryImage& source, Rect area, Point position) {
    const ImageView from = ViewOf(source);
    ImageView to = ViewOf(target);
    if (!ClipCopy(area, position, from, to)) return false;
    return ConvertPixels({.source = from, .target = to, .area = area, .position = position});
}

template <class Pixel>
static void FillRows(uint8_t* row, int rowBytes, Size size, uint32_t color) {
    size_t length = size_t(size.width);
    if (length * sizeof(Pixel) == size_t(rowBytes)) length *= size_t(std::exchange(size.height, 1));
    for (; size.height > 0; --size.height, row += rowBytes) {
        auto* pixels = reinterpret_cast<Pixel*>(row);
#ifdef __x86_64__
        // The x86 string instruction (`rep stos`) avoids reading the memory before writing it.
        if (sizeof(Pixel) == 4 && length >= 256) {
            size_t count = length;
            asm volatile("rep stosl" : "+D"(pixels), "+c"(count) : "a"(color) : "memory");
            continue;
        }
#endif
        std::fill_n(pixels, length, Pixel(color));
    }
}

void FillPixels(MemoryImage& image, Rect area, uint32_t color) {
    if (!image.data) return;
    ClipRectToRect(area, image.Bounds());
    if (area.IsEmpty()) return;
    uint8_t* first = image.At(area.left, area.top);
    const Size size = {area.Width(), area.Height()};
    switch (image.data->format->bytesPerPixel) {
        case 1: return FillRows<uint8_t>(first, image.data->rowBytes, size, color);
        case 2: return FillRows<uint16_t>(first, image.data->rowBytes, size, color);
        case 4: return FillRows<uint32_t>(first, image.data->rowBytes, size, color);
    }
}

}  // namespace library
