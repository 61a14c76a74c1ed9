// Fixtures and helpers for drawing on a hidden screen, with the GPU or the software renderer.
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <functional>
#include <string>

#include "library/core/handles.h"
#include "library/graphics/draw_3d.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/window/window.h"
#include "platform/window.h"

namespace library {

constexpr int Width = 160, Height = 120;

// Starts the window and graphics with the given renderer. Returns false if that renderer is unavailable.
inline bool OpenGraphics(Renderer renderer, bool hidden = true) {
    platform::UseHiddenDisplay(hidden);
    SelectRenderer(renderer);
    EXPECT_TRUE(ChangeScreenMode({Width, Height}));
    if (!StartWindow() || !StartGraphics()) return false;
    UseKeyColor(false);
    SetRenderTarget(BackScreen);
    ClearScreen();
    return GetRenderer() == renderer;
}
inline void CloseGraphics() {
    EndGraphics();
    EndWindow();
    SelectRenderer(Renderer::OpenGL3);  // the default
    platform::UseHiddenDisplay(false);
}

constexpr Renderer AllRenderers[] = {Renderer::Software, Renderer::OpenGL3, Renderer::OpenGL2};
// Tests named "OpenGL2" run a second time with the driver limited to OpenGL 2.1 (see tests/CMakeLists.txt).
inline std::string RendererName(const testing::TestParamInfo<Renderer>& info) {
    return std::array{"Software", "OpenGL2", "OpenGL3"}[size_t(info.param)];
}

class GraphicsTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(OpenGraphics(Renderer::OpenGL3)); }
    void TearDown() override { CloseGraphics(); }
};

// Like GraphicsTest, but runs with each OpenGL renderer.
class DeviceTest : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override { ASSERT_TRUE(OpenGraphics(GetParam())); }
    void TearDown() override { CloseGraphics(); }
};
inline const auto GpuRenderers = testing::Values(Renderer::OpenGL3, Renderer::OpenGL2);

inline Image MakeImage(int width, int height, const std::function<uint32_t(int x, int y)>& pixel) {
    Image image = MakeImage(width, height, ARGB32);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) image.Row<uint32_t>(y)[x] = pixel(x, y);
    return image;
}
inline int MakeTexture(int width, int height, const std::function<uint32_t(int x, int y)>& pixel) {
    return MakeTexture(MakeImage(width, height, pixel)).ValueOr(-1);
}

// Pseudorandom pixels for MakeImage and MakeTexture. Noise is opaque and never black.
inline uint32_t Noise(int x, int y) {
    return 0xFF000100 | ((uint32_t(x * 7919 + y * 104729) * 2654435761u) >> 8 & 0xFFFFFF);
}
inline uint32_t TranslucentNoise(int x, int y) {
    const uint32_t n = uint32_t(x) * 374761393 + uint32_t(y) * 668265263;
    return (n ^ n >> 13) * 1274126177u;
}

// Returns a triangle strip that covers the screen when drawn with the default camera.
inline std::array<Vertex3D, 4> MakeFullScreenQuad() {
    std::array<Vertex3D, 4> corners;
    for (size_t i = 0; i < 4; ++i)
        corners[i] = {.position = {i % 2 ? float(Width) : 0, i < 2 ? float(Height) : 0, 0},
                      .tangent = {1, 0, 0},
                      .binormal = {0, 1, 0},
                      .uv = {i % 2, i / 2}};
    return corners;
}

// Returns the pixels of the current draw screen, as 0xFFRRGGBB.
inline Image ReadScreen(Size size = {Width, Height}) {
    Image image = MakeImage(size.width, size.height, ARGB32);
    const auto pixels = ReadTexture(GetDrawSettings().screen, AreaAt({}, size));
    EXPECT_TRUE(pixels && CopyImage(*pixels, image));
    return image;
}
inline uint32_t PixelAt(int x, int y) { return ReadScreen().Row<uint32_t>(y)[x] & 0xFFFFFF; }

struct ImageDifference {
    int largest = 0;  // in any channel, 0 to 255
    Point position;
};
// Compares two images that have the same size and the same format, with 8 bits per channel.
inline ImageDifference FindDifference(const ImageView& a, const ImageView& b) {
    ImageDifference difference;
    if (!a.pixels || a.Bounds() != b.Bounds() || !a.format.SameLayout(b.format)) {
        ADD_FAILURE() << "the images are empty or have different sizes or formats";
        return difference;
    }
    const int channels = a.format.HasAlpha() ? 4 : std::min<int>(a.format.bytesPerPixel, 3);  // XRGB32 has 3
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < a.width; ++x)
            for (int i = 0; i < channels; ++i)
                if (const int d = std::abs(a.At(x, y)[i] - b.At(x, y)[i]); d > difference.largest)
                    difference = {d, {x, y}};
    return difference;
}
inline void ExpectEqual(const ImageView& a, const ImageView& b) {
    const auto [difference, position] = FindDifference(a, b);
    EXPECT_EQ(difference, 0) << "at " << position.x << ", " << position.y;
}

}  // namespace library
