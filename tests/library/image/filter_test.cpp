#include "image/filter.h"

#include "image/filter_rules.h"
#include "pictures.h"

namespace library {
namespace {

uint32_t FilterPixel1(uint32_t pixel, const GraphFilter& filter) {
    BaseImage image = MakePicture(1, ARGB32, {pixel});
    EXPECT_EQ(FilterBaseImage(image, image, filter), 0);
    return ReadPixels(image)[0];
}

TEST(Filters, ChangeSinglePixels) {
    const struct {
        const char* name;
        uint32_t pixel;
        GraphFilter filter;
        uint32_t expected;
    } cases[] = {
        {"neutral", 0x80C86432, Hsb{}, 0x80C66331},
        {"neutral red", 0xFFFF0000, Hsb{}, 0xFFFD0000},
        {"neutral grey", 0xFF505050, Hsb{}, 0xFF505050},
        {"neutral white", 0xFFFFFFFF, Hsb{}, 0xFFFEFEFE},
        {"half a turn", 0xFFFF0000, Hsb{.hue = 180}, 0xFF00FDFD},
        {"one hue for all", 0xFF0000FF, Hsb{.absoluteHue = true, .hue = 360}, 0xFFFD0000},
        {"no colour", 0xFFC83232, Hsb{.saturation = -255}, 0xFF7D7D7D},
        {"strong colour", 0xFFC86464, Hsb{.saturation = 255}, 0xFFFF2B2B},
        {"brightness stops at white", 0xFFC8C8C8, Hsb{.brightness = 300}, 0xFFFEFEFE},
        {"brightness stops at black", 0xFFC8C8C8, Hsb{.brightness = -1000}, 0xFF000000},
        {"inverted", 0x12345678, Invert{}, 0x12CBA987},
        {"levels between 100 and 200", 0x8063C896, Level{.minimum = 100, .maximum = 200}, 0x8000FE7F},
        {"levels without a range", 0xFF636465, Level{.minimum = 100, .maximum = 100}, 0xFF00FEFE},
        {"levels to the highest", 0xFF336699, Level{.outputMinimum = 250, .outputMaximum = 70}, 0xFF464646},
        {"dark middle", 0xFF808080, Level{.gamma = 50}, 0xFF3F3F3F},
    };
    for (const auto& c : cases) EXPECT_EQ(FilterPixel1(c.pixel, c.filter), c.expected) << c.name;
}

TEST(Filters, QuotientsAreExact) {
    for (int divisor = 1; divisor <= 510; ++divisor)
        for (int value = 0; value <= divisor && value <= 255; ++value)
            ASSERT_EQ(SmallQuotient(value * 256, divisor), value * 256 / divisor);
}

// Whole images go through several threads and other instructions.
TEST(Filters, ImagesFollowTheRuleOfThePixel) {
    const BaseImage source = MakeNoise(601, 331, ARGB32);
    BaseImage target = MakeBaseImage(601, 331, ARGB32);
    const Hsb filter{.hue = 77, .saturation = 60, .brightness = -20};
    FilterBaseImage(source, target, filter);
    const HsbValues values = MakeHsbValues(filter);
    Pixels expected = ReadPixels(source);
    for (uint32_t& pixel : expected) {
        const Color c = FromARGB(pixel);
        const FilterPixel p = HsbPixel(values, {c.red, c.green, c.blue, c.alpha});
        pixel = ToARGB({uint8_t(p.red), uint8_t(p.green), uint8_t(p.blue), uint8_t(p.alpha)});
    }
    EXPECT_EQ(ReadPixels(target), expected);
}

// The rule word for word: edge pixels repeat, first along the rows, then along the columns.
Pixels BlurPlainly(const BaseImage& image, const GaussWeights& gauss) {
    BaseImage source = CopyBaseImage(image), target = CopyBaseImage(image);
    for (const Point direction : {Point{1, 0}, Point{0, 1}}) {
        for (int y = 0; y < image.height; ++y)
            for (int x = 0; x < image.width; ++x)
                for (int channel = 0; channel < 4; ++channel) {
                    const auto p = [&](int i) -> int {
                        return source.At(std::clamp(x + i * direction.x, 0, image.width - 1),
                                         std::clamp(y + i * direction.y, 0, image.height - 1))[channel];
                    };
                    int sum = 0;
                    for (int i = 1; i < gauss.count; ++i)
                        sum += gauss.weights[i] * (p(1 - 2 * i) + p(-2 * i) + p(2 * i - 1) + p(2 * i));
                    target.At(x, y)[channel] = uint8_t((gauss.weights[0] * p(0) + (sum >> 1)) >> 16);
                }
        source = CopyBaseImage(target);
    }
    return ReadPixels(target);
}

TEST(Filters, GaussBlursBothWays) {
    for (const Gauss filter : {Gauss{0, 100}, Gauss{8, 300}, Gauss{16, 1600}, Gauss{100, 27200}}) {
        BaseImage image = MakeNoise(37, 21, ARGB32);
        const Pixels expected = BlurPlainly(image, MakeGaussWeights(filter));
        EXPECT_EQ(FilterBaseImage(image, image, filter), 0);
        EXPECT_EQ(ReadPixels(image), expected) << filter.pixelWidth;
    }
    EXPECT_EQ(FilterPixel1(0x12345678, Gauss{8, 0}), 0x12345678u);
    EXPECT_EQ(FilterPixel1(0xFFFFFFFF, Gauss{8, 800}), 0xFDFDFDFDu);
}

TEST(Filters, FillTheTopLeftOfTheTarget) {
    const BaseImage source = MakePicture(2, ARGB32, {1, 2, 3, 4});
    BaseImage target = MakePicture(3, ARGB32, {9, 9, 9});
    EXPECT_EQ(FilterBaseImage(source, target, Invert{}), 0);
    EXPECT_EQ(ReadPixels(target), (Pixels{0xFFFFFE, 0xFFFFFD, 9}));
    BaseImage other = MakeBaseImage(1, 1, RGB24);
    EXPECT_EQ(FilterBaseImage(source, other, Invert{}), -1);
}

TEST(Filters, BrightnessAndColourPlanesBecomePixels) {
    const BaseImage luma = MakePicture(4, R8, {255, 0, 128, 16}), chroma = MakePicture(2, RG8, {0x8080, 0x80FF});
    BaseImage target = MakePicture(4, ARGB32, {0, 0, 0, 0});
    EXPECT_EQ(FilterBaseImage(luma, target, YuvToRgb{.fullRange = true}, &chroma), 0);
    EXPECT_EQ(ReadPixels(target), (Pixels{0xFFFFFFFF, 0xFF000000, 0xFF8054FF, 0xFF1000F1}));

    target = MakePicture(2, ARGB32, {0, 0});
    EXPECT_EQ(FilterBaseImage(luma, target, YuvToRgb{.rightAlpha = true, .fullRange = true}, &chroma), 0);
    EXPECT_EQ(ReadPixels(target), (Pixels{0x80FFFFFF, 0x10000000}));
    EXPECT_EQ(FilterBaseImage(luma, target, YuvToRgb{}), -1);
    const BaseImage odd = MakeBaseImage(3, 1, RG8);
    EXPECT_EQ(FilterBaseImage(luma, target, YuvToRgb{}, &odd), -1);
}

}  // namespace
}  // namespace library
