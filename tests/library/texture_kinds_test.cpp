// Passes each kind of texture to each function that takes one. The result must match that of a plain texture with the
// same pixels, except where the headers document a difference.
#include <cstdlib>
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
constexpr TextureOptions Canvas = {.format = TextureFormat::XRGB8, .renderTarget = true};
const support::TemporaryFolder* files;
int ownShader;  // samples the first of a material's `customTextures`

// Returns an image in which only red varies, since every format has that channel.
Image Noise(int seed = 0, const ColorFormat& format = XRGB32, int side = Side) {
    const auto pixel = [seed](int x, int y) {
        return uint32_t(x * 7919 + y * 104729 + seed) * 2654435761u | 0xFF00FFFF;
    };
    return ConvertedCopy(MakePicture(side, side, pixel), format);
}
int Plain(int seed = 0) { return *MakeTexture(Noise(seed)); }
int Load(const char* name) { return LoadTexture(*files / name).ValueOr(-1); }
int Written(const TextureOptions& options) {
    const int texture = MakeTexture({Side, Side}, options).ValueOr(-1);
    (void)WriteTexture(texture, {}, Noise());
    return texture;
}
int DrawnOn(const TextureOptions& options) {  // leaves the texture selected as the draw screen
    const int texture = MakeTexture({Side, Side}, options).ValueOr(-1);
    SetRenderTarget(texture);
    DrawImage(Noise(), {});
    return texture;
}

// Capabilities that a call needs and that a kind of texture may lack.
enum Gift : unsigned {
    Seen = 1,      // visible in 2D draws
    SeenIn3D = 2,  // visible on 3D surfaces
    Whole = 4,     // covers its whole image
    Colors = 8,    // accepted by filters
    Target = 16,
    Source = 32,  // restored after the GPU context is lost
    Ready = 64,   // can be reloaded
};

constexpr struct Sort {
    const char* name;
    int (*make)();
    unsigned lacks = Target, lacksInSoftware = lacks;
} Sorts[] = {
    {"movie", [] { return Load("film.avi"); }, 0},
    {"cell of a movie", [] { return (*LoadSheet(*files / "film.avi", {}))[0]; }, 0},
    {"cube map", [] { return Load("cube.dds"); }, Target | Seen | SeenIn3D, Target},
    {"block-compressed", [] { return Load("blocks.dds"); }},
    {"mipmapped", [] { return Written({.format = TextureFormat::XRGB8, .renderTarget = true, .levels = 0}); }, 0},
    {"16 bits", [] { return Written({.format = TextureFormat::R5G6B5, .renderTarget = true}); }, 0},
    {"floats", [] { return Written({.format = TextureFormat::RGBA32F}); }},
    {"R16", [] { return *MakeTexture(Noise(0, SetupChannelFormat(1, 16))); }, Target | Colors},
    {"RG16F", [] { return DrawnOn({.format = TextureFormat::RG16F, .renderTarget = true}); }, Colors | Source},
    {"wipe image", [] { return *LoadWipe(*files / "plain.png"); }, Target | Colors, Target | Colors | Seen},
    {"loading", [] { return InBackground(), Load("plain.png"); }, Target | Ready},
    {"part",
     [] {
         return *MakePart(*MakeTexture(Noise(0, XRGB32, 40), Canvas, nullptr), Rect{8, 4, 24, 20});
     },
     Whole},
    {"split into pieces",
     [] {
         hardware::LimitTextures(9);
         const int texture = Plain();
         hardware::LimitTextures(1 << 30);
         return texture;
     },
     Target | SeenIn3D},
    {"render target", [] { return DrawnOn(Canvas); }, Source},
    {"multisampled", [] { return DrawnOn({.format = TextureFormat::XRGB8, .renderTarget = true, .samples = 4}); },
     Source},
};

// Draws a quad at half size. Smooth draws use the full size instead, so that they don't sample the mipmaps.
void DrawWall(Material material) {
    const float side = material.ink.smooth ? Side : Side / 2 - .25f;
    std::array<Vertex3D, 4> corners;
    for (size_t i = 0; i < 4; ++i)
        corners[i] = {.position = {float(i % 2) * side, float(i / 2) * side, .5f}, .uv = {i % 2, i / 2}};
    DrawVertices3D({.vertices = corners, .primitive = PrimitiveType::TriangleStrip, .pixels = true}, material);
}
void DrawUnder(const SecondTexture& second) {
    SetSecondTexture(second);
    DrawText("WM", {40, 0});
    DrawTexture(Plain(1), {0, 0});
    DrawStretched(Plain(1), {20, 0, 25, 5});
}
bool Show(const Result<int>& texture) {
    const DrawOn screen(BackScreen);
    return texture && (DrawTexture(*texture, {0, 0}, {.opaque = true}), true);
}
bool Filter(int source, const ImageFilter& filter, int second = 0) {
    const int target = Plain(2);
    return FilterTexture(source, target, filter, {.second = second}) && Show(target);
}

