// PNG reader and writer. Common files (8 bits per channel, not interlaced) are decoded here. libpng decodes all others
// and does the writing.
#include <libdeflate.h>
#include <png.h>

#include <algorithm>
#include <climits>
#include <csetjmp>
#include <memory>

#include "library/image/png_filters.h"
#include "library/image/readers.h"

namespace library {

namespace {

constexpr std::string_view Signature = "\x89PNG\r\n\x1A\n";
constexpr size_t MaxDeflateRatio = 1032;  // the most bytes that one deflated byte can expand to

// `alphas` may be shorter than the palette: with 12 colour bytes and 2 alphas, entries 0 and 1
// take their alpha from the file, 2 and 3 are opaque, and the rest stay zero. An incomplete last
// colour is ignored.
Palette MakePalette(std::span<const uint8_t> colors, std::span<const uint8_t> alphas) {
    Palette palette = {};
    for (size_t i = 0; i < std::min<size_t>(colors.size() / 3, 256); ++i)
        palette[i] =
            ToARGB({colors[3 * i], colors[3 * i + 1], colors[3 * i + 2], i < alphas.size() ? alphas[i] : uint8_t(255)});
    return palette;
}

// ---- Fast path for common files ----

struct PlainPNG {
    // The spans point into the file's data or into `joinedPixels`, so the data must outlive this
    // struct, and a copy of the struct would still refer to the original's vector.
    int width = 0, height = 0, colorType = 0;
    std::span<const uint8_t> colors, alphas;  // the PLTE and tRNS chunks
    std::span<const uint8_t> compressedPixels;
    std::vector<uint8_t> joinedPixels;  // holds `compressedPixels` if the file has several IDAT chunks

