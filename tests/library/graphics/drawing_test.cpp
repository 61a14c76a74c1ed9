// What reaches the graphics device, counted on one that only records.
#include <algorithm>

#include "graphics/hardware/device_state.h"
#include "graphics/masks.h"
#include "graphics_test.h"
#include "platform/gpu/recording_device.h"
#include "support/screen.h"

using namespace library;
using platform::gpu::RecordedCall;

class DeviceCallsTest : public GraphicsTest {
protected:
    void SetUp() override {
        platform::gpu::UseRecordingDevice();
        GraphicsTest::SetUp();
    }
    void TearDown() override {
        GraphicsTest::TearDown();
        platform::gpu::UseRecordingDevice(false);
        hardware::SetBatchCapacity(hardware::MaxBatchQuads);
    }

    // Numbers of quads, draw call by draw call, of a frame.
    static std::vector<int> ShowAndCount() {
        auto& device = *platform::gpu::GetRecordingDevice();
        device.calls.clear();
        PresentFrame();
        std::vector<int> counts;
        for (const RecordedCall& call : device.calls)
            if (call.kind == RecordedCall::Draw) counts.push_back(call.count / 4);
        return counts;
    }
    static int CountPresents() { return platform::gpu::GetRecordingDevice()->Count(RecordedCall::Present); }
};

static uint32_t Orange(int, int) { return 0xFFFF8000; }
static void DrawMany(int graph, int count) {
    for (int i = 0; i < count; ++i) RenderGraph(i % Width, i / Width, graph, true);
}

TEST_F(DeviceCallsTest, ALayerOfTilesIsOneDraw) {
    // Small pictures lie on one sheet, whatever they show and however they are drawn.
    const int ground = MakeGraph(256, 1982, Orange), tree = MakeGraph(32, 48, Orange);
    const int cell = DeriveSubGraph(8, 8, 8, 8, tree);
    for (int i = 0; i < 300; ++i) RenderGraph(i % 20 * 8, i / 20 * 8, i % 3 ? ground : i % 2 ? tree : cell, true);
    ChangeDrawBrightness(200, 100, 255);
    ChangeBlendMode(1, 128);
    RenderGraph(0, 0, tree, true);
    RenderBox(10, 10, 20, 20, MakeColorCode(1, 2, 3), true);
    EXPECT_EQ(ShowAndCount(), std::vector{302});
}

TEST_F(DeviceCallsTest, DeletedPicturesDoNotPileUp) {
    for (int i = 0; i < 100; ++i) {
        const int graph = MakeGraph(1000, 1000, Orange);
        RenderGraph(i, 0, graph, true);
        DeleteHandle(graph);
    }
    EXPECT_GE(platform::gpu::GetRecordingDevice()->Count(RecordedCall::Draw), 60) << "before any frame is shown";
}

TEST_F(DeviceCallsTest, AFullBatchIsSentInParts) {
    hardware::SetBatchCapacity(4);
    const int graph = MakeGraph(8, 8, Orange);
    DrawMany(graph, 10);
    EXPECT_EQ(ShowAndCount(), (std::vector{4, 4, 2}));
}

TEST_F(DeviceCallsTest, OnlyWhatDiffersForTheDeviceBeginsADraw) {
    const int graph = MakeGraph(8, 8, Orange), other = MakeGraph(8, 8, Orange), large = MakeGraph(600, 600, Orange);
    const struct {
        const char* name;
        std::function<void()> change;
        int draws;
    } cases[] = {
        {"nothing", [] {}, 1},
        {"the same mode again", [] { ChangeBlendMode(0, 255); }, 1},
        {"opacity", [] { ChangeBlendMode(1, 100); }, 1},
        {"brightness", [] { ChangeDrawBrightness(1, 2, 3); }, 1},
        {"draw area",
         [] {
             SetDrawClipRect({0, 0, 4, 4});
         },
         1},
        {"another picture of the sheet", [&] { RenderGraph(0, 0, other, true); }, 1},
        {"a mode and back", [] { ChangeBlendMode(2, 255), ChangeBlendMode(0, 255); }, 1},
        {"adding", [] { ChangeBlendMode(2, 255); }, 1},
        {"subtracting", [] { ChangeBlendMode(3, 255); }, 2},
        {"sampling", [] { ChangeDrawSampling(1); }, 2},
        {"a texture of its own", [&] { RenderGraph(0, 0, large, true); }, 3},
        {"mask", [] { SetMaskScreenEnabled(true); }, 2},
    };
    CreateFullScreenMask();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ResetDrawSettings();
        RenderGraph(int(&c - cases), 0, graph, true);  // no frame equals the last
        c.change();
        RenderGraph(2, 2, graph, true);
        EXPECT_EQ(int(ShowAndCount().size()), c.draws);
    }
}

