// Draws scenes that use all the 2D drawing features, and compares the GPU's output with the software renderer's.
#include <algorithm>
#include <climits>
#include <cmath>

#include "library/font/font.h"
#include "library/graphics/filters.h"
#include "library/graphics/hardware/device_images.h"
#include "library/graphics/masks.h"
#include "library/image/image_file.h"
#include "tests/library/graphics/graphics_test.h"
#include "tests/support/support.h"

using namespace library;

namespace {

struct TestTextures {
    int opaque, sprite, wipe, alphaGradient;
    int tall, wide, tallWipe;  // larger than the maximum texture size of old GPUs
};
constexpr int OldMaxTextureSize = 2048;

struct Scene {
    const char* name;
    // Maximum difference per channel. 0 selects a looser check: the covered areas must match to within one pixel, and
    // the mean colours must be close.
    int tolerance;
    std::function<void(const TestTextures&)> draw;
};

constexpr Color Background = {90, 109, 74}, Red = {230, 40, 20}, Blue = {30, 60, 250};

// Returns the position of a grid cell. Blended draws must not overlap, or their rounding errors would accumulate.
Point CellPosition(int number, int width, int height) {
    const int columns = Width / width;
    return {number % columns * width, number / columns * height};
}

const std::vector<Scene> Scenes = {
    {"plain", 1,
     [](const TestTextures& t) {
         DrawTexture(t.opaque, {5, 7});
         DrawTexture(t.sprite, {30, 20});
         DrawTexture(t.sprite, {-10, 90});
         DrawTexture(t.opaque, {140, 100}, {.opaque = true});
         DrawPart(t.opaque, {8, 4, 28, 20}, {80, 10});
     }},
    {"flipped", 1,
     [](const TestTextures& t) {
         DrawPart(t.opaque, {0, 0, 40, 24}, {5, 7}, {}, {true, false});
         DrawPart(t.opaque, {4, 2, 34, 22}, {60, 7}, {}, {false, true});
         DrawStretched(t.sprite, {60, 80, 28, 48});
     }},
    {"integer scales", 1,
     [](const TestTextures& t) {
         DrawStretched(t.opaque, {4, 4, 4 + 80, 4 + 48});
         DrawStretched(t.sprite, {20, 30, 20 + 96, 30 + 96});
         DrawPartStretched(t.opaque, {8, 8, 18, 18}, {100, 10, 140, 50});
     }},
    {"opaque", 1,
     [](const TestTextures& t) {
         DrawTexture(t.sprite, {5, 7}, {.opacity = 150, .opaque = true});
         DrawTexture(t.sprite, {40, 7}, {.tint = {255, 128, 30}, .opaque = true});
         DrawTexture(t.sprite, {75, 7}, {.blend = Blend::Multiply, .opaque = true});
         DrawStretched(t.sprite, {5, 45, 69, 109}, {.opaque = true});
         SetSecondTexture({t.wipe, 128, 64});
         DrawPart(t.sprite, {0, 0, 32, 24}, {80, 45}, {.opaque = true});
         SetSecondTexture({.texture = t.alphaGradient, .kind = SecondTexture::Stencil});
         DrawTexture(t.sprite, {120, 45}, {.opaque = true});
         SetSecondTexture();
     }},
    {"boxes", 1,
     [](const TestTextures&) {
         DrawBox({10, 10, 60, 40}, Red);
         DrawBoxOutline({70, 50, 30, 20}, Blue);
         DrawBox({-5, 100, 200, 105}, Blue);
     }},
    {"inverted shapes", 1,
     [](const TestTextures& t) {
         constexpr Ink inverted = {.blend = Blend::Inverted}, dark = {.blend = Blend::Inverted, .tint = {128, 255, 50}};
         DrawBox({10, 10, 60, 40}, Red, inverted);
         DrawTexture(t.opaque, {10, 50}, inverted);  // between shapes on the same texture
         DrawDisc({{100, 40}, {25, 25}}, Blue, dark);
         DrawTriangle({{{100, 80}, {150, 110}, {90, 110}}}, Red, dark);
     }},
    {"wipe", 1,
     [](const TestTextures& t) {
         int cell = 0;
         for (const int threshold : {0, 1, 64, 128, 200, 254, 255}) {
             const Point position = CellPosition(cell++, 40, 24);
             SetSecondTexture({t.wipe, threshold, 64});
             DrawTexture(t.opaque, position);
             DrawTexture(t.opaque, {position.x, position.y + 48}, {.opacity = 150});
             SetSecondTexture();
         }
     }},
    {"second texture", 1,
     [](const TestTextures& t) {
         const SecondTexture onTexture = {
             .texture = t.alphaGradient, .threshold = 100, .softness = 64, .ratio = 90, .at = {-7, -4}};
         SecondTexture onScreen = onTexture;
         onScreen.at = {20, 15}, onScreen.onScreen = true;
         int cell = 0;
         for (SecondTexture second : {onTexture, onScreen})
             for (const auto kind : {SecondTexture::CrossFade, SecondTexture::Wipe, SecondTexture::Stencil}) {
                 second.kind = kind;
                 SetSecondTexture(second);
                 const Point position = CellPosition(cell++, 40, 60);
                 DrawTexture(t.opaque, position);
                 DrawPartStretched(t.sprite, {8, 8, 24, 24},
                                   {position.x + 4, position.y + 26, position.x + 36, position.y + 58},
                                   {.opacity = 180});
             }
         SetSecondTexture();
     }},
    {"second texture with one channel", 1,
     [](const TestTextures& t) {
         int cell = 0;
         for (const auto kind : {SecondTexture::CrossFade, SecondTexture::Wipe, SecondTexture::Stencil}) {
             SetSecondTexture({.texture = t.wipe, .threshold = 100, .softness = 64, .kind = kind, .ratio = 90});
             DrawTexture(t.opaque, CellPosition(cell++, 40, 24));
         }
         SetSecondTexture();
     }},
    {"mask", 1,
     [](const TestTextures& t) {
         support::TemporaryFolder folder;
         const std::string path = folder / "mask.bmp";
         EXPECT_TRUE(WriteBMP(path, MakeImage(Width, Height, [](int x, int y) {
                                  return (x / 8 + y / 8) % 2 ? 0xFFFFFFFF : 0xFF000000;
                              })));
         const int mask = LoadMask(path).ValueOr(-1);
         EXPECT_TRUE(MakeScreenMask());
         DrawMask(mask, {0, 0}, MaskMode::Replace);
         DrawTexture(t.opaque, {-100, 7});  // the first masked draw is off screen
         DrawTexture(t.opaque, {5, 7});
         DrawBox({50, 50, 100, 100}, Red);
         SetMasked(false);
         DrawTexture(t.sprite, {100, 7});
         DeleteScreenMask();
         DeleteHandle(mask);
     }},
    {"clipped", 1,
     [](const TestTextures& t) {
         SetDrawArea({20, 20, 70, 60});
         DrawTexture(t.opaque, {5, 7});
         DrawStretched(t.opaque, {40, 30, 120, 78});
         DrawBox({60, 10, 80, 100}, Blue);
         SetDrawArea({0, 0, Width, Height});
     }},
    {"filters", 2,
     [](const TestTextures& t) {
         const ImageFilter filters[] = {Invert{}, Level{.minimum = 20, .maximum = 200, .gamma = 150},
                                        Hsb{.hue = 40, .saturation = 60}, Gauss{.pixelWidth = 16, .strength = 300}};
         int position = 0;
         for (const ImageFilter& filter : filters) {
             for (const int source : {t.opaque, t.sprite}) {
                 const int copy = MakeTexture(Size{40, 30}).ValueOr(-1);
                 EXPECT_TRUE(FilterTexture(source, copy, filter));
                 EXPECT_TRUE(FilterTexture(copy, filter));
                 DrawTexture(copy, {position % 4 * 40, position / 4 * 40});
                 DeleteHandle(copy);
                 ++position;
             }
         }
     }},
    {"captures", 1,
     [](const TestTextures& t) {
         const int screen =
                       MakeTexture(Size{60, 50}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1),
                   capture = MakeTexture(Size{30, 20}).ValueOr(-1);
         SetRenderTarget(screen);
         ClearScreen();
         DrawTexture(t.opaque, {10, 10});
         DrawBox({0, 0, 20, 15}, Red);
         EXPECT_TRUE(CopyTexture(screen, {5, 5, 35, 25}, capture));
         SetRenderTarget(BackScreen);
         DrawTexture(screen, {5, 5});
         DrawTexture(capture, {80, 5});
         const int image = MakeImageHandle({50, 40}).ValueOr(-1);
         EXPECT_TRUE(CaptureToImage(image, {5, 5, 55, 45}));
         const int part = MakeTextureOfImage(image).ValueOr(-1);
         DrawTexture(part, {70, 60}, {.opaque = true});
         for (const int handle : {screen, capture, image, part}) DeleteHandle(handle);
     }},
    {"lines", 1,
     [](const TestTextures&) {
         DrawLine({10, 10}, {60, 10}, Red);
         DrawLine({10, 80}, {10, 20}, Blue);
         DrawLine({90, 10}, {100, 10}, Red, {}, 3);
         DrawLine({20, 100}, {90, 61}, Blue);
         DrawLine({100, 20}, {107, 90}, Red);
         DrawLine({150, 13}, {-1000, 900}, Blue);
         DrawLine({-1000000000, -500000000}, {40, 110}, Red);
         DrawTriangleOutline({{{100, 70}, {150, 110}, {90, 110}}}, Blue);
     }},
    {"smooth", 0,
     [](const TestTextures& t) {
         constexpr Ink smooth = {.smooth = true};
         DrawStretched(t.opaque, {4, 4, 4 + 117, 4 + 71}, smooth);
         DrawRotated(t.opaque, {.at = {120, 80}, .angle = 2, .scale = {1.7, 1.7}}, smooth);
     }},
    {"fractional scales", 0,
     [](const TestTextures& t) {
         DrawStretched(t.opaque, {4, 4, 4 + 57, 4 + 31});
         DrawStretched(t.sprite, {60, 60, 60 + 45, 60 + 47});
     }},
    {"rotated", 0,
     [](const TestTextures& t) {
         DrawRotated(t.opaque, {.at = {40, 40}, .angle = .4});
         DrawRotated(t.sprite, {.at = {100, 50}, .angle = 2, .scale = {1.7, 1.7}, .flip = {true, false}});
         DrawRotated(t.opaque, {.at = {60, 90}, .angle = -.3, .scale = {2, 1}, .pivot = PointF{5, 5}});
         DrawRotated(t.sprite, {.at = {130, 95}, .angle = .5}, {.opaque = true});
     }},
    {"quads", 0,
     [](const TestTextures& t) {
         DrawQuad(t.opaque, {{{10, 10}, {70, 20}, {60, 70}, {5, 50}}});
         DrawQuad(t.opaque, {{{100, 20}, {140, 20}, {140, 60}, {100, 60}}});
     }},
    {"tiled", 0,
     [](const TestTextures& t) {
         DrawTiled(t.opaque, {10, 10, 90, 60}, {{3, 5}});
         DrawTiled(t.opaque, {95, 10, 150, 100}, {{0, 0}, 1, .5});
     }},
    {"curves", 1,
     [](const TestTextures&) {
         DrawDisc({{40, 40}, {25, 25}}, Red);
         DrawRing({{100, 40}, {25, 25}}, Blue);
         DrawDisc({{50, 90}, {40, 12}}, Red);
         DrawRing({{120, 85}, {10, 30}}, Blue);
         DrawDisc({{40, 110}, {3000000, 1}}, Blue);
         DrawRing({{2000000140, 60}, {2000000000, 2000000000}}, Red);
     }},
    {"text", 0,
     [](const TestTextures&) {
         const int font = MakeFont({.size = 24, .smoothing = Smoothing::Fine}).ValueOr(-1),
                   outlined = MakeFont({.size = 30, .outline = 1}).ValueOr(-1);
         DrawText("Text テキスト", {5, 5}, {.font = font, .color = Red});
         DrawText("Wide", {5, 40}, {.font = font, .color = Blue, .scale = {1.5f, 1}});
         DrawText("Turned", {100, 80},
                  {.font = outlined, .color = Red, .outline = Blue, .centre = {20, 10}, .angle = .5});
         DeleteHandle(font);
         DeleteHandle(outlined);
     }},
    {"inverted text", 0,
     [](const TestTextures&) {
         const int font = MakeFont({.size = 30, .thickness = 9, .smoothing = Smoothing::Fine}).ValueOr(-1);
         DrawText("Inverted", {5, 5}, {.font = font, .color = Red}, {.blend = Blend::Inverted});
         DrawText("Dark", {5, 40}, {.font = font, .color = Blue}, {.blend = Blend::Inverted, .tint = {128, 128, 128}});
         DrawText("Turned", {40, 110}, {.font = font, .color = Red, .angle = -.3}, {.blend = Blend::Inverted});
         DeleteHandle(font);
     }},
    {"large", 1,
     [](const TestTextures& t) {
         DrawPart(t.tall, {0, 1880, 64, 1980}, {5, 7});
         DrawPart(t.tall, {10, 4900, 50, 5000}, {75, 7}, {.opacity = 150}, {true, false});
         DrawStretched(t.wide, {-1900, 110, 600, 130});
         SetSecondTexture({t.tallWipe, 100, 64});
         DrawPart(t.tall, {0, 1900, 30, 1990}, {120, 10});
         SetSecondTexture();
     }},
    {"large, scaled and rotated", 0,
     [](const TestTextures& t) {
         DrawPartStretched(t.tall, {0, 1880, 64, 1980}, {5, 7, 50, 77});
         DrawPartStretched(t.wide, {1900, 0, 1960, 60}, {60, 7, 150, 50}, {.smooth = true});
         DrawRotated(t.wide, {.at = {80, 90}, .angle = 3, .pivot = PointF{1920, 30}});
     }},
    {"slanted shapes", 0,
     [](const TestTextures&) {
         DrawLine({20, 100}, {30, 20}, Blue, {}, 4);
         DrawTriangle({{{100, 10}, {150, 60}, {90, 50}}}, Red);
     }},
};

// Covers each blend mode that the game uses, with and without alpha, at several opacities and tints. Each image
// combines all 256 values of every source channel with several alphas and several target colours.
struct BlendCase {
    bool alpha;
    Ink ink;
};
std::vector<BlendCase> ListBlends() {
    std::vector<BlendCase> blends;
    for (const bool alpha : {false, true})
        for (const Blend blend :
             {Blend::Copy, Blend::Mix, Blend::Add, Blend::Subtract, Blend::Multiply, Blend::Inverted, Blend::Fade})
            for (const int opacity : {255, 254, 200, 150, 100, 30})
                for (const auto& tint : {std::array<Byte, 3>{255, 255, 255}, {254, 128, 30}})
                    blends.push_back({alpha, {blend, opacity, tint}});
    return blends;
}

std::vector<Image> DrawBlends(Renderer renderer) {
    constexpr int Side = 256;
    std::vector<Image> images;
    if (OpenGraphics(renderer)) {
        constexpr int alphas[] = {0, 1, 16, 60, 100, 120, 128, 150, 180, 200, 220, 240, 250, 253, 254, 255};
        constexpr uint8_t targets[] = {0, 1, 2, 3, 10, 30, 64, 100, 127, 150, 180, 200, 230, 250, 254, 255};
        Image opaque = MakeImage(Side, Side, XRGB32), translucent = MakeImage(Side, Side, ARGB32),
              binaryAlpha = MakeImage(Side, Side, ARGB32);
        for (int y = 0; y < Side; ++y)
            for (int x = 0; x < Side; ++x) {
                const uint32_t color = uint32_t(x) << 16 | uint32_t(x * 7 % 256) << 8 | uint32_t(255 - x);
                opaque.Row<uint32_t>(y)[x] = color;
                translucent.Row<uint32_t>(y)[x] = uint32_t(alphas[y % 16]) << 24 | color;
                binaryAlpha.Row<uint32_t>(y)[x] = y % 2 ? 0xFF000000 | color : color;
            }
        const int opaqueTexture = MakeTexture(opaque).ValueOr(-1),
                  translucentTexture = MakeTexture(translucent).ValueOr(-1),
                  binaryAlphaTexture = MakeTexture(binaryAlpha).ValueOr(-1);
        SetRenderTarget(
            MakeTexture(Size{Side, Side}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1));
        for (const BlendCase& blend : ListBlends()) {
            for (int i = 0; i < 16; ++i)
                DrawBox({0, i * 16, Side, i * 16 + 16}, {targets[i], targets[15 - i], targets[i * 5 % 16]});
            // Only the software renderer applies partial alpha in Blend::Multiply.
            const int withAlpha = blend.ink.blend == Blend::Multiply ? binaryAlphaTexture : translucentTexture;
            DrawTexture(blend.alpha ? withAlpha : opaqueTexture, {}, blend.ink);
            images.push_back(ReadScreen({Side, Side}));
        }
    }
    CloseGraphics();
    return images;
}

std::vector<Image> DrawScenes(Renderer renderer, int maxTextureSize = INT_MAX, int colorDepth = 32) {
    std::vector<Image> images;
    hardware::LimitTextures(maxTextureSize);
    if (OpenGraphics(renderer)) {
        EXPECT_TRUE(ChangeScreenMode({Width, Height}, colorDepth));
        StartFonts();
        support::TemporaryFolder folder;
        const std::string wipe = folder / "wipe.bmp", tallWipe = folder / "tall.bmp";
        const auto waves = [](int x, int y) { return 0xFF404040 | uint32_t(x % 64 * 3) << 16 | uint32_t(y % 128); };
        EXPECT_TRUE(WriteBMP(
            tallWipe, MakeImage(30, 2500, [](int, int y) { return 0xFF000000 | uint32_t(y % 256) * 0x010101; })));
        EXPECT_TRUE(WriteBMP(
            wipe, MakeImage(40, 24, [](int x, int y) { return 0xFF000000 | uint32_t(x * 6 + y / 2) * 0x010101; })));
        const TestTextures t = {
            .opaque = MakeTexture([] {
                          Image image = MakeImage(40, 24, XRGB32);
                          for (int y = 0; y < 24; ++y)
                              for (int x = 0; x < 40; ++x)
                                  image.Row<uint32_t>(y)[x] =
                                      uint32_t(x * 6) << 16 | uint32_t(y * 10) << 8 | ((x / 4 + y / 4) % 2 * 200);
                          return image;
                      }())
                          .ValueOr(-1),
            .sprite = MakeTexture(32, 32,
                                  [](int x, int y) {
                                      const int d = (x - 16) * (x - 16) + (y - 16) * (y - 16);
                                      const uint32_t alpha = d < 150 ? 255 : d < 230 ? 120 : 0;
                                      return alpha ? alpha << 24 | uint32_t(x * 8) << 16 | 0x8000 | uint32_t(y * 8) : 0;
                                  }),
            .wipe = LoadWipe(wipe).ValueOr(-1),
            .alphaGradient = MakeTexture(120, 100,
                                         [](int x, int y) {
                                             return uint32_t(x * 2 + y / 6) << 24 | uint32_t(y * 2) << 16 |
                                                    uint32_t(250 - x * 2) << 8 | 90;
                                         }),
            .tall = MakeTexture(64, 5000, waves),
            .wide = MakeTexture(2500, 60, waves),
            .tallWipe = LoadWipe(tallWipe).ValueOr(-1)};
        for (const Scene& scene : Scenes) {
            ClearScreen();
            DrawBox({0, 0, Width, Height}, Background);
            scene.draw(t);
            images.push_back(ReadScreen());
        }
        EndFonts();
    }
    CloseGraphics();
    hardware::LimitTextures(INT_MAX);
    return images;
}

int Channel(uint32_t pixel, int shift) { return int(pixel >> shift & 255); }

bool IsDrawn(const Image& image, int x, int y) {
    return (image.Row<uint32_t>(y)[x] & 0xFFFFFF) != (ToARGB(Background) & 0xFFFFFF);
}

// Counts the pixels that are drawn in `a` but have no drawn pixel within a distance of 1 in `b`.
int CountStrays(const Image& a, const Image& b) {
    int strays = 0;
    for (int y = 1; y < Height - 1; ++y)
        for (int x = 1; x < Width - 1; ++x) {
            bool near = !IsDrawn(a, x, y);
            for (int i = 0; i < 9; ++i) near |= IsDrawn(b, x + i % 3 - 1, y + i / 3 - 1);
            strays += !near;
        }
    return strays;
}

// Mean colours are computed per square, to detect an image that is rotated the wrong way.
constexpr int Square = 40;
std::vector<double> MeanColors(const Image& image) {
    std::vector<double> means;
    for (int top = 0; top < Height; top += Square)
        for (int left = 0; left < Width; left += Square)
            for (const int shift : {0, 8, 16}) {
                double sum = 0;
                for (int i = 0; i < Square * Square; ++i)
                    sum += Channel(image.Row<uint32_t>(top + i / Square)[left + i % Square], shift);
                means.push_back(sum / (Square * Square));
            }
    return means;
}

void ExpectTheSame(const std::vector<Image>& device, const std::vector<Image>& software, int extraTolerance = 0) {
    ASSERT_EQ(device.size(), Scenes.size());
    ASSERT_EQ(software.size(), Scenes.size());
    for (size_t i = 0; i < Scenes.size(); ++i) {
        SCOPED_TRACE(Scenes[i].name);
        const auto [difference, position] = FindDifference(device[i], software[i]);
        if (Scenes[i].tolerance) {
            EXPECT_LE(difference, Scenes[i].tolerance + extraTolerance) << "at " << position.x << ", " << position.y;
            continue;
        }
        EXPECT_EQ(CountStrays(device[i], software[i]), 0);
        EXPECT_EQ(CountStrays(software[i], device[i]), 0);
        const auto a = MeanColors(device[i]), b = MeanColors(software[i]);
        double largest = 0;
        for (size_t j = 0; j < a.size(); ++j) largest = std::max(largest, std::abs(a[j] - b[j]));
        EXPECT_LE(largest, 4);
    }
}

class WholeScreen : public testing::TestWithParam<Renderer> {};
INSTANTIATE_TEST_SUITE_P(, WholeScreen, GpuRenderers, RendererName);

}  // namespace