    int PixelBytes() const {
        return colorType == PNG_COLOR_TYPE_RGB_ALPHA ? 4 : colorType == PNG_COLOR_TYPE_RGB ? 3 : 1;
    }
};

bool ParseHeader(ByteReader header, PlainPNG& png) {
    png.width = int(header.ReadBigEndian<uint32_t>());
    png.height = int(header.ReadBigEndian<uint32_t>());
    const int bits = header.Read<uint8_t>();
    png.colorType = header.Read<uint8_t>();
    const int compression = header.Read<uint8_t>(), filtering = header.Read<uint8_t>(),
              interlace = header.Read<uint8_t>();
    constexpr int plainTypes[] = {PNG_COLOR_TYPE_GRAY, PNG_COLOR_TYPE_RGB, PNG_COLOR_TYPE_PALETTE,
                                  PNG_COLOR_TYPE_RGB_ALPHA};
    // Sizes of 2^31 or more became negative above and fail here. The width limit keeps a row of
    // four-byte pixels plus its filter byte within an int. Gray with alpha, other bit depths and
    // interlaced files are left to libpng.
    return header.Ok() && png.width > 0 && png.height > 0 && png.width <= INT_MAX / 4 - 1 && bits == 8 &&
           std::ranges::count(plainTypes, png.colorType) && !compression && !filtering && !interlace;
}

// Returns false if the file is corrupt or unsuitable for the fast path.
bool Parse(ByteReader file, PlainPNG& png) {
    file.Skip(Signature.size());
    for (;;) {
        const uint32_t size = file.ReadBigEndian<uint32_t>();
        // The four extra bytes are the chunk's name, which its CRC also covers. Widening `size`
        // first keeps the sum from wrapping at 32 bits.
        const auto chunk = file.Take(size_t(size) + 4);
        const uint32_t crc = file.ReadBigEndian<uint32_t>();
        // Ok() has to be tested first: the checksum, the name and the content below all rely on a
        // complete chunk.
        if (!file.Ok() || crc != libdeflate_crc32(0, chunk.data(), chunk.size())) return false;
        const std::string_view name(reinterpret_cast<const char*>(chunk.data()), 4);
        const auto content = chunk.subspan(4);
        if (name == "IHDR" && !ParseHeader(ByteReader(content), png)) return false;
        if (name == "PLTE") png.colors = content;
        if (name == "tRNS") png.alphas = content;
        if (name == "IDAT") {
            // A single IDAT chunk is used where it lies, without a copy. Only a second one causes
            // the data to be joined.
            if (png.compressedPixels.empty()) {
                png.compressedPixels = content;
                continue;
            }
            if (png.joinedPixels.empty()) {
                // No later IDAT data can exceed what remains of the file, so this reservation
                // spares the vector from growing again.
                png.joinedPixels.reserve(png.compressedPixels.size() + content.size() + file.Remaining());
                png.joinedPixels.assign(png.compressedPixels.begin(), png.compressedPixels.end());
            }
            png.joinedPixels.insert(png.joinedPixels.end(), content.begin(), content.end());
            png.compressedPixels = png.joinedPixels;
        }
        if (name == "IEND") break;
    }
    // A palette must be present exactly when the colour type needs one. Files with a suggested
    // palette for true colour, or with a transparent colour instead of palette alphas, go to
    // libpng. A width of zero means that no header was found.
    const bool palette = png.colorType == PNG_COLOR_TYPE_PALETTE;
    return png.width && !png.compressedPixels.empty() && palette == !png.colors.empty() &&
           (palette || png.alphas.empty());
}

std::optional<Image> ReadPlainPNG(const PlainPNG& png) {
    const int pixelBytes = png.PixelBytes(), rowBytes = png.width * pixelBytes;
    const size_t bytes = (size_t(rowBytes) + 1) * png.height;
    // Rejects impossible sizes before allocating. A 1000 x 1000 RGBA image has 4001 x 1000 bytes
    // with its filter bytes, so it needs at least 4,001,000 / 1032 = 3876 compressed bytes.
    if (bytes / MaxDeflateRatio > png.compressedPixels.size()) return {};

    const Palette palette = MakePalette(png.colors, png.alphas);
    ColorFormat stored, result;
    switch (png.colorType) {
        case PNG_COLOR_TYPE_RGB_ALPHA: stored = ABGR32, result = ARGB32; break;
        case PNG_COLOR_TYPE_RGB: stored = BGR24, result = XRGB32; break;
        case PNG_COLOR_TYPE_GRAY: stored = result = GrayPalette; break;
        case PNG_COLOR_TYPE_PALETTE: stored = result = SetupPaletteFormat(palette, !png.alphas.empty()); break;
    }
    // Decompress into the end of the image's own buffer, then convert the rows in place. The write position never
    // overtakes the read position.
    Image image = MakeImage(png.width, png.height, result, png.height);
    if (!image) return {};
    // The data ends `height` bytes after the last row, which makes room for the filter bytes. For
    // 100 x 10 RGB pixels and a pitch of 400, it takes 3010 bytes and starts at 4010 - 3010 =
    // 1000. The last row is then read from 3710 and written from 3600, and the gap shrinks to 7
    // bytes at its last pixel.
    uint8_t* rows = image.pixels + size_t(image.pitch) * png.height + png.height - bytes;
    const std::unique_ptr<libdeflate_decompressor, void (*)(libdeflate_decompressor*)> decompressor(
        libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    // With a null pointer for the actual size, libdeflate also fails if the data yields fewer than
    // `bytes` bytes, so no row is left unfilled.
    if (libdeflate_zlib_decompress(decompressor.get(), png.compressedPixels.data(), png.compressedPixels.size(), rows,
                                   bytes, nullptr) != LIBDEFLATE_SUCCESS)
        return {};
    // All rows must be unfiltered before any is converted, because a row's filter can refer to the
    // row above, which the conversion overwrites.
    if (!UnfilterPNG(rows, png.height, rowBytes, pixelBytes)) return {};
    // Starting at rows + 1 with a pitch of rowBytes + 1 steps over the filter byte of each row.
    CopyImage({stored, png.width, png.height, rowBytes + 1, rows + 1}, image);
    return image;
}

// ---- All other files ----

[[noreturn]] void LeaveOnError(png_structp png, png_const_charp) { png_longjmp(png, 1); }
void IgnoreWarning(png_structp, png_const_charp) {}

void ReadBytes(png_structp png, png_bytep to, size_t count) {
    const auto bytes = static_cast<ByteReader*>(png_get_io_ptr(png))->Take(count);
    // png_error doesn't return: it calls LeaveOnError, which jumps back to the setjmp in
    // ReadWithLibPNG.
    if (bytes.size() < count) png_error(png, "unexpected end of file");
    std::ranges::copy(bytes, to);
}

// Checks that every chunk fits in the file, because libpng allocates memory for a whole chunk before reading it.
bool HasWholeChunks(ByteReader file) {
    file.Skip(Signature.size());
    for (;;) {
        const size_t size = file.ReadBigEndian<uint32_t>();
        const auto chunk = file.Take(size + 8);  // including its type and CRC
        if (!file.Ok()) return false;
        if (ByteReader(chunk).StartsWith("IEND")) return true;
    }
}

// libpng reports errors through longjmp, so this function must have no locals with destructors.
bool ReadWithLibPNG(png_structp png, png_infop info, ByteReader& file, Image& image, std::vector<png_bytep>& rows) {
    // `image` and `rows` belong to ReadPNG, so they survive a jump to this point and are destroyed
    // normally.
    if (setjmp(png_jmpbuf(png))) return false;
    png_set_read_fn(png, &file, ReadBytes);
    png_read_info(png, info);
    const int width = int(png_get_image_width(png, info)), height = int(png_get_image_height(png, info));
    // Uses the row size as stored in the file, so it must come before the transformations are
    // applied, and it precedes every MakeImage call.
    if (png_get_rowbytes(png, info) * size_t(height) / MaxDeflateRatio > file.Remaining()) return false;
    const int type = png_get_color_type(png, info), bits = png_get_bit_depth(png, info);
    const bool transparent = png_get_valid(png, info, PNG_INFO_tRNS);

    Palette palette;
    if (type == PNG_COLOR_TYPE_PALETTE) {
        png_colorp colors = nullptr;
        png_bytep alphas = nullptr;
        int colorCount = 0, alphaCount = 0;
        png_get_PLTE(png, info, &colors, &colorCount);
        if (transparent) png_get_tRNS(png, info, &alphas, &alphaCount, nullptr);
        palette = MakePalette({&colors->red, size_t(colorCount) * 3}, {alphas, size_t(alphaCount)});
        // Unpacks pixels of 1, 2 or 4 bits to a byte each without scaling them, so they remain
        // valid palette indices.
        png_set_packing(png);
        image = MakeImage(width, height, SetupPaletteFormat(palette, transparent));
    } else if (type == PNG_COLOR_TYPE_GRAY && !transparent) {
        // Gray levels are scaled by the palette, not in the pixels. With 2 bits, `white` is 3 and
        // level 1 becomes 1 * 255 / 3 = 85. 16-bit samples are cut to 8 bits, hence the limit.
        const uint32_t white = (1u << std::min(bits, 8)) - 1;
        for (uint32_t i = 0; i < 256; ++i) palette[i] = std::min(i, white) * 255 / white * 0x010101;
        png_set_packing(png);
        png_set_strip_16(png);
        image = MakeImage(width, height, SetupPaletteFormat(palette));
    } else {
        // Everything left becomes four bytes per pixel, blue first. Expanding turns a transparent
        // colour into an alpha channel, and the filler byte is added only where there is no alpha.
        png_set_expand(png);
        png_set_strip_16(png);
        png_set_gray_to_rgb(png);
        png_set_bgr(png);
        png_set_filler(png, 0xFF, PNG_FILLER_AFTER);
        image = MakeImage(width, height, transparent || type & PNG_COLOR_MASK_ALPHA ? ARGB32 : XRGB32);
    }
    png_set_interlace_handling(png);
    png_read_update_info(png, info);
    // After the update, this is the size of a transformed row, which libpng will write through the
    // row pointers, so it must fit in the pitch.
    if (!image || png_get_rowbytes(png, info) > size_t(image.pitch)) return false;
    // libpng needs all row pointers at once, since the passes of an interlaced file return to the
    // same rows.
    for (int y = 0; y < height; ++y) rows.push_back(image.Row(y));
    png_read_image(png, rows.data());
    png_read_end(png, nullptr);
    return true;
}

}  // namespace

std::optional<Image> ReadPNG(ByteReader file) {
    if (!file.StartsWith(Signature)) return {};
    // Parse works on a copy of the reader, so `file` is still at the signature for the slow path.
    // A failure while decoding the pixels also leads there.
    if (PlainPNG plain; Parse(file, plain))
        if (auto image = ReadPlainPNG(plain)) return image;
    if (!HasWholeChunks(file)) return {};

    Image image;
    std::vector<png_bytep> rows;
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, LeaveOnError, IgnoreWarning);
    png_infop info = png ? png_create_info_struct(png) : nullptr;
    const bool done = info && ReadWithLibPNG(png, info, file, image, rows);
    // Reached on success and failure alike. libpng accepts null pointers here, so a failed
    // creation needs no separate path.
    png_destroy_read_struct(&png, &info, nullptr);
    return done ? std::optional(std::move(image)) : std::nullopt;
}

namespace {

bool WriteWithLibPNG(png_structp png, png_infop info, const ImageView& image, int level, std::vector<uint8_t>& file) {
    if (setjmp(png_jmpbuf(png))) return false;
    png_set_write_fn(
        png, &file,
        [](png_structp png, png_bytep bytes, size_t count) {
            auto* file = static_cast<std::vector<uint8_t>*>(png_get_io_ptr(png));
            file->insert(file->end(), bytes, bytes + count);
        },
        nullptr);
    png_set_filter(png, PNG_FILTER_TYPE_BASE, PNG_ALL_FILTERS);
    png_set_compression_level(png, level);
    // The colour type must match the layout that EncodePNG converted to: ABGR32 and BGR24 both
    // have red first in memory, as PNG requires.
    png_set_IHDR(png, info, png_uint_32(image.width), png_uint_32(image.height), 8,
                 image.format.HasAlpha() ? PNG_COLOR_TYPE_RGB_ALPHA : PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_write_info(png, info);
    for (int y = 0; y < image.height; ++y) png_write_row(png, image.Row(y));
    png_write_end(png, info);
    return true;
}

}  // namespace

std::vector<uint8_t> EncodePNG(const ImageView& image, int level) {
    const Image rgb = ConvertedCopy(image, image.format.HasAlpha() ? ABGR32 : BGR24);
    std::vector<uint8_t> file;
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, LeaveOnError, IgnoreWarning);
    png_infop info = png ? png_create_info_struct(png) : nullptr;
    const bool done = rgb && info && WriteWithLibPNG(png, info, rgb, level, file);
    png_destroy_write_struct(&png, &info);
    // After an error `file` may hold the beginning of a PNG, so it is dropped in favour of an
    // empty vector.
    return done ? std::move(file) : std::vector<uint8_t>();
}

}  // namespace library
