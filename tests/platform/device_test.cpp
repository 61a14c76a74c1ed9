#include "platform/gpu/device.h"

#include <epoxy/gl.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "platform/gpu/recording_device.h"
#include "platform/window.h"

using namespace platform;
using namespace platform::gpu;

namespace {

constexpr uint32_t Black = 0xFF000000, Red = 0xFFFF0000, Green = 0xFF00FF00, Blue = 0xFF0000FF, White = 0xFFFFFFFF;

struct Vertex {
    float x, y, z;
    uint32_t color;
    float u, v;
};
const VertexLayout Layout = {sizeof(Vertex),
                             {{AttributeType::Float3, 0}, {AttributeType::Color, 12}, {AttributeType::Float2, 16}}};
// Each instance is drawn one pixel further to the right.
const char* const VertexSource = R"(
attribute vec3 input0;
attribute vec4 input1;
attribute vec2 input2;
FLAT varying vec4 tint;
LINEAR varying vec2 uv;
void main() {
    tint = input1;
    uv = input2;
    gl_Position = vec4(input0 + vec3(float(instanceIndex) * 0.25, 0.0, 0.0), 1.0);
})";
const char* const FragmentSource = R"(
FLAT varying vec4 tint;
LINEAR varying vec2 uv;
uniform sampler2D texture0;
CONSTANTS3(2);
void main() { result = texture2D(texture0, uv) * tint + constants3[1]; })";

std::vector<Vertex> Quad(float left, float top, float right, float bottom, float z, uint32_t color) {
    return {{left, top, z, color, 0, 0},
            {right, top, z, color, 1, 0},
            {left, bottom, z, color, 0, 1},
            {right, bottom, z, color, 1, 1}};
}

// A headless device with an 8 x 8 render target. Its shader program multiplies a texture by the vertex colour.
class GlDevice : public testing::TestWithParam<bool> {
protected:
    void SetUp() override {
        UseHiddenDisplay();
        window = Window::Open({.title = "device", .width = 64, .height = 48});
        ASSERT_TRUE(window);
        device = OpenDevice(*window, GetParam());
        ASSERT_TRUE(device);
        target = device->CreateTexture({.width = 8, .height = 8, .usage = Sampled | Target});
        ASSERT_TRUE(target) << device->messages;
        device->Clear({target.get()}, {0, 0, 0, 1});
        device->SetTargets(std::vector<Surface>{{target.get()}});
        device->SetViewport({0, 0, 8, 8});
        program = device->CreateProgram(VertexSource, FragmentSource);
        ASSERT_TRUE(program) << device->messages;
        device->SetProgram(program.get());
        constants = device->CreateBuffer(32);
        SetAddedColor({});
        device->SetConstants(3, constants.get());
        white = device->CreateTexture({.width = 1, .height = 1});
        device->Upload({white.get()}, {0, 0, 1, 1}, &White, 4);
        device->SetTexture(0, white.get());
    }
    void TearDown() override {
        device.reset();
        window.reset();
        UseHiddenDisplay(false);
    }

    void SetAddedColor(const std::array<float, 4>& color) {
        device->UpdateBuffer(*constants, 16, std::as_bytes(std::span(color)));
    }
    void SetVertices(std::span<const Vertex> vertexData) {
        vertices = device->CreateBuffer(vertexData.size_bytes(), std::as_bytes(vertexData));
        device->SetVertexBuffer(vertices.get(), Layout);
    }
    std::vector<uint32_t> ReadPixels(Texture& texture) {
        std::vector<uint32_t> pixels(size_t(texture.desc.width * texture.desc.height));
        EXPECT_TRUE(device->Read({&texture}, {0, 0, texture.desc.width, texture.desc.height}, pixels.data(),
                                 texture.desc.width * 4));
        return pixels;
    }

    std::unique_ptr<Window> window;
    std::unique_ptr<Device> device;
    std::shared_ptr<Texture> target, white;
    std::shared_ptr<Program> program;
    std::shared_ptr<Buffer> constants, vertices;
};

INSTANTIATE_TEST_SUITE_P(, GlDevice, testing::Bool(),
                         [](const auto& info) { return info.param ? "OpenGL2" : "OpenGL3"; });

}  // namespace

TEST_P(GlDevice, KeepsTheTopRowFirst) {
    const uint32_t image[4] = {Red, Green, Blue, White};
    auto texture = device->CreateTexture({.width = 2, .height = 2});
    device->Upload({texture.get()}, {0, 0, 2, 2}, image, 8);
    EXPECT_EQ(ReadPixels(*texture), std::vector<uint32_t>(image, image + 4));

    device->SetTexture(0, texture.get());
    SetVertices(Quad(-1, 1, 1, 0, 0.5f, White));  // the top half of the target, in clip space
    device->SetRaster({.cull = Cull::Back});      // clockwise triangles are front-facing
    device->Draw(Primitive::TriangleStrip, 4);

    const auto pixels = ReadPixels(*target);
    EXPECT_EQ(pixels[0], Red);
    EXPECT_EQ(pixels[7], Green);
    EXPECT_EQ(pixels[3 * 8], Blue);
    EXPECT_EQ(pixels[3 * 8 + 7], White);
    EXPECT_EQ(pixels[4 * 8], Black);
}

