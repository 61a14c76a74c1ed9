// Tests presenting the draw screen in the window, saving it to a file and selecting a renderer.
#include <cstdlib>
#include <optional>

#include "graphics_test.h"
#include "library/image/image_file.h"
#include "platform/system.h"
#include "tests/support/screen.h"

using namespace library;

namespace {

// Runs once for each entry of AllRenderers. A test starts with the Noise picture drawn but not yet
// presented, and reads the result back from the virtual screen.
class ShownScreen : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override {
        // The virtual screen must exist before a window opens on it, so TearDown drops it last. A
        // failed assertion here skips the test body, but TearDown still runs.
        desktop.emplace();
        ASSERT_TRUE(desktop->Works());
        desktop->RunXdotool("mousemove 0 0");  // move the pointer off the window
        SetRunsInBackground(true);
        ASSERT_TRUE(OpenGraphics(GetParam(), false));
        image = MakeTexture(Width, Height, Noise);
        DrawTexture(image, {0, 0});
    }
    void TearDown() override {
        CloseGraphics();
        // Tests leave the scale at values such as 2 or 0.75, so it is put back for the next one.
        SetWindowScaleRate(1, 1);
        desktop.reset();
    }

    // Returns true if each sampled pixel fills a square of `scale` x `scale` window pixels.
    bool ShowsSquares(int scale) {
        const Rect& clientArea = GetMainWindow()->State().clientArea;
        // A wrong size can just mean that the resize has not arrived yet, so callers poll.
        if (clientArea.Width() != Width * scale || clientArea.Height() != Height * scale) return false;
        // Two opposite corners stand for a whole square: offsets 0 and 2 at scale 3, the same
        // pixel twice at scale 1.
        for (int y = 0; y < Height; y += 7)
            for (int x = 0; x < Width; x += 9)
                for (const int corner : {0, scale - 1})
                    if (desktop->PixelAt(clientArea.left + x * scale + corner, clientArea.top + y * scale + corner) !=
                        (Noise(x, y) & 0xFFFFFF))
                        return false;
        return true;
    }

    std::optional<support::VirtualScreen> desktop;
    int image = -1;
};

INSTANTIATE_TEST_SUITE_P(, ShownScreen, testing::ValuesIn(AllRenderers), RendererName);

}  // namespace

TEST_P(ShownScreen, HasSquarePixelsAndSurvivesWindowResizing) {
    PresentFrame();
    for (const int scale : {1, 3, 2}) {
        SCOPED_TRACE(scale);
        SetWindowScaleRate(scale, scale);
        // Waiting alone would not handle the resize messages, so they are pumped before each look.
        EXPECT_TRUE(support::Eventually([&] { return PumpMessages(), ShowsSquares(scale); }));  // without redrawing
    }
}

TEST_P(ShownScreen, IsShownInSixteenBits) {
    ASSERT_TRUE(ChangeScreenMode({Width, Height}, 16));
    // Full and zero channels survive 16 bits unchanged, so the match can be exact.
    DrawBox({0, 0, Width, Height}, {255, 0, 255});
    PresentFrame();
    EXPECT_TRUE(support::Eventually([&] {
        PumpMessages();
        const Rect& clientArea = GetMainWindow()->State().clientArea;
        return desktop->PixelAt(clientArea.right - 1, clientArea.bottom - 1) == 0xFF00FF;
    }));
}

TEST_P(ShownScreen, IsSmoothedWhenScaledDown) {
    SetSmoothWindow(false);  // only affects scaling up
    // Black and white columns are one pixel wide. At 0.75 a window pixel spans 4/3 columns, so
    // smoothing has to yield greys, while taking the nearest column would give just 0 or 255.
    DrawTexture(MakeTexture(Width, Height, [](int x, int) { return x % 2 ? 0xFFFFFFFF : 0xFF000000; }), {0, 0});
    PresentFrame();
    SetWindowScaleRate(0.75, 0.75);
    EXPECT_TRUE(support::Eventually([&] {
        PumpMessages();
        const Rect& clientArea = GetMainWindow()->State().clientArea;
        int greys = 0;
        for (int x = 8; x < 40; ++x) {
            const uint32_t shown = desktop->PixelAt(clientArea.left + x, clientArea.top + 8) & 0xFF;
            greys += shown > 20 && shown < 235;
        }
        return clientArea.Width() == Width * 3 / 4 && greys > 5;
    }));
    SetSmoothWindow(true);
}