// `Draws` run on the back screen. `Calls` run on whichever draw screen the texture's `make` function left selected.
constexpr struct {
    const char* name;
    unsigned needs;
    void (*run)(int texture);
} Draws[] = {
    {"draw", Seen,
     [](int t) {
         DrawTexture(t, {3, 2});
     }},
    {"shrink", Seen,
     [](int t) {
         DrawStretched(t, {0, 0, 5, 5});
     }},
    {"masked", Seen,
     [](int t) {
         EXPECT_TRUE(MakeScreenMask());
         DrawMask(*LoadMask(*files / "half.png"), {}, MaskMode::Replace);
         DrawTexture(t, {0, 0});
         DeleteScreenMask();
     }},
    {"in text", Seen,
     [](int t) {
         EXPECT_TRUE(AddFontImage(DefaultFont, "#", t, {}, Side));
         DrawText("#", {0, 0}, {}, {.blend = Blend::Replace});
     }},
    {"cross-fade", Seen, [](int t) { DrawUnder({.texture = t, .kind = SecondTexture::CrossFade, .ratio = 200}); }},
    {"wipe", Seen,
     [](int t) {
         DrawUnder({t, 128, 255});
     }},
    {"modified wipe", Seen,
     [](int t) {
         SetSecondTexture({t, 128, 255});
         FillTexture(t, {255, 255, 255}, Rect{0, 0, 8, 8});
         DrawTexture(Plain(1), {0, 0});
         EXPECT_NEAR(PixelAt(3, 3) >> 16, GetPixel(Noise(1), {3, 3})->red, 2);
     }},
    {"material", SeenIn3D, [](int t) { DrawWall({.texture = {t}}); }},
    {"nearest-neighbour material", SeenIn3D, [](int t) { DrawWall({.ink = {}, .texture = {t}}); }},
    {"custom shader", SeenIn3D | Whole, [](int t) { DrawWall({.pixelShader = ownShader, .customTextures = {t}}); }},
};
constexpr struct {
    const char* name;
    unsigned needs;
    bool (*run)(int texture);
} Calls[] = {
    {"filter from", Colors, [](int t) { return Filter(t, Invert{}); }},
    {"halve", Colors, [](int t) { return Filter(t, DownScale{}); }},
    {"scale", Colors,
     [](int t) {
         return Filter(t, Bicubic{{5, 5}});
     }},
    {"filter's second texture", Colors, [](int t) { return Filter(Plain(1), BlendOver{BlendType::Difference}, t); }},
    {"filter into", Colors,
     [](int t) {
         return bool(FilterTexture(Plain(1), t, Invert{}, {Rect{0, 0, 9, 9}}));
     }},
    {"filter in place", Colors,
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
         const int copy = Plain(1);
         return CopyTexture(t, {1, 2, 13, 14}, copy, {2, 1}) && Show(copy);
     }},
    {"copy to", 0,
     [](int t) {
         return bool(CopyTexture(Plain(1), {1, 2, 13, 14}, t, {2, 1}));
     }},
    {"copy within", 0,
     [](int t) {
         return bool(CopyTexture(t, {1, 2, 13, 14}, t, {2, 1}));
     }},
    {"write", 0,
     [](int t) {
         return bool(WriteTexture(t, {5, 6}, Noise(1)));
     }},
    {"fill", 0,
     [](int t) {
         return FillTexture(t, {77, 255, 255}, Rect{1, 2, 9, 7}), true;
     }},
    {"reload", Ready, [](int t) { return bool(ReloadTexture(t, *files / "other.png")); }},
    {"render to", Target,
     [](int t) {
         return DrawOn(t), DrawBox({1, 2, 9, 7}, {77, 255, 255}), true;
     }},
    {"part", Seen,
     [](int t) {
         return Show(MakePart(t, Rect{3, 2, 14, 12}));
     }},
};

class TextureKinds : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override {
        platform::gpu::UseFragileDevices();
        ASSERT_TRUE(OpenGraphics(GetParam()));
        StartFonts(), StartMovies();
        files = &folder;
        const char* text = "uniform sampler2D texture11; void main() { result = texture2D(texture11, uv); }";
        ownShader = UsesGpu() ? *MakeShader(ShaderKind::Pixel, text) : 0;
        ASSERT_TRUE(WritePNG(folder / "plain.png", Noise(), 1) && WritePNG(folder / "other.png", Noise(1), 1));
        const Image half = MakePicture(Side, Side, [](int x, int) { return x < 7 ? 0xFF00FFFF : 0xFFFFFF00; });
        ASSERT_TRUE(WritePNG(folder / "half.png", ConvertedCopy(half, XRGB32), 1));
        support::RunFfmpeg("-i " + folder / "plain.png" + " -c:v rawvideo -pix_fmt yuv420p " + folder / "film.avi");
        Image cube = Noise(0, XRGB32, 3 * Side);  // large enough for six faces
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
        platform::gpu::UseFragileDevices(false);
    }
    const support::TemporaryFolder folder;
};
INSTANTIATE_TEST_SUITE_P(, TextureKinds, testing::ValuesIn(AllWays), NameOfWay);

