// A screen that nobody sees, drawn on by the graphics device or by the software renderer.
#pragma once
#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <string>

#include "core/handles.h"
#include "graphics/drawing.h"
#include "graphics/graphs.h"
#include "graphics/screens.h"
#include "platform/window.h"
#include "window/window.h"

namespace library {

constexpr int Width = 160, Height = 120;

// Opens the service for one way to draw; false when it doesn't work here.
inline bool OpenGraphics(GraphicsApiType api, bool hidden = true) {
    platform::UseHiddenDisplay(hidden);
    SelectGraphicsApi(api);
    EXPECT_TRUE(ChangeScreenMode({Width, Height}));
    if (!StartWindow() || !StartGraphics()) return false;
    SetKeyColorTransferEnabled(false);
    SetDrawScreen(BackScreen);
    ClearScreen();
    return GetGraphicsApiType() == api;
}
inline void CloseGraphics() {
    EndGraphics();
    EndWindow();
    platform::UseHiddenDisplay(false);
}

constexpr GraphicsApiType AllWays[] = {GraphicsApiType::Software, GraphicsApiType::Direct3D11,
                                       GraphicsApiType::Direct3D9};
// The tests of the last one run once more where there is nothing newer (tests/CMakeLists.txt).
inline std::string NameOfWay(const testing::TestParamInfo<GraphicsApiType>& info) {
    return std::array{"Software", "Old", "Device"}[size_t(info.param)];
}

class GraphicsTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(OpenGraphics(GraphicsApiType::Direct3D11)); }
    void TearDown() override { CloseGraphics(); }
};

// The same on devices of all ages.
class DeviceTest : public testing::TestWithParam<GraphicsApiType> {
protected:
    void SetUp() override { ASSERT_TRUE(OpenGraphics(GetParam())); }
    void TearDown() override { CloseGraphics(); }
};
inline const auto AllDevices = testing::Values(GraphicsApiType::Direct3D11, GraphicsApiType::Direct3D9);

inline BaseImage MakePicture(int width, int height, const std::function<uint32_t(int x, int y)>& pixel) {
    BaseImage image = MakeBaseImage(width, height, ARGB32);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) image.Row<uint32_t>(y)[x] = pixel(x, y);
    return image;
}
inline int MakeGraph(int width, int height, const std::function<uint32_t(int x, int y)>& pixel) {
    return MakeGraph(MakePicture(width, height, pixel)).Or(-1);
}

// What is drawn on now, as 0xFFRRGGBB.
inline BaseImage ReadScreen(Size size = {Width, Height}) {
    BaseImage image = MakeBaseImage(size.width, size.height, ARGB32);
    const auto pixels = ReadGraph(GetDrawSettings().screen, AreaAt({}, size));
    EXPECT_TRUE(pixels && BltWholeBaseImage(*pixels, image));
    return image;
}
inline uint32_t PixelAt(int x, int y) { return ReadScreen().Row<uint32_t>(y)[x] & 0xFFFFFF; }

}  // namespace library
