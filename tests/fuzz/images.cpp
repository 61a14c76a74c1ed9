// Fuzzes reading and then using image files. The input is a complete file; PNG checksums are repaired so that corrupt
// data reaches the decoder. If the first byte is 0, the rest is the size, format and rows from which a PNG is built.
#include <libdeflate.h>

#include <algorithm>
#include <string>
#include <vector>

#include "library/image/filter.h"
#include "library/image/image_file.h"
#include "library/image/readers.h"
#include "tests/fuzz/time_limit.h"
#include "tests/support/png.h"

using namespace library;

using Bytes = std::vector<uint8_t>;

static void Add(Bytes& bytes, uint32_t number) {
    for (int shift = 24; shift >= 0; shift -= 8) bytes.push_back(uint8_t(number >> shift));
}

static void AddChunk(Bytes& png, std::string_view name, const Bytes& content) {
    Add(png, uint32_t(content.size()));
    png.insert(png.end(), name.begin(), name.end());
    png.insert(png.end(), content.begin(), content.end());
    Add(png, 0);
}

static Bytes MakePNG(const uint8_t* data, size_t size) {
    if (size < 8) return {};
    Bytes header, rows(libdeflate_zlib_compress_bound(nullptr, size));
    Add(header, data[0] | (data[1] << 8 & 0x300)), Add(header, data[2] | (data[3] << 8 & 0x300));
    header.insert(header.end(), {data[4], data[5], 0, 0, uint8_t(data[6] & 1)});
    const auto compressor = libdeflate_alloc_compressor(1);
    rows.resize(libdeflate_zlib_compress(compressor, data + 8, size - 8, rows.data(), rows.size()));
    libdeflate_free_compressor(compressor);

    Bytes png = {0x89, 'P', 'N', 'G', 13, 10, 26, 10};
    AddChunk(png, "IHDR", header);
    if (data[7] & 1) AddChunk(png, "PLTE", Bytes(data, data + size / 3 * 3 % 768));
    if (data[7] & 2) AddChunk(png, "tRNS", Bytes(data, data + std::min<size_t>(size, data[7] >> 2)));
    AddChunk(png, "IDAT", rows);
    AddChunk(png, "IEND", {});
    return png;
}

// Uses the image as a program would. Large images skip most steps, which leaves more time for other inputs.
static void Use(const Image& image) {
    EncodeDDS(image);
    if (int64_t(image.width) * image.height > 1 << 16) return;
    for (const ColorFormat& format : {ARGB32, XRGB32}) {
        Image whole = ConvertedCopy(image, format), part = MakeImage(20, 10, format);
        CopyArea(image, {1, 1, image.width, image.height}, part, {3, -2});
        MirrorImage(whole);
        EncodePNG(whole, 1);
    }
    EncodeBMP(image);
    if (int64_t(image.width) * image.height > 1 << 13) return;  // threads contend for the coverage counters
    Image pixels = ConvertedCopy(image, ARGB32);
    for (const ImageFilter& filter : {ImageFilter(Gauss{16, 300}), ImageFilter(Hsb{.hue = 90}), ImageFilter(Level{}),
                                      ImageFilter(Bicubic{{9, 70}})})
        (void)FilterImage(image, pixels, filter);
    (void)FilterImage(pixels, pixels, BrightnessScale{10, 200}, nullptr, true);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const fuzz::TimeLimit limit;
    Bytes file = size && !data[0] ? MakePNG(data + 1, size - 1) : Bytes(data, data + size);
    support::FixPngChecksums(std::as_writable_bytes(std::span(file)));
    if (const auto image = LoadImage(std::as_bytes(std::span(file)))) Use(*image);
    return 0;
}