TEST_F(DeviceCallsTest, AFrameThatEqualsTheLastIsNotShownAgain) {
    const int graph = MakeGraph(8, 8, Orange);
    const auto show = [&](int x) {
        ClearWholeDrawScreen();
        RenderGraph(x, 0, graph, true);
        ShowAndCount();
        return CountPresents();
    };
    show(0);
    EXPECT_EQ(show(1), 1);
    EXPECT_EQ(show(1), 0);
    const BaseImage blue = MakePicture(8, 8, [](int, int) { return 0xFF0000FF; });
    TransferBaseImageToGraph(blue, blue.Bounds(), graph, {});
    EXPECT_EQ(show(1), 1) << "the picture has changed";
    EXPECT_EQ(show(1), 0);
    // What doesn't begin with a clear adds to the last frame.
    ChangeBlendMode(2, 10);
    for (int i = 0; i < 3; ++i) {
        RenderGraph(0, 0, graph, true);
        ShowAndCount();
        EXPECT_EQ(CountPresents(), 1);
    }
}

TEST_F(DeviceCallsTest, AMaskThatIsOnForSomeDrawsIsSentWhenItChanges) {
    const int graph = MakeGraph(8, 8, Orange);
    auto& device = *platform::gpu::GetRecordingDevice();
    CreateFullScreenMask();
    const auto show = [&] {
        ClearWholeDrawScreen();
        for (const bool masked : {true, false, true}) {
            SetMaskScreenEnabled(masked);
            RenderGraph(0, 0, graph, true);
        }
        SetMaskScreenEnabled(false);
        device.calls.clear();
        PresentFrame();
        return CountPresents();
    };
    show();  // with what was drawn before
    show();
    EXPECT_EQ(show(), 0);
    FillFullScreenMask(1);
    EXPECT_EQ(show(), 1);
    EXPECT_EQ(show(), 0);
}

TEST(MinimizedWindow, GetsItsFramesDrawnButNotShown) {
    support::VirtualScreen desktop;
    ASSERT_TRUE(desktop.Works());
    SetRunInBackgroundFlag(true);
    platform::gpu::UseRecordingDevice();
    ASSERT_TRUE(OpenGraphics(GraphicsApiType::Direct3D11, false));
    const auto show = [&](const char* action, int x) {
        desktop.Do(std::string("search --sync --name ^DoRir$ ") + action);
        const bool minimized = std::string_view(action) == "windowminimize";
        EXPECT_TRUE(support::Eventually(
            [&] { return PumpMessages() == 0 && GetMainWindow()->State().minimized == minimized; }));
        RenderBox(x, 0, 10, 10, 0, true);
        auto& device = *platform::gpu::GetRecordingDevice();
        device.calls.clear();
        PresentFrame();
        return std::pair(device.Count(RecordedCall::Draw), device.Count(RecordedCall::Present));
    };
    EXPECT_EQ(show("windowminimize", 1), std::pair(1, 0));
    EXPECT_EQ(show("windowactivate", 2), std::pair(1, 1));
    CloseGraphics();
    platform::gpu::UseRecordingDevice(false);
}

TEST_F(DeviceCallsTest, WhatLiesOutsideIsNotSent) {
    const int graph = MakeGraph(10, 10, Orange);
    SetDrawClipRect({20, 20, 40, 40});
    RenderGraph(9, 25, graph, true);
    RenderGraph(40, 25, graph, true);
    RenderGraphRotatedF(10, 10, 1, .5, graph, true);
    RenderGraphQuadF({{{0, 0}, {10, 0}, {10, 5}, {0, 9}}}, graph, true);
    RenderBox(0, 0, 20, 20, 0, true);
    EXPECT_EQ(ShowAndCount(), std::vector<int>{});
    RenderGraph(11, 25, graph, true);
    EXPECT_EQ(ShowAndCount(), std::vector{1});
}
