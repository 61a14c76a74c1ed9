#include "library/image/image.h"

#include <climits>

#include "test_images.h"

namespace library {
namespace {

TEST(Image, RowsArePaddedToFourBytes) {
    EXPECT_EQ(MakeImage(5, 1, RGB24).pitch, 16);
    EXPECT_EQ(MakeImage(4, 1, RGB24).pitch, 12);
}

TEST(Image, InvalidSizesAreRejected) {
    EXPECT_FALSE(MakeImage(-1, 1, ARGB32));
    EXPECT_FALSE(MakeImage(INT_MAX, 1, ARGB32));
    EXPECT_FALSE(MakeImage(16385, 16384, R8));
    EXPECT_FALSE(MakeImage(1, 1, ColorFormat()));
    EXPECT_TRUE(MakeImage(0, 0, ARGB32));
}

TEST(Image, OwnsItsPalette) {
    Palette colors = {1, 2, 3};
    const Image image = MakeImage(1, 1, SetupPaletteFormat(colors));
    colors = {};
    EXPECT_EQ((*image.format.palette)[2], 3u);
}

TEST(Image, CopiesAreClippedToSourceAndTarget) {
    const Image source = MakeImage(3, ARGB32, {1, 2, 3, 4, 5, 6});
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
        Image target = MakeImage(2, ARGB32, {0, 0, 0, 0});
        EXPECT_TRUE(CopyArea(source, c.area, target, c.position));
        EXPECT_EQ(ReadPixels(target), c.expected);
    }
}

TEST(Image, CanBeCopiedToAnotherPositionInItself) {
    const struct {
        Point position;
        Pixels expected;
    } cases[] = {
        {{0, 1}, {1, 2, 3, 1, 2, 3, 4, 5, 6}},
        {{0, -1}, {4, 5, 6, 7, 8, 9, 7, 8, 9}},
        {{1, 0}, {1, 1, 2, 4, 4, 5, 7, 7, 8}},
    };
    for (const auto& [position, expected] : cases)
        for (const ColorFormat& format : {ARGB32, GrayPalette}) {
            Image image = MakeImage(3, format, {1, 2, 3, 4, 5, 6, 7, 8, 9});
            EXPECT_TRUE(CopyImage(image, image, position));
            EXPECT_EQ(ReadPixels(image), expected) << position.x << ", " << position.y;
            image = MakeImage(3, format, {7, 8, 9, 4, 5, 6, 1, 2, 3});
            ImageView upsideDown = image.UpsideDown();
            EXPECT_TRUE(CopyImage(upsideDown, upsideDown, position));
            EXPECT_EQ(ReadPixels(upsideDown), expected) << position.x << ", " << position.y << ", upside down";
        }
}

TEST(Image, FillsAndClearsAreas) {
    Image image = MakeImage(2, RGB24, {9, 9, 9, 9});
    EXPECT_TRUE(FillArea(image, {1, 0, 9, 1}, {1, 2, 3}));
    EXPECT_TRUE(ClearArea(image, {-2, 1, 1, 2}));
    EXPECT_EQ(ReadPixels(image), (Pixels{9, 0x010203, 0, 9}));
    EXPECT_FALSE(FillArea(image, {2, 0, 9, 1}, {}));
}

TEST(Image, DrawingLeavesCompressedImagesUnchanged) {
    ColorFormat format = ARGB32;  // as the DDS reader describes DXT1
    format.blockType = 1, format.bitsPerPixel = 4;
    Image image = MakeImage(64, 4, format);
    std::fill_n(image.pixels, 128, 7);
    FillImage(image, {});
    DrawCircle(image, {}, 9, {}, true);
    EXPECT_FALSE(FillArea(image, {0, 0, 2, 2}, {}));
    EXPECT_FALSE(ClearArea(image, {0, 0, 2, 2}));
    EXPECT_EQ(std::count(image.pixels, image.pixels + 128, 7), 128);
}

TEST(Image, DrawingAndCopyingWorkInAllFormats) {
    constexpr Color red = {255, 0, 0}, none = {0, 0, 0, 0};
    for (const ColorFormat& format :
         {R5G6B5, RGB24, ARGB32, SetupChannelFormat(4, 8), SetupChannelFormat(3, 16), SetupChannelFormat(4, 16),
          SetupChannelFormat(3, 16, true), SetupChannelFormat(4, 16, true), SetupChannelFormat(4, 32, true)}) {
        SCOPED_TRACE(testing::Message() << int(format.bytesPerPixel) << " bytes, " << format.floatChannels);
        Image image = MakeImage(4, 3, format);
        FillImage(image, none);
        EXPECT_TRUE(FillArea(image, {1, 0, 3, 1}, red));
        DrawCircle(image, {3, 2}, 0, red, true);
        const Image copy = CloneImage(image);
        for (int y = 0; y < 3; ++y)
            for (int x = 0; x < 4; ++x) {
                const Color color = *GetPixel(copy, {x, y});
                const bool painted = y ? x == 3 && y == 2 : x == 1 || x == 2;
                EXPECT_EQ(color, painted ? red : Color({0, 0, 0, uint8_t(format.HasAlpha() ? 0 : 255)}))
                    << x << ", " << y;
            }
    }
    ColorFormat packed = GrayPalette;  // two pixels per byte
    packed.bitsPerPixel = 4, packed.bytesPerPixel = 0;
    const Image image = MakeImage(3, 2, packed);
    image.Row(1)[0] = 0x21, image.Row(1)[1] = 0x03;
    const Image copy = CloneImage(image);
    EXPECT_EQ(copy.Row(1)[0], 0x21);
    EXPECT_EQ(copy.Row(1)[1], 0x03);
}

TEST(Image, DrawsCircles) {
    const auto draw = [](int radius, bool fill) {
        Image image = MakeImage(5, R8, Pixels(25));
        DrawCircle(image, {2, 2}, radius, {1, 0, 0}, fill);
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
    EXPECT_EQ(std::ranges::count(draw(0, true), 1u), 1);
}

TEST(Image, MirrorsRows) {
    for (const ColorFormat& format : {R8, R5G6B5, RGB24, ARGB32}) {
        Image image = MakeImage(3, format, {1, 2, 3});
        EXPECT_TRUE(MirrorImage(image));
        EXPECT_EQ(ReadPixels(image), (Pixels{3, 2, 1}));
    }
    for (const int channels : {3, 4})
        for (const int bits : {16, 32}) {
            Image image = MakeImage(2, 1, SetupChannelFormat(channels, bits, true));
            FillImage(image, {});
            SetPixel(image, {0, 0}, {1, 1, 1, 1});
            EXPECT_TRUE(MirrorImage(image));
            EXPECT_EQ(GetPixel(image, {0, 0}), (Color{0, 0, 0}));
            EXPECT_EQ(GetPixel(image, {1, 0}), (Color{255, 255, 255}));
        }
}

TEST(Image, FlipsVerticallyAndPremultiplies) {
    Image image = MakeImage(1, ARGB32, {0x80C86432, 2, 3});
    EXPECT_TRUE(FlipVertically(image));
    EXPECT_EQ(ReadPixels(image), (Pixels{3, 2, 0x80C86432}));
    EXPECT_TRUE(PremultiplyAlpha(image));
    EXPECT_EQ(ReadPixels(image)[2], 0x80643219u);
    image = MakeImage(1, XRGB32, {0xC86432});
    EXPECT_TRUE(PremultiplyAlpha(image));
    EXPECT_EQ(ReadPixels(image), Pixels{0xC86432});
}

// The mipmaps and other faces would still show the old pixels.
TEST(Image, ChangesToTheFirstLevelDiscardTheOthers) {
    using Change = bool (*)(Image&);
    for (const Change change : {Change(MirrorImage), Change([](Image& image) { return bool(FlipVertically(image)); }),
                                Change([](Image& image) { return bool(PremultiplyAlpha(image)); })}) {
        Image image = MakeImage(1, ARGB32, {0x80C86432});
        image.mipMapCount = 1, image.cubeMap = true;
        EXPECT_TRUE(change(image));
        EXPECT_EQ(image.mipMapCount, 0);
        EXPECT_FALSE(image.cubeMap);
    }
}

TEST(Image, SinglePixelsAreReadAndWrittenAsColours) {
    Image image = MakeImage(2, R5G6B5, {0xF800, 0});
    EXPECT_EQ(GetPixel(image, {0, 0}), (Color{255, 0, 0}));
    EXPECT_EQ(GetPixel(image, {2, 0}), std::nullopt);
    EXPECT_EQ(GetPixelF(image, {0, -1}), std::nullopt);
    EXPECT_TRUE(SetPixel(image, {1, 0}, {0, 1, 0, 1}));
    EXPECT_FALSE(SetPixel(image, {0, 1}, {}));
    EXPECT_EQ(ReadPixels(image), (Pixels{0xF800, 0x07E0}));
    EXPECT_EQ(GetMaxPaletteIndex(MakeImage(3, GrayPalette, {4, 17, 3})), 17);
    EXPECT_EQ(GetMaxPaletteIndex(image), std::nullopt);
}

// ---- Block compression ----

Image MakeBlocks(int width, int height, int type, const std::vector<uint8_t>& bytes) {
    ColorFormat format;
    format.blockType = uint8_t(type);
    Image image = MakeImage(width, height, format);
    std::copy_n(bytes.begin(), std::min(bytes.size(), GetDataSize(image)), image.pixels);
    return image;
}

TEST(Blocks, DecodeToPixels) {
    const std::vector<uint8_t> redBlue = {0x00, 0xF8, 0x1F, 0x00}, white = {0xFF, 0xFF, 0xFF, 0xFF};
    const struct {
        const char* name;
        int type;
        std::vector<uint8_t> alpha, colors;
        uint8_t colorIndices;
        Pixels firstPixels;
    } cases[] = {
        {"colour at two thirds", 1, {}, redBlue, 0b10, {0xFFAA0055, 0xFFFF0000}},
        {"transparent pixel keeps its colour", 1, {}, white, 0b11, {0x00FFFFFF, 0xFFFFFFFF}},
        {"4-bit alpha", 3, {0x1F, 0, 0, 0, 0, 0, 0, 0}, redBlue, 0, {0xFFFF0000, 0x11FF0000}},
        {"interpolated alpha", 5, {255, 0, 0b111010, 0, 0, 0, 0, 0}, redBlue, 0, {0xDAFF0000, 0x24FF0000}},
        {"alpha with fixed 0 and 255", 5, {0, 255, 0b111110, 0, 0, 0, 0, 0}, redBlue, 0, {0x00FF0000, 0xFFFF0000}},
        {"premultiplied alpha", 2, {0x08, 0, 0, 0, 0, 0, 0, 0}, {0x00, 0x60, 0, 0}, 0, {0x88B70000, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::vector<uint8_t> bytes = c.alpha;
        bytes.insert(bytes.end(), c.colors.begin(), c.colors.end());
        bytes.insert(bytes.end(), {c.colorIndices, 0, 0, 0});
        Image image = MakeBlocks(4, 4, c.type, bytes);
        ASSERT_TRUE(DecompressBlocks(image));
        const Pixels pixels = ReadPixels(image);
        EXPECT_EQ(Pixels(pixels.begin(), pixels.begin() + 2), c.firstPixels);
    }
}

TEST(Blocks, SizesNeedNotBeWholeBlocks) {
    std::vector<uint8_t> bytes;
    for (uint8_t blue : {1, 2, 3, 4}) bytes.insert(bytes.end(), {blue, 0, blue, 0, 0, 0, 0, 0});
    Image image = MakeBlocks(5, 5, 1, bytes);
    EXPECT_EQ(GetDataSize(image), 32u);
    ASSERT_TRUE(DecompressBlocks(image));
    EXPECT_EQ(image.Row<uint32_t>(0)[4], 0xFF000010);
    EXPECT_EQ(image.Row<uint32_t>(4)[0], 0xFF000018);
    EXPECT_EQ(image.Row<uint32_t>(4)[4], 0xFF000020);
}

TEST(Blocks, DataSizeIncludesMipmaps) {
    EXPECT_EQ(GetDataSize(MakeBlocks(8, 8, 5, {}), 4), 112u);
    EXPECT_EQ(GetDataSize(MakeBlocks(8, 8, 1, {}), 4), 56u);
}

}  // namespace
}  // namespace library
