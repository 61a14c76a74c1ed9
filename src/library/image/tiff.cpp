// TIFF through libtiff, strip by strip. Pictures in tiles are refused.
#include <tiffio.h>

#include <algorithm>
#include <memory>

#include "image/readers.h"

namespace DoRir {

namespace {

ByteReader& File(thandle_t handle) { return *static_cast<ByteReader*>(handle); }

tmsize_t Read(thandle_t handle, void* to, tmsize_t count) {
    const auto bytes = File(handle).Take(std::min(size_t(count), File(handle).Left()));
    std::ranges::copy(bytes, static_cast<uint8_t*>(to));
    return tmsize_t(bytes.size());
}

toff_t Seek(thandle_t handle, toff_t offset, int origin) {
    ByteReader& file = File(handle);
    const size_t start = origin == SEEK_CUR ? file.Position() : origin == SEEK_END ? file.Position() + file.Left() : 0;
    if (start + offset > file.Position() + file.Left()) return toff_t(-1);
    file.Seek(start + offset);
    return file.Position();
}

}  // namespace

std::optional<BASEIMAGE> ReadTIFF(ByteReader file) {
    if (!file.StartsWith("II") && !file.StartsWith("MM")) return {};
    TIFFSetErrorHandler(nullptr);
    TIFFSetWarningHandler(nullptr);
    const std::unique_ptr<TIFF, void (*)(TIFF*)> tiff(
        TIFFClientOpen(
            "", "rm", &file, Read, [](thandle_t, void*, tmsize_t) { return tmsize_t(0); }, Seek,
            [](thandle_t) { return 0; },
            [](thandle_t handle) { return toff_t(File(handle).Position() + File(handle).Left()); }, nullptr, nullptr),
        TIFFClose);
    if (!tiff) return {};

    uint32_t width = 0, height = 0, stripRows = 0;
    TIFFGetField(tiff.get(), TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(tiff.get(), TIFFTAG_IMAGELENGTH, &height);
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_ROWSPERSTRIP, &stripRows);
    if (!width || !height || uint64_t(width) * height / MostPixelsPerByte > file.Position() + file.Left()) return {};
    BASEIMAGE image = MakeBaseImage(int(width), int(height), ARGB32);
    if (!image) return {};
    stripRows = std::clamp(stripRows, 1u, height);
    BASEIMAGE strip = MakeBaseImage(int(width), int(stripRows), ABGR32);
    if (!strip) return {};
    for (uint32_t top = 0; top < height; top += stripRows) {
        if (!TIFFReadRGBAStripExt(tiff.get(), top, strip.Row<uint32_t>(0), true)) return {};
        // The strip's lowest row stands first.
        ImageView rows = strip;
        rows.height = int(std::min(stripRows, height - top));
        BltWholeBaseImage(rows.UpsideDown(), image, {0, int(top)});
    }
    return image;
}

}  // namespace DoRir
