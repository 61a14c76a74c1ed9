// Loses the GPU context between two frames. The next frame must look as if nothing had happened, except that anything
// rendered to textures is lost.
#include "graphics_test.h"
#include "library/graphics/draw_3d.h"
#include "library/graphics/filters.h"
#include "library/graphics/masks.h"
#include "library/graphics/shaders.h"
#include "library/image/image_file.h"
#include "platform/gpu/recording_device.h"
#include "tests/support/support.h"

using namespace library;

namespace {

class LostDevice : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override {
        platform::gpu::SimulateLossDetection();
        ASSERT_TRUE(OpenGraphics(GetParam()));
    }
    void TearDown() override {
        CloseGraphics();
        platform::gpu::SimulateLossDetection(false);
    }
};
INSTANTIATE_TEST_SUITE_P(, LostDevice, testing::Values(Renderer::OpenGL2, Renderer::OpenGL3),
                         [](const auto& info) { return info.param == Renderer::OpenGL2 ? "OpenGL2" : "OpenGL3"; });

}  // namespace

TEST_P(LostDevice, TexturesOfEveryOriginAreRestored) {
    support::TemporaryFolder folder;
    EXPECT_TRUE(WriteBMP(folder / "picture.bmp", MakeImage(60, 40, Noise)));
    EXPECT_TRUE(WriteBMP(folder / "other.bmp", MakeImage(60, 40, [](int x, int y) { return Noise(y, x + 9); })));
    EXPECT_TRUE(WriteBMP(folder / "wipe.bmp",
                         MakeImage(60, 40, [](int x, int) { return 0xFF000000 | uint32_t(x * 4) * 0x010101; })));
    const std::string bytes = support::ReadText(folder / "picture.bmp");
    const int file = LoadTexture(folder / "picture.bmp").ValueOr(-1),
              memory = LoadTexture(support::Bytes(bytes)).ValueOr(-1), generated = MakeTexture(600, 20, Noise),
              wipe = LoadWipe(folder / "wipe.bmp").ValueOr(-1);
    const auto cells = LoadSheet(folder / "picture.bmp", {.columns = 3, .rows = 2});
    ASSERT_TRUE(cells);
    const int part = MakePart(generated, {500, 5, 560, 15}).ValueOr(-1),
              reloaded = LoadTexture(folder / "picture.bmp").ValueOr(-1);
    EXPECT_TRUE(ReloadTexture(reloaded, folder / "other.bmp"));
    const int written = MakeTexture(Size{60, 40}).ValueOr(-1);
    EXPECT_TRUE(WriteTexture(written, {}, MakeImage(99, 50, Noise), Rect{20, 3, 80, 43}));
    const int canvas = MakeTexture(Size{30, 30}, {.format = TextureFormat::XRGB8, .renderTarget = true}).ValueOr(-1);
    int canvasLost = 0, fileLost = 0;
    SetLostFlag(canvas, &canvasLost);
    SetLostFlag(file, &fileLost);
    EXPECT_TRUE(MakeScreenMask());
    SetMasked(false);

    const auto draw = [&] {
        ClearScreen();
        DrawTexture(file, {0, 0});
        DrawTexture(memory, {60, 0});
        DrawTexture((*cells)[4], {130, 0});
        DrawTexture(part, {0, 45});
        DrawTexture(reloaded, {60, 45});
        DrawTexture(written, {100, 50});
        SetSecondTexture({wipe, 100, 64});
        DrawTexture(file, {0, 80});
        SetSecondTexture();
        DrawBox({100, 90, 120, 110}, {200, 10, 50});
        return ReadScreen();
    };
    const Image before = draw();
    static int restored;
    restored = 0;
    SetGraphicsRestoreCallback([] { ++restored; });
    PresentFrame();
    SetDrawArea({0, 0, Width - 1, Height});
    platform::gpu::LoseDevice();
    DrawTexture(file, {0, 0});  // has no effect
    PresentFrame();
    SetGraphicsRestoreCallback(nullptr);
    EXPECT_EQ(restored, 1);
    EXPECT_EQ(GetRenderer(), GetParam());
    EXPECT_EQ(GetDrawSettings().area, (Rect{0, 0, Width - 1, Height}));
    SetDrawArea({0, 0, Width, Height});
    EXPECT_EQ(canvasLost, 1);
    EXPECT_EQ(fileLost, 0);
    ExpectEqual(draw(), before);
    PresentFrame();
    SetLostFlag(canvas, nullptr);
    SetLostFlag(file, nullptr);
}

// Switching away from the front screen presents it, which detects the loss.
TEST_P(LostDevice, RestoreCallbackCanDeleteTheNextDrawScreen) {
    static int canvas;
    canvas = *MakeTexture(Size{30, 30}, {.renderTarget = true});
    SetGraphicsRestoreCallback([] { DeleteHandle(canvas); });
    SetRenderTarget(FrontScreen);
    platform::gpu::LoseDevice();
    SetRenderTarget(canvas);
    SetGraphicsRestoreCallback(nullptr);
    EXPECT_TRUE(GetDrawSettings().area.IsEmpty());
}

