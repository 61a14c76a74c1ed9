#include "library/window/window.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "library/core/clock.h"
#include "library/window/layout.h"
#include "platform/window.h"
#include "tests/support/devices.h"
#include "tests/support/screen.h"

using namespace library;
using support::Eventually;
using support::VirtualScreen;

TEST(Layout, KeepsTheWholeWindowInsideTheWorkArea) {
    const Desktop small = {{0, 0, 1366, 768}, {0, 28, 1366, 768}, {2, 24, 2, 4}}, unframed = {{0, 0, 1366, 768}};
    const Desktop second = {{1920, 0, 3840, 1080}, {1920, 0, 3840, 1040}, {2, 24, 2, 4}};
    const struct {
        const char* what;
        WindowPlacement placement;
        Desktop desktop;
        Rect clientArea;
    } cases[] = {
        {"centred", {{640, 480}}, small, {363, 168, 1003, 648}},
        {"too tall", {{1280, 960}}, small, {208, 52, 1157, 764}},
        {"too wide", {{1600, 200}}, small, {2, 323, 1364, 493}},
        {"absurdly scaled", {{640, 480}, 2e7, 2e7}, small, {208, 52, 1157, 764}},
        {"different scales for x and y", {{320, 240}, 2, 1}, unframed, {363, 264, 1003, 504}},
        {"without a frame",
         {.screen = {1366, 768}, .framed = false},
         {small.area, small.area, small.frame},
         small.area},
        {"at a given position", {{640, 480}, 1, 1, Point{2000, 100}}, second, {2002, 124, 2642, 604}},
        {"at a position off the display", {{640, 480}, 1, 1, Point{-900, 5000}}, second, {1922, 556, 2562, 1036}},
    };
    for (const auto& c : cases) EXPECT_EQ(PlanWindow(c.placement, c.desktop), c.clientArea) << c.what;
}

TEST(Layout, FitsTheScreenIntoAnyArea) {
    const struct {
        Size image, area;
        Rect destination;
    } cases[] = {
        {{640, 480}, {640, 480}, {0, 0, 640, 480}},       {{640, 480}, {1920, 1080}, {240, 0, 1680, 1080}},
        {{960, 540}, {1920, 1080}, {0, 0, 1920, 1080}},  // each pixel becomes 2 x 2
        {{320, 240}, {1080, 1920}, {0, 555, 1080, 1365}}, {{640, 480}, {0, 0}, {0, 0, 0, 0}},
    };
    for (const auto& c : cases) EXPECT_EQ(FitImage(c.image, c.area), c.destination) << c.area.width;
}

TEST(Layout, KeepsTheAspectRatioWhenTheFrameIsDragged) {
    const struct {
        const char* what;
        Size image, before, dragged, kept;
    } cases[] = {
        {"a corner", {640, 480}, {640, 480}, {960, 600}, {960, 720}},
        {"the bottom edge", {640, 480}, {960, 480}, {960, 600}, {800, 600}},
        {"the right edge", {640, 480}, {640, 480}, {320, 480}, {320, 240}},
        {"to almost nothing", {640, 480}, {640, 480}, {4, 3}, {21, 16}},
        {"portrait format", {240, 320}, {240, 320}, {3, 4}, {16, 21}},
    };
    for (const auto& c : cases) EXPECT_EQ(KeepAspectRatio(c.image, c.before, c.dragged), c.kept) << c.what;
}

TEST(Layout, ConvertsBetweenWindowAndScreenCoordinates) {
    const Rect destination = {240, 0, 1680, 1080};
    const struct {
        Point window, screen;
    } cases[] = {
        {{240, 0}, {0, 0}}, {{1679, 1079}, {639, 479}}, {{242, 2}, {0, 0}}, {{243, 3}, {1, 1}}, {{0, -9}, {-106, -4}}};
    for (const auto& c : cases) EXPECT_EQ(ToImage(c.window, destination, {640, 480}), c.screen) << c.window.x;
    EXPECT_EQ(FromImage({320, 240}, destination, {640, 480}), (Point{960, 540}));
    EXPECT_EQ(FromImage({-5, 1000}, destination, {640, 480}), (Point{240, 1080}));
}

