#include "library/image/convert.h"

#include <bit>
#include <cmath>

#include "test_images.h"

namespace library {
namespace {

constexpr ColorFormat A1R5G5B5 = SetupColorFormat(16, 0x7C00, 0x03E0, 0x001F, 0x8000);
constexpr ColorFormat A4R4G4B4 = SetupColorFormat(16, 0x0F00, 0x00F0, 0x000F, 0xF000);
constexpr ColorFormat R5G5B5X1 = SetupColorFormat(16, 0xF800, 0x07C0, 0x003E, 0);
constexpr ColorFormat Floats = SetupChannelFormat(4, 32, true);
constexpr Palette Colors = {0x102030, 0x40FF00FF};
constexpr uint32_t Untouched = 0x55555555;

TEST(ColorFormats, AreDerivedFromMasks) {
    EXPECT_EQ(R5G6B5.green.width, 6);
    EXPECT_EQ(R5G6B5.green.shift, 5);
    EXPECT_EQ(X1R5G5B5.unusedMask, 0x8000u);
    EXPECT_EQ(XRGB32.unusedMask, 0xFF000000u);
    EXPECT_EQ(SetupChannelFormat(4, 16, true).bytesPerPixel, 8);
    EXPECT_EQ(RGB332Ramp[7], 0xFF0000u);
    EXPECT_EQ(RGB332Ramp[0xC0], 0xFFu);
}

TEST(ColorFormats, PackAndUnpackPixels) {
    EXPECT_EQ(ToPixel(R5G6B5, {255, 128, 0}), 0xFC00u);
    EXPECT_EQ(FromPixel(R5G6B5, 0xFC00), (Color{255, 129, 0}));
    EXPECT_EQ(ToPixel(X1R5G5B5, {255, 255, 255, 0}), 0xFFFFu);
    EXPECT_EQ(ToPixel(GrayPalette, {10, 20, 30}), 20u);
    EXPECT_EQ(uint32_t(MakeColorCode(255, 128, 0)), 0xFFFF8000u);
}

TEST(Convert, ConvertsPixelsBetweenFormats) {
    const struct {
        const char* name;
        ColorFormat source, target;
        uint32_t pixel, expected;
    } cases[] = {
        {"24 bits to 32", RGB24, ARGB32, 0x123456, 0xFF123456},
        {"red and blue are swapped", ARGB32, ABGR32, 0x80112233, 0x80332211},
        {"alpha is kept in the unused byte", ARGB32, XRGB32, 0x80112233, 0x80112233},
        {"missing alpha becomes opaque", XRGB32, ARGB32, 0x00112233, 0xFF112233},
        {"16-bit white is shifted, not scaled", R5G6B5, XRGB32, 0xFFFF, 0x00F8FCF8},
        {"white with alpha", R5G6B5, ARGB32, 0xFFFF, 0xFFFFFFFF},
        {"16 out of 31", X1R5G5B5, XRGB32, 16 << 10, 0xFF830000},
        {"one bit of alpha", A1R5G5B5, ARGB32, 0x7FFF, 0x00FFFFFF},
        {"one bit of alpha, red first", A1R5G5B5, ABGR32, 0xFFFF, 0xFFF8F8F8},
        {"green gets a sixth bit", X1R5G5B5, R5G6B5, 0x7C21, 0xF861},
        {"green keeps its lowest bit", X1R5G5B5, A4R4G4B4, 0x7C21, 0xFF10},
        {"green is padded with a zero bit", R5G5B5X1, R5G6B5, 0xF842, 0xF841},
        {"two 8-bit channels in 16 bits", SetupColorFormat(16, 0xFF, 0xFF00, 0, 0), ARGB32, 0x0201, 0xFF010200},
        {"fewer bits", XRGB32, R5G6B5, 0x00FF8408, 0xFC21},
        {"an alpha as wide as the pixel", SetupColorFormat(32, 0, 0, 0, ~0u), XRGB32, 0x12345678, 0xFF000000},
        {"palette colour", SetupPaletteFormat(Colors), ARGB32, 1, 0xFFFF00FF},
        {"palette colour with alpha", SetupPaletteFormat(Colors, true), ARGB32, 1, 0x40FF00FF},
        {"nearest palette colour", XRGB32, SetupPaletteFormat(Colors), 0xF010F0, 1},
        {"one channel", R8, ARGB32, 7, 0x07070707},
        {"two channels", RG8, ARGB32, 0x0201, 0x02010201},
        {"one channel of a colour", ARGB32, R8, 0x80112233, 0x11},
        {"one channel is duplicated", R8, RG8, 7, 0x0707},
        {"red first", ARGB32, SetupChannelFormat(4, 8), 0x80112233, 0x80332211},
        {"to 16 bits per channel", ARGB32, SetupChannelFormat(2, 16), 0x80FF0100, 0x0101FFFF},
        {"from 16 bits per channel", SetupChannelFormat(2, 16), ARGB32, 0x01FFFFFF, 0xFFFF01FF},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Image source = MakeImage(1, c.source, {c.pixel});
        Image target = MakeImage(1, c.target, {Untouched});
        EXPECT_TRUE(CopyImage(source, target));
        EXPECT_EQ(ReadPixels(target), Pixels{c.expected});
    }
}

TEST(Convert, FloatsAreClampedToBytes) {
    Image source = MakeImage(1, 1, Floats), target = MakeImage(1, 1, ARGB32);
    const float values[] = {1.5, 0.5, -1, NAN};
    std::copy_n(values, 4, source.Row<float>(0));
    CopyImage(source, target);
    EXPECT_EQ(ReadPixels(target), Pixels{0x00FF7F00});
}

TEST(Convert, AlphaCanComeFromTheColourKeyOrRed) {
    const Image source = MakeImage(2, XRGB32, {0xFF00FF, 0x112233});
    Image target = MakeImage(2, 1, ARGB32);
    PixelConversion conversion{.source = source, .target = target, .area = source.Bounds()};

    conversion.keyToAlpha = true;
    conversion.keyColor = 0xFF00FF;
    ConvertPixels(conversion);
    EXPECT_EQ(ReadPixels(target), (Pixels{0x00FF00FF, 0xFF112233}));

    conversion.keyToAlpha = false;
    conversion.redToAlpha = conversion.alphaOnly = true;
    ConvertPixels(conversion);
    EXPECT_EQ(ReadPixels(target), (Pixels{0xFF000000, 0x11000000}));
    const Image narrow = MakeImage(2, R5G6B5, {0xF800, 0x8410});
    ConvertPixels({.source = narrow, .target = target, .area = narrow.Bounds(), .redToAlpha = true, .alphaOnly = true});
    EXPECT_EQ(ReadPixels(target), (Pixels{0xFF000000, 0x83000000})) << "5 bits are widened";
}

TEST(Convert, AlphaCanComeFromAnotherImage) {
    const Image source = MakeImage(3, R5G6B5, {0xF800, 0xF800, 0xF800});
    const Image alpha = MakeImage(3, X1R5G5B5, {0, 0x7C00, 0x03FF});
    Image target = MakeImage(3, 1, ARGB32);
    EXPECT_TRUE(ConvertPixels({.source = source, .target = target, .area = source.Bounds(), .alpha = &alpha}));
    EXPECT_EQ(ReadPixels(target), (Pixels{0x00FF0000, 0xFFFF0000, 0x00FF0000}));
}

TEST(Convert, PixelsCanBeSkippedOrMirrored) {
    const Image source = MakeImage(3, XRGB32, {0xFF0000FF, 2, 0x0000FF});  // the top byte is ignored
    Image target = MakeImage(3, ARGB32, {7, 7, 7});
    EXPECT_TRUE(ConvertPixels({.source = source, .target = target, .area = source.Bounds(), .skip = 0xFF}));
    EXPECT_EQ(ReadPixels(target), (Pixels{7, 0xFF000002, 7}));
    EXPECT_TRUE(ConvertPixels(
        {.source = source, .target = target, .area = {1, 0, 3, 1}, .position = {0, 0}, .mirrored = true}));
    EXPECT_EQ(ReadPixels(target), (Pixels{0xFF0000FF, 0xFF000002, 7}));

    const Image indices = MakeImage(3, GrayPalette, {1, 2, 1});
    EXPECT_TRUE(ConvertPixels({.source = indices, .target = target, .area = indices.Bounds(), .skip = 1}));
    EXPECT_EQ(ReadPixels(target), (Pixels{0xFF0000FF, 0xFF020202, 7}));
}

// Averaged over a large area, dithered pixels are as bright as the originals.
TEST(Convert, DitherKeepsTheBrightness) {
    const Image source = MakeImage(64, XRGB32, Pixels(64 * 64, 0x0D0204));
    for (const Dither dither : {Dither::Ordered, Dither::ErrorDiffusion}) {
        Image target = MakeImage(64, 64, R5G6B5);
        EXPECT_TRUE(ConvertPixels({.source = source, .target = target, .area = source.Bounds(), .dither = dither}));
        double red = 0, green = 0, blue = 0;
        for (const uint32_t pixel : ReadPixels(target))
            red += pixel >> 11, green += pixel >> 5 & 63, blue += pixel & 31;
        EXPECT_NEAR(red / (64 * 64), 13 / 8., .07);
        EXPECT_NEAR(green / (64 * 64), 2 / 4., .07);
        EXPECT_NEAR(blue / (64 * 64), 4 / 8., .07);
    }
    const Image white = MakeImage(1, XRGB32, {0xFFFFFF});
    Image target = MakeImage(1, 1, R5G6B5);
    ConvertPixels({.source = white, .target = target, .area = white.Bounds(), .dither = Dither::Ordered});
    EXPECT_EQ(ReadPixels(target), Pixels{0xFFFF});
}

TEST(Convert, PalettesCopyTheirIndicesOrFindTheNearestColour) {
    constexpr Palette swapped = {0xFF00FF, 0x102030};
    const Image source = MakeImage(2, SetupPaletteFormat(Colors), {1, 0});
    Image target = MakeImage(2, 1, SetupPaletteFormat(swapped));
    EXPECT_TRUE(ConvertPixels({.source = source, .target = target, .area = source.Bounds()}));
    EXPECT_EQ(ReadPixels(target), (Pixels{1, 0}));
    CopyImage(source, target);
    EXPECT_EQ(ReadPixels(target), (Pixels{0, 1}));
}

TEST(Convert, IndicesArePackedInPairs) {
    ColorFormat packed = GrayPalette;
    packed.bitsPerPixel = 4;
    packed.bytesPerPixel = 0;
    const Image source = MakeImage(3, GrayPalette, {1, 2, 3});
    Image target = MakeImage(6, 1, packed);
    EXPECT_EQ(target.pitch, 4);
    std::fill_n(target.pixels, 4, uint8_t(0x99));
    const auto convert = [&](int left) {
        return ConvertPixels({.source = source, .target = target, .area = source.Bounds(), .position = {left, 0}});
    };
    EXPECT_TRUE(convert(2));
    EXPECT_EQ((std::vector(target.pixels, target.pixels + 4)), (std::vector<uint8_t>{0x99, 0x21, 0x03, 0x99}));
    EXPECT_FALSE(convert(1));
    EXPECT_FALSE(ConvertPixels({.source = MakeImage(2, R8, {0, 0}), .target = target, .area = {0, 0, 2, 1}}));
}

// Converts white from every format to every other and back. It must survive to within the precision of the coarser
// format, and the neighbouring pixel must be unchanged.
TEST(Convert, EveryPairOfFormatsRoundTrips) {
    std::vector<ColorFormat> formats = {ARGB32,   XRGB32,   ABGR32,   RGB24,       R5G6B5,       X1R5G5B5,
                                        A1R5G5B5, A4R4G4B4, R5G5B5X1, GrayPalette, RGB332Palette};
    for (const int count : {1, 2, 3, 4}) {
        for (const int bits : {8, 16}) formats.push_back(SetupChannelFormat(count, bits));
        for (const int bits : {16, 32}) formats.push_back(SetupChannelFormat(count, bits, true));
    }
    // Returns the number of steps from 0 to full intensity. Palettes are assumed to have only 3.
    const auto steps = [](const ColorFormat& format, const ColorChannel& channel) {
        return format.palette ? 3u : format.channelCount ? 255u : channel.MaxValue();
    };
    for (const ColorFormat& from : formats)
        for (const ColorFormat& to : formats) {
            SCOPED_TRACE(testing::Message() << int(&from - formats.data()) << " to " << int(&to - formats.data()));
            Image source = MakeImage(1, 1, from), roundTripped = MakeImage(1, 1, from);
            Image converted = MakeImage(2, 1, to);
            std::fill_n(converted.pixels, converted.pitch, uint8_t(0x55));
            ASSERT_TRUE(SetPixel(source, {0, 0}, {1, 1, 1, 1}));  // white, so checking one channel is enough
            ASSERT_TRUE(CopyImage(source, converted));
            for (int i = to.bytesPerPixel; i < 2 * to.bytesPerPixel; ++i) EXPECT_EQ(converted.pixels[i], 0x55);
            ASSERT_TRUE(CopyArea(converted, {0, 0, 1, 1}, roundTripped, {}));
            const ColorF color = *GetPixelF(roundTripped, {0, 0});
            const float coarsest = 1.f / float(std::min(steps(from, from.red), steps(to, to.red)));
            EXPECT_NEAR(color.red, 1, coarsest + .001f);
        }
}

TEST(Convert, FloatFormatsKeepOutOfRangeValues) {
    Image halves = MakeImage(1, 1, SetupChannelFormat(4, 16, true)), floats = MakeImage(1, 1, Floats);
    EXPECT_TRUE(SetPixel(halves, {0, 0}, {4, -1, .5, 1}));
    CopyImage(halves, floats);
    EXPECT_EQ(GetPixelF(floats, {0, 0}), (ColorF{4, -1, .5, 1}));
    EXPECT_EQ(GetPixel(floats, {0, 0}), (Color{255, 0, 127, 255}));
    EXPECT_EQ(FloatToHalf(1), 0x3C00);
    EXPECT_EQ(FloatToHalf(65504), 0x7BFF);
    EXPECT_EQ(FloatToHalf(1e-6f), 0);
    EXPECT_EQ(HalfToFloat(0xC000), -2);
}

// Whole rows use fast paths that single pixels don't.
TEST(Convert, RowsMatchSinglePixels) {
    for (const ColorFormat& from : {ARGB32, XRGB32, ABGR32, RGB24, R5G6B5, GrayPalette})
        for (const ColorFormat& to : {ARGB32, XRGB32, ABGR32, RGB24})
            for (int width : {1, 15, 16, 17, 18, 19, 50}) {
                const Image source = MakeNoise(width, 2, from);
                Image rows = MakeImage(width, 2, to), single = MakeImage(width, 2, to);
                CopyImage(source, rows);
                for (int y = 0; y < 2; ++y)
                    for (int x = 0; x < width; ++x) CopyArea(source, {x, y, x + 1, y + 1}, single, {x, y});
                EXPECT_EQ(ReadPixels(rows), ReadPixels(single)) << int(from.bitsPerPixel) << " bits, width " << width;
            }
}

}  // namespace
}  // namespace library
