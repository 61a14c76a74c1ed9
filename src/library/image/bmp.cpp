// BMP reader and writer. Reads paletted, run-length encoded, true-colour and bit-field images.
#include <climits>
#include <cstdlib>

#include "library/image/convert.h"
#include "library/image/readers.h"

namespace library {

namespace {

enum Compression { Uncompressed, Rle8, Rle4, BitFields };
constexpr uint32_t FileHeaderSize = 14, InfoHeaderSize = 40;  // in bytes; newer info headers are larger

struct Header {
    uint32_t pixelsAt = 0, size = 0;
    int32_t width = 0, height = 0;  // a negative height means the top row comes first
    uint16_t bits = 0;
    uint32_t compression = 0, colorCount = 0;
};

Header ReadHeader(ByteReader& file) {
    Header header;
    file.Skip(10);
    header.pixelsAt = file.Read<uint32_t>();
    header.size = file.Read<uint32_t>();
    header.width = file.Read<int32_t>();
    header.height = file.Read<int32_t>();
    file.Skip(2);
    header.bits = file.Read<uint16_t>();
    header.compression = file.Read<uint32_t>();
    file.Skip(12);
    header.colorCount = file.Read<uint32_t>();
    return header;
}

// Reads as many entries as the header specifies, limited to those that fit before the pixel data.
Palette ReadPalette(ByteReader file, const Header& header) {
    Palette palette = {};
    const size_t start = FileHeaderSize + size_t(header.size), all = size_t(1) << header.bits;
    size_t count = header.colorCount ? std::min<size_t>(header.colorCount, all) : all;
    if (header.pixelsAt > start) count = std::min(count, (header.pixelsAt - start) / 4);
    file.Seek(start);
    for (size_t i = 0; i < count; ++i) palette[i] = file.Read<uint32_t>() & 0xFFFFFF;
    return palette;
}

// Reads palette indices that are packed several to a byte, highest bits first.
void ReadPackedIndices(ByteReader& file, const ImageView& image, int bits, size_t rowBytes) {
    for (int y = 0; y < image.height; ++y) {
        const auto row = file.Take(std::min(rowBytes, file.Remaining()));
        for (int x = 0; x < image.width; ++x) {
            const int at = x * bits;
            image.Row(y)[x] = uint8_t(row[at / 8] >> (8 - bits - at % 8) & ((1 << bits) - 1));
        }
    }
}

// Decodes RLE8 or RLE4 data. Pixels outside the image are dropped. If the data ends early, the rest keep index 0.
void ReadRle(ByteReader& file, const ImageView& image, bool isRle4) {
    int x = 0, y = 0;
    const auto put = [&](uint8_t index) {
        if (x < image.width && y < image.height) image.Row(y)[x++] = index;
    };
    while (file.Ok() && y < image.height) {
        const int count = file.Read<uint8_t>();
        const uint8_t value = file.Read<uint8_t>();
        if (count) {
            for (int i = 0; i < count; ++i) put(isRle4 ? (i % 2 ? value & 15 : value >> 4) : value);
        } else if (value == 0) {
            x = 0, ++y;
        } else if (value == 1) {
            return;
        } else if (value == 2) {
            x = std::min(x + file.Read<uint8_t>(), image.width);
            y += file.Read<uint8_t>();
        } else {
            const auto bytes = file.Take(isRle4 ? (value + 1) / 2 : value);
            if (bytes.size() % 2) file.Skip(1);
            for (int i = 0; i < value && !bytes.empty(); ++i)
                put(isRle4 ? (i % 2 ? bytes[i / 2] & 15 : bytes[i / 2] >> 4) : bytes[i]);
        }
    }
}

}  // namespace

std::optional<Image> ReadBMP(ByteReader file) {
    if (!file.StartsWith("BM")) return {};
    const Header header = ReadHeader(file);
    if (!file.Ok() || header.size < InfoHeaderSize || header.width <= 0 || !header.height || header.height == INT_MIN)
        return {};

    const int width = header.width, height = std::abs(header.height), bits = header.bits;
    const bool isRle = (header.compression == Rle8 && bits == 8) || (header.compression == Rle4 && bits == 4);
    Palette palette;
    ColorFormat format;
    if (bits == 1 || bits == 4 || bits == 8) {
        if (header.compression != Uncompressed && !isRle) return {};
        palette = ReadPalette(file, header);
        format = SetupPaletteFormat(palette);
    } else if (header.compression == BitFields && (bits == 16 || bits == 32)) {
        file.Seek(FileHeaderSize + InfoHeaderSize);
        const uint32_t red = file.Read<uint32_t>(), green = file.Read<uint32_t>(), blue = file.Read<uint32_t>();
        format = FormatOfMasks(bits, red, green, blue, 0).value_or(ColorFormat());
    } else if (header.compression == Uncompressed) {
        format = bits == 16 ? X1R5G5B5 : bits == 24 ? RGB24 : bits == 32 ? ARGB32 : ColorFormat();
    }
    if (!format.bytesPerPixel) return {};

    file.Seek(header.pixelsAt);
    const size_t rowBytes = (size_t(width) * bits + 31) / 32 * 4;
    if (isRle ? size_t(width) * height / MaxCompressionRatio > file.Remaining()
              : !HasRows(file, height, rowBytes, (size_t(width) * bits + 7) / 8))
        return {};
    Image image = MakeImage(width, height, format);
    if (!image) return {};
    const ImageView rows = header.height > 0 ? image.UpsideDown() : image;
    if (isRle) {
        ClearArea(image, image.Bounds());
        ReadRle(file, rows, bits == 4);
    } else if (bits < 8) {
        ReadPackedIndices(file, rows, bits, rowBytes);
    } else {
        ReadRows(file, rows, rowBytes);
    }
    return image;
}

std::vector<uint8_t> EncodeBMP(const ImageView& image) {
    if (!image.width || !image.height) return {};
    const bool palette = image.format.palette;
    Image copy;
    if (image.format.bitsPerPixel == 16) {
        copy = MakeImage(image.width, image.height, RGB24);
        if (copy) ConvertPixels({.source = image, .target = copy, .area = image.Bounds(), .shiftUp = true});
    } else {
        copy = ConvertedCopy(image, palette ? image.format : RGB24);
    }
    if (!copy) return {};
    std::vector<uint8_t> file;
    const auto write = [&file](const void* bytes, size_t count) {
        const auto* first = static_cast<const uint8_t*>(bytes);
        file.insert(file.end(), first, first + count);
    };
    const uint32_t colorBytes = palette ? 1024 : 0, pixelsAt = FileHeaderSize + InfoHeaderSize + colorBytes;
    const uint32_t headerFields[] = {pixelsAt + uint32_t(copy.pitch) * copy.height,
                                     0,
                                     pixelsAt,
                                     InfoHeaderSize,
                                     uint32_t(copy.width),
                                     uint32_t(copy.height),
                                     1 | uint32_t(palette ? 8 : 24) << 16,
                                     0,
                                     0,
                                     0,
                                     0,
                                     0,
                                     0};
    write("BM", 2);
    write(headerFields, sizeof headerFields);
    if (palette)
        for (uint32_t color : *image.format.palette) write(&(color &= 0xFFFFFF), 4);
    const ImageView rows = copy.UpsideDown();
    const size_t used = size_t(copy.width) * copy.format.bytesPerPixel;
    for (int y = 0; y < rows.height; ++y) {
        write(rows.Row(y), used);
        file.resize(file.size() + copy.pitch - used);
    }
    return file;
}

}  // namespace library