static int extraDisplays = 0;  // added to the number of displays that SDL reports to the program
extern "C" int SDL_GetNumVideoDisplays() {
    static const auto real = reinterpret_cast<int (*)()>(dlsym(RTLD_NEXT, "SDL_GetNumVideoDisplays"));
    return real() + extraDisplays;
}

TEST(DisplayModes, ChangeOnlyWhileTheWindowIsInFullScreen) {
    VirtualScreen screen;
    ASSERT_TRUE(screen.Works());
    for (const char* mode : {"320x240 10 320 321 322 323 240 241 242 243",     // 127 Hz
                             "640x480 20 640 641 642 643 480 481 482 483",     // 64 Hz
                             "960x600 40 960 961 962 963 600 601 602 603"}) {  // 69 Hz
        const std::string add =
            "set -- " + std::string(mode) + "; xrandr --newmode \"$@\" && xrandr --addmode screen $1";
        ASSERT_EQ(std::system(add.c_str()), 0) << mode;
    }
    const auto waitForMode = [](const char* size) {
        return Eventually([&] {
            PumpMessages();
            return std::system(("xrandr --current | grep -q 'current " + std::string(size) + "'").c_str()) == 0;
        });
    };
    SetWindowScreenSize({320, 240});
    SetRunsInBackground(true);
    ChangeWindowMode(false);
    ASSERT_TRUE(StartWindow());
    EXPECT_TRUE(Eventually([] { return PumpMessages() && GetLetterboxRect() == Rect{107, 0, 1173, 800}; }));
    SetDisplayMode(DisplayMode::Multiple, 64);
    EXPECT_TRUE(waitForMode("640 x 480"));
    EXPECT_TRUE(Eventually([] { return PumpMessages() && GetLetterboxRect() == Rect{0, 0, 640, 480}; }));
    EXPECT_EQ(GetRefreshRate(), 64);
    SetDisplayMode(DisplayMode::Largest);
    EXPECT_TRUE(waitForMode("1280 x 800"));
    SetDisplayMode(DisplayMode::Multiple);
    EXPECT_TRUE(waitForMode("320 x 240"));
    SetDisplayMode(DisplayMode::Desktop);
    EXPECT_TRUE(waitForMode("1280 x 800"));
    SetDisplayMode(DisplayMode::Multiple);
    SetWindowScreenSize({960, 600});
    EXPECT_TRUE(waitForMode("960 x 600"));
    if (const auto other = platform::Window::Open({.title = "other"})) {  // takes the focus
        EXPECT_TRUE(Eventually([] { return PumpMessages() && GetMainWindow()->State().minimized; }));
        EXPECT_TRUE(waitForMode("1280 x 800"));
        RaiseMainWindow();
        EXPECT_TRUE(waitForMode("960 x 600"));
    }
    ChangeWindowMode(true);
    EXPECT_TRUE(waitForMode("1280 x 800"));
    SetWindowResizable(true, false);
    GetMainWindow()->SetSize(480, 240);  // as if the player had resized it
    EXPECT_TRUE(Eventually([] { return PumpMessages() && GetMainWindow()->State().clientArea.Width() == 480; }));
    WaitMilliseconds(400);
    ChangeWindowMode(false);
    EXPECT_TRUE(waitForMode("960 x 600"));
    SetWindowScreenSize({320, 240});
    EXPECT_TRUE(waitForMode("320 x 240"));
    extraDisplays = 1;
    ChangeWindowMode(true);
    ChangeWindowMode(false);
    EXPECT_TRUE(waitForMode("1280 x 800")) << "changing the mode could switch off the other display";
    extraDisplays = 0;
    setenv("WAYLAND_DISPLAY", "any", 1);  // as if the X server were Xwayland; the virtual screen restores the variable
    ChangeWindowMode(true);
    ChangeWindowMode(false);
    WaitMilliseconds(400);
    EXPECT_TRUE(waitForMode("1280 x 800")) << "Xwayland can't change the mode, so the image would cover only a corner";
    EndWindow();
    EXPECT_TRUE(waitForMode("1280 x 800"));
    SetWindowResizable(false, true);
    SetDisplayMode(DisplayMode::Desktop);
    ChangeWindowMode(true);
}

