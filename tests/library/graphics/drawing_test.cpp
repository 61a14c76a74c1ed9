// Checks which calls reach the GPU, mostly using a device that only records them.
#include <algorithm>

#include "graphics_test.h"
#include "library/graphics/draw_3d.h"
#include "library/graphics/hardware/command_queue.h"
#include "library/graphics/masks.h"
#include "platform/gpu/recording_device.h"
#include "tests/support/screen.h"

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

    // Presents the frame and returns the number of quads in each of its draw calls.
    static std::vector<int> PresentAndCountQuads() {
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
static void DrawMany(int texture, int count) {
    for (int i = 0; i < count; ++i) DrawTexture(texture, {i % Width, i / Width});
}

TEST_F(DeviceCallsTest, ALayerOfTilesIsOneDraw) {
    // Small textures share an atlas, so these draws form one batch despite their different textures and inks.
    const int ground = MakeTexture(256, 1982, Orange), tree = MakeTexture(32, 48, Orange);
    const int cell = MakePart(tree, {8, 8, 16, 16}).ValueOr(-1);
    for (int i = 0; i < 300; ++i) DrawTexture(i % 3 ? ground : i % 2 ? tree : cell, {i % 20 * 8, i / 20 * 8});
    const Ink faint = {.opacity = 128, .tint = {200, 100, 255}};
    DrawTexture(tree, {0, 0}, faint);
    DrawBox({10, 10, 20, 20}, {1, 2, 3}, faint);
    DrawTexture(tree, {0, 0}, {.blend = Blend::Add, .opacity = 50});
    DrawTexture(ground, {0, 0}, {.blend = Blend::Copy});
    EXPECT_EQ(PresentAndCountQuads(), std::vector{304});
}

TEST_F(DeviceCallsTest, AnisotropicSampleCountIsAppliedAndClamped) {
    const int image = MakeTexture(8, 8, Orange);
    const std::vector<Vertex3D> triangle(3);
    for (const auto& [requested, applied] : {std::pair{16, 16}, {4, 4}, {1, 1}, {0, 1}, {99, 16}}) {
        DrawVertices3D({.vertices = triangle},
                       {.texture = {.handle = image, .filter = MaterialTexture::Anisotropic, .samples = requested}});
        EXPECT_EQ(platform::gpu::GetRecordingDevice()->calls.back().sampler.maxAnisotropy, applied);
    }
}

TEST_F(DeviceCallsTest, UnsupportedFormatsAreRejectedOnCreation) {
    platform::gpu::GetRecordingDevice()->hasFloatFormats = false;
    EXPECT_FALSE(MakeTexture(Size{8, 8}, {.format = TextureFormat::RGBA16F}));
    EXPECT_TRUE(MakeTexture(Size{8, 8}));
}

// The GPU's memory is undefined at first.
TEST_F(DeviceCallsTest, EveryFaceAndLevelOfANewRenderTargetIsCleared) {
    const auto countClears = [](const TextureOptions& options) {
        auto& device = *platform::gpu::GetRecordingDevice();
        device.calls.clear();
        EXPECT_TRUE(MakeTexture(Size{8, 8}, options));
        return device.Count(RecordedCall::Clear);
    };
    EXPECT_EQ(countClears({.renderTarget = true, .levels = 3}), 3);
    EXPECT_EQ(countClears({.cube = true, .levels = 2}), 12);
}

TEST_F(DeviceCallsTest, DeletedTexturesDoNotAccumulate) {
    for (int i = 0; i < 100; ++i) {
        const int texture = MakeTexture(1000, 1000, Orange);
        DrawTexture(texture, {i, 0});
        DeleteHandle(texture);
    }
    EXPECT_GE(platform::gpu::GetRecordingDevice()->Count(RecordedCall::Draw), 60) << "before any frame is presented";
}

// Direct draws on the device stay in order with batched draws. A frame that has any is never treated as unchanged.
TEST_F(DeviceCallsTest, DirectDrawsKeepTheirOrder) {
    const int texture = MakeTexture(8, 8, Orange);
    auto& calls = platform::gpu::GetRecordingDevice()->calls;
    for (int frame = 0; frame < 2; ++frame) {
        calls.clear();
        DrawTexture(texture, {0, 0});
        hardware::BeginDirect().Draw(platform::gpu::Primitive::Triangles, 9);
        DrawMany(texture, 2);
        PresentFrame();
        std::vector<int> vertexCounts;
        for (const RecordedCall& call : calls)
            if (call.kind == RecordedCall::Draw) vertexCounts.push_back(call.count);
        EXPECT_EQ(vertexCounts, (std::vector{4, 9, 8}));
        EXPECT_EQ(CountPresents(), 1);
    }
}

TEST_F(DeviceCallsTest, AFullBatchIsSentInParts) {
    hardware::SetBatchCapacity(4);
    const int texture = MakeTexture(8, 8, Orange);
    DrawMany(texture, 10);
    EXPECT_EQ(PresentAndCountQuads(), (std::vector{4, 4, 2}));
}

TEST_F(DeviceCallsTest, OnlyGpuStateChangesStartANewDrawCall) {
    const int texture = MakeTexture(8, 8, Orange), other = MakeTexture(8, 8, Orange),
              large = MakeTexture(600, 600, Orange);
    const struct {
        const char* name;
        Ink ink;
        int draws;
        int texture;
        std::function<void()> change = [] {};
    } cases[] = {
        {"nothing", {}, 1, texture},
        {"copying", {.blend = Blend::Copy}, 1, texture},
        {"opacity", {.opacity = 100}, 1, texture},
        {"tint", {.tint = {1, 2, 3}}, 1, texture},
        {"adding", {.blend = Blend::Add}, 1, texture},
        {"another texture in the atlas", {}, 1, other},
        {"draw area",
         {},
         1,
         texture,
         [] {
             SetDrawArea({0, 0, 4, 4});
         }},
        {"subtracting", {.blend = Blend::Subtract}, 2, texture},
        {"smoothing", {.smooth = true}, 2, texture},
        {"no transparent pixels", {.opaque = true}, 2, texture},
        {"a texture outside the atlas", {}, 2, large},
        {"masked", {.masked = true}, 2, texture},
        {"everything masked", {}, 2, texture, [] { SetMasked(true); }},
    };
    EXPECT_TRUE(MakeScreenMask());
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const DrawOn plain(BackScreen);
        DrawTexture(texture, {int(&c - cases), 0});  // makes each frame differ from the last
        c.change();
        DrawTexture(c.texture, {2, 2}, c.ink);
        EXPECT_EQ(int(PresentAndCountQuads().size()), c.draws);
    }
}

