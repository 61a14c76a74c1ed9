// Tests the draw settings that are not part of an Ink, and vertex lists, on the GPU.
#include <algorithm>

#include "graphics_test.h"
#include "library/graphics/masks.h"
#include "library/graphics/shaders.h"

using namespace library;

namespace {

class DrawnByDevice : public DeviceTest {};
INSTANTIATE_TEST_SUITE_P(, DrawnByDevice, GpuRenderers, RendererName);

void ExpectNear(uint32_t actual, uint32_t expected, int tolerance, const char* what) {
    for (const int shift : {0, 8, 16})
        EXPECT_NEAR(int(actual >> shift & 255), int(expected >> shift & 255), tolerance)
            << what << ": " << std::hex << actual << ", not " << expected;
}

}  // namespace

TEST_P(DrawnByDevice, AddedColorAppliesToEveryDraw) {
    const int image = MakeTexture(8, 8, [](int, int) { return 0xFFC86432; });
    SetAddedColor({100, -60, 20});
    DrawTexture(image, {0, 0}, {.tint = {255, 255, 128}});
    DrawBox({10, 0, 20, 10}, {200, 100, 50}, {.opacity = 128});
    {
        const DrawOn target(BackScreen);
        DrawTexture(image, {20, 0});
    }
    DrawTexture(image, {30, 0});
    SetAddedColor();
    DrawTexture(image, {40, 0});
    ExpectNear(PixelAt(4, 4), 0xFF282D, 1, "added after the tint, and clamped at both ends");
    ExpectNear(PixelAt(14, 4), 0x801423, 1, "added before blending");
    ExpectNear(PixelAt(24, 4), 0xC86432, 0, "not added during a DrawOn");
    ExpectNear(PixelAt(34, 4), 0xFF2846, 1, "added again after the DrawOn");
    ExpectNear(PixelAt(44, 4), 0xC86432, 0, "not added after being reset");
}

TEST_P(DrawnByDevice, ShaderWarmUpIsInvisible) {
    const int image = MakeTexture(40, 40, [](int x, int y) { return 0xFF000000 | uint32_t(x * 5 << 8 | y * 6); });
    EXPECT_TRUE(MakeScreenMask());
    SetAddedColor({0, 0, 50});
    SetSecondTexture({.texture = image, .kind = SecondTexture::CrossFade, .ratio = 100});
    SetDrawArea({10, 10, 30, 30});
    const DrawSettings before = GetDrawSettings();
    const int textures = CountTextures();
    const auto draw = [&](bool masked) {
        ClearScreen();
        FillScreenMask(masked);
        DrawTexture(image, {0, 0}, {.opacity = 100});
        const Image rendered = ReadScreen();
        return std::vector(rendered.Row(0), rendered.Row(Height));
    };
    const auto unmasked = draw(false), masked = draw(true);
    EXPECT_NE(unmasked, masked);
    while (WarmUpDraw(1000)) {
    }
    EXPECT_EQ(GetDrawSettings(), before);
    EXPECT_EQ(CountTextures(), textures);
    EXPECT_EQ(draw(true), masked);
    EXPECT_EQ(draw(false), unmasked);
}

// The tested alpha is the texture's alpha times the opacity.
TEST_P(DrawnByDevice, AlphaTestDiscardsPixelsThatFail) {
    const int image = MakeTexture(3, 1, [](int x, int) { return uint32_t(99 + x) << 24 | 0xFFFFFF; });
    const int doubleAlpha = MakeTexture(3, 1, [](int x, int) { return uint32_t(198 + x * 2) << 24 | 0xFFFFFF; });
    using enum Comparison;
    const struct {
        Comparison test;
        std::array<bool, 3> drawn;  // for alphas 99, 100 and 101
    } cases[] = {{Never, {}},
                 {Less, {true}},
                 {Equal, {false, true}},
                 {LessEqual, {true, true}},
                 {Greater, {false, false, true}},
                 {NotEqual, {true, false, true}},
                 {GreaterEqual, {false, true, true}},
                 {Always, {true, true, true}}};
    for (const auto& [test, drawn] : cases) {
        SCOPED_TRACE(int(test));
        ClearScreen();
        SetAlphaTest(test, 100);
        DrawTexture(image, {0, 0});
        DrawTexture(doubleAlpha, {0, 1}, {.opacity = 128});
        SetAlphaTest();
        const Image rendered = ReadScreen();
        for (int y = 0; y < 2; ++y)
            for (int x = 0; x < 3; ++x)
                EXPECT_EQ((rendered.Row<uint32_t>(y)[x] & 0xFFFFFF) != 0, drawn[size_t(x)]) << x << ", " << y;
    }
}