TEST(DisplayModes, LeaveTheWindowCentredIfTheWindowManagerIsSlow) {
    VirtualScreen screen;
    ASSERT_TRUE(screen.Works());
    const char* add = "xrandr --newmode small 10 320 321 322 323 240 241 242 243 && xrandr --addmode screen small";
    ASSERT_EQ(std::system(add), 0);
    SetWindowScreenSize({320, 240});
    SetWindowFrame(WindowFrame::Frameless);
    SetRunsInBackground(true);
    SetDisplayMode(DisplayMode::Multiple);
    ChangeWindowMode(false);
    ASSERT_TRUE(StartWindow());
    const auto waitForArea = [](const Rect& area) {
        return Eventually([&] { return PumpMessages() && GetMainWindow()->State().clientArea == area; });
    };
    ASSERT_TRUE(waitForArea({0, 0, 320, 240}));
    const std::string manager = "$(pgrep -P " + std::to_string(getpid()) + " openbox)";
    ASSERT_EQ(std::system(("kill -STOP " + manager + "; (sleep 0.2; kill -CONT " + manager + ") &").c_str()), 0);
    ChangeWindowMode(true);
    EXPECT_TRUE(waitForArea({480, 280, 800, 520}));
    EndWindow();
    SetDisplayMode(DisplayMode::Desktop);
    SetWindowFrame(WindowFrame::Framed);
}

namespace {

class MainWindow : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(screen.Works());
        SetMainWindowTitle("window test");
        SetWindowFrame(WindowFrame::Framed);
        SetWindowResizable(true, true);
        SetWindowScreenSize({320, 240});
        SetWindowScaleRate(1, -1);
        SetRunsInBackground(false);
        SetSingleInstance(true);
        ASSERT_TRUE(StartWindow());
        ASSERT_TRUE(PumpUntil([] { return ClientSize() == Size{320, 240}; }));
    }
    void TearDown() override {
        EndWindow();
        ChangeWindowMode(true);
        SetWindowScaleRate(1, -1);
        SetWindowResizable(true, true);  // forgets the player's size
    }
    static bool PumpUntil(const std::function<bool()>& isTrue) {
        return Eventually([&] { return PumpMessages() && isTrue(); });
    }
    static Size ClientSize() {
        const Rect& clientArea = GetMainWindow()->State().clientArea;
        return {clientArea.Width(), clientArea.Height()};
    }
    // Returns whether the window fills the display's height with its title bar and bottom edge still visible.
    static bool FillsTheHeight() {
        const Rect frame = GetMainWindow()->FrameWidths(), clientArea = GetMainWindow()->State().clientArea;
        return frame.top > 0 && clientArea.top >= frame.top && clientArea.Height() > 700 &&
               clientArea.bottom + frame.bottom <= VirtualScreen::Height;
    }
    VirtualScreen screen;
};

}  // namespace

TEST(HiDpiDesktop, ScalesTheWindowOnAHiDpiDisplay) {
    if (std::system("command -v weston >/dev/null") != 0) GTEST_SKIP() << "weston is not installed";
    VirtualScreen screen(VirtualScreen::HiDpiWayland);
    ASSERT_TRUE(screen.Works());
    SetWindowScreenSize({320, 240});
    for (const double scale : {3, 1}) SetWindowScaleRate(scale, -1);  // 1 selects the desktop's scale
    ASSERT_TRUE(StartWindow());
    EXPECT_TRUE(Eventually([] { return PumpMessages() && GetLetterboxRect() == Rect{0, 0, 640, 480}; }));
    EXPECT_EQ(GetWindowScaleRate(), 2);
    ASSERT_EQ(GetDisplays().size(), 1u);
    EXPECT_EQ(GetDisplays()[0].scale, 2);
    EndWindow();
}