TEST_F(DeviceCallsTest, AnUnchangedFrameIsNotPresentedAgain) {
    const int texture = MakeTexture(8, 8, Orange);
    const auto show = [&](int x) {
        ClearScreen();
        DrawTexture(texture, {x, 0});
        PresentAndCountQuads();
        return CountPresents();
    };
    show(0);
    EXPECT_EQ(show(1), 1);
    EXPECT_EQ(show(1), 0);
    const Image blue = MakeImage(8, 8, [](int, int) { return 0xFF0000FF; });
    EXPECT_TRUE(WriteTexture(texture, {}, blue));
    EXPECT_EQ(show(1), 1) << "the texture has changed";
    EXPECT_EQ(show(1), 0);
    // A frame that doesn't start with a clear draws over the previous one, so it is always presented.
    for (int i = 0; i < 3; ++i) {
        DrawTexture(texture, {0, 0}, {.blend = Blend::Add, .opacity = 10});
        PresentAndCountQuads();
        EXPECT_EQ(CountPresents(), 1);
    }
}

TEST_F(DeviceCallsTest, DrawingOnATextureDoesNotPresentAHalfDrawnFrame) {
    platform::gpu::GetRecordingDevice()->calls.clear();
    for (const bool isDeleted : {false, true}) {
        DrawBox({0, 0, 9, 9}, {200, 0, 0});
        {
            const int texture = *MakeTexture(Size{9, 9}, {.renderTarget = true});
            const DrawOn canvas(texture);
            if (isDeleted) DeleteHandle(texture);
        }
        EXPECT_EQ(CountPresents(), 0);
        EXPECT_EQ(GetDrawSettings().screen, BackScreen);
    }
    const int texture = *MakeTexture(Size{9, 9}, {.renderTarget = true});
    SetRenderTarget(texture);
    DrawOn{FrontScreen}, DrawBox({0, 0, 9, 9}, {0, 200, 0});
    EXPECT_EQ(CountPresents(), 1) << "the front screen is presented automatically";
}

TEST_F(DeviceCallsTest, ShaderWarmUpDoesNotCountAsAFrameChange) {
    const int texture = MakeTexture(8, 8, Orange);
    const auto show = [&] {
        ClearScreen();
        DrawTexture(texture, {0, 0});
        PresentAndCountQuads();
        return CountPresents();
    };
    show();  // this frame also contains the earlier draws
    EXPECT_EQ(show(), 1);
    int warmUpDraws = 0;
    for (; WarmUpDraw(1000); ++warmUpDraws) EXPECT_EQ(show(), 0) << warmUpDraws;
    EXPECT_GT(warmUpDraws, 20);
}

