/*
 * Checks the base image routines on tiny pictures, from allocation, copying and filling to
 * unpacking compressed blocks. Uncompressed tests mostly build an image with MakePicture from a
 * width and a row by row list of values, run a routine and compare ReadPixels with the expected
 * list. Block tests write raw bytes through MakeBlocks and decompress the image in place to 32-bit
 * pixels before reading them.
 */
#include "image/base_image.h"

#include <climits>

#include "pictures.h"

namespace library {
namespace {

TEST(BaseImage, RowsArePaddedToFourBytes) {
    // Five pixels take 15 bytes and are padded to 16, while four take 12 and need no padding.
    EXPECT_EQ(MakeBaseImage(5, 1, RGB24).pitch, 16);
    EXPECT_EQ(MakeBaseImage(4, 1, RGB24).pitch, 12);
}

TEST(BaseImage, ImpossibleSizesAreRefused) {
    EXPECT_FALSE(MakeBaseImage(-1, 1, ARGB32));
    EXPECT_FALSE(MakeBaseImage(INT_MAX, 1, ARGB32));
    // This is just over 2^28 pixels, which still fits an int, so the refusal comes from a size
    // limit and not from overflow.
    EXPECT_FALSE(MakeBaseImage(16385, 16384, R8));
    EXPECT_FALSE(MakeBaseImage(1, 1, ColorFormat()));
    EXPECT_TRUE(MakeBaseImage(0, 0, ARGB32));
}

TEST(BaseImage, OwnsItsPalette) {
    Palette colors = {1, 2, 3};
    const BaseImage image = MakeBaseImage(1, 1, SetupPaletteFormat(colors));
    // Changing the original after the image is made shows that the image holds its own copy.
    colors = {};
    EXPECT_EQ((*image.format.palette)[2], 3u);
}

TEST(BaseImage, CopiesAreClippedOnBothSides) {
    const BaseImage source = MakePicture(3, ARGB32, {1, 2, 3, 4, 5, 6});
    const struct {
        Rect area;
        Point position;
        Pixels expected;
    } cases[] = {
        {{0, 0, 3, 2}, {0, 0}, {1, 2, 4, 5}},
        {{-1, 0, 3, 1}, {0, 0}, {0, 1, 0, 0}},
        {{0, 0, 3, 2}, {-2, -1}, {6, 0, 0, 0}},
        {{1, 1, INT_MAX, INT_MAX}, {0, 0}, {5, 6, 0, 0}},
        {{0, 0, 3, 2}, {INT_MIN, INT_MAX}, {0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        BaseImage target = MakePicture(2, ARGB32, {0, 0, 0, 0});
        EXPECT_TRUE(BltBaseImage(source, c.area, target, c.position));
        EXPECT_EQ(ReadPixels(target), c.expected);
    }
}

TEST(BaseImage, FillsAndClearsAreas) {
    BaseImage image = MakePicture(2, RGB24, {9, 9, 9, 9});
    // Clipping leaves one pixel for the fill, (1, 0), and one for the clear, (0, 1).
    EXPECT_TRUE(FillRectBaseImage(image, {1, 0, 9, 1}, {1, 2, 3}));
    EXPECT_TRUE(ClearRectBaseImage(image, {-2, 1, 1, 2}));
    EXPECT_EQ(ReadPixels(image), (Pixels{9, 0x010203, 0, 9}));
    // Unlike a copy, a fill that lies wholly outside the image returns false.
    EXPECT_FALSE(FillRectBaseImage(image, {2, 0, 9, 1}, {}));
}

TEST(BaseImage, IsPaintedAndCopiedInAllFormats) {
    constexpr Color red = {255, 0, 0}, none = {0, 0, 0, 0};
    for (const ColorFormat& format :
         {R5G6B5, RGB24, ARGB32, SetupChannelFormat(4, 8), SetupChannelFormat(3, 16), SetupChannelFormat(4, 16),
          SetupChannelFormat(3, 16, true), SetupChannelFormat(4, 16, true), SetupChannelFormat(4, 32, true)}) {
        SCOPED_TRACE(testing::Message() << int(format.bytesPerPixel) << " bytes, " << format.floatChannels);
        BaseImage image = MakeBaseImage(4, 3, format);
        PaintBaseImage(image, none);
        EXPECT_TRUE(FillRectBaseImage(image, {1, 0, 3, 1}, red));
        // A circle of radius 0 is a single pixel, here the last one.
        DrawCircleBaseImage(image, {3, 2}, 0, red, true);
        const BaseImage copy = CopyBaseImage(image);
        for (int y = 0; y < 3; ++y)
            for (int x = 0; x < 4; ++x) {
                const Color color = *GetPixelBaseImage(copy, {x, y});
                // Row 0 is red at x 1 and 2, as the right edge 3 is exclusive; below it just (3,
                // 2) is red.
                const bool painted = y ? x == 3 && y == 2 : x == 1 || x == 2;
                // Formats without alpha read back as opaque although they were painted with alpha
                // 0.
                EXPECT_EQ(color, painted ? red : Color({0, 0, 0, uint8_t(format.HasAlpha() ? 0 : 255)}))
                    << x << ", " << y;
            }
    }
    ColorFormat packed = GrayPalette;  // two pixels are one byte
    // With zero bytes per pixel, a copy must measure rows in bits: 3 pixels of 4 bits fill 2
    // bytes.
    packed.bitsPerPixel = 4, packed.bytesPerPixel = 0;
    const BaseImage image = MakeBaseImage(3, 2, packed);
    image.Row(1)[0] = 0x21, image.Row(1)[1] = 0x03;
    const BaseImage copy = CopyBaseImage(image);
    EXPECT_EQ(copy.Row(1)[0], 0x21);
    EXPECT_EQ(copy.Row(1)[1], 0x03);
}

TEST(BaseImage, DrawsCircles) {
    const auto draw = [](int radius, bool fill) {
        BaseImage image = MakePicture(5, R8, Pixels(25));
        DrawCircleBaseImage(image, {2, 2}, radius, {1, 0, 0}, fill);
        return ReadPixels(image);
    };
    EXPECT_EQ(draw(2, false), (Pixels{0, 1, 1, 1, 0,  //
                                      1, 0, 0, 0, 1,  //
                                      1, 0, 0, 0, 1,  //
                                      1, 0, 0, 0, 1,  //
                                      0, 1, 1, 1, 0}));
    EXPECT_EQ(draw(2, true), (Pixels{0, 1, 1, 1, 0,  //
                                     1, 1, 1, 1, 1,  //
                                     1, 1, 1, 1, 1,  //
                                     1, 1, 1, 1, 1,  //
                                     0, 1, 1, 1, 0}));
    // Radius 0 must still draw its centre.
    EXPECT_EQ(std::ranges::count(draw(0, true), 1u), 1);
}

TEST(BaseImage, MirrorsRows) {
    for (const ColorFormat& format : {R8, R5G6B5, RGB24, ARGB32}) {
        // The odd width has a middle pixel that must stay in place.
        BaseImage image = MakePicture(3, format, {1, 2, 3});
        EXPECT_TRUE(MirrorBaseImage(image));
        EXPECT_EQ(ReadPixels(image), (Pixels{3, 2, 1}));
    }
}

TEST(BaseImage, TurnsUpsideDownAndMultiplies) {
    BaseImage image = MakePicture(1, ARGB32, {0x80C86432, 2, 3});
    EXPECT_TRUE(FlipBaseImageVertically(image));
    EXPECT_EQ(ReadPixels(image), (Pixels{3, 2, 0x80C86432}));
    EXPECT_TRUE(PremultiplyAlphaBaseImage(image));
    // Alpha 0x80 is 128, so 200, 100 and 50 become 100, 50 and 25 after multiplying by 128/255 and
    // rounding.
    EXPECT_EQ(ReadPixels(image)[2], 0x80643219u);
    // The unused top byte is 0 here; taking it for alpha would turn the pixel black.
    image = MakePicture(1, XRGB32, {0xC86432});
    EXPECT_TRUE(PremultiplyAlphaBaseImage(image));
    EXPECT_EQ(ReadPixels(image), Pixels{0xC86432});
}

TEST(BaseImage, SinglePixelsNeedNoMasks) {
    BaseImage image = MakePicture(2, R5G6B5, {0xF800, 0});
    EXPECT_EQ(GetPixelBaseImage(image, {0, 0}), (Color{255, 0, 0}));
    EXPECT_EQ(GetPixelBaseImage(image, {2, 0}), std::nullopt);
    EXPECT_EQ(GetPixelBaseImageF(image, {0, -1}), std::nullopt);
    // Channels run from 0 to 1 here, so green 1 sets all six green bits, 0x07E0.
    EXPECT_TRUE(SetPixelBaseImage(image, {1, 0}, {0, 1, 0, 1}));
    EXPECT_FALSE(SetPixelBaseImage(image, {0, 1}, {}));
    EXPECT_EQ(ReadPixels(image), (Pixels{0xF800, 0x07E0}));
    EXPECT_EQ(GetBaseImageMaxPaletteIndex(MakePicture(3, GrayPalette, {4, 17, 3})), 17);
    EXPECT_EQ(GetBaseImageMaxPaletteIndex(image), std::nullopt);
}

// ---- blocks ----

BaseImage MakeBlocks(int width, int height, int type, const std::vector<uint8_t>& bytes) {
    ColorFormat format;
    format.blockType = uint8_t(type);
    BaseImage image = MakeBaseImage(width, height, format);
    // Copies no more than the image holds; a short or empty list leaves the remaining bytes as
    // allocated.
    std::copy_n(bytes.begin(), std::min(bytes.size(), GetBaseImageDataSize(image)), image.pixels);
    return image;
}

TEST(Blocks, DecodeToPixels) {
    // The two end colours are little-endian 5-6-5 values: 0xF800 is red and 0x001F is blue.
    const std::vector<uint8_t> redBlue = {0x00, 0xF8, 0x1F, 0x00}, white = {0xFF, 0xFF, 0xFF, 0xFF};
    // Numbers are read from the lowest bits up. In "two thirds", 0b10 gives the first pixel 2/3
    // red and 1/3 blue, 0xAA and 0x55. Equal end colours make number 3 transparent. In "mixed
    // alpha", codes 2 and 7 give 6/7 and 1/7 of 255, 0xDA and 0x24; when the first end is not
    // larger, codes 6 and 7 mean 0 and 255. In the last case red 12 of 31 becomes 98, and dividing
    // by alpha 136/255 gives 183, 0xB7.
    const struct {
        const char* name;
        int type;
        std::vector<uint8_t> alpha, colors;
        uint8_t numbers;
        Pixels firstPixels;
    } cases[] = {
        {"two thirds", 1, {}, redBlue, 0b10, {0xFFAA0055, 0xFFFF0000}},
        {"transparent keeps its colour", 1, {}, white, 0b11, {0x00FFFFFF, 0xFFFFFFFF}},
        {"alpha of 4 bits", 3, {0x1F, 0, 0, 0, 0, 0, 0, 0}, redBlue, 0, {0xFFFF0000, 0x11FF0000}},
        {"mixed alpha", 5, {255, 0, 0b111010, 0, 0, 0, 0, 0}, redBlue, 0, {0xDAFF0000, 0x24FF0000}},
        {"mixed alpha with ends", 5, {0, 255, 0b111110, 0, 0, 0, 0, 0}, redBlue, 0, {0x00FF0000, 0xFFFF0000}},
        {"colours times alpha", 2, {0x08, 0, 0, 0, 0, 0, 0, 0}, {0x00, 0x60, 0, 0}, 0, {0x88B70000, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::vector<uint8_t> bytes = c.alpha;
        bytes.insert(bytes.end(), c.colors.begin(), c.colors.end());
        // The numbers follow the alpha and colour bytes; the zeros give the other three rows the
        // first colour.
        bytes.insert(bytes.end(), {c.numbers, 0, 0, 0});
        BaseImage image = MakeBlocks(4, 4, c.type, bytes);
        ASSERT_TRUE(DecompressBaseImageDXT(image));
        const Pixels pixels = ReadPixels(image);
        EXPECT_EQ(Pixels(pixels.begin(), pixels.begin() + 2), c.firstPixels);
    }
}

TEST(Blocks, SizesNeedNotBeWholeBlocks) {
    std::vector<uint8_t> bytes;
    // Both ends of a block are equal, so it is one solid blue.
    for (uint8_t blue : {1, 2, 3, 4}) bytes.insert(bytes.end(), {blue, 0, blue, 0, 0, 0, 0, 0});
    BaseImage image = MakeBlocks(5, 5, 1, bytes);
    // Five pixels need two blocks each way, and four blocks of 8 bytes make 32.
    EXPECT_EQ(GetBaseImageDataSize(image), 32u);
    ASSERT_TRUE(DecompressBaseImageDXT(image));
    // Column 4 falls in the second block, where blue 2 of 31 becomes 16, or 0x10.
    EXPECT_EQ(image.Row<uint32_t>(0)[4], 0xFF000010);
    EXPECT_EQ(image.Row<uint32_t>(4)[0], 0xFF000018);
    EXPECT_EQ(image.Row<uint32_t>(4)[4], 0xFF000020);
}

TEST(Blocks, LevelsAddUp) {
    // Levels of 8, 4, 2 and 1 pixels take 4 + 1 + 1 + 1 blocks, as a level smaller than a block
    // still fills one. Seven blocks are 112 bytes at 16 each and 56 at 8.
    EXPECT_EQ(GetBaseImageDataSize(MakeBlocks(8, 8, 5, {}), 4), 112u);
    EXPECT_EQ(GetBaseImageDataSize(MakeBlocks(8, 8, 1, {}), 4), 56u);
}

}  // namespace
}  // namespace library