TEST(NoWindowManager, TheWindowEntersAndLeavesFullScreen) {
    VirtualScreen screen(VirtualScreen::BareX11);
    ASSERT_TRUE(screen.Works());
    SetWindowScreenSize({320, 240});
    SetWindowResizable(true, true);
    SetRunsInBackground(true);
    ChangeWindowMode(false);
    ASSERT_TRUE(StartWindow());
    const Rect display = {0, 0, VirtualScreen::Width, VirtualScreen::Height}, middle = {480, 280, 800, 520};
    for (const bool windowed : {false, true, false, true}) {
        ChangeWindowMode(windowed);
        const Rect expected = windowed ? middle : display;
        const uint32_t color = windowed ? 0xFF0000 : 0x00FF00;
        EXPECT_TRUE(Eventually([&] {
            PumpMessages();
            GetMainWindow()->ShowImage(&color, 1, 1, 4, AreaAt({}, SizeOf(expected)), false);
            return GetMainWindow()->State().clientArea == expected &&
                   screen.PixelAt(expected.left, expected.top) == color &&
                   screen.PixelAt(expected.right - 1, expected.bottom - 1) == color;
        })) << windowed;
    }
    EndWindow();
}

TEST_F(MainWindow, ChangesScaleStyleAndMode) {
    SetWindowScaleRate(2, -1);
    EXPECT_TRUE(PumpUntil([] { return ClientSize() == Size{640, 480}; }));
    EXPECT_EQ(GetLetterboxRect(), (Rect{0, 0, 640, 480}));
    const Point corner = GetMainWindowPosition();
    EXPECT_NEAR(corner.x + 320, VirtualScreen::Width / 2, 5);

    // A maximised frameless window covers the display, just like full screen.
    const Rect covered = {107, 0, 1173, 800};
    SetWindowFrame(WindowFrame::Frameless);
    MaximizeMainWindow(true);
    EXPECT_TRUE(PumpUntil([] { return ClientSize() == Size{VirtualScreen::Width, VirtualScreen::Height}; }));
    EXPECT_EQ(GetLetterboxRect(), covered);
    EXPECT_TRUE(IsWindowMaximized());
    MaximizeMainWindow(false);
    SetWindowFrame(WindowFrame::Framed);
    SetWindowScaleRate(1.001, -1);
    SetWindowScaleRate(1, -1);
    EXPECT_TRUE(PumpUntil([] { return ClientSize() == Size{320, 240}; }));

    ChangeWindowMode(false);
    EXPECT_TRUE(PumpUntil([] { return ClientSize() == Size{VirtualScreen::Width, VirtualScreen::Height}; }));
    EXPECT_EQ(GetLetterboxRect(), covered);
    EXPECT_EQ(GetWindowScaleRate(), 1);
    SetFullScreenScaled(false);
    EXPECT_EQ(GetLetterboxRect(), (Rect{480, 280, 800, 520}));
    EXPECT_EQ(WindowToDrawScreenPos({481, 519}), (Point{1, 239}));
    SetFullScreenScaled(true);
    ChangeWindowMode(true);
    EXPECT_TRUE(PumpUntil([] { return ClientSize() == Size{320, 240}; }));
    MoveMainWindow(40, 50);
    EXPECT_TRUE(PumpUntil([] { return GetMainWindowPosition() == Point{40, 50}; }));
}

TEST_F(MainWindow, KeepsItsAspectRatioWhenThePlayerResizesIt) {
    screen.RunXdotool("mousemove 5 5 mousedown 1 search --sync --name ^window.test$ windowsize 480 240");
    ASSERT_TRUE(PumpUntil([] { return ClientSize() == Size{480, 240}; }));
    WaitMilliseconds(400);
    EXPECT_EQ(ClientSize(), (Size{480, 240})) << "the player is still dragging the frame";
    screen.RunXdotool("mouseup 1");
    EXPECT_TRUE(PumpUntil([] { return ClientSize() == Size{480, 360}; }));
    EXPECT_EQ(GetWindowScaleRate(), 1.5);

    screen.RunXdotool("search --sync --name ^window.test$ windowsize 1200 360");
    EXPECT_TRUE(PumpUntil(FillsTheHeight)) << "1200 x 900 doesn't fit";
    EXPECT_NEAR(ClientSize().width * 3, ClientSize().height * 4, 4);
}

