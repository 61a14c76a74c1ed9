// Passes each kind of texture to each function that takes one. The result must match that of a plain texture with the
// same pixels, except where the headers document a difference.
#include <tuple>

#include "library/core/background.h"
#include "library/font/font.h"
#include "library/graphics/draw_3d.h"
#include "library/graphics/filters.h"
#include "library/graphics/hardware/device_images.h"
#include "library/graphics/masks.h"
#include "library/graphics/shaders.h"
#include "library/movie/movie.h"
#include "platform/gpu/recording_device.h"
#include "tests/library/graphics/graphics_test.h"
#include "tests/support/media.h"
#include "tests/support/support.h"

namespace library {
namespace {

constexpr int Side = 16;
constexpr Rect All = {0, 0, Side, Side};
constexpr TextureOptions TargetOptions = {.format = TextureFormat::XRGB8, .renderTarget = true};
const support::TemporaryFolder* files;
int customShader;  // samples the first of a material's `customTextures`

// Returns an image in which only red varies, since every format has that channel.
Image MakeRedNoise(int seed = 0, const ColorFormat& format = XRGB32, int side = Side) {
    const auto pixel = [seed](int x, int y) {
        return uint32_t(x * 7919 + y * 104729 + seed) * 2654435761u | 0xFF00FFFF;
    };
    return ConvertedCopy(MakeImage(side, side, pixel), format);
}
int MakePlain(int seed = 0) { return *MakeTexture(MakeRedNoise(seed)); }
int Load(const char* name) { return LoadTexture(*files / name).ValueOr(-1); }
int MakeWritten(const TextureOptions& options) {
    const int texture = MakeTexture({Side, Side}, options).ValueOr(-1);
    (void)WriteTexture(texture, {}, MakeRedNoise());
    return texture;
}
int MakeDrawn(const TextureOptions& options) {  // leaves the texture selected as the draw screen
    const int texture = MakeTexture({Side, Side}, options).ValueOr(-1);
    SetRenderTarget(texture);
    DrawImage(MakeRedNoise(), {});
    return texture;
}

// Capabilities that a call needs and that a kind of texture may lack.
enum Capability : unsigned {
    DrawnIn2D = 1,
    DrawnIn3D = 2,
    FullImage = 4,  // not a part of another texture
    Filterable = 8,
    Renderable = 16,
    Restorable = 32,  // after the GPU context is lost
    Reloadable = 64,
};

constexpr struct TextureKind {
    const char* name;
    int (*make)();
    unsigned lacks = Renderable, lacksInSoftware = lacks;
} Kinds[] = {
    {"movie", [] { return Load("film.avi"); }, 0},
    {"cell of a movie", [] { return (*LoadSheet(*files / "film.avi", {}))[0]; }, 0},
    {"cube map", [] { return Load("cube.dds"); }, Renderable | DrawnIn2D | DrawnIn3D, Renderable},
    {"block-compressed", [] { return Load("blocks.dds"); }},
    {"mipmapped", [] { return MakeWritten({.format = TextureFormat::XRGB8, .renderTarget = true, .levels = 0}); }, 0},
    {"16 bits", [] { return MakeWritten({.format = TextureFormat::R5G6B5, .renderTarget = true}); }, 0},
    {"floats", [] { return MakeWritten({.format = TextureFormat::RGBA32F}); }},
    {"R16", [] { return *MakeTexture(MakeRedNoise(0, SetupChannelFormat(1, 16))); }, Renderable | Filterable},
    {"RG16F", [] { return MakeDrawn({.format = TextureFormat::RG16F, .renderTarget = true}); },
     Filterable | Restorable},
    {"wipe image", [] { return *LoadWipe(*files / "plain.png"); }, Renderable | Filterable,
     Renderable | Filterable | DrawnIn2D},
    {"loading", [] { return InBackground(), Load("plain.png"); }, Renderable | Reloadable},
    {"part",
     [] {
         return *MakePart(*MakeTexture(MakeRedNoise(0, XRGB32, 40), TargetOptions, nullptr), Rect{8, 4, 24, 20});
     },
     FullImage},
    {"split into pieces",
     [] {
         hardware::LimitTextures(9);
         const int texture = MakePlain();
         hardware::LimitTextures(1 << 30);
         return texture;
     },
     Renderable | DrawnIn3D},
    {"render target", [] { return MakeDrawn(TargetOptions); }, Restorable},
    {"multisampled", [] { return MakeDrawn({.format = TextureFormat::XRGB8, .renderTarget = true, .samples = 4}); },
     Restorable},
};

// Draws a quad at half size. Smooth draws use the full size instead, so that they don't sample the mipmaps.
void DrawQuad3D(Material material) {
    const float side = material.ink.smooth ? Side : Side / 2 - .25f;
    std::array<Vertex3D, 4> corners;
    for (size_t i = 0; i < 4; ++i)
        corners[i] = {.position = {float(i % 2) * side, float(i / 2) * side, .5f}, .uv = {i % 2, i / 2}};
    DrawVertices3D({.vertices = corners, .primitive = PrimitiveType::TriangleStrip, .screenSpace = true}, material);
}
void DrawWithSecondTexture(const SecondTexture& second) {
    SetSecondTexture(second);
    DrawText("WM", {40, 0});
    DrawTexture(MakePlain(1), {0, 0});
    DrawStretched(MakePlain(1), {20, 0, 25, 5});
}
bool Show(const Result<int>& texture) {
    const DrawOn screen(BackScreen);
    return texture && (DrawTexture(*texture, {0, 0}, {.opaque = true}), true);
}
bool Filter(int source, const ImageFilter& filter, int second = 0) {
    const int target = MakePlain(2);
    return FilterTexture(source, target, filter, {.second = second}) && Show(target);
}

// `Draws` run on the back screen. `Calls` run on whichever draw screen the texture's `make` function left selected.
constexpr struct {
    const char* name;
    unsigned needs;
    void (*run)(int texture);
} Draws[] = {
    {"draw", DrawnIn2D,
     [](int t) {
         DrawTexture(t, {3, 2});
     }},
    {"shrink", DrawnIn2D,
     [](int t) {
         DrawStretched(t, {0, 0, 5, 5});
     }},
    {"masked", DrawnIn2D,
     [](int t) {
         EXPECT_TRUE(MakeScreenMask());
         DrawMask(*LoadMask(*files / "half.png"), {}, MaskMode::Replace);
         DrawTexture(t, {0, 0});
         DeleteScreenMask();
     }},
    {"in text", DrawnIn2D,
     [](int t) {
         EXPECT_TRUE(AddFontImage(DefaultFont, "#", t, {}, Side));
         DrawText("#", {0, 0}, {}, {.blend = Blend::Replace});
     }},
    {"cross-fade", DrawnIn2D,
     [](int t) { DrawWithSecondTexture({.texture = t, .kind = SecondTexture::CrossFade, .ratio = 200}); }},
    {"wipe", DrawnIn2D,
     [](int t) {
         DrawWithSecondTexture({t, 128, 255});
     }},
    {"modified wipe", DrawnIn2D,
     [](int t) {
         SetSecondTexture({t, 128, 255});
         FillTexture(t, {255, 255, 255}, Rect{0, 0, 8, 8});
         DrawTexture(MakePlain(1), {0, 0});
         EXPECT_NEAR(PixelAt(3, 3) >> 16, GetPixel(MakeRedNoise(1), {3, 3})->red, 2);
     }},
    {"material", DrawnIn3D, [](int t) { DrawQuad3D({.texture = {t}}); }},
    {"nearest-neighbour material", DrawnIn3D, [](int t) { DrawQuad3D({.ink = {}, .texture = {t}}); }},
    {"custom shader", DrawnIn3D | FullImage,
     [](int t) { DrawQuad3D({.pixelShader = customShader, .customTextures = {t}}); }},
};
constexpr struct {
    const char* name;
    unsigned needs;
    bool (*run)(int texture);
} Calls[] = {
    {"filter from", Filterable, [](int t) { return Filter(t, Invert{}); }},
    {"halve", Filterable, [](int t) { return Filter(t, DownScale{}); }},
    {"scale", Filterable,
     [](int t) {
         return Filter(t, Bicubic{{5, 5}});
     }},
    {"filter's second texture", Filterable,
     [](int t) { return Filter(MakePlain(1), BlendOver{BlendType::Difference}, t); }},
    {"filter into", Filterable,
     [](int t) {
         return bool(FilterTexture(MakePlain(1), t, Invert{}, {Rect{0, 0, 9, 9}}));
     }},
    {"filter in place", Filterable,
     [](int t) {
         return bool(FilterTexture(t, Gauss{8, 100}));
     }},
    {"save", 0, [](int t) { return SaveTexture(t, *files / "t.png") && Show(Load("t.png")); }},
    {"save as DDS", 0,
     [](int t) {
         return SaveTexture(t, *files / "t.dds", {ImageEncoding::Dds}) &&
                Show(MakeTexture(*LoadImage(*files / "t.dds")));
     }},
    {"copy from", 0,
     [](int t) {
         const int copy = MakePlain(1);
         return CopyTexture(t, {1, 2, 13, 14}, copy, {2, 1}) && Show(copy);
     }},
    {"copy to", 0,
     [](int t) {
         return bool(CopyTexture(MakePlain(1), {1, 2, 13, 14}, t, {2, 1}));
     }},
    {"copy within", 0,
     [](int t) {
         return bool(CopyTexture(t, {1, 2, 13, 14}, t, {2, 1}));
     }},
    {"write", 0,
     [](int t) {
         return bool(WriteTexture(t, {5, 6}, MakeRedNoise(1)));
     }},
    {"fill", 0,
     [](int t) {
         return FillTexture(t, {77, 255, 255}, Rect{1, 2, 9, 7}), true;
     }},
    {"reload", Reloadable, [](int t) { return bool(ReloadTexture(t, *files / "other.png")); }},
    {"render to", Renderable,
     [](int t) {
         return DrawOn(t), DrawBox({1, 2, 9, 7}, {77, 255, 255}), true;
     }},
    {"part", DrawnIn2D,
     [](int t) {
         return Show(MakePart(t, Rect{3, 2, 14, 12}));
     }},
};

class TextureKinds : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override {
        platform::gpu::SimulateLossDetection();
        ASSERT_TRUE(OpenGraphics(GetParam()));
        StartFonts(), StartMovies();
        files = &folder;
        const char* text = "uniform sampler2D texture11; void main() { result = texture2D(texture11, uv); }";
        customShader = UsesGpu() ? *MakeShader(ShaderKind::Pixel, text) : 0;
        ASSERT_TRUE(WritePNG(folder / "plain.png", MakeRedNoise(), 1) &&
                    WritePNG(folder / "other.png", MakeRedNoise(1), 1));
        const Image half = MakeImage(Side, Side, [](int x, int) { return x < 7 ? 0xFF00FFFF : 0xFFFFFF00; });
        ASSERT_TRUE(WritePNG(folder / "half.png", ConvertedCopy(half, XRGB32), 1));
        support::RunFfmpeg("-i " + folder / "plain.png" + " -c:v rawvideo -pix_fmt yuv420p " + folder / "film.avi");
        Image cube = MakeRedNoise(0, XRGB32, 3 * Side);  // large enough for six faces
        cube.width = cube.height = Side, cube.pitch = 4 * Side, cube.cubeMap = true;
        ASSERT_TRUE(WriteDDS(folder / "cube.dds", cube));
        std::vector<uint32_t> blocks = {0x20534444, 124, 0x1007, Side, Side};
        blocks.resize(32);
        blocks[19] = 32, blocks[20] = 4, blocks[21] = 0x31545844, blocks[27] = 0x1000;
        for (uint32_t i = 0; i < 16; ++i)
            blocks.insert(blocks.end(), {0x07FFFFFF, (i * 2654435761u & 0x55555555) | 1 << 10});
        support::WriteText(folder / "blocks.dds", {reinterpret_cast<char*>(blocks.data()), blocks.size() * 4});
    }
    void TearDown() override {
        EndMovies(), EndFonts();
        CloseGraphics();
        platform::gpu::SimulateLossDetection(false);
    }
    const support::TemporaryFolder folder;
};
INSTANTIATE_TEST_SUITE_P(, TextureKinds, testing::ValuesIn(AllRenderers), RendererName);

// Runs `call` and returns the screen with the texture's own pixels below it, or an empty image if the call fails.
Image RunAndCapture(int texture, const std::function<bool(int)>& call) {
    const bool succeeded = call(texture);
    SetRenderTarget(BackScreen);
    SetSecondTexture();
    Image actual = ReadScreen({64, 2 * Side});
    const auto texturePixels = ReadTexture(texture);
    if (!succeeded || !texturePixels || !CopyImage(ConvertedCopy(*texturePixels, XRGB32), actual, {0, Side}))
        actual = {};
    ReleaseAllTextures();
    ClearScreen();
    return actual;
}

TEST_P(TextureKinds, TexturesBehaveLikePlainTextures) {
    for (const TextureKind& kind : Kinds) {
        SCOPED_TRACE(kind.name);
        const auto read = ReadTexture(kind.make());
        SetRenderTarget(BackScreen);
        ASSERT_TRUE(read);
        EXPECT_NE(GetPixel(*read, {0, 0}), GetPixel(*read, {5, 5})) << "the texture is blank";
        const bool hasAlpha =
            read->format.HasAlpha() && !(kind.lacks & Filterable);  // OpenGL 2 widens R and RG formats
        const Image pixels = ConvertedCopy(*read, hasAlpha ? ARGB32 : XRGB32);
        const auto compare = [&](const char* name, unsigned needs, const std::function<bool(int)>& call) {
            if (needs & (UsesGpu() ? kind.lacks : kind.lacksInSoftware)) return;
            const Image expected =
                RunAndCapture(*MakeTexture(pixels, {.renderTarget = needs == Renderable}, nullptr), call);
            const Image actual = RunAndCapture(kind.make(), call);
            ASSERT_TRUE(expected && actual) << name;
            const int tolerance = read->format.SameLayout(R5G6B5) ? 10 : 2;           // 5 bits have steps of 8
            const ColorFormat& compared = read->format.SameLayout(R8) ? R8 : XRGB32;  // R8 compares only red
            const auto difference = FindDifference(ConvertedCopy(actual, compared), ConvertedCopy(expected, compared));
            EXPECT_LE(difference.largest, tolerance) << name;
        };
        for (const auto& [name, needs, draw] : Draws)
            compare(name, needs, [draw = draw](int t) { return SetRenderTarget(BackScreen), draw(t), true; });
        for (const auto& [name, needs, call] : Calls) compare(name, needs, call);
    }
}

TEST_P(TextureKinds, SoftwareRendererDoesNotDrawOnOneOrTwoChannelTargets) {
    if (UsesGpu()) return;
    for (const TextureFormat format : {TextureFormat::R8, TextureFormat::RG8}) {
        const int screen = *MakeTexture({Side, Side}, {.format = format, .renderTarget = true});
        const Image before = ConvertedCopy(*ReadTexture(screen), XRGB32);
        SetRenderTarget(screen);
        DrawBox(All, {255, 255, 255});
        DrawText("WM", {});
        DrawTexture(MakePlain(), {});
        DrawStretched(MakePlain(), {0, 0, 9, 9});
        DrawRotated(MakePlain(), {.at = {8, 8}, .angle = 1});
        DrawWithSecondTexture({.texture = MakePlain(), .kind = SecondTexture::CrossFade, .onScreen = true});
        SetSecondTexture();
        ExpectEqual(ConvertedCopy(*ReadTexture(screen), XRGB32), before);
    }
}

TEST_P(TextureKinds, TexturesAreRestoredAfterContextLoss) {
    if (!UsesGpu()) return;
    std::vector<std::tuple<const char*, int, Image>> textures;
    for (const TextureKind& kind : Kinds)
        if (!(kind.lacks & Restorable)) {
            const int texture = kind.make();
            textures.emplace_back(kind.name, texture, ConvertedCopy(*ReadTexture(texture), XRGB32));
        }
    platform::gpu::LoseDevice();
    PresentFrame();
    for (const auto& [name, texture, before] : textures)
        EXPECT_EQ(FindDifference(ConvertedCopy(*ReadTexture(texture), XRGB32), before).largest, 0) << name;
}

// The software renderer takes over, although it can't render to targets with alpha.
TEST_P(TextureKinds, FontsAndTexturesSurviveFallbackToSoftware) {
    if (!UsesGpu()) return;
    const int font = *MakeFont({.size = 30}), layer = *MakeTexture({Side, Side}, {.renderTarget = true});
    const auto isTextVisible = [](int font) {
        ClearScreen();
        const Image empty = ReadScreen();
        DrawText("WM", {}, {.font = font});
        return FindDifference(ReadScreen(), empty).largest > 200;
    };
    EXPECT_TRUE(isTextVisible(font) && isTextVisible(DefaultFont));
    DrawnText icon;  // its texture survives the loss
    ASSERT_TRUE(AddFontImage(font, "#", MakePlain(), {}, Side));
    DrawText("#", {}, {.font = font}, {}, &icon);
    EXPECT_TRUE(icon.Draw({}));
    SelectRenderer(Renderer::Software);
    platform::gpu::LoseDevice();
    PresentFrame();
    ASSERT_FALSE(UsesGpu());
    EXPECT_TRUE(isTextVisible(font));
    EXPECT_TRUE(isTextVisible(DefaultFont));
    EXPECT_FALSE(icon.Draw({})) << "the caller must draw the text again";
    FillTexture(layer, {1, 2, 3, 4});
    EXPECT_EQ(GetPixel(layer, {}), (Color{1, 2, 3, 4}));
}

}  // namespace
}  // namespace library
