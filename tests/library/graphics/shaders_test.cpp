#include "library/graphics/shaders.h"

#include <vector>

#include "graphics_test.h"
#include "library/core/background.h"
#include "library/graphics/draw_3d.h"
#include "platform/gpu/recording_device.h"
#include "tests/support/support.h"

namespace library {
namespace {

void DrawFullScreenQuad(const Material& material) {
    auto corners = MakeFullScreenQuad();
    for (Vertex3D& corner : corners) corner.custom = {0, 0, .2f, 0};
    DrawVertices3D({.vertices = corners, .primitive = PrimitiveType::TriangleStrip}, material);
}

class Shaders : public DeviceTest {};
INSTANTIATE_TEST_SUITE_P(, Shaders, GpuRenderers, RendererName);

TEST_P(Shaders, WriteToMultipleRenderTargets) {
    const int normals = *MakeTexture({Width, Height}, {.format = TextureFormat::XRGB8, .renderTarget = true});
    const int small = *MakeTexture({Width / 2, Height}, {.renderTarget = true});
    EXPECT_FALSE(BindRenderTarget(1, small));
    EXPECT_FALSE(BindRenderTarget(8, normals));
    const int wide = *MakeTexture({2 * Width, 2 * Height}, {.renderTarget = true, .levels = 2});
    const int right = *MakePart(wide, Rect{Width, 0, 2 * Width, Height});
    EXPECT_FALSE(BindRenderTarget(1, right));
    EXPECT_TRUE(BindRenderTarget(1, right, 0, 1)) << "a mipmap level is always drawn on as a whole";
    ASSERT_TRUE(BindRenderTarget(1, normals));
    FillTexture(normals, {255, 255, 255});
    ClearArea({0, 0, Width, 50});
    EXPECT_EQ(GetPixel(normals, {9, 49})->red, 0) << "all bound targets are cleared";
    EXPECT_EQ(GetPixel(normals, {9, 50})->red, 255);
    const InBackground here;
    const int pixelShader = *MakeShader(ShaderKind::Pixel, R"(
        uniform sampler2D texture12;
        CONSTANTS3(2);
        void main() {
            result = finish(baseColor() * constants3[1] + vec4(0.0, custom.g, customColor.b, 0.0) + texture2D(texture12, uv));
            result1 = vec4(normalize(normal) * 0.5 + 0.5, 1.0);
        })");
    const int vertexShader =
        *MakeShader(ShaderKind::Vertex, "void main() { writeVertex(vertexPosition + vec3(80.0, 0.0, 0.0)); }");
    const int constants = *MakeShaderConstants(32);
    const std::array<float, 4> half = {.5f, .5f, .5f, 1};
    EXPECT_TRUE(WriteShaderConstants(constants, 16, std::as_bytes(std::span(half))));
    EXPECT_FALSE(WriteShaderConstants(constants, 20, std::as_bytes(std::span(half))));
    const int image = MakeTexture(2, 2, [](int, int) { return 0xFFFF0000; });
    const int red = MakeTexture(2, 2, [](int, int) { return 0xFF330000; });
    DrawFullScreenQuad({.texture = {image},
                        .vertexShader = vertexShader,
                        .pixelShader = pixelShader,
                        .customTextures = {0, red},
                        .customConstants = {constants},
                        .custom = {0, .4f, 0, 0}});
    EXPECT_EQ(PixelAt(100, 60), 0xB36633);
    EXPECT_EQ(PixelAt(70, 60), 0);  // the vertex shader has moved the quad
    SetRenderTarget(normals);
    EXPECT_EQ(PixelAt(100, 60), 0x808000);
    // A draw without a custom shader leaves the additional render target unchanged.
    SetRenderTarget(BackScreen);
    DrawFullScreenQuad({.kind = Material::Unlit, .diffuse = {1, 1, 1, 1}});
    SetRenderTarget(normals);
    EXPECT_EQ(PixelAt(100, 60), 0x808000);
}

TEST_P(Shaders, WriteToASlotAfterAnEmptyOne) {
    const int second = *MakeTexture({Width, Height}, {.format = TextureFormat::XRGB8, .renderTarget = true});
    ASSERT_TRUE(BindRenderTarget(2, second));
    DrawFullScreenQuad({.pixelShader = *MakeShader(ShaderKind::Pixel, R"(
        void main() { result = result1 = vec4(1.0); result2 = vec4(0.0, 1.0, 0.0, 1.0); })")});
    EXPECT_EQ(PixelAt(80, 60), 0xFFFFFF);
    SetRenderTarget(second);
    EXPECT_EQ(PixelAt(80, 60), 0x00FF00);
}

// The GPU would write arbitrary colours to a target that the shader has no output for.
TEST_P(Shaders, LeaveTargetsUnchangedThatTheyDoNotWriteTo) {
    const int shader = *MakeShader(ShaderKind::Pixel, "void main() { result = vec4(1.0, 0.0, 0.0, 1.0); }");
    for (int i = 0; i < 8; ++i) {
        const TextureFormat format = i % 2 ? TextureFormat::XRGB8 : TextureFormat::RGBA16F;
        const int extra = *MakeTexture({Width, Height}, {.format = format, .renderTarget = true});
        FillTexture(extra, {0, 255, 0});
        ASSERT_TRUE(BindRenderTarget(1 + i / 4, extra));
        DrawFullScreenQuad({.pixelShader = shader});
        EXPECT_EQ(GetPixel(extra, {80, 60}), (Color{0, 255, 0})) << i;
    }
    EXPECT_EQ(PixelAt(80, 60), 0xFF0000);
}

TEST_P(Shaders, SampleCubeMapFaces) {
    EXPECT_FALSE(MakeTexture({8, 9}, {.cube = true}));
    const int cube = *MakeTexture({8, 8}, {.format = TextureFormat::XRGB8, .cube = true});
    EXPECT_FALSE(BindRenderTarget(0, cube, 6));
    EXPECT_FALSE(BindRenderTarget(0, cube, 0, 1));
    const Color colors[] = {{255, 0, 0}, {0, 255, 0}, {0, 0, 255}, {255, 255, 0}, {255, 0, 255}, {0, 255, 255}};
    {
        const DrawOn before(BackScreen);
        for (int face = 0; face < 6; ++face) {
            ASSERT_TRUE(BindRenderTarget(0, cube, face));
            DrawBox({0, 0, 8, 8}, colors[face]);
            EXPECT_EQ(GetPixel(cube, {1, 1}), colors[face]);
        }
    }
    EXPECT_EQ(GetDrawSettings().face, 0);
    const int other = *MakeTexture({8, 8}, {.cube = true}), corner = *MakePart(other, Rect{4, 4, 8, 8});
    ASSERT_TRUE(BindRenderTarget(0, corner, 3));
    DrawBox({0, 0, 4, 4}, colors[3]);
    EXPECT_EQ(GetPixel(corner, {1, 1}), colors[3]);
    SetRenderTarget(BackScreen);
    const int shader = *MakeShader(ShaderKind::Pixel, R"(
        uniform samplerCube texture11;
        void main() { result = textureCube(texture11, custom.rgb); })");
    // Also load the cube map from files, uncompressed and block-compressed. The colour key must not apply to it.
    UseKeyColor(true);
    const support::TemporaryFolder folder;
    ASSERT_TRUE(SaveTexture(cube, folder / "cube.dds", {.kind = ImageEncoding::Dds}));
    std::vector<uint32_t> blocks = {0x20534444, 124, 0x1007, 4, 4};
    blocks.resize(32);
    blocks[19] = 32, blocks[20] = 4, blocks[21] = 0x31545844, blocks[27] = 0x1000, blocks[28] = 0xFE00;
    for (const uint32_t color : {0xF800, 0x07E0, 0x001F, 0xFFE0, 0xF81F, 0x07FF})
        blocks.insert(blocks.end(), {color, 0u});
    const ColorF directions[] = {{1}, {-1}, {0, 1}, {0, -1}, {0, 0, 1}, {0, 0, -1}};
    for (const int texture : {cube, *LoadTexture(folder / "cube.dds"), *LoadTexture(std::as_bytes(std::span(blocks)))})
        for (size_t face = 0; face < 6; ++face) {
            DrawFullScreenQuad({.pixelShader = shader, .customTextures = {texture}, .custom = directions[face]});
            EXPECT_EQ(PixelAt(80, 60), ToARGB(colors[face]) & 0xFFFFFF) << face << " of " << texture;
        }
    DrawTexture(cube, {0, 0});  // draws nothing
    SetSecondTexture({.texture = cube, .kind = SecondTexture::CrossFade, .ratio = 128});
    DrawTexture(MakeTexture(8, 8, [](int, int) { return 0xFFFFFFFF; }), {0, 0});  // also draws nothing
    EXPECT_EQ(PixelAt(4, 4), PixelAt(80, 60));
}

// A mipmap level that you render to keeps its contents until the full-size image changes.
TEST_P(Shaders, MipmapLevelsCanBeRenderedTo) {
    const int texture = *MakeTexture({64, 64}, {.format = TextureFormat::XRGB8, .renderTarget = true, .levels = 3});
    EXPECT_FALSE(BindRenderTarget(0, texture, 0, 3));
    const auto colorAtHalfSize = [texture] {
        const DrawOn screen(BackScreen);
        DrawStretched(texture, {0, 0, 32, 32}, {.smooth = true});
        return PixelAt(16, 16);
    };
    ASSERT_TRUE(BindRenderTarget(0, texture, 0, 1));
    EXPECT_EQ(GetDrawSettings().area, (Rect{0, 0, 32, 32}));
    DrawBox({0, 0, 64, 64}, {0, 255, 0});
    EXPECT_EQ(colorAtHalfSize(), 0x00FF00);
    EXPECT_EQ(GetDrawSettings().level, 1);
    const int copy = *MakeTexture({8, 8});
    EXPECT_TRUE(CopyTexture(texture, {24, 24, 32, 32}, copy));
    EXPECT_EQ(GetPixel(copy, {7, 7}), (Color{0, 255, 0}));
    SetRenderTarget(texture);
    DrawFullScreenQuad({.kind = Material::Unlit, .diffuse = {1, 0, 0, 1}});
    EXPECT_EQ(colorAtHalfSize(), 0xFF0000);
    DrawBox({0, 0, 64, 64}, {0, 0, 255});
    SetRenderTarget(BackScreen);
    const char* sampleLastLevel =
        "uniform sampler2D texture11; void main() { result = texture2D(texture11, uv, 9.0); }";
    DrawFullScreenQuad({.pixelShader = *MakeShader(ShaderKind::Pixel, sampleLastLevel), .customTextures = {texture}});
    EXPECT_EQ(PixelAt(80, 60), 0x0000FF);
}

// Textures and constants must not carry over from the previous material.
TEST_P(Shaders, ReadZerosFromUnsetInputs) {
    const int shader = *MakeShader(ShaderKind::Pixel, R"(
        uniform sampler2D texture11;
        CONSTANTS3(2);
        void main() { result = vec4(constants3[0].r, constants3[1].g, texture2D(texture11, uv).b, 1.0); })");
    const int blue = MakeTexture(2, 2, [](int, int) { return 0xFF0000FF; });
    const int whole = *MakeShaderConstants(32), half = *MakeShaderConstants(16);
    const std::array<float, 8> ones = {1, 1, 1, 1, 1, 1, 1, 1};
    EXPECT_TRUE(WriteShaderConstants(whole, 0, std::as_bytes(std::span(ones))));
    EXPECT_TRUE(WriteShaderConstants(half, 0, std::as_bytes(std::span(ones).first(4))));
    const struct {
        int texture, constants;
        uint32_t expected;
    } cases[] = {{blue, whole, 0xFFFFFF}, {0, half, 0xFF0000}, {blue, whole, 0xFFFFFF}, {}};
    for (const auto& c : cases) {
        DrawFullScreenQuad({.pixelShader = shader, .customTextures = {c.texture}, .customConstants = {c.constants}});
        EXPECT_EQ(PixelAt(80, 60), c.expected) << &c - cases;
    }
}

TEST_P(Shaders, DoNotSampleTheCurrentRenderTargets) {
    const int samplingShader = *MakeShader(ShaderKind::Pixel, R"(
        uniform sampler2D texture11;
        void main() { result = result1 = vec4(1.0, 0.0, texture2D(texture11, uv).b, 1.0); })");
    const auto draw = [](const Material& material, int sampled) {
        const int screen = GetDrawSettings().screen;
        SetRenderTarget(sampled), DrawBox({0, 0, Width, Height}, {0, 0, 255});
        SetRenderTarget(screen), DrawFullScreenQuad(material);
        return PixelAt(80, 60);
    };
    TextureOptions options = {.format = TextureFormat::XRGB8, .renderTarget = true};
    const int extra = *MakeTexture({Width, Height}, options);
    EXPECT_TRUE(BindRenderTarget(1, extra));
    EXPECT_EQ(draw({.pixelShader = samplingShader, .customTextures = {extra}}, extra), 0xFF0000);
    for (const int samples : {1, 4}) {
        options.samples = samples;
        const int screen = *MakeTexture({Width, Height}, options);
        SetRenderTarget(screen);
        EXPECT_EQ(draw({.pixelShader = samplingShader, .customTextures = {screen}}, screen), 0xFF0000) << samples;
        EXPECT_EQ(draw({.kind = Material::Unlit, .diffuse = {1, 0, 0, 1}, .texture = {screen}}, screen), 0xFF0000);
        EXPECT_EQ(bool(BindRenderTarget(1, extra)), samples == 1);
    }
}

TEST_P(Shaders, BindingAnInvalidTargetKeepsTheCurrentOne) {
    const int screen = *MakeTexture({Width, Height}, {.renderTarget = true}),
              deleted = *MakeTexture({8, 8}, {.renderTarget = true});
    DeleteHandle(deleted);
    ASSERT_TRUE(BindRenderTarget(0, screen));
    for (const int invalid : {MakeTexture(8, 8, [](int, int) { return 0u; }), GetDefaultLight(), deleted, 0, -1}) {
        EXPECT_FALSE(BindRenderTarget(0, invalid)) << invalid;
        EXPECT_EQ(GetDrawSettings().screen, screen);
    }
    EXPECT_FALSE(BindRenderTarget(1, BackScreen));
    EXPECT_TRUE(BindRenderTarget(0, BackScreen));
    EXPECT_EQ(GetDrawSettings().screen, BackScreen);
}

// Handle values wrap around: the 256th shader in a slot gets the same handle as the first.
TEST_P(Shaders, ReusedHandleRunsTheNewShader) {
    const int red = *MakeShader(ShaderKind::Pixel, "void main() { result = vec4(1.0, 0.0, 0.0, 1.0); }");
    DrawFullScreenQuad({.pixelShader = red});
    EXPECT_EQ(PixelAt(80, 60), 0xFF0000);
    DeleteHandle(red);
    for (int i = 0; i < 254; ++i) DeleteHandle(AllocateHandle(HandleType::Shader));
    const int green = *MakeShader(ShaderKind::Pixel, "void main() { result = vec4(0.0, 1.0, 0.0, 1.0); }");
    ASSERT_EQ(green, red);
    DrawFullScreenQuad({.pixelShader = green});
    EXPECT_EQ(PixelAt(80, 60), 0x00FF00);
}

// Deleting either of a program's two custom shaders destroys the program.
TEST(ShaderPrograms, AreDestroyedWithTheirShaders) {
    platform::gpu::UseRecordingDevice();
    ASSERT_TRUE(OpenGraphics(Renderer::OpenGL3));
    const auto count = [] { return platform::gpu::GetRecordingDevice()->CountPrograms(); };
    const int before = count();
    for (int i = 0; i < 300; ++i) {
        const int vertexShader = *MakeShader(ShaderKind::Vertex, "void main() { writeVertex(vertexPosition); }");
        const int pixelShader = *MakeShader(ShaderKind::Pixel, "void main() { result = vec4(1.0); }");
        DrawFullScreenQuad({.vertexShader = vertexShader});
        DrawFullScreenQuad({.pixelShader = pixelShader});
        DrawFullScreenQuad({.vertexShader = vertexShader, .pixelShader = pixelShader});
        ASSERT_EQ(count(), before + 3);
        DeleteHandle(i % 2 ? vertexShader : pixelShader);
        ASSERT_EQ(count(), before + 1);
        DeleteHandle(i % 2 ? pixelShader : vertexShader);
        ASSERT_EQ(count(), before);
    }
    CloseGraphics();
    platform::gpu::UseRecordingDevice(false);
}

TEST_P(Shaders, CompileErrorsIncludeTheLineNumber) {
    const auto made = MakeShader(ShaderKind::Pixel, "void main() {\n    result = vec4(1.0);\n    result = wrong;\n}");
    ASSERT_FALSE(made);
    EXPECT_NE(made.GetError().text.find("0:3("), std::string::npos) << made.GetError().text;
    EXPECT_FALSE(MakeShader(ShaderKind(2), "void main() {}"));
    EXPECT_FALSE(MakeShaderConstants(20));
}

}  // namespace
}  // namespace library