TEST_P(DrawnByDevice, PointsSampleOneTexel) {
    const int image = MakeTexture(4, 1, [](int x, int) { return ToARGB({0, 0, uint8_t(10 + x)}); });
    const ScreenVertex points[] = {{{1, 1}, {1.9, 0}}, {{2.9, 1}, {5e9, 0}}, {{3, 1}, {-5e9, 0}}};
    DrawVertices(image, points, PrimitiveType::Points);
    EXPECT_EQ(PixelAt(1, 1), 11u);
    EXPECT_EQ(PixelAt(2, 1), 13u) << "clamped to the right edge";
    EXPECT_EQ(PixelAt(3, 1), 10u) << "clamped to the left edge";
}

TEST_P(DrawnByDevice, VerticallySqueezedTexturesStaySharpHorizontally) {
    const int stripes = MakeTexture(Size{64, 64}, {.levels = 0}).ValueOr(-1);
    EXPECT_TRUE(
        WriteTexture(stripes, {}, MakeImage(64, 64, [](int x, int) { return x / 4 % 2 ? 0xFFFFFFFF : 0xFF000000; })));
    const std::function<void()> draws[] = {
        [&] {
            DrawStretched(stripes, {0, 0, 64, 8}, {.smooth = true});
        },
        [&] {
            DrawQuad(stripes, {{{0, 0}, {64, 0}, {64, 8}, {0, 8}}}, {.smooth = true});
        },
    };
    for (const auto& draw : draws) {
        ClearScreen();
        draw();
        EXPECT_LT(PixelAt(18, 4) & 0xFF, 40u);
        EXPECT_GT(PixelAt(22, 4) & 0xFF, 215u);
    }
}

TEST_P(DrawnByDevice, MultisampledTargetsHaveAntiAliasedEdges) {
    const int screen =
        MakeTexture(Size{40, 40}, {.format = TextureFormat::XRGB8, .renderTarget = true, .samples = 4}).ValueOr(-1);
    SetRenderTarget(screen);
    DrawTriangle({{{0, 0}, {40, 10}, {0, 40}}}, {255, 255, 255});
    SetRenderTarget(BackScreen);
    DrawTexture(screen, {});
    const Image rendered = ReadScreen();
    int partlyCovered = 0;
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 40; ++x) partlyCovered += std::abs(int(rendered.Row<uint32_t>(y)[x] & 0xFF) - 128) < 100;
    EXPECT_GT(partlyCovered, 20);
}

TEST_P(DrawnByDevice, AntiAliasedEdgesShowNoOtherImage) {
    std::array<int, 3> images;
    for (size_t i = 0; i < 3; ++i) images[i] = MakeTexture(64, 64, [i](int, int) { return i == 1 ? ~0xFFFF00u : ~0u; });
    SetRenderTarget(*MakeTexture(Size{40, 40}, {.format = TextureFormat::XRGB8, .renderTarget = true, .samples = 4}));
    DrawBox({0, 0, 40, 40}, {});
    DrawRotated(images[1], {.at = {20, 20}, .angle = .3, .scale = {.25, .25}});
    const Image rendered = ReadScreen({40, 40});
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 40; ++x) ASSERT_EQ(rendered.Row<uint32_t>(y)[x] & 0xFFFF00, 0u) << x << ", " << y;
}

TEST_P(DrawnByDevice, TheSecondTextureAlsoAppliesAfterAShape) {
    const int red = MakeTexture(8, 8, [](int, int) { return 0xFFFF0000; });
    const int blue = MakeTexture(8, 8, [](int, int) { return 0xFF0000FF; });
    SetSecondTexture({.texture = blue, .kind = SecondTexture::CrossFade, .ratio = 255});
    DrawBox({10, 0, 20, 10}, {0, 255, 0});
    DrawTexture(red, {0, 0});
    EXPECT_EQ(PixelAt(4, 4), 0x0000FFu);
}

