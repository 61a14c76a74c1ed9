// Runs the game on a Wayland desktop scaled to 200%. This is a single test in its own executable, because SDL leaves
// state behind after a Wayland session that breaks the next session in the same process.
#include <gtest/gtest.h>

#include <cstdlib>

#include "game/app/debug_window.h"
#include "game/presentation/window_mode.h"
#include "game/state/game.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/library.h"
#include "library/window/window.h"
#include "platform/input.h"
#include "platform/window.h"
#include "tests/support/screen.h"

using namespace varn;
using support::VirtualScreen;

namespace {

bool PumpUntil(const std::function<bool()>& isTrue) {
    return support::Eventually([&] { return library::PumpMessages() && isTrue(); });
}

bool WaitForSize(int width, int height) {
    return PumpUntil([&] {
        const platform::Rect& clientArea = library::GetMainWindow()->State().clientArea;
        return clientArea.Width() == width && clientArea.Height() == height;
    });
}

}  // namespace

TEST(Wayland, WindowSizeKeyboardAndMouseWorkOnAScaledDesktop) {
    if (std::system("command -v weston >/dev/null") != 0) GTEST_SKIP() << "weston is not installed";
    VirtualScreen screen(VirtualScreen::HiDpiWayland);
    ASSERT_TRUE(screen.Works());
    library::SelectRenderer(library::Renderer::Software);
    library::SetWindowFrame(library::WindowFrame::Framed);
    library::SetWindowResizable(true, true);
    ASSERT_TRUE(library::ChangeScreenMode({160, 120}));
    ASSERT_TRUE(library::StartLibrary());
    Game game;
    game.run.start.screenWidth = 160, game.run.start.screenHeight = 120;

    EXPECT_TRUE(WaitForSize(320, 240));
    EXPECT_EQ(GetWindowScale(), 1);
    StepWindowSize(game);
    EXPECT_TRUE(WaitForSize(640, 480));
    EXPECT_EQ(GetWindowScale(), 2);
    for (const WindowMode mode : {Frameless, FullScreen}) {
        SetWindowMode(game, mode);
        EXPECT_TRUE(WaitForSize(VirtualScreen::Width, VirtualScreen::Height));
        StepWindowSize(game);
        EXPECT_TRUE(WaitForSize(320, 240)) << "after leaving either full-screen mode";
    }

    // Leaving full screen for the maximised state can break the connection to the compositor, which ends the program.
    const auto waitForWidth = [](int width, bool fullScreen) {
        return PumpUntil([&] {
            library::DrawBox({0, 0, 160, 120}, {0, 0, 255});
            library::PresentFrame();
            const platform::WindowState& state = library::GetMainWindow()->State();
            return state.clientArea.Width() == width && state.fullScreen == fullScreen &&
                   (state.clientArea.Height() == VirtualScreen::Height) == fullScreen;
        });
    };
    for (const WindowMode next : {Frameless, Framed}) {
        library::GetMainWindow()->Maximize();  // as the player does
        ASSERT_TRUE(waitForWidth(VirtualScreen::Width, false));
        SetWindowMode(game, FullScreen);
        ASSERT_TRUE(waitForWidth(VirtualScreen::Width, true));
        library::ChangeWindowMode(true);
        ASSERT_TRUE(waitForWidth(VirtualScreen::Width, false)) << "the window is maximised again";
        for (const WindowMode mode : {FullScreen, next, Framed}) {
            SetWindowMode(game, mode);
            ASSERT_TRUE(waitForWidth(mode == Framed ? 320 : VirtualScreen::Width, mode != Framed)) << int(mode);
        }
    }

    const auto find = [&](uint32_t color, std::string* position = nullptr) {
        for (int y = 70; y < VirtualScreen::Height; y += 20)  // below the desktop's panel
            for (int x = 10; x < VirtualScreen::Width; x += 20)
                if (screen.PixelAt(x, y) == color) {
                    if (position) *position = std::to_string(x) + " " + std::to_string(y);
                    return true;
                }
        return false;
    };
    constexpr uint32_t background = 0xFAFAFA;
    const auto tapZ = [&] {
        screen.RunXdotool("keydown z");
        const bool down =
            PumpUntil([] { return platform::KeysDown()[platform::Key::Z] && library::IsMainWindowActive(); });
        screen.RunXdotool("keyup z");
        return down && PumpUntil([] { return !platform::KeysDown()[platform::Key::Z]; });
    };
    for (int i = 0; i < 2; ++i) {
        game.run.debugWindow->Open(game);
        EXPECT_TRUE(PumpUntil([&] {
            game.run.debugWindow->Update(game);
            return find(background);
        }));
        EXPECT_TRUE(tapZ());
        game.run.debugWindow->Close();
        EXPECT_TRUE(PumpUntil([&] { return !find(background); }));
    }

    std::string position;
    ASSERT_TRUE(PumpUntil([&] {
        library::DrawBox({0, 0, 160, 120}, {255, 0, 255});
        library::PresentFrame();
        return !find(background) && find(0xFF00FF, &position);
    }));
    screen.RunXdotool("mousemove " + position + " mousedown 1");
    EXPECT_TRUE(PumpUntil([] { return platform::GetMouse().buttons == 1; }));
    screen.RunXdotool("mouseup 1");
    EXPECT_TRUE(tapZ());
    library::EndLibrary();
}