TEST_F(MainWindow, IsNeverLargerThanTheDisplay) {
    const auto displays = GetDisplays();
    ASSERT_EQ(displays.size(), 1u);
    EXPECT_EQ(displays[0].area, (Rect{0, 0, VirtualScreen::Width, VirtualScreen::Height}));
    EXPECT_EQ(displays[0].resolution, (Size{VirtualScreen::Width, VirtualScreen::Height}));
    EXPECT_EQ(displays[0].bits, 32);
    EXPECT_FALSE(displays[0].name.empty());
    EXPECT_FALSE(displays[0].modes.empty());
    EXPECT_EQ(GetRefreshRate().value_or(0), displays[0].refreshRate < 20 ? 0 : displays[0].refreshRate);
    SetWindowScaleRate(2000000, -1);
    EXPECT_TRUE(PumpUntil(FillsTheHeight));
    EXPECT_NEAR(GetWindowScaleRate(), ClientSize().height / 240.0, 0.01);
}

TEST_F(MainWindow, KeepsAnySizeIfTheAspectRatioIsUnlocked) {
    SetWindowResizable(true, false);
    screen.RunXdotool("search --sync --name ^window.test$ windowsize 480 240");
    ASSERT_TRUE(PumpUntil([] { return ClientSize() == Size{480, 240}; }));
    WaitMilliseconds(400);
    SetWindowFrame(WindowFrame::Frameless);
    WaitMilliseconds(400);
    EXPECT_EQ(ClientSize(), (Size{480, 240}));
    EXPECT_EQ(GetLetterboxRect(), (Rect{80, 0, 400, 240}));
    SetWindowResizable(true, true);
    EXPECT_TRUE(PumpUntil([] { return ClientSize() == Size{320, 240}; }));
}

TEST_F(MainWindow, KeepsItsSizeAndPositionIfTheScreenAdaptsToIt) {
    SetWindowResizable(true, false);
    const auto adaptTo = [](Size size) {
        if (!PumpUntil([&] { return ClientSize() == size; })) return false;
        SetWindowScreenSize(size);
        WaitMilliseconds(400);
        return ClientSize() == size;
    };
    ChangeWindowMode(false);
    EXPECT_TRUE(adaptTo({VirtualScreen::Width, VirtualScreen::Height}));
    ChangeWindowMode(true);
    EXPECT_TRUE(adaptTo({320, 240}));
    MoveMainWindow(40, 50);
    ASSERT_TRUE(PumpUntil([] { return GetMainWindowPosition() == Point{40, 50}; }));
    screen.RunXdotool("search --sync --name ^window.test$ windowsize 480 240");
    EXPECT_TRUE(adaptTo({480, 240}));
    EXPECT_EQ(GetMainWindowPosition(), (Point{40, 50}));
}

TEST_F(MainWindow, CanBeRestoredAfterTheScreenAdaptsToTheMaximizedWindow) {
    SetWindowResizable(true, false);
    GetMainWindow()->Maximize();  // as if the player had maximised it
    ASSERT_TRUE(PumpUntil([] { return IsWindowMaximized() && ClientSize().width > 1000; }));
    WaitMilliseconds(400);  // some programs adapt only when the size no longer changes
    SetWindowScreenSize(ClientSize());
    GetMainWindow()->Restore();
    ASSERT_TRUE(PumpUntil([] { return !IsWindowMaximized(); }));
    WaitMilliseconds(400);
    EXPECT_EQ(ClientSize(), (Size{320, 240}));
}

