#include "platform/gpu/device.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/window.h"

using namespace platform;
using namespace platform::gpu;

namespace {

constexpr uint32_t Black = 0xFF000000, Red = 0xFFFF0000, Green = 0xFF00FF00, Blue = 0xFF0000FF, White = 0xFFFFFFFF;

// A device without a screen, and a target of 8 x 8 pixels.
class GlDevice : public testing::Test {
protected:
    void SetUp() override {
        UseHiddenDisplay();
        window = Window::Open({.title = "device", .width = 64, .height = 48});
        ASSERT_TRUE(window);
        device = OpenDevice(*window);
        ASSERT_TRUE(device);
        target = device->CreateTexture({.width = 8, .height = 8, .usage = Sampled | Target});
        ASSERT_TRUE(target) << device->messages;
        device->Clear({target.get()}, {0, 0, 0, 1});
        device->SetTargets(std::vector<Surface>{{target.get()}});
        device->SetViewport({0, 0, 8, 8});
    }
    void TearDown() override {
        device.reset();
        window.reset();
        UseHiddenDisplay(false);
    }

    std::vector<uint32_t> ReadPixels(Texture& texture) {
        std::vector<uint32_t> pixels(size_t(texture.desc.width * texture.desc.height));
        EXPECT_TRUE(device->Read({&texture}, {0, 0, texture.desc.width, texture.desc.height}, pixels.data(),
                                 texture.desc.width * 4));
        return pixels;
    }

    std::unique_ptr<Window> window;
    std::unique_ptr<Device> device;
    std::shared_ptr<Texture> target;
};

struct Vertex {
    float x, y, z;
    uint32_t color;
    float u, v;
};
const VertexLayout Layout = {sizeof(Vertex),
                             {{AttributeType::Float3, 0}, {AttributeType::Color, 12}, {AttributeType::Float2, 16}}};
const char* const VertexSource = R"(
layout(location = 0) in vec3 position;
layout(location = 1) in vec4 color;
layout(location = 2) in vec2 place;
out vec4 tint;
out vec2 uv;
void main() {
    tint = color;
    uv = place;
    gl_Position = vec4(position, 1);
})";
const char* const FragmentSource = R"(
in vec4 tint;
in vec2 uv;
out vec4 result;
uniform sampler2D texture0;
layout(std140) uniform Constants0 { vec4 add; };
void main() { result = texture(texture0, uv) * tint + add; })";

std::vector<Vertex> Quad(float left, float top, float right, float bottom, float z, uint32_t color) {
    return {{left, top, z, color, 0, 0},
            {right, top, z, color, 1, 0},
            {left, bottom, z, color, 0, 1},
            {right, bottom, z, color, 1, 1}};
}

}  // namespace

TEST_F(GlDevice, KeepsTheTopRowFirst) {
    const uint32_t picture[4] = {Red, Green, Blue, White};
    auto texture = device->CreateTexture({.width = 2, .height = 2});
    device->Update({texture.get()}, {0, 0, 2, 2}, picture, 8);
    EXPECT_EQ(ReadPixels(*texture), std::vector<uint32_t>(picture, picture + 4));

    auto program = device->CreateProgram(VertexSource, FragmentSource);
    ASSERT_TRUE(program) << device->messages;
    // The upper half of the target, as clip space counts.
    const auto quad = Quad(-1, 1, 1, 0, 0.5f, White);
    auto vertices = device->CreateBuffer(sizeof(Vertex) * 4, std::as_bytes(std::span(quad)));
    const float none[4] = {};
    auto constants = device->CreateBuffer(sizeof none, std::as_bytes(std::span(none)));
    device->SetProgram(program.get());
    device->SetConstants(0, constants.get());
    device->SetTexture(0, texture.get());
    device->SetVertexBuffer(vertices.get(), Layout);
    device->SetRaster({.cull = Cull::Back});  // clockwise: the front
    device->Draw(Primitive::TriangleStrip, 4);

    const auto pixels = ReadPixels(*target);
    EXPECT_EQ(pixels[0], Red);
    EXPECT_EQ(pixels[7], Green);
    EXPECT_EQ(pixels[3 * 8], Blue);
    EXPECT_EQ(pixels[3 * 8 + 7], White);
    EXPECT_EQ(pixels[4 * 8], Black);
}
