// TIFF reader, using libtiff. Tiled images are rejected.
#include <tiffio.h>

#include <algorithm>
#include <array>
#include <memory>

#include "library/image/filter.h"
#include "library/image/readers.h"

namespace library {

namespace {

ByteReader& File(thandle_t handle) { return *static_cast<ByteReader*>(handle); }

tmsize_t Read(thandle_t handle, void* to, tmsize_t count) {
    const auto bytes = File(handle).Take(std::min(size_t(count), File(handle).Remaining()));
    std::ranges::copy(bytes, static_cast<uint8_t*>(to));
    return tmsize_t(bytes.size());
}

toff_t Seek(thandle_t handle, toff_t offset, int origin) {
    ByteReader& file = File(handle);
    const size_t start = origin == SEEK_CUR   ? file.Position()
                         : origin == SEEK_END ? file.Position() + file.Remaining()
                                              : 0;
    if (start + offset > file.Position() + file.Remaining()) return toff_t(-1);
    file.Seek(start + offset);
    return file.Position();
}

// Returns true if the file has premultiplied alpha. libtiff would premultiply straight alpha, losing precision, so this
// function relabels it as premultiplied to make libtiff leave it alone.
bool IsPremultiplied(TIFF* tiff) {
    uint16_t count = 0, *found = nullptr;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &count, &found);
    std::vector<uint16_t> kinds(found, found + count);
    if (kinds.empty()) return false;
    if (kinds[0] != EXTRASAMPLE_UNASSALPHA) return kinds[0] == EXTRASAMPLE_ASSOCALPHA;
    kinds[0] = EXTRASAMPLE_ASSOCALPHA;
    TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, count, kinds.data());
    return false;
}

// Returns an upright copy of an image whose rows and columns are transposed.
std::optional<Image> Rotated(const ImageView& image, int orientation) {
    const bool fromRight = orientation == ORIENTATION_RIGHTTOP || orientation == ORIENTATION_RIGHTBOT;
    const bool fromBottom = orientation == ORIENTATION_RIGHTBOT || orientation == ORIENTATION_LEFTBOT;
    Image upright = MakeImage(image.height, image.width, ARGB32);
    if (!upright) return {};
    for (int y = 0; y < upright.height; ++y)
        for (int x = 0; x < upright.width; ++x)
            upright.Row<uint32_t>(y)[x] =
                image.Row<uint32_t>(fromRight ? image.height - 1 - x : x)[fromBottom ? image.width - 1 - y : y];
    return upright;
}

}  // namespace

std::optional<Image> ReadTIFF(ByteReader file) {
    if (!file.StartsWith("II") && !file.StartsWith("MM")) return {};
    TIFFSetErrorHandler(nullptr);
    TIFFSetWarningHandler(nullptr);
    const std::unique_ptr<TIFF, void (*)(TIFF*)> tiff(
        TIFFClientOpen(
            "", "rm", &file, Read, [](thandle_t, void*, tmsize_t) { return tmsize_t(0); }, Seek,
            [](thandle_t) { return 0; },
            [](thandle_t handle) { return toff_t(File(handle).Position() + File(handle).Remaining()); }, nullptr,
            nullptr),
        TIFFClose);
    if (!tiff || TIFFIsTiled(tiff.get())) return {};

    uint32_t width = 0, height = 0;
    uint16_t compression = COMPRESSION_NONE;
    TIFFGetField(tiff.get(), TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(tiff.get(), TIFFTAG_IMAGELENGTH, &height);
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_COMPRESSION, &compression);
    // Fax compression can encode a row that matches the previous one in a single bit.
    const bool fax = compression >= COMPRESSION_CCITTRLE && compression <= COMPRESSION_CCITTFAX4;
    const uint64_t minBytes = fax ? height / 8 : TIFFScanlineSize64(tiff.get()) * height / MaxCompressionRatio;
    if (!width || !height || minBytes > file.Position() + file.Remaining()) return {};
    Image image = MakeImage(int(width), int(height), ABGR32);
    if (!image) return {};
    const bool premultiplied = IsPremultiplied(tiff.get());
    // libtiff only mirrors transposed images and doesn't rotate them, so handle those orientations here.
    uint16_t orientation = ORIENTATION_TOPLEFT;
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_ORIENTATION, &orientation);
    const bool rotated = orientation >= ORIENTATION_LEFTTOP && orientation <= ORIENTATION_LEFTBOT;
    if (rotated) TIFFSetField(tiff.get(), TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
    // Lab colours are relative to a white point. Use the screen's (D65), or libtiff would give white a warm tint.
    std::array<float, 2> white = {.3127f, .3290f};
    TIFFSetField(tiff.get(), TIFFTAG_WHITEPOINT, white.data());
    if (!TIFFReadRGBAImageOriented(tiff.get(), width, height, image.Row<uint32_t>(0), ORIENTATION_TOPLEFT, true))
        return {};
    ImageView result = image;
    result.format = ARGB32;
    CopyImage(image, result);
    if (premultiplied) (void)FilterImage(result, result, InterpolatedAlpha());
    image.format = ARGB32;
    return rotated ? Rotated(image, orientation) : std::optional(std::move(image));
}

}  // namespace library