TEST_P(ShownScreen, IsSavedUnscaled) {
    SetWindowScaleRate(1.5, 1.5);
    PresentFrame();
    support::TemporaryFolder folder;
    const std::string path = folder / "picture.png";
    ASSERT_TRUE(SaveTexture(BackScreen, path));
    // One column too many is refused, and the file saved before must still load below.
    EXPECT_FALSE(SaveTexture(BackScreen, path, {}, Rect{0, 0, Width + 1, Height}));
    const std::string bytes = support::ReadText(path);
    const auto saved = LoadImage(support::Bytes(bytes));
    ASSERT_TRUE(saved);
    Image colors = MakeImage(Width, Height, XRGB32);
    ASSERT_TRUE(CopyImage(*saved, colors));
    for (int y = 0; y < Height; ++y)
        for (int x = 0; x < Width; ++x)
            ASSERT_EQ(colors.Row<uint32_t>(y)[x] & 0xFFFFFF, Noise(x, y) & 0xFFFFFF) << x << ", " << y;
}

TEST_P(ShownScreen, ChangingTheScreenSizeKeepsTextures) {
    static int restored;
    // The static lets the callback do without captures, but it keeps its count between renderers.
    restored = 0;
    SetGraphicsRestoreCallback([] { ++restored; });
    // The final check reads a pixel far outside this area, so it passes only if the area no longer
    // limits drawing by then.
    SetDrawArea({5, 5, 6, 6});
    PresentFrame();
    EXPECT_FALSE(ChangeScreenMode({Width, 0}));
    EXPECT_TRUE(ChangeScreenMode({Width * 2, Height + 10}));
    // Asking for the current size succeeds without another restore, so the count stays at 1.
    EXPECT_TRUE(ChangeScreenMode({Width * 2, Height + 10}));
    SetGraphicsRestoreCallback(nullptr);
    EXPECT_EQ(restored, 1);
    RefreshWindowScreen();
    // Puts the picture's bottom right pixel on the last pixel of the larger screen, at Width +
    // Width - 1 and 10 + Height - 1.
    DrawTexture(image, {Width, 10});
    const Image screen = ReadScreen({Width * 2, Height + 10});
    EXPECT_EQ(screen.Row<uint32_t>(Height + 9)[Width * 2 - 1] & 0xFFFFFF, Noise(Width - 1, Height - 1) & 0xFFFFFF);
}

TEST(Renderers, NewestWorkingRendererIsSelected) {
    support::VirtualScreen desktop;
    ASSERT_TRUE(desktop.Works());
    const auto open = [](Renderer requested, bool gpuOnly) {
        SelectRenderer(requested, gpuOnly);
        EXPECT_TRUE(StartWindow());
        EXPECT_TRUE(StartGraphics());
        const Renderer renderer = GetRenderer();
        CloseGraphics();
        return renderer;
    };
    const bool hasOpenGL3 = !std::getenv("MESA_GL_VERSION_OVERRIDE");  // set in tests/CMakeLists.txt
    EXPECT_EQ(open(Renderer::OpenGL3, false), hasOpenGL3 ? Renderer::OpenGL3 : Renderer::OpenGL2);
    EXPECT_EQ(open(Renderer::OpenGL2, false), Renderer::OpenGL2);
    EXPECT_EQ(open(Renderer::Software, false), Renderer::Software);
    // A virtual screen has no GPU, only a software OpenGL driver.
    EXPECT_EQ(open(Renderer::OpenGL3, true), Renderer::Software);
    platform::AssumeGpu();
    // Either OpenGL version will do, as the override decides which one is available.
    EXPECT_NE(open(Renderer::OpenGL3, true), Renderer::Software);
    platform::AssumeGpu(false);
    SelectRenderer(Renderer::OpenGL3);
}
