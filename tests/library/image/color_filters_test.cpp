#include "image/color_filters.h"

#include "pictures.h"

namespace library {
namespace {

TEST(ColorFilters, ChangeSinglePixels) {
    const BaseImage gradient = MakePicture(2, ARGB32, {0xFF0000FF, 0x80FF0000});
    const struct {
        const char* name;
        uint32_t pixel;
        ColorFilter filter;
        bool premultiplied;
        uint32_t expected;
    } cases[] = {
        {"grey", 0xFFFFFFFF, Mono{}, false, 0xFFFEFEFE},
        {"tinted", 0xFF000000, Mono{.red = 255}, false, 0xFFB20000},
        {"dark is filled", 0xFF101010, BrightClip{.threshold = 20, .fill = Color{1, 2, 3, 4}}, false, 0x04010203},
        {"bright stays", 0xFF202020, BrightClip{.threshold = 20, .fill = Color{1, 2, 3, 4}}, false, 0xFF202020},
        {"neutral scale", 0xFFC86432, BrightnessScale{}, false, 0xFFC66331},
        {"scale of one step", 0xFF646464, BrightnessScale{100, 100}, false, 0xFF000000},
        {"scale turns yellow into red no more", 0xFFFFFF00, BrightnessScale{0, 252}, false, 0xFFFFFF00},
        {"two colours", 0xFF808080, TwoColor{.threshold = 0, .bright = Color{1, 2, 3}}, false, 0xFF010203},
        {"gradient", 0xFF101010, GradientMap{gradient}, false, 0xFF0000FF},
        {"reversed gradient", 0xFF101010, GradientMap{gradient, true}, false, 0x80FF0000},
        {"replaced", 0x04010203, Replacement{{1, 2, 3, 4}, {5, 6, 7, 8}}, false, 0x08050607},
        {"not replaced", 0x05010203, Replacement{{1, 2, 3, 4}, {5, 6, 7, 8}}, false, 0x05010203},
        {"multiplied", 0xFFFFFFFF, PremultipliedAlpha{}, false, 0xFFFEFEFE},
        {"taken back", 0x80643200, InterpolatedAlpha{}, false, 0x80C76300},
        {"inverted under alpha", 0x80000000, Invert{}, true, 0x80808080},
        {"nothing to invert", 0x00000000, Invert{}, true, 0x00000000},
    };
    for (const auto& c : cases) {
        BaseImage image = MakePicture(1, ARGB32, {c.pixel});
        EXPECT_EQ(FilterColors(image, image, c.filter, c.premultiplied), 0);
        EXPECT_EQ(ReadPixels(image), Pixels{c.expected}) << c.name;
    }
}

TEST(ColorFilters, ClippedPixelsMayKeepTheTarget) {
    BaseImage target = MakePicture(2, ARGB32, {7, 7});
    FilterColors(MakePicture(2, ARGB32, {0xFF101010, 0xFFF0F0F0}), target, BrightClip{.above = true, .threshold = 128});
    EXPECT_EQ(ReadPixels(target), (Pixels{0xFF101010, 7}));

    target = MakePicture(2, ARGB32, {0x03010203, 0x03010203});  // colours that dividing by alpha would change
    FilterColors(MakePicture(2, ARGB32, {0x05010204, 0x80808080}), target, BrightClip{.above = true, .threshold = 250},
                 true);
    EXPECT_EQ(ReadPixels(target), (Pixels{0x05010204, 0x03010203}));
}

TEST(ColorFilters, ScaleDownAverages) {
    const BaseImage source = MakePicture(3, ARGB32, {0x281E140A, 0xFFFFFFFF, 9, 0x00000000, 0x01010101, 9});
    BaseImage target = MakePicture(1, ARGB32, {0});
    EXPECT_EQ(ScaleDownBaseImage(source, target, 0), 0);
    EXPECT_EQ(ReadPixels(target), Pixels{0x4A474542});
}

TEST(Blends, CombineColours) {
    const struct {
        BlendType type;
        uint32_t below, above;
        int ratio;
        bool premultiplied;
        uint32_t expected;
    } cases[] = {
        {BlendType::Normal, 0x12000000, 0xFFFFFFFF, 255, false, 0x12FEFEFE},
        {BlendType::Normal, 0x12345678, 0x00FFFFFF, 255, false, 0x12345678},
        {BlendType::Normal, 0x12345678, 0xFFFFFFFF, 0, false, 0x12345678},
        {BlendType::Multiple, 0xFF808080, 0xFFFF8000, 255, false, 0xFF7F4000},
        {BlendType::Difference, 0xFF804020, 0xFF408020, 255, false, 0xFF400000},
        {BlendType::Add, 0xFF804020, 0xFFFF1010, 255, false, 0xFFFE4F2F},
        {BlendType::Screen, 0xFF000000, 0xFFFF0080, 255, false, 0xFFFE0080},
        {BlendType::Overlay, 0xFF408000, 0xFF808080, 255, false, 0xFF408000},
        {BlendType::Dodge, 0xFF100010, 0xFFFF0080, 255, false, 0xFFFE001F},
        {BlendType::Burn, 0xFFFF0080, 0xFF00FF80, 255, false, 0xFFFF0003},
        {BlendType::Darken, 0xFF204060, 0xFF604020, 255, false, 0xFF204020},
        {BlendType::Lighten, 0xFF204060, 0xFF604020, 255, false, 0xFF5F4060},
        {BlendType::SoftLight, 0xFF808080, 0xFF0000FF, 255, false, 0xFF4040B3},
        {BlendType::HardLight, 0xFF808080, 0xFF4000FF, 255, false, 0xFF4000FE},
        {BlendType::Exclusion, 0xFF000080, 0xFF800080, 255, false, 0xFF7F0080},
        {BlendType::NormalWithAlpha, 0x00000000, 0xFF0A0B0C, 255, false, 0xFF0A0B0C},
        {BlendType::NormalWithAlpha, 0x00000000, 0x00FFFFFF, 255, false, 0x00000000},
        {BlendType::AddWithAlpha, 0xFF102030, 0xFF010203, 255, false, 0xFF112233},
        {BlendType::MultipleAlphaOnly, 0xFF102030, 0x80000000, 255, false, 0x7F102030},
        {BlendType::Normal, 0x80404040, 0xFFFFFFFF, 0, true, 0x803F3F3F},
    };
    for (const auto& c : cases) {
        BaseImage target = MakePicture(1, ARGB32, {c.below});
        EXPECT_EQ(BlendBaseImage(MakePicture(1, ARGB32, {c.above}), target, c.type, c.ratio, c.premultiplied), 0);
        EXPECT_EQ(ReadPixels(target), Pixels{c.expected}) << "type " << int(c.type);
    }
}

TEST(Blends, MixChannelsOfTwoImages) {
    BaseImage target = MakePicture(1, ARGB32, {0x04010203});
    const BaseImage other = MakePicture(1, ARGB32, {0x08050607});
    EXPECT_EQ(MixChannels(other, target, {2, 1, 4, 7}), 0);
    EXPECT_EQ(ReadPixels(target), Pixels{0x08030205});
    EXPECT_EQ(MixChannels(other, target, {8, 1, 4, 7}), -1);
}

}  // namespace
}  // namespace library
