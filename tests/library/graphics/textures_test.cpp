// Tests creating, loading, drawing, reading and saving textures, with each renderer.
#include <climits>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <limits>
#include <numbers>
#include <set>

#include "graphics_test.h"
#include "library/graphics/filters.h"
#include "library/graphics/hooks.h"
#include "library/graphics/masks.h"
#include "library/graphics/shaders.h"
#include "library/image/image_file.h"
#include "tests/support/support.h"

using namespace library;

namespace {

class Textures : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override { ASSERT_TRUE(OpenGraphics(GetParam())); }
    void TearDown() override { CloseGraphics(); }
};

INSTANTIATE_TEST_SUITE_P(, Textures, testing::ValuesIn(AllRenderers), RendererName);

}  // namespace

TEST_P(Textures, CorruptImagesAreNotOpenedAsMovies) {
    static int openAttempts;
    SetMovieHooks({.open = [](const MovieHooks::OpenFile&) -> platform::Result<MovieHooks::Show> {
        ++openAttempts;
        return platform::Error{"no movie"};
    }});
    support::TemporaryFolder folder;
    const struct {
        std::string_view bytes;
        bool mayBeMovie;
    } cases[] = {{"\x89PNG\r\n\x1A\nbroken", false}, {"BM broken", false},
                 {"\xFF\xD8\xFF broken", false},     {"DDS broken", false},
                 {"RIFF....AVI LIST....", true},     {"", true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes);
        support::WriteText(folder / "picture", c.bytes);
        openAttempts = 0;
        EXPECT_EQ(LoadTexture(folder / "picture").ValueOr(-1), -1);
        EXPECT_EQ(LoadTexture(support::Bytes(c.bytes)).ValueOr(-1), -1);
        EXPECT_EQ(openAttempts, c.mayBeMovie ? 2 : 0);
    }
    // Movie files are streamed, so the size limit for images doesn't apply to them.
    for (const std::string_view start : {"....ftypisom", "RIFF....AVI ", "OggS", "any other"}) {
        SCOPED_TRACE(start);
        support::WriteText(folder / "film", start);
        std::filesystem::resize_file(folder / "film", uintmax_t{1100} << 20);
        openAttempts = 0;
        EXPECT_EQ(LoadTexture(folder / "film").ValueOr(-1), -1);
        EXPECT_EQ(openAttempts, 1);
    }
    SetMovieHooks({});
}

// Draws the texture on a black screen and returns the screen.
static Image Draw(int texture) {
    ClearScreen();
    DrawTexture(texture, {0, 0});
    return ReadScreen();
}

