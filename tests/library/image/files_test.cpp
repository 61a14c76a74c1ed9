#include "library/image/image_file.h"

#include <cstdio>

#include <jpeglib.h>

#include <numeric>

#include "library/image/png_filters.h"
#include "test_images.h"
#include "tests/support/support.h"

namespace library {
namespace {

using Bytes = std::vector<uint8_t>;

Result<Image> Load(const Bytes& file) { return LoadImage(std::as_bytes(std::span(file))); }

// ---- Builders for each file format ----

template <class... Numbers>
Bytes LittleEndian(Numbers... numbers) {
    Bytes bytes;
    const auto add = [&bytes](auto number) {
        for (size_t i = 0; i < sizeof number; ++i) bytes.push_back(uint8_t(uint64_t(number) >> 8 * i));
    };
    (add(numbers), ...);
    return bytes;
}

Bytes Join(std::initializer_list<Bytes> parts) {
    Bytes all;
    for (const Bytes& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

Bytes BigEndian(uint32_t number) { return LittleEndian(__builtin_bswap32(number)); }

Bytes Chunk(std::string_view name, const Bytes& content) {
    const Bytes nameAndContent = Join({Bytes(name.begin(), name.end()), content});
    uint32_t crc = ~0u;
    for (uint8_t byte : nameAndContent) {
        crc ^= byte;
        for (int i = 0; i < 8; ++i) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return Join({BigEndian(uint32_t(content.size())), nameAndContent, BigEndian(~crc)});
}

// Each of the `rows` starts with its filter type. They are stored uncompressed.
Bytes PNG(int width, int height, uint8_t bits, uint8_t type, const Bytes& rows, const Bytes& extraChunks = {},
          uint8_t interlace = 0) {
    uint32_t a = 1, b = 0;
    for (uint8_t byte : rows) a = (a + byte) % 65521, b = (b + a) % 65521;
    const Bytes data =
        Join({{0x78, 1, 1}, LittleEndian(uint16_t(rows.size()), uint16_t(~rows.size())), rows, BigEndian(b << 16 | a)});
    return Join({{0x89, 'P', 'N', 'G', 13, 10, 26, 10},
                 Chunk("IHDR", Join({BigEndian(width), BigEndian(height), {bits, type, 0, 0, interlace}})),
                 extraChunks,
                 Chunk("IDAT", data),
                 Chunk("IEND", {})});
}

Bytes BMP(int width, int height, uint16_t bits, uint32_t compression, const Bytes& tables, const Bytes& pixels,
          uint32_t headerSize = 40, uint32_t colorCount = 0) {
    const Bytes header =
        Join({LittleEndian(headerSize, width, height, uint16_t(1), bits, compression, 0, 0, 0, colorCount, 0),
              Bytes(headerSize - 40), tables});
    return Join({{'B', 'M'}, LittleEndian(0, 0, uint32_t(14 + header.size())), header, pixels});
}

Bytes TGA(uint8_t type, uint16_t width, uint16_t height, uint8_t bits, uint8_t descriptor, const Bytes& pixels,
          const Bytes& colors = {}) {
    return Join({{0, type == 1},
                 {type},
                 LittleEndian(uint16_t(0), uint16_t(colors.size() / 3)),
                 {uint8_t(colors.empty() ? 0 : 24)},
                 LittleEndian(0, width, height),
                 {bits, descriptor},
                 colors,
                 pixels});
}

struct DDSHeader {
    uint32_t flags = 0x1007, height = 1, width = 1, pitch = 0, levels = 0;
    uint32_t pixelFlags = 4, fourCC = 0, bits = 0, red = 0, green = 0, blue = 0, alpha = 0, capabilities = 0x1000,
             faces = 0;
};
Bytes DDS(const DDSHeader& h, const Bytes& pixels) {
    return Join(
        {{'D', 'D', 'S', ' '},
         LittleEndian(124, h.flags, h.height, h.width, h.pitch, 0, h.levels),
         Bytes(44),
         LittleEndian(32, h.pixelFlags, h.fourCC, h.bits, h.red, h.green, h.blue, h.alpha, h.capabilities, h.faces),
         Bytes(12),
         pixels});
}

struct TIFFOptions {
    uint32_t compression = 1, bits = 8, colorSpace = 2, channels = 3, orientation = 1;
    uint32_t extraChannel = 2;  // the fourth channel: 0 unspecified, 1 premultiplied alpha, 2 straight alpha
};
// Compressed pixels must be in a single strip.
Bytes TIFF(uint32_t width, uint32_t height, uint32_t stripRows, const Bytes& pixels, const TIFFOptions& options = {}) {
    const uint32_t stripCount = (height + stripRows - 1) / stripRows,
                   rowBytes = width * options.bits * options.channels / 8;
    constexpr uint16_t entries = 11;
    const uint32_t stripTableOffset = 8 + 2 + entries * 12 + 4, pixelOffset = stripTableOffset + 8 * stripCount;
    Bytes file = Join({{'I', 'I', 42, 0, 8, 0, 0, 0}, LittleEndian(entries)});
    const auto entry = [&](uint16_t tag, uint32_t count, uint32_t value) {
        file = Join({file, LittleEndian(tag, uint16_t(4), count, value)});
    };
    entry(256, 1, width), entry(257, 1, height), entry(258, 1, options.bits), entry(259, 1, options.compression);
    entry(262, 1, options.colorSpace), entry(273, stripCount, stripCount > 1 ? stripTableOffset : pixelOffset);
    entry(274, 1, options.orientation), entry(277, 1, options.channels), entry(278, 1, stripRows);
    entry(279, stripCount, stripCount > 1 ? stripTableOffset + 4 * stripCount : uint32_t(pixels.size()));
    entry(338, options.channels > 3, options.extraChannel);
    file = Join({file, LittleEndian(0)});
    for (uint32_t i = 0; i < stripCount; ++i) file = Join({file, LittleEndian(pixelOffset + i * stripRows * rowBytes)});
    for (uint32_t i = 0; i < stripCount; ++i)
        file = Join({file, LittleEndian(std::min(stripRows, height - i * stripRows) * rowBytes)});
    return Join({file, pixels});
}

Bytes JPEG(J_COLOR_SPACE colors, int channels, Bytes pixel, bool progressive = false) {
    jpeg_compress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&jpeg, &bytes, &size);
    jpeg.image_width = jpeg.image_height = 1;
    jpeg.input_components = channels;
    jpeg.in_color_space = colors;
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, 100, TRUE);
    if (progressive) jpeg_simple_progression(&jpeg);
    jpeg_start_compress(&jpeg, TRUE);
    JSAMPROW row = pixel.data();
    jpeg_write_scanlines(&jpeg, &row, 1);
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    const Bytes file(bytes, bytes + size);
    std::free(bytes);
    return file;
}

const Bytes TwoColors = {1, 2, 3, 9, 4, 5, 6, 9};  // blue, green, red and an unused byte

// One small file for each format and variant, with the raw pixel values of the loaded image.
struct Sample {
    const char* name;
    Bytes file;
    int bitsPerPixel;
    Pixels pixels;
};
std::vector<Sample> Samples() {
    return {
        {"PNG, RGB", PNG(2, 1, 8, 2, {0, 1, 2, 3, 4, 5, 6}), 32, {0xFF010203, 0xFF040506}},
        {"PNG, RGBA", PNG(1, 1, 8, 6, {0, 1, 2, 3, 4}), 32, {0x04010203}},
        {"PNG, 16 bits", PNG(1, 1, 16, 2, {0, 1, 99, 2, 99, 3, 99}), 32, {0xFF010203}},
        {"PNG, one transparent colour",
         PNG(2, 1, 8, 2, {0, 1, 2, 3, 4, 5, 6}, Chunk("tRNS", {0, 1, 0, 2, 0, 3})),
         32,
         {0x00010203, 0xFF040506}},
        {"PNG, palette", PNG(2, 1, 8, 3, {0, 1, 0}, Chunk("PLTE", {1, 2, 3, 4, 5, 6})), 8, {1, 0}},
        {"PNG, 1-bit palette", PNG(4, 1, 1, 3, {0, 0x50}, Chunk("PLTE", {1, 2, 3, 4, 5, 6})), 8, {0, 1, 0, 1}},
        {"PNG, grey and alpha", PNG(1, 1, 8, 4, {0, 7, 8}), 32, {0x08070707}},
        {"PNG, interlaced", PNG(2, 1, 8, 6, {0, 1, 2, 3, 4, 0, 5, 6, 7, 8}, {}, 1), 32, {0x04010203, 0x08050607}},
        {"JPEG, grey", JPEG(JCS_GRAYSCALE, 1, {77}), 8, {77}},
        {"JPEG, CMYK", JPEG(JCS_CMYK, 4, {255, 255, 255, 128}), 32, {0xFF808080}},
        {"BMP, bottom-up", BMP(1, 2, 24, 0, {}, {1, 2, 3, 0, 4, 5, 6, 0}), 24, {0x060504, 0x030201}},
        {"BMP, top-down", BMP(1, -2, 24, 0, {}, {1, 2, 3, 0, 4, 5, 6}), 24, {0x030201, 0x060504}},
        {"BMP, alpha", BMP(1, 1, 32, 0, {}, {1, 2, 3, 0}), 32, {0x00030201}},
        {"BMP, 16 bits", BMP(1, 1, 16, 0, {}, {0xFF, 0x7F, 0, 0}), 16, {0x7FFF}},
        {"BMP, masks", BMP(1, 1, 16, 3, LittleEndian(0xF800, 0x07E0, 0x001F), {0x1F, 0xF8, 0, 0}), 16, {0xF81F}},
        {"BMP, 1 bit", BMP(3, 1, 1, 0, TwoColors, {0xA0, 0, 0, 0}), 8, {1, 0, 1}},
        {"BMP, 4 bits", BMP(3, 1, 4, 0, TwoColors, {0x10, 0x10, 0, 0}), 8, {1, 0, 1}},
        {"BMP, 8-bit RLE", BMP(3, 2, 8, 1, TwoColors, {2, 1, 0, 0, 0, 3, 1, 0, 1, 0, 0, 1}), 8, {1, 0, 1, 1, 1, 0}},
        {"BMP, 4-bit RLE", BMP(4, 1, 4, 2, TwoColors, {3, 0x10, 0, 1}), 8, {1, 0, 1, 0}},
        {"BMP, long header and few colours", BMP(1, 1, 8, 0, TwoColors, {1, 0, 0, 0}, 124, 2), 8, {1}},
        {"TGA, bottom-up", TGA(2, 1, 2, 24, 0, {1, 2, 3, 4, 5, 6}), 24, {0x060504, 0x030201}},
        {"TGA, right to left", TGA(2, 2, 1, 32, 0x30, {1, 2, 3, 4, 5, 6, 7, 8}), 32, {0x08070605, 0x04030201}},
        {"TGA, RLE", TGA(10, 2, 2, 16, 0x20, {0x82, 1, 0, 0, 2, 0}), 16, {1, 1, 1, 2}},
        {"TGA, palette", TGA(1, 2, 1, 8, 0x20, {1, 0}, {1, 2, 3, 4, 5, 6}), 24, {0x060504, 0x030201}},
        {"DDS, masks",
         DDS({.pixelFlags = 0x41, .bits = 32, .red = 0xFF, .green = 0xFF00, .blue = 0xFF0000, .alpha = 0xFF000000},
             {1, 2, 3, 4}),
         32,
         {0x04030201}},
        {"DDS, format code", DDS({.fourCC = 23}, {1, 2}), 16, {0x0201}},
        {"TIFF, two strips", TIFF(1, 3, 2, {1, 2, 3, 4, 5, 6, 7, 8, 9}), 32, {0xFF010203, 0xFF040506, 0xFF070809}},
        {"TIFF, bottom-up",
         TIFF(1, 3, 2, {7, 8, 9, 4, 5, 6, 1, 2, 3}, {.orientation = 4}),
         32,
         {0xFF010203, 0xFF040506, 0xFF070809}},
        {"TIFF, rotated",  // the stored rows are the image's columns, starting on the right
         TIFF(1, 2, 2, {4, 5, 6, 1, 2, 3}, {.orientation = 6}),
         32,
         {0xFF010203, 0xFF040506}},
        {"TIFF, alpha", TIFF(2, 1, 1, {255, 0, 51, 51, 1, 2, 3, 255}, {.channels = 4}), 32, {0x33FF0033, 0xFF010203}},
        {"TIFF, premultiplied alpha",
         TIFF(1, 1, 1, {51, 0, 10, 51}, {.channels = 4, .extraChannel = 1}),
         32,
         {0x33FF0032}},
        {"TIFF, unspecified channel",
         TIFF(1, 1, 1, {51, 0, 10, 51}, {.channels = 4, .extraChannel = 0}),
         32,
         {0x3333000A}},
        {"TIFF, Lab", TIFF(2, 1, 1, {255, 0, 0, 0, 0, 0}, {.colorSpace = 8}), 32, {0xFFFFFFFF, 0xFF000000}},
        {"raw, 8 bits", Join({{'B', 'G', 'R', 'A'}, LittleEndian(0x08080808, 1, 1), {1, 2, 3, 4}}), 32, {0x04030201}},
        {"raw, 16 bits",
         Join({{'B', 'G', 'R', 'A'}, LittleEndian(0x10101010, 1, 1), {9, 1, 9, 2, 9, 3, 9, 4}}),
         32,
         {0x04030201}},
        {"DBIM",
         Join({{'D', 'B', 'I', 'M'},
               LittleEndian(1, 2, 4, 0, 0, 72, int64_t(8)),
               {0, 0, 0, 0, 2, 16, 0, 0, 5, 6, 5, 0, 11, 5, 0, 0},
               LittleEndian(0xF800, 0x07E0, 0x001F, 0, 0),
               {1, 2, 0, 0, 3, 4, 0, 0}}),
         16,
         {0x0201, 0x0403}},
    };
}

TEST(ImageFiles, EachFormatIsDetectedAndRead) {
    for (const Sample& sample : Samples()) {
        SCOPED_TRACE(sample.name);
        support::AddToSeedCorpus(std::as_bytes(std::span(sample.file)));
        const auto image = Load(sample.file);
        ASSERT_TRUE(image);
        EXPECT_EQ(image->format.bitsPerPixel, sample.bitsPerPixel);
        EXPECT_EQ(ReadPixels(*image), sample.pixels);
    }
}

// The files contain the same image of 13 x 9 pixels in 16 colours. Each is named after the program that saved it and
// the features that it covers.
TEST(ImageFiles, FilesFromOtherProgramsAreRead) {
    const struct {
        const char* name;
        int tolerance = 0;         // per channel
        bool transparent = false;  // the first colour is transparent
    } cases[] = {
        {"ffmpeg-v3-565.bmp", 6},
        {"imagemagick-v3-rle8.bmp"},
        {"sdl-v4-masks.bmp"},
        {"gimp-v5-palette.bmp"},
        {"gimp-bottom-rle.tga"},
        {"ffmpeg-top-rle-alpha.tga", 0, true},
        {"netpbm-interlaced-16bit-trns.png", 0, true},
        {"optipng-interlaced-palette.png"},
        {"ffmpeg-16bit.png"},
        {"imagemagick-cmyk.jpg", 4},
        {"cjpeg-progressive.jpg", 4},
        {"cjpeg-422-restart.jpg", 24},
        {"libtiff-planar-lzw.tif"},
        {"libtiff-bigendian-packbits.tif"},
        {"imagemagick-cmyk-lzw.tif", 1},
        {"pillow-alpha-deflate.tif", 0, true},
    };
    for (const auto& [name, tolerance, transparent] : cases) {
        SCOPED_TRACE(name);
        const auto image = LoadImage(std::string(PICTURES "/encoders/") + name);
        ASSERT_TRUE(image);
        ASSERT_EQ(image->Bounds(), (Rect{0, 0, 13, 9}));
        int difference = 0;  // the largest of any channel
        for (int y = 0; y < image->height; ++y)
            for (int x = 0; x < image->width; ++x) {
                const int number = (x / 3 + 3 * y) % 16;
                const auto channel = [number](int shift) { return std::abs((number + shift) % 16 - 8) * 30; };
                const auto [red, green, blue, alpha] = *GetPixel(*image, {x, y});
                EXPECT_EQ(alpha, transparent && number == 0 ? 0 : 255) << x << ", " << y;
                if (alpha)
                    difference = std::max({difference, std::abs(red - channel(0)), std::abs(green - channel(5)),
                                           std::abs(blue - channel(11))});
            }
        EXPECT_LE(difference, tolerance);
    }
}

// In fax compression, a blank row below another blank row takes a single bit.
TEST(ImageFiles, HighlyCompressedFaxPagesAreAccepted) {
    const auto page =
        Load(TIFF(20000, 64, 64, Bytes(8, 0xFF), {.compression = 4, .bits = 1, .colorSpace = 0, .channels = 1}));
    ASSERT_TRUE(page);
    EXPECT_EQ(page->height, 64);
    EXPECT_EQ(page->Row<uint32_t>(63)[19999], 0xFFFFFFFF);
}

TEST(ImageFiles, PalettesKeepTheirColours) {
    const Bytes colors = Chunk("PLTE", {1, 2, 3, 4, 5, 6, 7, 8, 9});
    const struct {
        const char* name;
        Bytes file;
        Pixels colors;
    } cases[] = {
        {"without alpha", PNG(1, 1, 8, 3, {0, 0}, colors), {0xFF010203, 0xFF040506, 0xFF070809, 0}},
        {"with alpha for some colours",
         PNG(1, 1, 8, 3, {0, 0}, Join({colors, Chunk("tRNS", {10, 20})})),
         {0x0A010203, 0x14040506, 0xFF070809, 0}},
        {"the same with 4 bits per pixel",
         PNG(1, 1, 4, 3, {0, 0}, Join({colors, Chunk("tRNS", {10, 20})})),
         {0x0A010203, 0x14040506, 0xFF070809, 0}},
        {"2-bit grey", PNG(1, 1, 2, 0, {0, 0}), {0, 0x555555, 0xAAAAAA, 0xFFFFFF}},
        {"BMP with two colours", BMP(1, 1, 8, 0, TwoColors, {1, 0, 0, 0}, 124, 2), {0x030201, 0x060504, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto image = Load(c.file);
        ASSERT_TRUE(image && image->format.palette);
        EXPECT_TRUE(std::equal(c.colors.begin(), c.colors.end(), image->format.palette->begin()));
    }
}

TEST(ImageFiles, DDSKeepsMipmapsAndCubeMapFaces) {
    DDSHeader header{
        .flags = 0x20007, .height = 5, .width = 5, .levels = 3, .fourCC = 0x31545844, .capabilities = 0x401008};
    Bytes blocks(48);
    std::iota(blocks.begin(), blocks.end(), uint8_t(0));
    auto image = Load(DDS(header, blocks));
    ASSERT_TRUE(image);
    EXPECT_EQ(image->format.blockType, 1);
    EXPECT_EQ(image->mipMapCount, 3);
    EXPECT_TRUE(std::equal(blocks.begin(), blocks.end(), image->pixels));

    blocks.resize(44);  // truncates the last mipmap level
    EXPECT_EQ(Load(DDS(header, blocks))->mipMapCount, 2);

    header = {.fourCC = 21, .faces = 0xFE00};
    const Bytes cube = DDS(header, blocks);
    image = Load(cube);
    ASSERT_TRUE(image);
    EXPECT_TRUE(image->cubeMap);
    EXPECT_EQ(image->pixels[23], 23);
    image = LoadImage(std::as_bytes(std::span(cube)), {.mirrored = true});
    ASSERT_TRUE(image);
    EXPECT_FALSE(image->cubeMap) << "only the first face is mirrored";
}

// One block for each BC7 mode, with pixels 0, 6, 9 and 15 as a GPU decodes them.
TEST(ImageFiles, BC7IsDecoded) {
    const struct {
        Bytes block;
        Pixels pixels;
    } cases[] = {
        {{0x75, 0xF6, 0x72, 0xC0, 0x87, 0x62, 0xC1, 0xAA, 0x37, 0x12, 0x66, 0x9C, 0x27, 0xB6, 0xF7, 0x5C},
         {0xFF31E763, 0xFF7C34CD, 0xFF247150, 0xFF32A42B}},
        {{0x62, 0x68, 0xF0, 0x7A, 0xB0, 0x9D, 0x78, 0x57, 0x4D, 0x42, 0xF9, 0x0C, 0xB9, 0x2C, 0x80, 0x9B},
         {0xFF77CA80, 0xFF1CD8C6, 0xFF32D4B5, 0xFF48D1A4}},
        {{0x44, 0x09, 0xB1, 0x66, 0xD4, 0x07, 0x3F, 0x3F, 0x47, 0xE6, 0x14, 0xAC, 0xA7, 0x82, 0xBF, 0xCF},
         {0xFF217B94, 0xFF1839B5, 0xFFAD39F7, 0xFF8AF734}},
        {{0xA8, 0x49, 0xB8, 0x35, 0x6B, 0xFA, 0x13, 0x78, 0xC5, 0x0A, 0x8C, 0x91, 0x84, 0x10, 0x9B, 0xCB},
         {0xFF55A245, 0xFF802027, 0xFF964037, 0xFFB93F0B}},
        {{0xF0, 0x28, 0x63, 0x08, 0x5F, 0x62, 0x9A, 0x64, 0x29, 0x95, 0x74, 0x47, 0x53, 0x1A, 0xC4, 0xFB},
         {0x8169B324, 0x7F93A09A, 0x807DAA4B, 0x7BCE844B}},
        {{0xE0, 0xB2, 0x20, 0xFC, 0x20, 0xED, 0x95, 0xDA, 0x7D, 0x41, 0x5A, 0x60, 0x2F, 0x34, 0xB5, 0x19},
         {0x976E9C96, 0x88795376, 0x7A830E96, 0x887953A5}},
        {{0xC0, 0x3D, 0xAE, 0x2B, 0x10, 0x8D, 0xEB, 0xE0, 0x16, 0x20, 0x6D, 0x31, 0xE5, 0x81, 0xA5, 0xF0},
         {0xE2DC965F, 0xE8EFB04D, 0xC3780FBE, 0xC07004C6}},
        {{0x80, 0xCD, 0x13, 0x34, 0xFE, 0x0E, 0xEC, 0x82, 0x4A, 0x52, 0xC1, 0xB6, 0x6E, 0xD4, 0x0F, 0xDF},
         {0x7358F768, 0x4335F377, 0x8A9B3C68, 0x8A9B3C68}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const Bytes extension = LittleEndian(98, 3, 0, 1, 0);
        const auto image = Load(DDS({.height = 4, .width = 4, .fourCC = 0x30315844}, Join({extension, c.block})));
        ASSERT_TRUE(image);
        const Pixels all = ReadPixels(ConvertedCopy(*image, ARGB32));
        ASSERT_EQ(all.size(), 16u);
        EXPECT_EQ((Pixels{all[0], all[6], all[9], all[15]}), c.pixels);
    }
}

TEST(ImageFiles, InvalidAndCorruptFilesAreRejected) {
    Bytes wrongChecksum = PNG(1, 1, 8, 6, {0, 1, 2, 3, 4});
    wrongChecksum[wrongChecksum.size() - 20] ^= 1;
    const struct {
        const char* name;
        Bytes file;
    } cases[] = {
        {"empty", {}},
        {"text", {'h', 'e', 'l', 'l', 'o'}},
        {"PNG, fewer rows than declared", PNG(1, 2, 8, 6, {0, 1, 2, 3, 4})},
        {"PNG, invalid colour type", PNG(8, 8, 8, 5, Bytes(72))},
        {"PNG, invalid filter", PNG(1, 1, 8, 6, {5, 1, 2, 3, 4})},
        {"PNG, wrong checksum", wrongChecksum},
        {"PNG, huge", PNG(1 << 20, 1 << 20, 8, 6, {0, 1, 2, 3, 4})},
        {"PNG, a chunk larger than the file", Join({{0x89, 'P', 'N', 'G', 13, 10, 26, 10},
                                                    Chunk("IHDR", Join({BigEndian(1), BigEndian(1), {16, 6, 0, 0, 0}})),
                                                    BigEndian(0x7FFFFFFF),
                                                    {'t', 'E', 'X', 't', 0}})},
        {"JPEG, signature only", {0xFF, 0xD8}},
        {"BMP, too few pixels", BMP(2, 2, 24, 0, {}, {1, 2, 3, 4, 5, 6, 0, 0})},
        {"BMP, pixels beyond the end",
         Join({{'B', 'M'}, LittleEndian(0, 0, 9999, 40, 1, 1, uint16_t(1), uint16_t(24), 0, 0, 0, 0, 0, 0)})},
        {"BMP, masks wider than a pixel",
         BMP(1, 1, 16, 3, LittleEndian(0xFF000000, 0x00FF0000, 0x0000FF00), {1, 2, 3, 4})},
        {"BMP, zero width", BMP(0, 1, 24, 0, {}, {0, 0, 0, 0})},
        {"BMP, most negative height", BMP(1, INT32_MIN, 24, 0, {}, {0, 0, 0, 0})},
        {"TGA, grey", TGA(3, 1, 1, 8, 0, {1})},
        {"TGA, too large", TGA(10, 32769, 1, 24, 0, Bytes(2000))},
        {"TGA, truncated RLE data", TGA(10, 4, 4, 24, 0, {0x82, 1, 2, 3})},
        {"DDS, format code without masks", DDS({.pixelFlags = 5, .fourCC = 113}, Bytes(8))},
        {"DDS, masks wider than a pixel",
         DDS({.pixelFlags = 0x40, .bits = 16, .red = 0xFF000000, .green = 0xFF00, .blue = 0xFF}, {1, 2})},
        {"DBIM, masks wider than a pixel", Join({{'D', 'B', 'I', 'M'},
                                                 LittleEndian(1, 1, 4, 0, 0, 72, int64_t(8)),
                                                 {0, 0, 0, 0, 2, 24, 0, 0, 8, 8, 8, 0, 24, 16, 8, 0},
                                                 LittleEndian(0xFF000000, 0xFF0000, 0xFF00, 0, 0),
                                                 {1, 2, 3, 0}})},
        {"DDS, too few blocks", DDS({.height = 64, .width = 64, .fourCC = 0x31545844}, Bytes(100))},
        {"DDS, pitch too small", DDS({.flags = 0x100F, .width = 2, .pitch = 4, .fourCC = 21}, Bytes(100))},
        {"TIFF, huge", TIFF(20000, 20000, 20000, {1, 2, 3})},
        {"raw, larger than the file",
         Join({{'B', 'G', 'R', 'A'}, LittleEndian(0x08080808, 30000, 30000), {1, 2, 3, 4}})},
    };
    for (const auto& c : cases) EXPECT_FALSE(Load(c.file)) << c.name;
}

// Also converts the loaded image, so that its pixels are accessed.
void LoadAndConvert(const Bytes& file) {
    if (const auto image = Load(file); image && image->width <= 4096 && image->height <= 4096)
        ConvertedCopy(*image, ARGB32);
}

// Each scan of a progressive JPEG can take as long to decode as a whole image.
TEST(ImageFiles, JPEGsWithTooManyScansAreRejected) {
    const Bytes file = JPEG(JCS_GRAYSCALE, 1, {77}, true);
    ASSERT_TRUE(Load(file));
    const std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
    const Bytes lastScan(file.begin() + ptrdiff_t(text.rfind("\xFF\xDA")), file.end() - 2);
    Bytes many = file;
    for (int i = 0; i < 200; ++i) many.insert(many.end() - 2, lastScan.begin(), lastScan.end());
    EXPECT_FALSE(Load(many));
}

// Together the moves to the right exceed the range of an int.
TEST(ImageFiles, RunsFarBeyondTheRowAreClipped) {
    const std::vector<uint32_t> moves(INT32_MAX / 255 + 1, 0x00FF0200);
    Bytes file = BMP(2, 1, 8, 1, TwoColors, {1, 1});
    const auto* first = reinterpret_cast<const uint8_t*>(moves.data());
    file.insert(file.end(), first, first + moves.size() * 4);
    file.insert(file.end(), {1, 1, 0, 1});
    const auto image = Load(file);
    ASSERT_TRUE(image);
    EXPECT_EQ(ReadPixels(*image), (Pixels{1, 0}));
}

// Loads every truncation of each sample, and many copies with a few corrupt bytes. The sanitizers catch any bad access.
TEST(ImageFiles, CorruptFilesCauseNoOutOfBoundsAccess) {
    Noise noise;
    for (const Sample& sample : Samples()) {
        for (size_t size = 0; size < sample.file.size(); ++size)
            LoadAndConvert({sample.file.begin(), sample.file.begin() + size});
        for (int i = 0; i < 200; ++i) {
            Bytes file = sample.file;
            for (int damage = 0; damage < 3; ++damage)
                file[noise() % std::min<size_t>(file.size(), 160)] = uint8_t(noise());
            LoadAndConvert(file);
        }
    }
}

TEST(PNGFilters, MatchAReferenceImplementation) {
    constexpr int Width = 37, Height = 11;
    for (int pixelBytes : {1, 3, 4}) {
        const int rowBytes = Width * pixelBytes;
        Bytes rows((rowBytes + 1) * Height);
        std::ranges::generate(rows, Noise());
        for (int y = 0; y < Height; ++y) rows[y * (rowBytes + 1)] = uint8_t(y % 5);

        Bytes expected = rows;
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < rowBytes; ++x) {
                uint8_t* byte = &expected[y * (rowBytes + 1) + 1 + x];
                const bool first = x < pixelBytes;
                const int left = first ? 0 : byte[-pixelBytes], up = y ? byte[-rowBytes - 1] : 0;
                const int upLeft = first || !y ? 0 : byte[-rowBytes - 1 - pixelBytes], prediction = left + up - upLeft;
                const int toLeft = std::abs(prediction - left), toUp = std::abs(prediction - up),
                          toUpLeft = std::abs(prediction - upLeft);
                const int nearest = toLeft <= toUp && toLeft <= toUpLeft ? left : toUp <= toUpLeft ? up : upLeft;
                const int predictions[] = {0, left, up, (left + up) / 2, nearest};
                *byte = uint8_t(*byte + predictions[y % 5]);
            }
        EXPECT_TRUE(UnfilterPNG(rows.data(), Height, rowBytes, pixelBytes));
        EXPECT_EQ(rows, expected) << pixelBytes << " bytes per pixel";
    }
}

// ---- Writing ----

TEST(ImageFiles, WrittenFilesCanBeReadBack) {
    const support::TemporaryFolder folder;
    const std::string path = folder / "picture";
    const auto readBack = [&] { return LoadImage(support::Bytes(support::ReadText(path))); };
    for (const ColorFormat& format : {ARGB32, XRGB32}) {
        Image image = MakeNoise(33, 9, format);
        if (!format.alpha.width) CopyImage(ConvertedCopy(image, RGB24), image);
        ASSERT_TRUE(WritePNG(path, image, 6));
        EXPECT_EQ(ReadPixels(*readBack()), ReadPixels(image));
        ASSERT_TRUE(WriteDDS(path, image));
        EXPECT_EQ(ReadPixels(*readBack()), ReadPixels(image));
        ASSERT_TRUE(WriteBMP(path, image));
        EXPECT_EQ(ReadPixels(*readBack()), ReadPixels(ConvertedCopy(image, RGB24)));
    }
    const Image white = MakeImage(1, X1R5G5B5, {0x7FFF});
    ASSERT_TRUE(WriteBMP(path, white));
    EXPECT_EQ(ReadPixels(*readBack()), Pixels{0xF8F8F8});
    const Image indices = MakeImage(3, RGB332Palette, {1, 2, 3, 4, 5, 6});
    ASSERT_TRUE(WriteBMP(path, indices));
    EXPECT_EQ(ReadPixels(*readBack()), ReadPixels(indices));

    Image red = MakeImage(16, 16, XRGB32);
    FillImage(red, {254, 0, 0});
    ASSERT_TRUE(WriteJPEG(path, red, 100));
    EXPECT_EQ(readBack()->Row<uint32_t>(3)[5], 0xFFFE0000);
}

TEST(ImageFiles, ByteChannelsAreReadBackFromDDSAsColours) {
    const support::TemporaryFolder folder;
    for (const int channels : {3, 4}) {
        ASSERT_TRUE(WriteDDS(folder / "picture", MakeImage(1, SetupChannelFormat(channels, 8), {0x80332211})));
        const auto image = LoadImage(folder / "picture");
        ASSERT_TRUE(image);
        EXPECT_EQ(GetPixel(*image, {0, 0}), (Color{0x11, 0x22, 0x33, uint8_t(channels == 3 ? 255 : 0x80)}));
    }
}

TEST(ImageFiles, LoadOptionsAreApplied) {
    const support::TemporaryFolder folder;
    const std::string path = folder / "Ship.bmp";
    ASSERT_TRUE(WriteBMP(path, MakeImage(2, XRGB32, {0xFF0000, 0x0000FF})));
    const auto load = [&](const ImageOptions& options) {
        return ReadPixels(ConvertedCopy(*LoadImage(path, options), ARGB32));
    };
    EXPECT_EQ(load({.alphaFile = true}), (Pixels{0xFFFF0000, 0xFF0000FF})) << "no alpha file";

    ASSERT_TRUE(WriteBMP(folder / "Ship_a.bmp", MakeImage(2, XRGB32, {0x800000, 0x00FFFF})));
    EXPECT_EQ(load({}), (Pixels{0xFFFF0000, 0xFF0000FF}));
    EXPECT_EQ(load({.alphaFile = true}), (Pixels{0x80FF0000, 0x000000FF}));
    EXPECT_EQ(load({.alphaFile = true, .mirrored = true, .premultiplied = true}), (Pixels{0, 0x80800000}));
    const std::string alpha = support::ReadText(folder / "Ship_a.bmp");
    EXPECT_EQ(load({.alphaImage = support::Bytes(alpha)}), (Pixels{0x80FF0000, 0x000000FF}));
    ASSERT_TRUE(WriteDDS(folder / "Grey.dds", MakeImage(2, R8, {7, 9})));
    EXPECT_EQ(ReadPixels(*LoadImage(folder / "Grey.dds", {.alphaImage = support::Bytes(alpha)})),
              (Pixels{0x80070707, 0x00090909}));

    ASSERT_TRUE(WriteBMP(folder / "Ship_a.bmp", MakeImage(1, XRGB32, {0})));
    EXPECT_FALSE(LoadImage(path, {.alphaFile = true})) << "alpha file of a different size";
    ASSERT_TRUE(WritePNG(folder / "Ship.png", MakeImage(2, ARGB32, {0x80FF0000, 0x800000FF}), 6));
    ASSERT_TRUE(WritePNG(folder / "Ship_a.png", MakeImage(1, XRGB32, {0}), 6));
    EXPECT_TRUE(LoadImage(folder / "Ship.png", {.alphaFile = true})) << "not used, because the image has its own alpha";

    support::WriteText(folder / "Ship_a.bmp", alpha.substr(0, 20));
    testing::internal::CaptureStderr();
    EXPECT_EQ(load({.alphaFile = true}), (Pixels{0xFFFF0000, 0xFF0000FF})) << "corrupt alpha file";
    EXPECT_NE(testing::internal::GetCapturedStderr().find("Ship_a.bmp"), std::string::npos);
}

TEST(ImageFiles, FailedWritesAreReported) {
    const support::TemporaryFolder folder;
    const Image image = MakeImage(1, ARGB32, {1});
    support::WriteText(folder / "file", "no folder");
    for (const auto write : {WritePNG, WriteJPEG}) {
        EXPECT_FALSE(write(folder / "file/picture", image, 6));
        EXPECT_FALSE(write(folder / "picture", Image(), 6));
    }
    EXPECT_FALSE(WriteBMP(folder / "picture", Image()));
    EXPECT_FALSE(WriteDDS(folder / "picture", Image()));
    ColorFormat blocks;
    blocks.blockType = 6;
    EXPECT_FALSE(WriteDDS(folder / "picture", MakeImage(4, 4, blocks)));
}

}  // namespace
}  // namespace library