TEST_P(GlDevice, DepthTestHidesFartherSurfaces) {
    const auto depth = device->CreateTexture({.width = 8, .height = 8, .format = Format::D16, .usage = DepthTarget});
    ASSERT_TRUE(depth) << device->messages;
    device->ClearDepth(*depth, 1);
    const Rect corner = {6, 0, 8, 2};
    device->ClearDepth(*depth, 0, &corner);  // nothing passes the depth test there
    const Surface surface{target.get()};
    device->SetTargets({&surface, 1}, depth.get());
    device->SetDepth({.test = true, .write = true});
    std::vector<Vertex> vertexData = Quad(-1, 1, 1, 0, 0.2f, Red);
    const auto farQuad = Quad(-1, 1, 1, -1, 0.9f, Blue), nearQuad = Quad(-1, 1, 0, -1, 0.1f, Green);
    vertexData.insert(vertexData.end(), farQuad.begin(), farQuad.end());
    vertexData.insert(vertexData.end(), nearQuad.begin(), nearQuad.end());
    SetVertices(vertexData);
    for (const int first : {0, 4, 8}) device->Draw(Primitive::TriangleStrip, 4, first);

    const auto pixels = ReadPixels(*target);
    EXPECT_EQ(pixels[0], Green);
    EXPECT_EQ(pixels[7 * 8], Green);
    EXPECT_EQ(pixels[3 * 8 + 7], Red);
    EXPECT_EQ(pixels[4 * 8 + 7], Blue);
    EXPECT_EQ(pixels[8 + 7], Black);
}

TEST_P(GlDevice, DrawsIndexedInstances) {
    SetVertices(Quad(-1, 1, -0.75f, 0.75f, 0.5f, Red));
    const uint32_t indexValues[] = {3, 3, 0, 1, 2, 2, 1, 3};
    const auto indices = device->CreateBuffer(sizeof indexValues, std::as_bytes(std::span(indexValues)));
    device->SetIndexBuffer(indices.get());
    device->DrawIndexed(Primitive::Triangles, 6, 2, 3);
    SetAddedColor({0, 0, 1, 0});
    device->Draw(Primitive::TriangleStrip, 4);  // only the first instance

    const auto pixels = ReadPixels(*target);
    const uint32_t expected[] = {Red | Blue, Red, Red, Black};
    EXPECT_TRUE(std::ranges::equal(std::span(pixels).first(4), expected));
    EXPECT_EQ(pixels[8], Black);
}

// Old GPUs store these formats as luminance textures.
TEST_P(GlDevice, ReadsOneAndTwoChannelTextures) {
    const uint8_t values[4] = {10, 200, 30, 255};
    uint8_t actual[4] = {};
    const auto oneChannel = device->CreateTexture({.width = 4, .height = 1, .format = Format::R8});
    const auto twoChannels = device->CreateTexture({.width = 2, .height = 1, .format = Format::RG8});
    for (const auto& texture : {oneChannel, twoChannels}) {
        ASSERT_TRUE(texture);
        device->Upload({texture.get()}, {0, 0, texture->desc.width, 1}, values, 4);
        EXPECT_TRUE(device->Read({texture.get()}, {0, 0, texture->desc.width, 1}, actual, 4));
        EXPECT_TRUE(std::ranges::equal(actual, values));
    }
    // When drawn, the first channel is used as grey and the second as alpha.
    SetVertices(Quad(-1, 1, 1, -1, 0.5f, White));
    device->SetTexture(0, oneChannel.get());
    device->Draw(Primitive::TriangleStrip, 4);
    EXPECT_EQ(ReadPixels(*target)[0], 0xFF0A0A0A);
    device->SetTexture(0, twoChannels.get());
    device->Draw(Primitive::TriangleStrip, 4);
    EXPECT_EQ(ReadPixels(*target)[0], 0xC80A0A0A);
    EXPECT_EQ(ReadPixels(*target)[7], 0xFF1E1E1E);
}

// Any framebuffer that remained would keep the memory of its depth texture.
TEST_P(GlDevice, ReleasesTheFramebuffersOfADeletedDepthTexture) {
    for (int i = 0; i < 20; ++i) {
        const auto depth =
            device->CreateTexture({.width = 8, .height = 8, .format = Format::D16, .usage = DepthTarget});
        device->SetTargets(std::vector<Surface>{{target.get()}}, depth.get());
    }
    int framebuffers = 0;
    for (GLuint name = 1; name < 100; ++name) framebuffers += glIsFramebuffer(name);
    EXPECT_EQ(framebuffers, 1);
}

TEST_P(GlDevice, NeedsNoMoreThanEightTextureUnits) {
    device->Upload({white.get()}, {0, 0, 1, 1}, &White, 4);
    GLint unit = 0;
    glGetIntegerv(GL_ACTIVE_TEXTURE, &unit);
    EXPECT_LT(unit, GL_TEXTURE8);
}

TEST_P(GlDevice, CreatesObjectsWhileItsContextIsLost) {
    static int queries;
    queries = 0;
    const auto originalGetError =
        std::exchange(epoxy_glGetError, []() -> GLenum { return ++queries < 1000 ? GL_CONTEXT_LOST : 0; });
    EXPECT_TRUE(device->CreateTexture({.width = 8, .height = 8}));
    EXPECT_TRUE(device->CreateBuffer(64));
    epoxy_glGetError = originalGetError;
    EXPECT_LT(queries, 1000) << "some drivers report the loss endlessly";

    LoseDevice();
    const auto originalCheckStatus = std::exchange(epoxy_glCheckFramebufferStatus, [](GLenum) -> GLenum { return 0; });
    EXPECT_TRUE(device->CreateTexture({.width = 8, .height = 8, .format = Format::RGBA16, .usage = Target}));
    epoxy_glCheckFramebufferStatus = originalCheckStatus;
}

TEST_P(GlDevice, ReportsTheLineOfAShaderError) {
    EXPECT_FALSE(device->CreateProgram(VertexSource, "void main() {\n    result = vec4(1.0);\n    nothing();\n}"));
    EXPECT_NE(device->messages.find(":3("), std::string::npos) << device->messages;
}
