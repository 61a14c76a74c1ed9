#include "game/presentation/window_mode.h"

#include "game/state/game.h"
#include "library/window/window.h"
#include "platform/window.h"

namespace varn {
namespace {

// Returns the HiDPI scale factor. The library uses physical pixels, but always reports a scale of 1 in full screen.
double DesktopScale() {
    const platform::Window* window = library::GetMainWindow();
    return window && library::IsWindowedMode() ? window->State().scale : 1;
}

void ShowFramed(int scale) {
    library::MaximizeMainWindow(false);
    library::SetWindowFrame(library::WindowFrame::Framed);
    library::ChangeWindowMode(true);
    SetWindowScale(scale);
}

}  // namespace

double GetWindowScale() { return library::GetWindowScaleRate() / DesktopScale(); }
void SetWindowScale(double scale) { library::SetWindowScaleRate(scale * DesktopScale(), 0); }

WindowMode GetWindowMode() {
    return !library::IsWindowedMode() ? FullScreen : library::IsWindowMaximized() ? Frameless : Framed;
}

// Exits full screen as the last step, so that the window goes straight to its new state.
void SetWindowMode(Game& game, WindowMode mode) {
    if (mode == Framed) {
        ShowFramed(1);
    } else if (mode == Frameless) {
        library::SetWindowFrame(library::WindowFrame::Frameless);
        library::MaximizeMainWindow(true);
        library::ChangeWindowMode(true);
    } else {
        library::ChangeWindowMode(false);
    }
    game.run.settings.windowMode = mode;
    library::SetMouseCursorVisible(game.state.system.showMouseCursor);
}

void UpdatePointer(const Game& game, const Input& input) {
    if (!game.state.system.showMouseCursor && input.pointerOutside != library::IsMouseCursorVisible())
        library::SetMouseCursorVisible(input.pointerOutside);
}

void UpdateMouseLock(const Game& game) {
    const bool locked = game.run.mouse.allowed && game.run.mouse.locked && GetWindowMode() != Framed;
    library::SetMouseClip(locked ? std::optional(library::GetLetterboxRect()) : std::nullopt);
}

void StepWindowSize(Game& game) {
    if (GetWindowMode() != Framed) return SetWindowMode(game, Framed);
    const int next = int(GetWindowScale() + 0.01) + 1;
    const double scale = next * DesktopScale();
    const library::Size largest = library::GetLargestWindowSize();
    if (game.run.start.screenWidth * scale <= largest.width && game.run.start.screenHeight * scale <= largest.height)
        ShowFramed(next);
    else
        SetWindowMode(game, Frameless);
}

}  // namespace varn
