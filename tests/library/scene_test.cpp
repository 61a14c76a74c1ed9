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

struct Pictures {
    int opaque, sprite, wipe, alphas;
    int tall, wide, tallWipe;  // larger than the maximum texture size of old GPUs
};
constexpr int OldTexture = 2048;

struct Part {
    const char* name;
    // Maximum difference per channel. 0 selects a looser check: the covered areas must match to within one pixel, and
    // the mean colours must be close.
    int steps;
    std::function<void(const Pictures&)> draw;
};

constexpr Color Background = {90, 109, 74}, Red = {230, 40, 20}, Blue = {30, 60, 250};

// Returns the position of a grid cell. Blended draws must not overlap, or their rounding errors would accumulate.
Point Cell(int number, int width, int height) {
    const int columns = Width / width;
    return {number % columns * width, number / columns * height};
}

const std::vector<Part> Parts = {
    {"plain", 1,
     [](const Pictures& p) {
         DrawTexture(p.opaque, {5, 7});
         DrawTexture(p.sprite, {30, 20});
         DrawTexture(p.sprite, {-10, 90});
         DrawTexture(p.opaque, {140, 100}, {.opaque = true});
         DrawPart(p.opaque, {8, 4, 28, 20}, {80, 10});
     }},
    {"flipped", 1,
     [](const Pictures& p) {
         DrawPart(p.opaque, {0, 0, 40, 24}, {5, 7}, {}, {true, false});
         DrawPart(p.opaque, {4, 2, 34, 22}, {60, 7}, {}, {false, true});
         DrawStretched(p.sprite, {60, 80, 28, 48});
     }},
    {"integer scales", 1,
     [](const Pictures& p) {
         DrawStretched(p.opaque, {4, 4, 4 + 80, 4 + 48});
         DrawStretched(p.sprite, {20, 30, 20 + 96, 30 + 96});
         DrawPartStretched(p.opaque, {8, 8, 18, 18}, {100, 10, 140, 50});
     }},
    {"opaque", 1,
     [](const Pictures& p) {
         DrawTexture(p.sprite, {5, 7}, {.opacity = 150, .opaque = true});
         DrawTexture(p.sprite, {40, 7}, {.tint = {255, 128, 30}, .opaque = true});
         DrawTexture(p.sprite, {75, 7}, {.blend = Blend::Multiply, .opaque = true});
         DrawStretched(p.sprite, {5, 45, 69, 109}, {.opaque = true});
         SetSecondTexture({p.wipe, 128, 64});
         DrawPart(p.sprite, {0, 0, 32, 24}, {80, 45}, {.opaque = true});
         SetSecondTexture({.texture = p.alphas, .kind = SecondTexture::Stencil});
         DrawTexture(p.sprite, {120, 45}, {.opaque = true});
         SetSecondTexture();
     }},
    {"boxes", 1,
     [](const Pictures&) {
         DrawBox({10, 10, 60, 40}, Red);
         DrawBoxOutline({70, 50, 30, 20}, Blue);
         DrawBox({-5, 100, 200, 105}, Blue);
     }},
    {"inverted shapes", 1,
     [](const Pictures& p) {
         constexpr Ink inverted = {.blend = Blend::Inverted}, dark = {.blend = Blend::Inverted, .tint = {128, 255, 50}};
         DrawBox({10, 10, 60, 40}, Red, inverted);
         DrawTexture(p.opaque, {10, 50}, inverted);  // between shapes on the same texture
         DrawDisc({{100, 40}, {25, 25}}, Blue, dark);
         DrawTriangle({{{100, 80}, {150, 110}, {90, 110}}}, Red, dark);
     }},
    {"wipe", 1,
     [](const Pictures& p) {
         int cell = 0;
         for (const int threshold : {0, 1, 64, 128, 200, 254, 255}) {
             const Point position = Cell(cell++, 40, 24);
             SetSecondTexture({p.wipe, threshold, 64});
             DrawTexture(p.opaque, position);
             DrawTexture(p.opaque, {position.x, position.y + 48}, {.opacity = 150});
             SetSecondTexture();
         }
     }},
    {"second texture", 1,
     [](const Pictures& p) {
         const SecondTexture onPicture = {
             .texture = p.alphas, .threshold = 100, .softness = 64, .ratio = 90, .at = {-7, -4}};
         SecondTexture onScreen = onPicture;
         onScreen.at = {20, 15}, onScreen.onScreen = true;
         int cell = 0;
         for (SecondTexture second : {onPicture, onScreen})
             for (const auto kind : {SecondTexture::CrossFade, SecondTexture::Wipe, SecondTexture::Stencil}) {
                 second.kind = kind;
                 SetSecondTexture(second);
                 const Point position = Cell(cell++, 40, 60);
                 DrawTexture(p.opaque, position);
                 DrawPartStretched(p.sprite, {8, 8, 24, 24},
                                   {position.x + 4, position.y + 26, position.x + 36, position.y + 58},
                                   {.opacity = 180});
             }
         SetSecondTexture();
     }},
    {"second texture with one channel", 1,
     [](const Pictures& p) {
         int cell = 0;
         for (const auto kind : {SecondTexture::CrossFade, SecondTexture::Wipe, SecondTexture::Stencil}) {
             SetSecondTexture({.texture = p.wipe, .threshold = 100, .softness = 64, .kind = kind, .ratio = 90});
             DrawTexture(p.opaque, Cell(cell++, 40, 24));
         }
         SetSecondTexture();
     }},
    {"mask", 1,
     [](const Pictures& p) {
         support::TemporaryFolder folder;
         const std::string path = folder / "mask.bmp";
         EXPECT_TRUE(WriteBMP(path, MakePicture(Width, Height, [](int x, int y) {
                                  return (x / 8 + y / 8) % 2 ? 0xFFFFFFFF : 0xFF000000;
                              })));
         const int mask = LoadMask(path).ValueOr(-1);
         EXPECT_TRUE(MakeScreenMask());
         DrawMask(mask, {0, 0}, MaskMode::Replace);
         DrawTexture(p.opaque, {-100, 7});  // the first masked draw is off screen
         DrawTexture(p.opaque, {5, 7});
         DrawBox({50, 50, 100, 100}, Red);
         SetMasked(false);
         DrawTexture(p.sprite, {100, 7});
         DeleteScreenMask();
         DeleteHandle(mask);
     }},
    {"clipped", 1,
     [](const Pictures& p) {
         SetDrawArea({20, 20, 70, 60});
         DrawTexture(p.opaque, {5, 7});
         DrawStretched(p.opaque, {40, 30, 120, 78});
         DrawBox({60, 10, 80, 100}, Blue);
         SetDrawArea({0, 0, Width, Height});
     }},
    {"filters", 2,
     [](const Pictures& p) {
         const ImageFilter filters[] = {Invert{}, Level{.minimum = 20, .maximum = 200, .gamma = 150},
                                        Hsb{.hue = 40, .saturation = 60}, Gauss{.pixelWidth = 16, .strength = 300}};
         int position = 0;
         for (const ImageFilter& filter : filters) {
             for (const int source : {p.opaque, p.sprite}) {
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
     [](const Pictures& p) {
         const int screen =
                       MakeTexture(Size{60, 50}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1),
                   capture = MakeTexture(Size{30, 20}).ValueOr(-1);
         SetRenderTarget(screen);
         ClearScreen();
         DrawTexture(p.opaque, {10, 10});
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
     [](const Pictures&) {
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
     [](const Pictures& p) {
         constexpr Ink smooth = {.smooth = true};
         DrawStretched(p.opaque, {4, 4, 4 + 117, 4 + 71}, smooth);
         DrawRotated(p.opaque, {.at = {120, 80}, .angle = 2, .scale = {1.7, 1.7}}, smooth);
     }},
    {"fractional scales", 0,
     [](const Pictures& p) {
         DrawStretched(p.opaque, {4, 4, 4 + 57, 4 + 31});
         DrawStretched(p.sprite, {60, 60, 60 + 45, 60 + 47});
     }},
    {"rotated", 0,
     [](const Pictures& p) {
         DrawRotated(p.opaque, {.at = {40, 40}, .angle = .4});
         DrawRotated(p.sprite, {.at = {100, 50}, .angle = 2, .scale = {1.7, 1.7}, .flip = {true, false}});
         DrawRotated(p.opaque, {.at = {60, 90}, .angle = -.3, .scale = {2, 1}, .pivot = PointF{5, 5}});
         DrawRotated(p.sprite, {.at = {130, 95}, .angle = .5}, {.opaque = true});
     }},
    {"quads", 0,
     [](const Pictures& p) {
         DrawQuad(p.opaque, {{{10, 10}, {70, 20}, {60, 70}, {5, 50}}});
         DrawQuad(p.opaque, {{{100, 20}, {140, 20}, {140, 60}, {100, 60}}});
     }},
    {"tiled", 0,
     [](const Pictures& p) {
         DrawTiled(p.opaque, {10, 10, 90, 60}, {{3, 5}});
         DrawTiled(p.opaque, {95, 10, 150, 100}, {{0, 0}, 1, .5});
     }},
    {"curves", 1,
     [](const Pictures&) {
         DrawDisc({{40, 40}, {25, 25}}, Red);
         DrawRing({{100, 40}, {25, 25}}, Blue);
         DrawDisc({{50, 90}, {40, 12}}, Red);
         DrawRing({{120, 85}, {10, 30}}, Blue);
         DrawDisc({{40, 110}, {3000000, 1}}, Blue);
         DrawRing({{2000000140, 60}, {2000000000, 2000000000}}, Red);
     }},
    {"text", 0,
     [](const Pictures&) {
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
     [](const Pictures&) {
         const int font = MakeFont({.size = 30, .thickness = 9, .smoothing = Smoothing::Fine}).ValueOr(-1);
         DrawText("Inverted", {5, 5}, {.font = font, .color = Red}, {.blend = Blend::Inverted});
         DrawText("Dark", {5, 40}, {.font = font, .color = Blue}, {.blend = Blend::Inverted, .tint = {128, 128, 128}});
         DrawText("Turned", {40, 110}, {.font = font, .color = Red, .angle = -.3}, {.blend = Blend::Inverted});
         DeleteHandle(font);
     }},
    {"large", 1,
     [](const Pictures& p) {
         DrawPart(p.tall, {0, 1880, 64, 1980}, {5, 7});
         DrawPart(p.tall, {10, 4900, 50, 5000}, {75, 7}, {.opacity = 150}, {true, false});
         DrawStretched(p.wide, {-1900, 110, 600, 130});
         SetSecondTexture({p.tallWipe, 100, 64});
         DrawPart(p.tall, {0, 1900, 30, 1990}, {120, 10});
         SetSecondTexture();
     }},
    {"large, scaled and rotated", 0,
     [](const Pictures& p) {
         DrawPartStretched(p.tall, {0, 1880, 64, 1980}, {5, 7, 50, 77});
         DrawPartStretched(p.wide, {1900, 0, 1960, 60}, {60, 7, 150, 50}, {.smooth = true});
         DrawRotated(p.wide, {.at = {80, 90}, .angle = 3, .pivot = PointF{1920, 30}});
     }},
    {"slanted shapes", 0,
     [](const Pictures&) {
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
    std::vector<Image> pictures;
    if (OpenGraphics(renderer)) {
        constexpr int alphas[] = {0, 1, 16, 60, 100, 120, 128, 150, 180, 200, 220, 240, 250, 253, 254, 255};
        constexpr uint8_t targets[] = {0, 1, 2, 3, 10, 30, 64, 100, 127, 150, 180, 200, 230, 250, 254, 255};
        Image opaque = MakeImage(Side, Side, XRGB32), translucent = MakeImage(Side, Side, ARGB32),
              cut = MakeImage(Side, Side, ARGB32);
        for (int y = 0; y < Side; ++y)
            for (int x = 0; x < Side; ++x) {
                const uint32_t color = uint32_t(x) << 16 | uint32_t(x * 7 % 256) << 8 | uint32_t(255 - x);
                opaque.Row<uint32_t>(y)[x] = color;
                translucent.Row<uint32_t>(y)[x] = uint32_t(alphas[y % 16]) << 24 | color;
                cut.Row<uint32_t>(y)[x] = y % 2 ? 0xFF000000 | color : color;
            }
        const int whole = MakeTexture(opaque).ValueOr(-1), soft = MakeTexture(translucent).ValueOr(-1),
                  hard = MakeTexture(cut).ValueOr(-1);
        SetRenderTarget(
            MakeTexture(Size{Side, Side}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1));
        for (const BlendCase& blend : ListBlends()) {
            for (int i = 0; i < 16; ++i)
                DrawBox({0, i * 16, Side, i * 16 + 16}, {targets[i], targets[15 - i], targets[i * 5 % 16]});
            // Only the software renderer applies partial alpha in Blend::Multiply.
            const int withAlpha = blend.ink.blend == Blend::Multiply ? hard : soft;
            DrawTexture(blend.alpha ? withAlpha : whole, {}, blend.ink);
            pictures.push_back(ReadScreen({Side, Side}));
        }
    }
    CloseGraphics();
    return pictures;
}

std::vector<Image> DrawAll(Renderer renderer, int largestTexture = INT_MAX, int colorDepth = 32) {
    std::vector<Image> pictures;
    hardware::LimitTextures(largestTexture);
    if (OpenGraphics(renderer)) {
        EXPECT_TRUE(ChangeScreenMode({Width, Height}, colorDepth));
        StartFonts();
        support::TemporaryFolder folder;
        const std::string wipe = folder / "wipe.bmp", tallWipe = folder / "tall.bmp";
        const auto waves = [](int x, int y) { return 0xFF404040 | uint32_t(x % 64 * 3) << 16 | uint32_t(y % 128); };
        EXPECT_TRUE(WriteBMP(
            tallWipe, MakePicture(30, 2500, [](int, int y) { return 0xFF000000 | uint32_t(y % 256) * 0x010101; })));
        EXPECT_TRUE(WriteBMP(
            wipe, MakePicture(40, 24, [](int x, int y) { return 0xFF000000 | uint32_t(x * 6 + y / 2) * 0x010101; })));
        const Pictures p = {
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
            .alphas = MakeTexture(120, 100,
                                  [](int x, int y) {
                                      return uint32_t(x * 2 + y / 6) << 24 | uint32_t(y * 2) << 16 |
                                             uint32_t(250 - x * 2) << 8 | 90;
                                  }),
            .tall = MakeTexture(64, 5000, waves),
            .wide = MakeTexture(2500, 60, waves),
            .tallWipe = LoadWipe(tallWipe).ValueOr(-1)};
        for (const Part& part : Parts) {
            ClearScreen();
            DrawBox({0, 0, Width, Height}, Background);
            part.draw(p);
            pictures.push_back(ReadScreen());
        }
        EndFonts();
    }
    CloseGraphics();
    hardware::LimitTextures(INT_MAX);
    return pictures;
}

int Channel(uint32_t pixel, int shift) { return int(pixel >> shift & 255); }

// Returns the largest difference in any channel, and its position.
std::pair<int, Point> FindDifference(const Image& a, const Image& b) {
    std::pair<int, Point> largest = {};
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < a.width; ++x)
            for (const int shift : {0, 8, 16}) {
                const int d = std::abs(Channel(a.Row<uint32_t>(y)[x], shift) - Channel(b.Row<uint32_t>(y)[x], shift));
                if (d > largest.first) largest = {d, {x, y}};
            }
    return largest;
}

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

void ExpectTheSame(const std::vector<Image>& device, const std::vector<Image>& software, int moreSteps = 0) {
    ASSERT_EQ(device.size(), Parts.size());
    ASSERT_EQ(software.size(), Parts.size());
    for (size_t i = 0; i < Parts.size(); ++i) {
        SCOPED_TRACE(Parts[i].name);
        const auto [difference, position] = FindDifference(device[i], software[i]);
        if (Parts[i].steps) {
            EXPECT_LE(difference, Parts[i].steps + moreSteps) << "at " << position.x << ", " << position.y;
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
INSTANTIATE_TEST_SUITE_P(, WholeScreen, AllDevices, NameOfWay);

}  // namespace

TEST_P(WholeScreen, GpuMatchesSoftwareRenderer) {
    const auto software = DrawAll(Renderer::Software);
    ExpectTheSame(DrawAll(GetParam(), OldTexture), software);
    // Filters whose shaders exceed the GPU's limits run on the CPU.
    hardware::LimitPrograms(true);
    ExpectTheSame(DrawAll(GetParam()), software);
    hardware::LimitPrograms(false);
}

TEST_P(WholeScreen, GpuMatchesSoftwareRendererInSixteenBits) {
    const auto software = DrawAll(Renderer::Software, INT_MAX, 16);
    ExpectTheSame(DrawAll(GetParam(), OldTexture, 16), software, 8);
}

// Images that exceed the GPU's maximum texture size are split into pieces. A few pixels may differ where
// nearest-neighbour sampling depends on rounding.
TEST_P(WholeScreen, SplitTexturesMatchWholeTextures) {
    const auto whole = DrawAll(GetParam()), inPieces = DrawAll(GetParam(), 20);
    ASSERT_EQ(whole.size(), Parts.size());
    ASSERT_EQ(inPieces.size(), Parts.size());
    for (size_t i = 0; i < Parts.size(); ++i) {
        SCOPED_TRACE(Parts[i].name);
        const bool exact = Parts[i].steps || Parts[i].name == std::string_view("smooth");
        int different = 0;
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < Width; ++x)
                for (const int shift : {0, 8, 16})
                    different += std::abs(Channel(whole[i].Row<uint32_t>(y)[x], shift) -
                                          Channel(inPieces[i].Row<uint32_t>(y)[x], shift)) > 1;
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