// Modified textures are restored with their original pixels.
TEST_P(LostDevice, SetsTheLostFlagOfModifiedTextures) {
    using Change = void (*)(int texture);
    const Change changes[] = {
        [](int t) {
            FillTexture(t, {1, 2, 3});
        },
        [](int t) {
            EXPECT_TRUE(WriteTexture(t, {1, 1}, MakeImage(2, 2, Noise)));
        },
        [](int t) {
            EXPECT_TRUE(CopyTexture(BackScreen, {0, 0, 2, 2}, t));
        },
        [](int t) { EXPECT_TRUE(FilterTexture(t, Invert{})); },
        [](int t) { DrawOn{t}, ClearScreen(); },
        [](int t) {
            const DrawOn first(*MakeTexture(Size{4, 4}, {.renderTarget = true}));
            EXPECT_TRUE(BindRenderTarget(1, t));
            const int shader = *MakeShader(ShaderKind::Pixel, "void main() { result = result1 = vec4(1.0); }");
            DrawVertices3D({.vertices = std::array<Vertex3D, 3>{}}, {.pixelShader = shader});
        },
    };
    static std::array<int, std::size(changes)> lostFlags;
    for (size_t i = 0; i < lostFlags.size(); ++i) {
        const int texture = *MakeTexture(MakeImage(4, 4, Noise), {.renderTarget = true}, nullptr);
        SetLostFlag(texture, &lostFlags[i]);
        changes[i](texture);
    }
    for (const int expected : {1, 0}) {  // the second loss has no changes left to discard
        platform::gpu::LoseDevice();
        PresentFrame();
        for (size_t i = 0; i < lostFlags.size(); ++i) EXPECT_EQ(std::exchange(lostFlags[i], 0), expected) << i;
    }
}

// A texture that was completely overwritten is restored with its new pixels instead of the file's.
TEST_P(LostDevice, FloatsMipmapsAndCubeMapFacesAreRestored) {
    const support::TemporaryFolder folder;
    Image sky = MakeImage(4, 4, SetupChannelFormat(4, 32, true), 5 * 6 * 4 * 4 * 16);
    auto* values = reinterpret_cast<float*>(sky.pixels);
    for (int i = 0; i < 6 * (16 + 4 + 1) * 4; ++i) values[i] = float(i);
    sky.mipMapCount = 3;
    ASSERT_TRUE(WriteDDS(folder / "flat.dds", sky));
    sky.cubeMap = true;
    ASSERT_TRUE(WriteDDS(folder / "cube.dds", sky));
    const int flat = *LoadTexture(folder / "flat.dds"), cube = *LoadTexture(folder / "cube.dds"),
              other = *LoadTexture(folder / "flat.dds");
    EXPECT_TRUE(WriteTexture(other, {}, MakeImage(4, 4, Noise)));
    PresentFrame();
    platform::gpu::LoseDevice();
    PresentFrame();
    for (const auto& [texture, name] : {std::pair(flat, "flat.dds"), {cube, "cube.dds"}}) {
        ASSERT_TRUE(SaveTexture(texture, folder / "again.dds", {.kind = ImageEncoding::Dds}));
        EXPECT_EQ(support::ReadText(folder / "again.dds"), support::ReadText(folder / name)) << name;
    }
    EXPECT_EQ(GetPixel(other, {2, 3}), FromARGB(Noise(2, 3)));
}

TEST_P(LostDevice, BuffersAndShadersAreRestored) {
    std::vector<Vertex3D> corners(4);
    for (size_t i = 0; i < 4; ++i)
        corners[i] = {.position = {i % 2 ? 120.f : 40, i < 2 ? 90.f : 30, 0}, .normal = {0, 0, -1}};
    const std::vector<uint32_t> indexValues = {0, 1, 2, 2, 1, 3};
    const int vertices = MakeVertexBuffer(4).ValueOr(-1), indices = MakeIndexBuffer(6).ValueOr(-1);
    EXPECT_TRUE(WriteVertices(vertices, 0, corners));
    EXPECT_TRUE(WriteIndices(indices, 0, indexValues));
    const int shader =
        MakeShader(ShaderKind::Pixel, "CONSTANTS3(1); void main() { result = constants3[0]; }").ValueOr(-1);
    const int constants = MakeShaderConstants(16).ValueOr(-1);
    const std::array<float, 4> color = {.2f, .4f, .6f, 1};
    EXPECT_TRUE(WriteShaderConstants(constants, 0, std::as_bytes(std::span(color))));
    const auto draw = [&] {
        ClearScreen();
        DrawVertices3D({.vertexBuffer = vertices, .indexBuffer = indices, .count = 3});
        DrawVertices3D({.vertexBuffer = vertices, .indexBuffer = indices, .first = 3},
                       {.pixelShader = shader, .customConstants = {constants}});
        return std::pair(PixelAt(50, 40), PixelAt(110, 80));
    };
    const auto before = draw();
    EXPECT_NE(before.first, 0);
    EXPECT_EQ(before.second, 0x336699);
    PresentFrame();
    platform::gpu::LoseDevice();
    PresentFrame();
    EXPECT_EQ(draw(), before);
}