TEST_P(WholeScreen, GpuMatchesSoftwareRenderer) {
    const auto software = DrawScenes(Renderer::Software);
    ExpectTheSame(DrawScenes(GetParam(), OldMaxTextureSize), software);
    // Filters whose shaders exceed the GPU's limits run on the CPU.
    hardware::LimitPrograms(true);
    ExpectTheSame(DrawScenes(GetParam()), software);
    hardware::LimitPrograms(false);
}

TEST_P(WholeScreen, GpuMatchesSoftwareRendererInSixteenBits) {
    const auto software = DrawScenes(Renderer::Software, INT_MAX, 16);
    ExpectTheSame(DrawScenes(GetParam(), OldMaxTextureSize, 16), software, 8);
}

// Images that exceed the GPU's maximum texture size are split into pieces. A few pixels may differ where
// nearest-neighbour sampling depends on rounding.
TEST_P(WholeScreen, SplitTexturesMatchWholeTextures) {
    const auto whole = DrawScenes(GetParam()), split = DrawScenes(GetParam(), 20);
    ASSERT_EQ(whole.size(), Scenes.size());
    ASSERT_EQ(split.size(), Scenes.size());
    for (size_t i = 0; i < Scenes.size(); ++i) {
        SCOPED_TRACE(Scenes[i].name);
        const bool exact = Scenes[i].tolerance || Scenes[i].name == std::string_view("smooth");
        int different = 0;
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < Width; ++x)
                for (const int shift : {0, 8, 16})
                    different += std::abs(Channel(whole[i].Row<uint32_t>(y)[x], shift) -
                                          Channel(split[i].Row<uint32_t>(y)[x], shift)) > 1;
        EXPECT_LE(different, exact ? 0 : 300);
    }
}

TEST_P(WholeScreen, BlendModesMatchSoftwareRendererForAllColors) {
    const auto device = DrawBlends(GetParam()), software = DrawBlends(Renderer::Software);
    const std::vector<BlendCase> blends = ListBlends();
    ASSERT_EQ(device.size(), blends.size());
    ASSERT_EQ(software.size(), blends.size());
    for (size_t i = 0; i < blends.size(); ++i) {
        const auto [difference, position] = FindDifference(device[i], software[i]);
        EXPECT_LE(difference, 1) << (blends[i].alpha ? "with alpha, " : "") << "blend " << int(blends[i].ink.blend)
                                 << ", opacity " << blends[i].ink.opacity << ", red " << blends[i].ink.tint[0] << " at "
                                 << position.x << ", " << position.y;
    }
}