TEST_F(MainWindow, StaysMaximizedUntilItIsRestored) {
    const auto maximize = [] {  // as if the player had maximised it
        GetMainWindow()->Maximize();
        return PumpUntil([] { return IsMainWindowActive() && IsWindowMaximized() && ClientSize().width > 1000; });
    };
    ASSERT_TRUE(PumpUntil([] { return GetMainWindow()->FrameWidths().top > 0; }));
    MoveMainWindow(40, 50);
    ASSERT_TRUE(PumpUntil([] { return GetMainWindowPosition() == Point{40, 50}; }));
    ASSERT_TRUE(maximize());
    SetWindowScaleRate(2, -1);
    GetMainWindow()->Restore();
    EXPECT_TRUE(PumpUntil([] { return ClientSize() == Size{640, 480}; })) << "the scale that was set while maximised";
    EXPECT_TRUE(PumpUntil([] { return GetMainWindowPosition() == Point{40, 50}; }));

    ASSERT_TRUE(maximize());
    screen.RunXdotool("search --sync --name ^window.test$ windowminimize");
    ASSERT_TRUE(PumpUntil([] { return GetMainWindow()->State().minimized; }));
    screen.RunXdotool("search --sync --name ^window.test$ windowactivate");
    ASSERT_TRUE(PumpUntil([] { return IsMainWindowActive(); }));
    EXPECT_TRUE(IsWindowMaximized());

    ChangeWindowMode(false);
    ASSERT_TRUE(PumpUntil([] { return ClientSize() == Size{VirtualScreen::Width, VirtualScreen::Height}; }));
    MaximizeMainWindow(false);
    ChangeWindowMode(true);
    EXPECT_TRUE(PumpUntil([] { return ClientSize() == Size{640, 480}; }));
}

TEST_F(MainWindow, TruncatesALongTitle) {
    std::string title;
    for (int i = 0; i < 2000; ++i) title += "あ";
    SetMainWindowTitle(title);
    EXPECT_EQ(support::TitleOf(GetMainWindow()->Handle()).size(), 255 * std::string("あ").size());
}

TEST_F(MainWindow, KeepsTheCursorHiddenIfHiddenBeforeOpening) {
    EndWindow();
    SetMouseCursorVisible(false);
    ASSERT_TRUE(StartWindow());
    EXPECT_FALSE(IsMouseCursorVisible());
}

TEST_F(MainWindow, CanBeRaised) {
    const auto other = platform::Window::Open({.title = "other"});
    ASSERT_TRUE(PumpUntil([] { return !IsMainWindowActive(); }));
    RaiseMainWindow();
    EXPECT_TRUE(PumpUntil([] { return IsMainWindowActive(); }));
}

TEST_F(MainWindow, BlocksASecondInstanceAndRequestsExitWhenClosed) {
    EXPECT_EQ(platform::ClaimName("window test"), nullptr);
    ASSERT_TRUE(PumpUntil([] { return IsMainWindowActive(); }));
    EXPECT_TRUE(Eventually([&] {
        screen.RunXdotool("key alt+F4");  // repeated, because the window manager can miss a key press
        return !PumpMessages();
    }));
    EXPECT_TRUE(IsQuitRequested());
}

TEST_F(MainWindow, IdlesWhileInactive) {
    static int changes = 0;
    AddActivationHook([](bool) { ++changes; });
    ASSERT_TRUE(PumpUntil([] { return IsMainWindowActive(); }));
    screen.RunXdotool("search --sync --name ^window.test$ windowminimize");
    ASSERT_TRUE(PumpUntil([] { return !IsMainWindowActive(); }));
    EXPECT_EQ(changes, 1);

    static int64_t wakeTime;
    static int pumps = 0;
    wakeTime = GetMicrosecondTime() + 1000000;
    AddPumpStep([] {
        ++pumps;
        if (GetMicrosecondTime() > wakeTime) SetRunsInBackground(true);
    });
    EXPECT_TRUE(WaitWhileInactive());
    EXPECT_GE(GetMicrosecondTime(), wakeTime);
    EXPECT_LE(pumps, 30) << "a paused game must use little CPU time";
    EXPECT_EQ(changes, 2);
}