TEST_P(DrawnByDevice, TransparentPixelsLeaveAFloatTargetUnchanged) {
    const int transparent = MakeTexture(8, 8, [](int, int) { return 0u; });
    const int screen = *MakeTexture(Size{16, 16}, {.format = TextureFormat::RGBA16F, .renderTarget = true});
    FillTexture(screen, {128, 128, 128});
    SetRenderTarget(screen);
    for (int i = 0; i < 20; ++i) DrawTexture(transparent, {});
    EXPECT_EQ(GetPixel(screen, {4, 4}), GetPixel(screen, {12, 12}));
}

TEST_P(DrawnByDevice, TheDrawAreaFollowsAScreenThatIsResizedDuringDrawOn) {
    {
        const DrawOn texture(*MakeTexture(Size{8, 8}, {.renderTarget = true}));
        EXPECT_TRUE(ChangeScreenMode({2 * Width, Height}));
        EXPECT_EQ(GetDrawSettings().area, (Rect{0, 0, 8, 8}));
    }
    EXPECT_EQ(GetDrawSettings().area, (Rect{0, 0, 2 * Width, Height}));
}

TEST_P(DrawnByDevice, MipmapLevelsCanBeRenderedToWithDepth) {
    const int screen = *MakeTexture(Size{32, 32}, {.renderTarget = true, .levels = 2});
    SetDepth(.5f);
    for (const int level : {0, 1}) {
        EXPECT_TRUE(BindRenderTarget(0, screen, 0, level));
        DrawBox({0, 0, 8, 8}, {0, 0, uint8_t(10 + level)});
    }
    EXPECT_EQ(GetPixel(screen, {4, 4}), (Color{0, 0, 11}));
}

TEST_P(DrawnByDevice, VertexColorsAreInterpolated) {
    const int image = MakeTexture(100, 100, [](int x, int) { return x < 50 ? 0xFFFFFFFF : 0xFF0000FF; });
    const auto corners = [](float left) {
        return std::array<ScreenVertex, 4>{{{{left, 0}, {0, 0}, {255, 0, 0}},
                                            {{left + 50, 0}, {100, 0}, {0, 255, 0}},
                                            {{left, 100}, {0, 100}, {255, 0, 0, 0}},
                                            {{left + 50, 100}, {100, 100}, {0, 255, 0, 0}}}};
    };
    DrawBox({0, 0, Width, Height}, {0, 0, 200});
    DrawVertices(0, corners(0), PrimitiveType::TriangleStrip);
    DrawVertices(image, corners(50), PrimitiveType::TriangleStrip);
    DrawVertices(0, corners(100), PrimitiveType::TriangleStrip, {.blend = Blend::Inverted, .tint = {128, 255, 255}});
    // Expected colours are interpolated at each pixel's centre, then blended over the blue background.
    const auto blended = [](std::array<double, 3> color, double alpha) {
        const std::array background = {0., 0., 200.};
        uint32_t result = 0;
        for (size_t i = 0; i < 3; ++i)
            result = result << 8 | uint32_t(color[i] * alpha + background[i] * (1 - alpha) + .5);
        return result;
    };
    for (const Point p : {Point{1, 1}, {10, 40}, {40, 20}, {48, 97}}) {
        const double right = (p.x + .5) / 50, alpha = 1 - (p.y + .5) / 100, red = 255 * (1 - right),
                     green = 255 * right;
        ExpectNear(PixelAt(p.x, p.y), blended({red, green, 0}, alpha), 3, "plain");
        ExpectNear(PixelAt(p.x + 50, p.y), right < .5 ? blended({red, green, 0}, alpha) : blended({0, 0, 0}, alpha), 3,
                   "textured");
        ExpectNear(PixelAt(p.x + 100, p.y), blended({255 - red * 128 / 255, 255 - green, 255}, alpha), 3, "inverted");
    }
}