TEST_P(Textures, PartsHaveTheRequestedSize) {
    constexpr float nan = std::numeric_limits<float>::quiet_NaN(), infinity = std::numeric_limits<float>::infinity();
    const int whole = MakeTexture(40, 30, Noise), part = MakePart(whole, {10, 10, 30, 25}).ValueOr(-1);
    const struct {
        RectF area;  // left, top, width, height
        int source;
        Size size;  // 0 x 0 means rejected
    } cases[] = {
        {{.1f, .3f, 10, 10}, whole, {10, 10}}, {{.2f, .3f, 4, 1}, whole, {4, 1}}, {{35.2f, 0, 8, 8}, whole, {4, 8}},
        {{5.7f, 0, 7, 9}, part, {7, 9}},       {{15, 10, 20, 20}, part, {5, 5}},  {{0, 0, infinity, 1}, whole, {40, 1}},
        {{39.5f, 0, 5, 5}, whole, {}},         {{40, 0, 1, 1}, whole, {}},        {{nan, 0, 5, 5}, whole, {}},
        {{0, 0, 5, nan}, whole, {}},           {{-1, 0, 5, 5}, whole, {}},        {{0, 0, 0, 5}, whole, {}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const auto& [left, top, width, height] = c.area;
        const auto texture = MakePart(c.source, {left, top, left + width, top + height});
        EXPECT_EQ(bool(texture), c.size != Size{});
        if (texture) {
            EXPECT_EQ(GetTextureSize(*texture), c.size);
        }
    }
}

TEST_P(Textures, RenderingToAPartStaysInsideIt) {
    const int whole = MakeTexture(Size{60, 50}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1),
              part = MakePart(whole, {20, 10, 50, 35}).ValueOr(-1);
    SetRenderTarget(whole);
    DrawBox({0, 0, 60, 50}, {0, 0, 200});
    EXPECT_TRUE(MakeScreenMask());
    SetMasked(false);
    SetRenderTarget(part);
    ClearScreen();
    DrawBox({-5, -5, 8, 8}, {200, 0, 0});
    DrawBox({25, 20, 99, 99}, {0, 200, 0});
    ClearArea({0, 0, 2, 2});
    const int capture = MakeTexture(Size{5, 5}).ValueOr(-1);
    EXPECT_TRUE(CopyTexture(GetDrawSettings().screen, {5, 5, 10, 10}, capture));
    const Image read = ReadScreen({30, 25});
    SetRenderTarget(BackScreen);
    const Image image = Draw(whole);
    const auto colorAt = [](const Image& i, int x, int y) { return i.Row<uint32_t>(y)[x] & 0xFFFFFF; };
    for (int y = 0; y < 50; ++y)
        for (int x = 0; x < 60; ++x) {
            const int u = x - 20, v = y - 10;
            const bool inside = u >= 0 && v >= 0 && u < 30 && v < 25;
            const uint32_t color = !inside                          ? 0x0000C8
                                   : (u < 2 && v < 2)               ? 0
                                   : (u < 8 && v < 8)               ? 0xC80000
                                   : (u >= 25 && v >= 20 && inside) ? 0x00C800
                                                                    : 0;
            ASSERT_EQ(colorAt(image, x, y), color) << x << ", " << y;
            if (!inside) continue;
            ASSERT_EQ(colorAt(read, u, v), color) << u << ", " << v;
        }
    EXPECT_EQ(colorAt(Draw(capture), 2, 2), 0xC80000u);
    EXPECT_EQ(colorAt(Draw(capture), 3, 3), 0u);
}

// Masks often have smooth edges, but each pixel is either covered or not.
TEST_P(Textures, MasksCombineEveryGreyAsCovered) {
    support::TemporaryFolder folder;
    const auto load = [&folder](uint32_t left) {  // the right half is black
        EXPECT_TRUE(WriteBMP(folder / "mask.bmp", MakeImage(4, 4, [left](int x, int) { return x < 2 ? left : 0; })));
        return LoadMask(folder / "mask.bmp").ValueOr(-1);
    };
    EXPECT_TRUE(MakeScreenMask());
    FillScreenMask(true);
    DrawMask(load(0xFF555555), {0, 0}, MaskMode::Both);
    DrawMask(load(0xFFAAAAAA), {0, 0}, MaskMode::Both);
    DrawBox({0, 0, 9, 9}, {200, 0, 0});
    DeleteScreenMask();
    EXPECT_EQ(PixelAt(1, 1), 0u);
    EXPECT_EQ(PixelAt(3, 1), 0xC80000u);
}

TEST_P(Textures, MaskOriginIsTheCornerOfTheTargetPart) {
    support::TemporaryFolder folder;
    EXPECT_TRUE(WriteBMP(folder / "mask.bmp", MakeImage(4, 4, [](int, int) { return 0xFFFFFFFF; })));
    const int whole = MakeTexture(Size{60, 50}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1),
              mask = LoadMask(folder / "mask.bmp").ValueOr(-1);
    SetRenderTarget(MakePart(whole, {20, 10, 50, 35}).ValueOr(-1));
    EXPECT_TRUE(MakeScreenMask());
    DrawMask(mask, {0, 0}, MaskMode::Replace);
    DrawBox({0, 0, 30, 25}, {200, 0, 0});
    DeleteScreenMask();
    SetRenderTarget(BackScreen);
    const Image image = Draw(whole);
    for (int y = 0; y < 50; ++y)
        for (int x = 0; x < 60; ++x) {
            const bool drawn = x >= 20 && y >= 10 && x < 50 && y < 35 && (x >= 24 || y >= 14);
            ASSERT_EQ(image.Row<uint32_t>(y)[x] & 0xFFFFFF, drawn ? 0xC80000u : 0u) << x << ", " << y;
        }
}

TEST_P(Textures, ClearedTargetsAreTransparent) {
    const int screen = MakeTexture(Size{20, 20}, {.renderTarget = true}).ValueOr(-1);
    EXPECT_EQ(screen >= 0, GetParam() != Renderer::Software) << "only the software renderer lacks targets with alpha";
    if (screen < 0) return;
    SetRenderTarget(screen);
    ClearScreen();
    SetRenderTarget(BackScreen);
    DrawBox({0, 0, 20, 20}, {10, 20, 30});
    DrawTexture(screen, {0, 0});
    EXPECT_EQ(PixelAt(5, 5), 0x0A141Eu);
}

TEST_P(Textures, LoadOptionsAreApplied) {
    const support::TemporaryFolder folder;
    const auto write = [&](const char* name, const std::function<uint32_t(int, int)>& pixel) {
        EXPECT_TRUE(WriteBMP(folder / name, MakeImage(30, 10, pixel)));
    };
    write("Ship.bmp", [](int x, int) { return x < 10 ? 0xFFFF0000 : x < 20 ? 0xFF00FF00 : 0xFF0000FF; });
    write("Ship_a.bmp", [](int x, int) { return x < 10 ? 0xFF000000 : 0xFFFFFFFF; });
    const ImageOptions options = {.alphaFile = true, .mirrored = true, .levels = 0};
    const Image ship = Draw(LoadTexture(folder / "Ship.bmp", options).ValueOr(-1));
    EXPECT_EQ(ship.Row<uint32_t>(5)[5] & 0xFFFFFF, 0x0000FFu);
    EXPECT_EQ(ship.Row<uint32_t>(5)[25] & 0xFFFFFF, 0u) << "transparent";
    const auto cells = LoadSheet(folder / "Ship.bmp", {.columns = 3}, {.mirrored = true});
    ASSERT_TRUE(cells);
    EXPECT_EQ(Draw((*cells)[0]).Row<uint32_t>(5)[5] & 0xFFFFFF, 0xFF0000u) << "cells are numbered from the right";
}

// Block-compressed textures may stay compressed on the GPU, but that is invisible to the caller.
TEST_P(Textures, CanBeBlockCompressed) {
    std::vector<uint32_t> file = {0x20534444, 124, 0x1007, 16, 16};
    file.resize(32);
    file[19] = 32, file[20] = 4, file[21] = 0x31545844, file[27] = 0x1000;
    for (int block = 0; block < 16; ++block) file.insert(file.end(), {0x001FF800, 0});  // all red
    const int texture = LoadTexture(std::as_bytes(std::span(file))).ValueOr(-1);
    EXPECT_EQ(Draw(texture).Row<uint32_t>(9)[9] & 0xFFFFFF, 0xFF0000u);
    const auto pixels = ReadTexture(texture);
    ASSERT_TRUE(pixels);
    EXPECT_EQ(GetPixel(*pixels, {3, 3}), (Color{255, 0, 0}));
    EXPECT_TRUE(FilterTexture(texture, Invert{}));
    EXPECT_EQ(Draw(texture).Row<uint32_t>(9)[9] & 0xFFFFFF, 0x00FFFFu);
}

TEST_P(Textures, UseTheMipmapsInTheirFile) {
    if (GetParam() == Renderer::Software) return;
    const support::TemporaryFolder folder;
    Image image = MakeImage(32, 32, ARGB32, 16 * 16 * 4);
    FillImage(image, {255, 255, 255});
    std::fill_n(image.Row<uint32_t>(32), 16 * 16, 0xFF0000FF);
    image.mipMapCount = 2;
    ASSERT_TRUE(WriteDDS(folder / "levels.dds", image));
    image.format = XRGB32;
    ASSERT_TRUE(WriteDDS(folder / "keyed.dds", image));
    UseKeyColor(true);
    std::vector<uint32_t> blocks = {0x20534444, 124, 0x21007, 32, 32, 0, 0, 2};
    blocks.resize(32);
    blocks[19] = 32, blocks[20] = 4, blocks[21] = 0x31545844, blocks[27] = 0x401008;
    for (int block = 0; block < 64 + 16; ++block) blocks.insert(blocks.end(), {block < 64 ? 0xFFFFu : 0x001F, 0});
    for (const int texture : {*LoadTexture(folder / "levels.dds"), *LoadTexture(folder / "keyed.dds"),
                              *LoadTexture(std::as_bytes(std::span(blocks)))}) {
        EXPECT_EQ(GetPixel(texture, {}), (Color{255, 255, 255}));  // decompresses the compressed texture
        ClearScreen();
        DrawStretched(texture, {0, 0, 32, 32}, {.smooth = true});
        DrawStretched(texture, {40, 0, 56, 16}, {.smooth = true});
        EXPECT_EQ(PixelAt(8, 8), 0xFFFFFFu);
        EXPECT_EQ(PixelAt(48, 8), 0x0000FFu);
    }
}

// HDR values, such as the sun in a sky image, are preserved if the renderer supports the format.
TEST_P(Textures, KeepThePrecisionOfTheirImage) {
    const support::TemporaryFolder folder;
    const bool usesGpu = GetParam() != Renderer::Software;
    UseKeyColor(true);
    const struct {
        int channels, bits;
        bool floats;
        float red;  // expected value on the GPU
    } cases[] = {{4, 16, true, 3}, {4, 32, true, 3}, {1, 32, true, 3}, {4, 16, false, 1}, {4, 8, false, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.channels << " x " << c.bits);
        Image image = MakeImage(8, 8, SetupChannelFormat(c.channels, c.bits, c.floats));
        for (int i = 0; i < 64; ++i) SetPixel(image, {i % 8, i / 8}, {3, .25, .002f, 1});
        ASSERT_TRUE(WriteDDS(folder / "sky.dds", image));
        for (const int texture : {LoadTexture(folder / "sky.dds").ValueOr(-1), MakeTexture(image).ValueOr(-1)}) {
            const auto pixels = ReadTexture(texture);
            ASSERT_TRUE(pixels);
            const ColorF color = *GetPixelF(*pixels, {5, 5});
            EXPECT_EQ(color.red, usesGpu ? c.red : 1);
            if (c.channels == 4) {
                EXPECT_NEAR(color.blue, .002, usesGpu && c.bits > 8 ? 2e-5 : 2e-3);
            }
        }
    }
}

TEST_P(Textures, YuvPlanesAreConvertedToRgb) {
    // Luma alternates between 180 and 200. The half-size chroma plane has U = 128 and V = 148.
    const auto plane = [](int width, int height, TextureFormat format, int value) {
        const int texture = MakeTexture(Size{width, height}, {.format = format}).ValueOr(-1);
        Image image = MakeImage(width, height, format == TextureFormat::R8 ? R8 : RG8);
        for (int y = 0; y < height; ++y)
            for (int i = 0; i < width * image.format.bytesPerPixel; ++i)
                image.Row(y)[i] = uint8_t(value + 20 * (i % 2));
        EXPECT_TRUE(WriteTexture(texture, {}, image));
        return texture;
    };
    const int luma = plane(8, 8, TextureFormat::R8, 180), chroma = plane(4, 4, TextureFormat::RG8, 128);
    const int wrongSize = plane(6, 8, TextureFormat::RG8, 128), target = MakeTexture(8, 8, Noise);
    EXPECT_FALSE(FilterTexture(luma, target, YuvToRgb{}, {.second = wrongSize}));
    EXPECT_FALSE(FilterTexture(luma, target, Invert{}));
    EXPECT_FALSE(FilterTexture(target, luma, Invert{}));
    EXPECT_EQ(Draw(target).Row<uint32_t>(3)[3], Noise(3, 3)) << "unchanged";
    ASSERT_TRUE(FilterTexture(luma, target, YuvToRgb{.fullRange = true}, {.second = chroma}));
    const Color color = FromARGB(Draw(target).Row<uint32_t>(2)[2]);
    EXPECT_NEAR(color.red, 180 + 1.402 * 20, 2);
    EXPECT_NEAR(color.green, 180 - .714 * 20, 2);
    EXPECT_NEAR(color.blue, 180, 2);
}

// The chroma plane's size can be rounded up or down. If it is rounded down, the last samples cover the remaining
// pixels.
TEST_P(Textures, YuvPlanesCanHaveOddSizes) {
    constexpr int Side = 9;
    const int luma = *MakeTexture({Side, Side}, {.format = TextureFormat::R8}), target = MakeTexture(Side, Side, Noise);
    FillTexture(luma, {128});
    const struct { int side, pixelsPerSample; } cases[] = {{9, 1}, {5, 2}, {4, 2}, {3, 4}, {2, 4}};
    for (const auto& c : cases) {
        const int chroma = *MakeTexture({c.side, c.side}, {.format = TextureFormat::RG8});
        for (int i = 0; i < c.side; ++i) FillTexture(chroma, {uint8_t(100 + 10 * i), 128}, Rect{i, i, i + 1, i + 1});
        ASSERT_TRUE(FilterTexture(luma, target, YuvToRgb{.fullRange = true}, {.second = chroma})) << c.side;
        for (int i = 0; i < Side; ++i) {
            const int u = 100 + 10 * std::min(i / c.pixelsPerSample, c.side - 1);
            EXPECT_EQ(GetPixel(target, {i, i})->blue, 128 + (58064 * (u - 128) >> 15)) << c.side << " " << i;
        }
    }
}

// In a colour texture, Y and U are read from the blue channel and V from the green channel.
TEST_P(Textures, ColorFormatsCanBeUsedAsYuvPlanes) {
    const auto filled = [](TextureFormat format, Color color) {
        const int texture = *MakeTexture({4, 4}, {.format = format});
        FillTexture(texture, color);
        return texture;
    };
    const auto convert = [&](int luma, int chroma) {
        const int target = filled(TextureFormat::XRGB8, {});
        EXPECT_TRUE(FilterTexture(luma, target, YuvToRgb{}, {.second = chroma}));
        return GetPixel(target, {1, 1});
    };
    const int luma = filled(TextureFormat::R8, {120}), chroma = filled(TextureFormat::RG8, {90, 200});
    for (const TextureFormat format : {TextureFormat::ARGB8, TextureFormat::RGBA16}) {
        EXPECT_EQ(convert(filled(format, {0, 0, 120}), chroma), convert(luma, chroma));
        EXPECT_EQ(convert(luma, filled(format, {0, 200, 90})), convert(luma, chroma));
        EXPECT_EQ(convert(filled(format, {120, 90, 200}), 0), convert(luma, chroma)) << "all in one texture";
    }
}

TEST_P(Textures, FiltersWorkBetweenOverlappingParts) {
    const int whole = MakeTexture(60, 20, Noise);
    const int from = MakePart(whole, {0, 0, 40, 20}).ValueOr(-1), to = MakePart(whole, {5, 1, 45, 20}).ValueOr(-1);
    ASSERT_TRUE(FilterTexture(from, to, Invert{}));
    const Image image = Draw(to);
    for (int y = 0; y < 19; ++y)
        for (int x = 0; x < 40; ++x) ASSERT_EQ(image.Row<uint32_t>(y)[x], Noise(x, y) ^ 0xFFFFFF) << x << ", " << y;
}

TEST_P(Textures, SixteenBitWhiteIsTheSameAtEverySize) {
    uint32_t white = 0;
    for (const Size size : {Size{8, 8}, {100, 90}, {600, 600}}) {
        Image image = MakeImage(size.width, size.height, R5G6B5);
        for (int y = 0; y < size.height; ++y) std::fill_n(image.Row<uint16_t>(y), size.width, uint16_t(0xFFFF));
        const uint32_t pixel = Draw(MakeTexture(image).ValueOr(-1)).Row<uint32_t>(4)[4];
        if (!white) white = pixel;
        EXPECT_EQ(pixel, white) << size.width;
    }
    EXPECT_EQ(white, 0xFFF8FCF8);
}

TEST_P(Textures, OpaqueTexturesHaveTheColorDepthOfTheScreen) {
    const Size size = {Width, Height};
    support::TemporaryFolder folder;
    Image white = MakeImage(9, 7, XRGB32);
    FillImage(white, {255, 255, 255});
    EXPECT_TRUE(WriteBMP(folder / "white.bmp", white));
    const auto load = [&] { return LoadTexture(folder / "white.bmp").ValueOr(-1); };
    const auto countBits = [](int texture) { return ViewPixels(texture)->format.bitsPerPixel; };
    const int before = load();
    EXPECT_FALSE(ChangeScreenMode(size, 24));
    EXPECT_EQ(GetScreenColorDepth(), 32);
    ASSERT_TRUE(ChangeScreenMode(size, 16));
    const int opaque = load(), alpha = MakeTexture(9, 7, [](int, int) { return 0xFFFFFFFF; }),
              fixedFormat = MakeTexture(Size{9, 7}, {.format = TextureFormat::XRGB8}).ValueOr(-1);
    for (const int texture : {BackScreen, opaque}) EXPECT_EQ(countBits(texture), 16);
    for (const int texture : {before, alpha, fixedFormat}) EXPECT_EQ(countBits(texture), 32);
    for (const int depth : {16, 32}) {
        ASSERT_TRUE(ChangeScreenMode(size, depth));
        for (const int texture : {before, opaque, alpha}) {
            ClearScreen();
            DrawTexture(texture, {0, 0});
            EXPECT_EQ(PixelAt(8, 6), 0xFFFFFF) << depth;
        }
    }
}

TEST_P(Textures, SpriteSheetLoadsOnlyIfTheRequestedCellsFit) {
    support::TemporaryFolder folder;
    EXPECT_TRUE(WriteBMP(folder / "sheet.bmp", MakeImage(30, 20, Noise)));
    const std::string file = support::ReadText(folder / "sheet.bmp");
    const struct {
        SheetLayout layout;
        int count;  // 0 means rejected
    } cases[] = {{{3, 2, {10, 10}}, 6},    {{3, 5, {10, 10}, 6}, 6}, {{3, 5, {10, 10}, 7}, 0},
                 {{4, 2, {10, 10}, 3}, 3}, {{4, 2, {10, 10}, 4}, 0}, {{3, 2, {}, 9}, 6},
                 {{99, 1, {}, 1}, 0},      {{2, 2, {INT_MAX, 1}}, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const auto textures = LoadSheet(support::Bytes(file), c.layout);
        EXPECT_EQ(textures ? int(textures->size()) : 0, c.count);
        for (const int texture : textures ? *textures : std::vector<int>()) DeleteHandle(texture);
        EXPECT_EQ(CountTextures(), 0);
    }
}

TEST_P(Textures, ReloadSheetReplacesThePixelsOfEveryCell) {
    const auto encode = [](int width, int height, int shift) {
        support::TemporaryFolder folder;
        EXPECT_TRUE(WriteBMP(folder / "sheet.bmp",
                             MakeImage(width, height, [=](int x, int y) { return Noise(x + shift, y); })));
        return support::ReadText(folder / "sheet.bmp");
    };
    const std::string first = encode(30, 20, 0), second = encode(30, 20, 50), larger = encode(36, 20, 90);
    const SheetLayout layout = {.columns = 3, .rows = 2, .cell = {8, 7}, .step = {11, 13}};
    const auto cells = LoadSheet(support::Bytes(first), layout);
    ASSERT_TRUE(cells && cells->size() == 6);
    const auto expect = [&](int shift) {
        for (int i = 0; i < 6; ++i)
            for (const Point p : {Point{0, 0}, {7, 6}}) {
                const Color pixel = FromARGB(Noise(i % 3 * 11 + p.x + shift, i / 3 * 13 + p.y));
                EXPECT_EQ(GetPixel((*cells)[size_t(i)], p), pixel) << i;
            }
    };
    expect(0);
    EXPECT_TRUE(ReloadSheet(*cells, support::Bytes(second), layout));
    expect(50);
    EXPECT_FALSE(ReloadSheet(*cells, support::Bytes(larger), {3, 2})) << "cells of another size";
    EXPECT_FALSE(ReloadSheet({cells->data(), 5}, support::Bytes(first), layout));
    DeleteHandle((*cells)[3]);
    EXPECT_FALSE(ReloadSheet(*cells, support::Bytes(first), layout));
    EXPECT_EQ(GetPixel((*cells)[0], {}), FromARGB(Noise(50, 0))) << "unchanged";
}

TEST_P(Textures, AreFilledAndReadPixelByPixel) {
    const Color faint = {10, 200, 30, 100}, clear = {0, 0, 0, 0};
    const int small = MakeTexture(20, 10, Noise), large = MakeTexture(600, 530, Noise),
              wide = MakeTexture(20000, 3, Noise);
    const int screen = MakeTexture(Size{20, 10}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1);
    const int unwritten = MakeTexture(Size{20, 10}).ValueOr(-1), part = MakePart(small, {5, 5, 15, 10}).ValueOr(-1);
    SetDrawArea({0, 0, 1, 1});
    const DrawSettings before = GetDrawSettings();
    for (const int texture : {small, large, wide, unwritten}) {
        SCOPED_TRACE(texture == small ? "small" : texture == large ? "large" : texture == wide ? "wide" : "fresh");
        FillTexture(texture, faint, Rect{2, 1, 7, 3});
        FillTexture(texture, clear, Rect{3, 1, 4, 2});
        FillTexture(texture, clear, Rect{19, 0, 20001, 1});  // outside the texture, so ignored
        EXPECT_EQ(GetPixel(texture, {6, 2}), faint);
        EXPECT_EQ(GetPixel(texture, {3, 1}), clear);
        EXPECT_EQ(GetPixel(texture, {7, 2}), texture == unwritten ? clear : FromARGB(Noise(7, 2)));
        EXPECT_EQ(GetPixel(texture, {19, 0}), texture == unwritten ? clear : FromARGB(Noise(19, 0)));
    }
    FillTexture(part, faint);
    EXPECT_EQ(GetPixel(small, {14, 9}), faint);
    EXPECT_EQ(GetPixel(small, {15, 9}), FromARGB(Noise(15, 9)));
    FillTexture(screen, faint);
    EXPECT_EQ(GetPixel(screen, {19, 9}), (Color{10, 200, 30, 255}));
    EXPECT_EQ(GetPixel(screen, {20, 9}), std::nullopt);
    EXPECT_EQ(GetPixel(BackScreen, {0, 0}), (Color{0, 0, 0, 255}));
    EXPECT_EQ(GetDrawSettings(), before);
    const auto view = ViewPixels(small, Rect{5, 5, 15, 10});
    ASSERT_TRUE(view);
    EXPECT_EQ(view->Row<uint32_t>(4)[9], ToARGB(faint));
    EXPECT_FALSE(ViewPixels(small, Rect{0, 0, 21, 1}));
    // Small textures share an atlas on the GPU. Smooth draws must sample the new colour at their edges too.
    SetDrawArea({0, 0, Width, Height});
    FillTexture(small, {10, 200, 30});
    DrawStretched(small, {0, 0, 80, 40}, {.smooth = true});
    EXPECT_EQ(PixelAt(0, 0), 0x0AC81Eu);
    EXPECT_EQ(PixelAt(79, 39), 0x0AC81Eu);
}

TEST_P(Textures, TakeTheirAlphaFromASecondImage) {
    const Image colors = MakeImage(10, 10, Noise),
                alpha = MakeImage(10, 10, [](int x, int) { return 0xFF000000 | uint32_t(x * 20) << 16 | 99; });
    const int texture = MakeTexture(colors, {}, &alpha).ValueOr(-1);
    EXPECT_EQ(GetPixel(texture, {7, 3}), FromARGB((Noise(7, 3) & 0xFFFFFF) | 140u << 24));
    const Image other = MakeImage(10, 9, Noise);
    EXPECT_FALSE(MakeTexture(colors, {}, &other));
}

// Some GPUs can render to a format only by using a wider one, and can't copy from the original format.
TEST_P(Textures, SingleChannelTexturesCanBeCopiedToRenderTargets) {
    const int texture = *MakeTexture(Size{4, 4}, {.format = TextureFormat::R8}),
              target = *MakeTexture(Size{4, 4}, {.format = TextureFormat::R8, .renderTarget = true});
    FillTexture(texture, {200});
    EXPECT_TRUE(CopyTexture(texture, {0, 0, 4, 4}, target));
    EXPECT_EQ(GetPixel(target, {2, 2})->red, 200);
}

TEST_P(Textures, ColorKeyAppliesExceptToRenderTargets) {
    UseKeyColor(true);
    const Image image = ConvertedCopy(MakeImage(2, 2, [](int, int) { return ToARGB(GetKeyColor()); }), XRGB32);
    for (const bool target : {false, true}) {
        const auto texture = MakeTexture(image, {.renderTarget = target}, nullptr);
        ASSERT_TRUE(texture);
        EXPECT_EQ(GetPixel(*texture, {})->alpha, target ? 255 : 0);
    }

    const support::TemporaryFolder folder;
    ASSERT_TRUE(WriteBMP(folder / "key.bmp", image));
    EXPECT_EQ(GetPixel(*LoadTexture(folder / "key.bmp", {.premultiplied = true}), {}), (Color{0, 0, 0, 0}));
    Image grey = MakeImage(1, 1, R8);
    FillImage(grey, {100});
    EXPECT_EQ(GetPixel(*MakeTexture(grey), {}), (Color{100, 100, 100, 255}));
}

TEST_P(Textures, AreSavedWithTheirMipmaps) {
    support::TemporaryFolder folder;
    const std::string path = folder / "picture.dds";
    const int texture = MakeTexture(MakeImage(20, 12, Noise), {.levels = 3}, nullptr).ValueOr(-1);
    ASSERT_TRUE(SaveTexture(texture, path, {.kind = ImageEncoding::Dds}));
    const auto read = LoadImage(path);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->Row<uint32_t>(7)[13], Noise(13, 7));
    if (GetParam() == Renderer::Software) return;  // it has no mipmaps
    EXPECT_EQ(read->mipMapCount, 3);
    const auto* second = reinterpret_cast<const uint32_t*>(read->pixels + 20 * 12 * 4);
    const auto third = reinterpret_cast<const uint32_t*>(second + 10 * 6);
    for (const int shift : {0, 8, 16}) {
        const auto at = [&](int x, int y) { return int(Noise(x, y) >> shift & 255); };
        const int mean = (at(4, 2) + at(5, 2) + at(4, 3) + at(5, 3)) / 4;
        EXPECT_NEAR(int(second[1 * 10 + 2] >> shift & 255), mean, 1);
        int sum = 0;
        for (int i = 0; i < 16; ++i) sum += at(4 + i % 4, 8 + i / 4);
        EXPECT_NEAR(int(third[2 * 5 + 1] >> shift & 255), sum / 16, 2);
    }
    if (std::system("command -v convert >/dev/null") == 0) {  // check that another program can read the file
        const std::string png = folder / "read.png";
        EXPECT_EQ(std::system(("convert " + path + " " + png).c_str()), 0);
        const auto converted = LoadImage(png);
        ASSERT_TRUE(converted);
        EXPECT_EQ(GetPixel(*converted, {13, 7}), FromARGB(Noise(13, 7)));
    }
}

TEST_P(Textures, CubeMapsAreSavedWithAllFaces) {
    if (GetParam() == Renderer::Software) return;  // it has no cube maps
    support::TemporaryFolder folder;
    const std::string path = folder / "cube.dds", png = folder / "side.png";
    const int cube = MakeTexture(Size{8, 8}, {.cube = true, .levels = 2}).ValueOr(-1);
    const auto colorOf = [](int face) { return Color{uint8_t(face * 40), 100, uint8_t(255 - face * 40)}; };
    {
        const DrawOn before(BackScreen);
        for (int face = 0; face < 6; ++face) {
            ASSERT_TRUE(BindRenderTarget(0, cube, face));
            DrawBox({0, 0, 8, 8}, colorOf(face));
        }
    }
    ASSERT_TRUE(SaveTexture(cube, path, {.kind = ImageEncoding::Dds}));
    const auto faces = LoadImage(path);
    ASSERT_TRUE(faces);
    EXPECT_TRUE(faces->cubeMap);
    EXPECT_EQ(faces->mipMapCount, 2);
    const bool hasConverter = std::system("command -v convert >/dev/null") == 0;
    for (int face = 0; face < 6; ++face) {
        SCOPED_TRACE(face);
        const auto* pixels = reinterpret_cast<const uint32_t*>(faces->pixels) + face * (8 * 8 + 4 * 4);
        EXPECT_EQ(pixels[63], ToARGB(colorOf(face)));
        EXPECT_EQ(pixels[64 + 15], ToARGB(colorOf(face))) << "the mipmap";
        if (!hasConverter) continue;
        EXPECT_EQ(std::system(("convert '" + path + "[" + std::to_string(face) + "]' " + png).c_str()), 0);
        const auto converted = LoadImage(png);
        ASSERT_TRUE(converted);
        EXPECT_EQ(GetPixel(*converted, {5, 5}), colorOf(face));
    }
}

TEST_P(Textures, AreReloadedWithAllFacesAndMipmaps) {
    if (GetParam() == Renderer::Software) return;  // it has no cube maps or mipmaps
    const support::TemporaryFolder folder;
    for (const auto& [faces, levels] : {std::pair{6, 1}, {6, 2}, {1, 2}}) {
        const size_t count = size_t(faces * (levels > 1 ? 20 : 16));
        Image file = MakeImage(4, 4, ARGB32, count * 4);
        file.cubeMap = faces > 1, file.mipMapCount = levels;
        const std::span pixels(file.Row<uint32_t>(0), count);
        std::ranges::fill(pixels, 0xFFFF0000);
        ASSERT_TRUE(WriteDDS(folder / "day.dds", file));
        for (size_t i = 0; i < count; ++i) pixels[i] = 0xFF000000 + uint32_t(i);
        ASSERT_TRUE(WriteDDS(folder / "night.dds", file));
        const int sky = LoadTexture(folder / "day.dds").ValueOr(-1);
        ASSERT_TRUE(ReloadTexture(sky, folder / "night.dds"));
        ASSERT_TRUE(SaveTexture(sky, folder / "seen.dds", {.kind = ImageEncoding::Dds}));
        const auto saved = LoadImage(folder / "seen.dds");
        ASSERT_TRUE(saved);
        EXPECT_TRUE(std::ranges::equal(std::span(saved->Row<uint32_t>(0), count), pixels)) << faces << ", " << levels;
    }
}

TEST_P(Textures, MissingChannelsOfHighPrecisionFormatsAreDrawnAsOne) {
    const support::TemporaryFolder folder;
    for (const ColorFormat& format : {SetupChannelFormat(1, 16), SetupChannelFormat(2, 32, true)}) {
        Image image = MakeImage(1, 1, format);
        SetPixel(image, {}, {0, 1, 0, 1});
        ASSERT_TRUE(WriteDDS(folder / "few.dds", image));
        ClearScreen();
        DrawTexture(LoadTexture(folder / "few.dds").ValueOr(-1), {0, 0});
        EXPECT_EQ(PixelAt(0, 0), 0x00FFFFu);
    }
}

TEST_P(Textures, CaptureFailsUnlessTheAreaIsValidAndFits) {
    DrawBox({0, 0, 40, 40}, {200, 0, 0});
    const int image = MakeImageHandle({20, 10}).ValueOr(-1);
    EXPECT_TRUE(CaptureToImage(image, {5, 5, 25, 15}));
    DrawBox({0, 0, 40, 40}, {0, 0, 200});
    for (const Rect& area : {Rect{0, 0, 21, 10}, {0, 0, 20, 11}, {-1, 0, 5, 5}, {5, 5, 5, 9}})
        EXPECT_FALSE(CaptureToImage(image, area));
    EXPECT_EQ(GetPixel(MakeTextureOfImage(image).ValueOr(-1), {0, 0}), (Color{200, 0, 0}));
}

TEST_P(Textures, SavingReportsWriteErrors) {
    const int texture = MakeTexture(100, 100, Noise), levels = MakeTexture(Size{100, 100}, {.levels = 0}).ValueOr(-1);
    for (const auto kind : {ImageEncoding::Bmp, ImageEncoding::Jpeg, ImageEncoding::Png, ImageEncoding::Dds})
        for (const int each : {texture, levels})
            EXPECT_FALSE(SaveTexture(each, "/dev/full", {.kind = kind}))
                << int(kind) << (each == levels ? ", levels" : "");
}

TEST_P(Textures, RightAngleRotationsShowEachPixelOnce) {
    for (const Size size : {Size{8, 6}, {7, 5}, {8, 5}, {7, 6}}) {
        const int texture = MakeTexture(size.width, size.height, Noise);
        for (int quarterTurns = 0; quarterTurns < 8; ++quarterTurns)
            for (const PointF centre : {PointF{40, 40}, {40.5f, 40.5f}, {40.5f, 40}, {40.25f, 40.75f}})
                for (const bool byCentre : {true, false}) {
                    SCOPED_TRACE(testing::Message()
                                 << size.width << " x " << size.height << ", quarter " << quarterTurns << ", at "
                                 << centre.x << ", " << centre.y << byCentre);
                    ClearScreen();
                    const double angle = (quarterTurns - 4) * std::numbers::pi / 2;
                    if (byCentre)
                        DrawRotated(texture, {.at = {centre.x, centre.y}, .angle = angle});
                    else
                        DrawRotated(
                            texture,
                            {.at = centre, .angle = angle, .pivot = PointF{size.width / 2.f, size.height / 2.f}});
                    const Image image = ReadScreen();
                    std::set<uint32_t> colors;
                    int count = 0;
                    for (int y = 0; y < Height; ++y)
                        for (int x = 0; x < Width; ++x)
                            if (const uint32_t pixel = image.Row<uint32_t>(y)[x]; pixel & 0xFFFFFF)
                                ++count, colors.insert(pixel);
                    EXPECT_EQ(count, size.width * size.height);
                    EXPECT_EQ(int(colors.size()), size.width * size.height);
                }
    }
}

TEST_P(Textures, TilesRepeatWithoutGaps) {
    constexpr Size Canvas = {1500, 700};
    const DrawOn here(MakeTexture(Canvas, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1));
    for (const Size tile : {Size{7, 5}, {8, 1}, {1, 3}, {1, 1}}) {
        SCOPED_TRACE(testing::Message() << tile.width << " x " << tile.height);
        ClearScreen();
        DrawTiled(MakeTexture(tile.width, tile.height, [](int x, int y) { return 0xFF000001u | x << 16 | y << 8; }),
                  AreaAt({}, Canvas));
        const Image image = ReadScreen(Canvas);
        const uint32_t first = *image.Row<uint32_t>(0);
        int wrong = 0;
        for (int y = 0; y < Canvas.height; ++y)
            for (int x = 0; x < Canvas.width; ++x) {
                const int column = (int(first >> 16 & 255) + x) % tile.width,
                          row = (int(first >> 8 & 255) + y) % tile.height;
                wrong += image.Row<uint32_t>(y)[x] != (0xFF000001u | column << 16 | row << 8);
            }
        EXPECT_EQ(wrong, 0);
    }
    // Only the tiles on the screen are drawn, however large the area is.
    DrawTiled(MakeTexture(1, 2, [](int, int) { return 0xFFFFFFFFu; }), {INT_MIN, 0, 100, 100}, {.angle = .1});
    EXPECT_EQ(PixelAt(50, 50), 0xFFFFFFu);
}

// Creates a left-to-right gradient, either as a wipe image or in the alpha channel of an ordinary texture.
static int MakeWipe(int width, int height, bool inAlpha) {
    const Image image = MakeImage(width, height, [=](int x, int) {
        const uint32_t value = uint32_t(x * 255 / (width - 1));
        return inAlpha ? value << 24 | 0x102030 : 0xFF000000 | value * 0x010101;
    });
    if (inAlpha) return MakeTexture(image).ValueOr(-1);
    support::TemporaryFolder folder;
    EXPECT_TRUE(WriteBMP(folder / "wipe.bmp", image));
    return LoadWipe(folder / "wipe.bmp").ValueOr(-1);
}

TEST_P(Textures, WipeIsTheSameWhenATextureIsDrawnInParts) {
    const int texture = MakeTexture(40, 24, Noise);
    const auto draw = [&](int wipe, const std::function<void()>& draws) {
        ClearScreen();
        SetSecondTexture({wipe, 128, 64});
        draws();
        SetSecondTexture();
        return ReadScreen();
    };
    const int wipe = MakeWipe(40, 24, false);
    const Image plain = draw(wipe, [&] { DrawTexture(texture, {10, 10}); });
    EXPECT_NE(plain.Row<uint32_t>(20)[12], plain.Row<uint32_t>(20)[47]);
    ExpectEqual(draw(MakeWipe(40, 24, true), [&] { DrawTexture(texture, {10, 10}); }), plain);
    ExpectEqual(draw(wipe,
                     [&] {
                         DrawPart(texture, {0, 0, 15, 24}, {10, 10});
                         DrawPart(texture, {15, 0, 25, 24}, {25, 10});
                         DrawPartStretched(texture, {25, 0, 35, 24}, {35, 10, 45, 34});
                         DrawPartStretched(texture, {35, 0, 40, 24}, {45, 10, 50, 34});
                     }),
                plain);
    const Image mirrored = draw(wipe, [&] { DrawPart(texture, {0, 0, 40, 24}, {10, 10}, {}, {.x = true}); });
    EXPECT_EQ(mirrored.Row<uint32_t>(20)[10], plain.Row<uint32_t>(20)[49]);
    ExpectEqual(draw(wipe,
                     [&] {
                         DrawPart(texture, {0, 0, 15, 24}, {35, 10}, {}, {.x = true});
                         DrawPart(texture, {15, 0, 40, 24}, {10, 10}, {}, {.x = true});
                     }),
                mirrored);
}

TEST_P(Textures, DrawPartsMatchesSeparateDraws) {
    const int texture = MakeTexture(40, 24, Noise);
    const TexturePart parts[] = {
        {{0, 0, 15, 24}, {10, 10}}, {{15, 4, 60, 30}, {25, 14}}, {{-5, 0, 5, 5}, {60, 60}}, {{50, 0, 60, 5}, {0, 0}}};
    ClearScreen();
    for (const auto& [part, at] : parts) DrawPart(texture, part, at);
    const Image separate = ReadScreen();
    EXPECT_EQ(separate.Row<uint32_t>(20)[30], Noise(20, 10));
    ClearScreen();
    DrawParts(texture, parts);
    ExpectEqual(ReadScreen(), separate);
}

// On the GPU, a small texture has neighbours in the atlas.
TEST_P(Textures, AtlasNeighborsAreNotSampled) {
    std::array<int, 3> textures;
    for (uint32_t i = 0; i < 3; ++i)
        textures[i] = MakeTexture(8, 8, [i](int x, int) { return 0xFF000010 + i * 0x10 + uint32_t(x); });
    const TextureQuad quad = {{{{0, 0}, {24, 0}, {24, 8}, {0, 8}}}, {{{-8, 0}, {16, 0}, {16, 8}, {-8, 8}}}};
    DrawQuads(textures[1], {&quad, 1});
    EXPECT_EQ((std::array{PixelAt(4, 4), PixelAt(12, 4), PixelAt(20, 4)}), (std::array{0u, 0x24u, 0u}));
    if (!UsesGpu()) return;
    std::array<ScreenVertex, 4> corners;
    for (size_t i = 0; i < 4; ++i) corners[i] = {quad.positions[i], quad.texels[i]};
    DrawVertices(textures[1], corners, PrimitiveType::TriangleFan);
    EXPECT_EQ((std::array{PixelAt(4, 4), PixelAt(12, 4), PixelAt(20, 4)}), (std::array{0x20u, 0x24u, 0x27u}));

    // A tinted quad that is clipped at the left edge of its texture still covers the screen.
    for (int i = 1; i < 60; ++i) {
        const float left = -float(i) / 7;
        const TextureQuad clipped = {quad.positions, {{{left, 0}, {7.3f, 0}, {7.3f, 8}, {left, 8}}}};
        DrawBox({0, 0, 24, 8}, {100, 0, 0});
        DrawQuads(textures[1], {&clipped, 1}, {.tint = {255, 0, 255}});
        EXPECT_LT(PixelAt(16, 4), 0x100u) << left;
    }
}

TEST_P(Textures, AcceptBottomUpImages) {
    for (const int side : {8, 600}) {  // one fits in an atlas, the other doesn't
        const Image image = MakeImage(side, side, Noise);
        const int texture = *MakeTexture(image.UpsideDown());
        EXPECT_EQ(GetPixel(texture, {5, 7}), FromARGB(Noise(5, side - 8)));
        EXPECT_TRUE(WriteTexture(texture, {}, image.UpsideDown(), Rect{1, 1, 8, 8}));
        EXPECT_EQ(GetPixel(texture, {5, 6}), FromARGB(Noise(6, side - 8)));
    }
}

TEST_P(Textures, MaskCoversDrawsWithHugeCoordinates) {
    const int texture = MakeTexture(40, 24, Noise);
    EXPECT_TRUE(MakeScreenMask());
    FillScreenMask(true);
    constexpr int huge = 2000000000;
    DrawStretched(texture, {-huge, -huge, huge, huge});
    DrawBox({-huge, -huge, huge, huge}, {255, 0, 0});
    DrawBoxOutline({-huge, 5, huge, huge}, {255, 0, 0});
    DrawLine({-huge, -huge}, {huge, huge}, {255, 0, 0});
    DrawLine({-huge, 3}, {huge, 3}, {255, 0, 0}, {}, 5);
    DrawTriangleOutline({{{-huge, -huge}, {huge, -huge}, {0, huge}}}, {255, 0, 0});
    DrawRotated(texture, {.at = {50, 50}, .angle = .5, .scale = {1e8, 1e8}});
    DeleteScreenMask();
    const Image screen = ReadScreen();
    for (int y = 0; y < Height; ++y)
        for (int x = 0; x < Width; ++x) ASSERT_EQ(screen.Row<uint32_t>(y)[x] & 0xFFFFFF, 0u) << x << ", " << y;
}

TEST_P(Textures, MaskCoversTargetsLargerThanTheWindow) {
    constexpr Size large = {Width + 40, Height + 30};
    for (const TextureFormat format : {TextureFormat::XRGB8, TextureFormat::R8}) {
        const auto screen = MakeTexture(large, {.format = format, .renderTarget = true});
        ASSERT_TRUE(screen);
        SetRenderTarget(*screen);
        EXPECT_TRUE(MakeScreenMask());
        FillScreenMask(true);
        DrawBox({0, 0, large.width, large.height}, {255, 0, 0});
        DeleteScreenMask();
        EXPECT_EQ(ReadScreen(large).Row<uint32_t>(large.height - 1)[large.width - 1] & 0xFFFFFF, 0u);
    }
}

TEST_P(Textures, HugeCoordinatesAreDrawnAndNanIsIgnored) {
    const int texture = MakeTexture(4, 4, [](int, int) { return 0xFF123456; });
    constexpr float huge = 5e9f, nan = std::numeric_limits<float>::quiet_NaN();
    constexpr int maxInt = std::numeric_limits<int>::max();
    const struct {
        const char* name;
        std::function<void()> draw;
        bool isVisible;
    } cases[] = {
        {"stretched",
         [&] {
             DrawStretched(texture, {-huge, -huge, huge, huge});
         },
         true},
        {"quad",
         [&] {
             DrawQuad(texture, {{{-huge, -huge}, {huge, -huge}, {huge, huge}, {-huge, huge}}});
         },
         true},
        {"triangle",
         [] {
             DrawTriangle({{{-maxInt, -maxInt}, {maxInt, -maxInt}, {0, maxInt}}}, {18, 52, 86});
         },
         true},
        {"NaN position",
         [&] {
             DrawTexture(texture, {nan, 0});
         },
         false},
        {"NaN edge",
         [&] {
             DrawStretched(texture, {nan, 0, huge, huge});
         },
         false},
        {"NaN corner",
         [&] {
             DrawQuad(texture, {{{0, 0}, {huge, 0}, {nan, huge}, {0, huge}}});
         },
         false},
        {"NaN centre",
         [&] {
             DrawRotated(texture, {.at = {0, nan}, .angle = 1, .scale = {99, 99}});
         },
         false},
    };
    for (const auto& c : cases) {
        ClearScreen();
        c.draw();
        for (const Point at : {Point{0, 0}, {Width / 2, Height / 2}, {Width - 1, Height - 1}})
            EXPECT_EQ(PixelAt(at.x, at.y), c.isVisible ? 0x123456u : 0u) << c.name << " at " << at.x << ", " << at.y;
    }
}

TEST_P(Textures, AreInvisibleBeforeTheirWipeBegins) {
    const int texture = MakeTexture(20, 20, Noise), wipe = MakeTexture(Width, Height, Noise);
    for (int blend = 0; blend < 32; ++blend)
        for (const bool onScreen : {false, true}) {
            DrawBox({0, 0, 20, 20}, {1, 2, 3});
            SetSecondTexture({.texture = wipe, .threshold = 255, .softness = 64, .onScreen = onScreen});
            DrawTexture(texture, {}, {.blend = Blend(blend)});
            SetSecondTexture();
            EXPECT_EQ(PixelAt(10, 10), 0x010203u) << "blend " << blend << (onScreen ? ", on the screen" : "");
        }
}

// Includes blend modes that ignore the alpha of the image.
TEST_P(Textures, AreInvisibleWhereTheSecondTextureHidesThem) {
    const int texture = MakeTexture(20, 20, Noise), transparent = MakeTexture(20, 20, [](int, int) { return 0u; });
    for (const auto kind : {SecondTexture::Wipe, SecondTexture::Stencil})
        for (const Blend blend : {Blend::Mix, Blend::Replace, Blend::Glow, Blend::Erase, Blend::AddColor}) {
            if (kind == SecondTexture::Stencil && blend == Blend::Replace) continue;  // also copies transparent pixels
            for (const bool onScreen : {false, true}) {
                DrawBox({0, 0, 20, 20}, {1, 2, 3});
                SetSecondTexture({.texture = transparent, .threshold = 128, .kind = kind, .onScreen = onScreen});
                DrawTexture(texture, {}, {.blend = blend});
                SetSecondTexture();
                EXPECT_EQ(PixelAt(10, 10), 0x010203u)
                    << "kind " << int(kind) << ", blend " << int(blend) << (onScreen ? ", on the screen" : "");
            }
        }
}

TEST_P(Textures, CanExceedTheGpusMaximumTextureSize) {
    const int texture = MakeTexture(20000, 5, Noise);
    ASSERT_GE(texture, 0);
    const auto expect = [](const Image& image, int left) {
        for (int y = 0; y < 5; ++y)
            for (int x = 0; x < Width; ++x)
                ASSERT_EQ(image.Row<uint32_t>(y)[x], Noise(left + x, y)) << left + x << ", " << y;
    };
    for (const int left : {0, 1850, 3800, 19840}) {
        ClearScreen();
        DrawTexture(texture, {-left, 0});
        expect(ReadScreen(), left);
        DrawPart(texture, {left, 0, left + Width, 5}, {0, 0});
        expect(ReadScreen(), left);
        const int part = MakePart(texture, {left, 0, left + Width, 5}).ValueOr(-1),
                  copy = MakeTexture(Size{Width, 5}).ValueOr(-1);
        expect(Draw(part), left);
        EXPECT_TRUE(CopyTexture(texture, {left, 0, left + Width, 5}, copy));
        expect(Draw(copy), left);
    }
    // Write across the boundary between two pieces, first from an image and then from a texture.
    const Image patch = MakeImage(20, 5, [](int x, int y) { return Noise(x, y + 50); });
    EXPECT_TRUE(WriteTexture(texture, {1910, 0}, patch));
    EXPECT_TRUE(CopyTexture(texture, {1900, 0, 1940, 5}, texture, {5750, 0}));
    ClearScreen();
    DrawTexture(texture, {-5740, 0});
    const Image rendered = ReadScreen();
    for (int x = 0; x < 40; ++x)
        EXPECT_EQ(rendered.Row<uint32_t>(2)[x + 10], x < 10 || x >= 30 ? Noise(1900 + x, 2) : Noise(x - 10, 52)) << x;
    EXPECT_EQ(MakeTexture(Size{20000, 5}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1) >= 0,
              GetParam() == Renderer::Software);
}
