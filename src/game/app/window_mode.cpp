#include "app/window_mode.h"

#include "game.h"
#include "presentation/screen_effects.h"
#include "window/window.h"

namespace varn {
namespace {

constexpr int FramedStyle = 7, FramelessStyle = 2;

void ShowFramed(int scale) {
    DoRir::ChangeWindowMode(true);
    DoRir::MaximizeMainWindow(false);
    DoRir::SelectWindowStyle(FramedStyle);
    DoRir::SetWindowScaleRate(scale, 0);
}

}  // namespace

WindowMode GetWindowMode() {
    return !DoRir::IsWindowedMode() ? FullScreen : DoRir::IsWindowMaximized() ? Frameless : Framed;
}

void SetWindowMode(Game& game, WindowMode mode) {
    if (mode == Framed) {
        ShowFramed(1);
    } else if (mode == Frameless) {
        DoRir::ChangeWindowMode(true);
        DoRir::SelectWindowStyle(FramelessStyle);
        DoRir::MaximizeMainWindow(true);
    } else {
        DoRir::ChangeWindowMode(false);
    }
    game.ini.windowMode = mode != FullScreen;
    DoRir::SetMouseCursorVisible(game.state.system.showMouseCursor);
}

void StepWindowSize(Game& game) {
    const WindowMode mode = GetWindowMode();
    if (mode == FullScreen) return;
    if (mode == Frameless) return SetWindowMode(game, Framed);
    const int next = int(DoRir::GetWindowScaleRate() + 0.01) + 1;
    const DoRir::Size largest = DoRir::GetLargestWindowSize();
    if (game.start.screenWidth * next <= largest.width && game.start.screenHeight * next <= largest.height)
        ShowFramed(next);
    else
        SetWindowMode(game, Frameless);
}

}  // namespace varn