TEST_F(DeviceCallsTest, PresentWaitsForVSyncUnlessDisabled) {
    for (const bool waits : {true, false, true}) {
        SetWaitForVSync(waits);
        EXPECT_EQ(GetWaitForVSync(), waits);
        DrawBox({0, 0, 10, 10}, {});
        PresentAndCountQuads();
        ASSERT_EQ(CountPresents(), 1);
        EXPECT_EQ(platform::gpu::GetRecordingDevice()->calls.back().vsync, waits);
    }
}

TEST_F(DeviceCallsTest, AMaskUsedBySomeDrawsIsUploadedOnlyWhenItChanges) {
    const int texture = MakeTexture(8, 8, Orange);
    auto& device = *platform::gpu::GetRecordingDevice();
    EXPECT_TRUE(MakeScreenMask());
    const auto show = [&] {
        ClearScreen();
        for (const bool masked : {true, false, true}) {
            SetMasked(masked);
            DrawTexture(texture, {0, 0});
        }
        SetMasked(false);
        device.calls.clear();
        PresentFrame();
        return CountPresents();
    };
    show();  // this frame also contains the earlier draws
    show();
    EXPECT_EQ(show(), 0);
    FillScreenMask(true);
    EXPECT_EQ(show(), 1);
    EXPECT_EQ(show(), 0);
}

TEST(MinimizedWindow, FramesAreDrawnButNotPresented) {
    support::VirtualScreen desktop;
    ASSERT_TRUE(desktop.Works());
    SetRunsInBackground(true);
    platform::gpu::UseRecordingDevice();
    ASSERT_TRUE(OpenGraphics(Renderer::OpenGL3, false));
    const auto show = [&](const char* action, int x) {
        desktop.RunXdotool(std::string("search --sync --name ^varn$ ") + action);
        const bool minimized = std::string_view(action) == "windowminimize";
        EXPECT_TRUE(
            support::Eventually([&] { return PumpMessages() && GetMainWindow()->State().minimized == minimized; }));
        DrawBox({x, 0, 10, 10}, {});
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

TEST_F(DeviceCallsTest, DrawsOutsideTheDrawAreaAreCulled) {
    const int texture = MakeTexture(10, 10, Orange);
    SetDrawArea({20, 20, 40, 40});
    DrawTexture(texture, {9, 25});
    DrawTexture(texture, {40, 25});
    DrawRotated(texture, {.at = {10, 10}, .angle = .5});
    DrawQuad(texture, {{{0, 0}, {10, 0}, {10, 5}, {0, 9}}});
    DrawBox({0, 0, 20, 20}, {});
    EXPECT_EQ(PresentAndCountQuads(), std::vector<int>{});
    DrawTexture(texture, {11, 25});
    EXPECT_EQ(PresentAndCountQuads(), std::vector{1});
}

// Checks which pixels an unscaled image covers when DrawRotated positions it by its centre. If its width or height is
// odd, the OpenGL 2 renderer places it up to one pixel further right and down.
TEST(RotatedTexture, IsAlignedToWholePixels) {
    const struct {
        Renderer renderer;
        Size size;
        Rect covers;
    } cases[] = {
        {Renderer::OpenGL2, {3, 3}, {9, 9, 12, 12}}, {Renderer::OpenGL2, {4, 4}, {8, 8, 12, 12}},
        {Renderer::OpenGL2, {4, 3}, {9, 9, 13, 12}}, {Renderer::OpenGL3, {3, 3}, {8, 8, 11, 11}},
        {Renderer::OpenGL3, {4, 4}, {8, 8, 12, 12}}, {Renderer::OpenGL3, {4, 3}, {8, 9, 12, 12}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << int(c.renderer) << ": " << c.size.width << " x " << c.size.height);
        ASSERT_TRUE(OpenGraphics(c.renderer));
        DrawRotated(MakeTexture(c.size.width, c.size.height, Orange), {.at = {10, 10}});
        Rect covered = {Width, Height, 0, 0};
        const Image screen = ReadScreen();
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < Width; ++x)
                if (screen.Row<uint32_t>(y)[x] & 0xFFFFFF)
                    covered = {std::min(covered.left, x), std::min(covered.top, y), std::max(covered.right, x + 1),
                               std::max(covered.bottom, y + 1)};
        EXPECT_EQ(covered, c.covers);
        CloseGraphics();
    }
}