// Runs `call` and returns the screen with the texture's own pixels below it, or an empty image if the call fails.
Image Outcome(int texture, const std::function<bool(int)>& call) {
    const bool done = call(texture);
    SetRenderTarget(BackScreen);
    SetSecondTexture();
    Image seen = ReadScreen({64, 2 * Side});
    const auto own = ReadTexture(texture);
    if (!done || !own || !CopyImage(ConvertedCopy(*own, XRGB32), seen, {0, Side})) seen = {};
    ReleaseAllTextures();
    ClearScreen();
    return seen;
}

// Returns the largest difference in any colour channel, or only in red.
int FindDifference(const ImageView& a, const ImageView& b, bool onlyRed = false) {
    int most = 0;
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < a.width; ++x)
            for (int i = onlyRed ? 2 : 0; i < 3; ++i) most = std::max(most, std::abs(a.At(x, y)[i] - b.At(x, y)[i]));
    return most;
}

TEST_P(TextureKinds, TexturesBehaveLikePlainTextures) {
    for (const Sort& sort : Sorts) {
        SCOPED_TRACE(sort.name);
        const auto read = ReadTexture(sort.make());
        SetRenderTarget(BackScreen);
        ASSERT_TRUE(read);
        EXPECT_NE(GetPixel(*read, {0, 0}), GetPixel(*read, {5, 5})) << "the texture is blank";
        const bool alpha = read->format.HasAlpha() && !(sort.lacks & Colors);  // OpenGL 2 widens R and RG formats
        const Image pixels = ConvertedCopy(*read, alpha ? ARGB32 : XRGB32);
        const auto compare = [&](const char* name, unsigned needs, const std::function<bool(int)>& call) {
            if (needs & (UsesGpu() ? sort.lacks : sort.lacksInSoftware)) return;
            const Image wanted = Outcome(*MakeTexture(pixels, {.renderTarget = needs == Target}, nullptr), call);
            const Image seen = Outcome(sort.make(), call);
            ASSERT_TRUE(wanted && seen) << name;
            const int most = read->format.SameLayout(R5G6B5) ? 10 : 2;  // 5 bits have steps of 8
            EXPECT_LE(FindDifference(seen, wanted, read->format.SameLayout(R8)), most) << name;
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
        DrawTexture(Plain(), {});
        DrawStretched(Plain(), {0, 0, 9, 9});
        DrawRotated(Plain(), {.at = {8, 8}, .angle = 1});
        DrawUnder({.texture = Plain(), .kind = SecondTexture::CrossFade, .onScreen = true});
        SetSecondTexture();
        EXPECT_EQ(FindDifference(ConvertedCopy(*ReadTexture(screen), XRGB32), before), 0);
    }
}

TEST_P(TextureKinds, TexturesAreRestoredAfterContextLoss) {
    if (!UsesGpu()) return;
    std::vector<std::tuple<const char*, int, Image>> all;
    for (const Sort& sort : Sorts)
        if (!(sort.lacks & Source)) {
            const int texture = sort.make();
            all.emplace_back(sort.name, texture, ConvertedCopy(*ReadTexture(texture), XRGB32));
        }
    platform::gpu::LoseDevice();
    PresentFrame();
    for (const auto& [name, texture, before] : all)
        EXPECT_EQ(FindDifference(ConvertedCopy(*ReadTexture(texture), XRGB32), before), 0) << name;
}

// The software renderer takes over, although it can't render to targets with alpha.
TEST_P(TextureKinds, FontsAndTexturesSurviveFallbackToSoftware) {
    if (!UsesGpu()) return;
    const int font = *MakeFont({.size = 30}), layer = *MakeTexture({Side, Side}, {.renderTarget = true});
    const auto isSeen = [](int font) {
        ClearScreen();
        const Image empty = ReadScreen();
        DrawText("WM", {}, {.font = font});
        return FindDifference(ReadScreen(), empty) > 200;
    };
    EXPECT_TRUE(isSeen(font) && isSeen(DefaultFont));
    DrawnText icon;  // its texture survives the loss
    ASSERT_TRUE(AddFontImage(font, "#", Plain(), {}, Side));
    DrawText("#", {}, {.font = font}, {}, &icon);
    EXPECT_TRUE(icon.Draw({}));
    SelectRenderer(Renderer::Software);
    platform::gpu::LoseDevice();
    PresentFrame();
    ASSERT_FALSE(UsesGpu());
    EXPECT_TRUE(isSeen(font));
    EXPECT_TRUE(isSeen(DefaultFont));
    EXPECT_FALSE(icon.Draw({})) << "the caller must draw the text again";
    FillTexture(layer, {1, 2, 3, 4});
    EXPECT_EQ(GetPixel(layer, {}), (Color{1, 2, 3, 4}));
}

}  // namespace
}  // namespace library
