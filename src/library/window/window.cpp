#include "library/window/window.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "library/core/clock.h"
#include "library/core/log.h"
#include "library/window/layout.h"
#include "platform/clock.h"
#include "platform/input.h"
#include "platform/utf8.h"
#include "platform/window.h"

namespace library {

bool detail::resting = false;

namespace {

constexpr int64_t Millisecond = 1'000'000;
constexpr int RestPause = 100;   // milliseconds between pumps while the game is paused, unless an event arrives
constexpr int ResizeEnds = 250;  // a resize ends after this many ms without a change, unless the mouse is held

struct MainWindow {
    // Requested settings, which outlive the window.
    std::string title = "varn";
    std::vector<uint32_t> icon;
    Size iconSize;
    WindowWish wish = {.screen = {640, 480}};
    bool scaleChosen = false;  // if false, the desktop's scale factor is used
    bool windowed = true, fullScreenScaled = true;
    DisplayMode displayMode = {};
    int refreshRate = 0;
    WindowFrame windowFrame = {};
    bool resizable = false, fitToScreen = true;
    std::optional<Size> dragged;  // the size chosen by the player; only used without `fitToScreen`
    int display = -1;
    bool singleCopy = false;
    bool runsInBackground = false;
    std::vector<void (*)()> pumpSteps;
    std::vector<void (*)(bool)> activationHooks;

    // Current state.
    std::shared_ptr<const void> name;
    std::unique_ptr<platform::Window> window;
    bool maximized = false;       // by the game or the player
    bool shownMaximized = false;  // as last reported by the window
    bool layoutWaits = false;     // the layout is deferred until the player restores the window
    Rect frame;                   // the frame widths that the window's position allows for
    Size size;                    // size given to the window in windowed mode
    Size inside;                  // most recent size of the client area
    int64_t resizedAt = 0;
    bool resizing = false;
    bool cursor = true;
    bool pumping = false, endRequested = false;
    bool paused = false;                      // the activation hooks were last called with false
    std::vector<platform::Display> displays;  // empty if the list must be read again
    unsigned displayChanges = 0;              // the window's display change count when the list was read
};
MainWindow own;

bool HasFrame() { return own.windowFrame != WindowFrame::Frameless; }
bool CoversDisplay() { return !own.windowed || (own.maximized && !HasFrame()); }
bool HasOwnSize() { return own.windowed && !own.maximized; }
// Returns true if the image fills the client area, using separate horizontal and vertical scales.
bool StretchesPicture() { return HasOwnSize() && !own.dragged; }

platform::Display CurrentDisplay(int index) {
    const auto displays = platform::ListDisplays();
    if (displays.empty()) return {};
    return displays[size_t(index) < displays.size() ? size_t(index) : 0];
}

// Computes the client area on the display that contains the requested position, or otherwise on `display`.
Rect PlanOn(platform::Display display) {
    WindowWish wish = own.wish;
    wish.framed = HasFrame();
    if (own.dragged) wish.screen = *own.dragged, wish.scaleX = wish.scaleY = 1;
    if (wish.place)
        for (const platform::Display& other : platform::ListDisplays())
            if (other.area.Contains(*wish.place)) display = other;
    const Rect inside = PlanWindow(wish, {display.area, display.workArea, own.frame});
    own.size = {inside.Width(), inside.Height()};
    if (own.frame != Rect{} || !wish.framed) own.wish.place.reset();  // the request has been applied
    return inside;
}

// Returns the size of the display mode for full screen, or an empty size for the desktop's own mode.
Size ChooseDisplayMode() {
    if (own.windowed || own.displayMode == DisplayMode::Desktop) return {};
    const auto [width, height] = own.wish.screen;
    const platform::Display display = CurrentDisplay(own.window->State().display);
    Size best;
    std::pair<int, int> least;  // the lowest value is best
    for (const platform::Display::Mode& mode : display.modes) {
        const bool otherRate = own.refreshRate && int(mode.refreshRate) != own.refreshRate;
        const int factor = mode.size.width / width;
        std::pair<int, int> value = {-mode.size.width * mode.size.height, otherRate};
        if (own.displayMode == DisplayMode::Multiple) {
            if (!factor || mode.size != Size{width * factor, height * factor}) continue;
            value = {otherRate, factor};
        }
        if (best == Size{} || value < least) best = mode.size, least = value;
    }
    return best;
}

// Applies the mode, frame, size and position from the settings to the window.
void ApplyLayout() {
    if (!own.window) return;
    platform::Window& window = *own.window;
    own.layoutWaits = own.maximized;
    own.resizing = false;
    window.SetFullScreen(CoversDisplay(), ChooseDisplayMode(), own.refreshRate);
    if (CoversDisplay()) return;
    window.SetFrame(HasFrame());
    window.SetResizable(own.resizable || own.maximized);
    if (own.maximized) {
        window.Maximize();
        return;
    }
    // The window may have been maximised since the last pump. If it is only minimised, it stays minimised.
    if (window.State().maximized || !window.State().minimized) window.Restore();
    own.frame = window.FrameWidths();
    const Rect inside = PlanOn(CurrentDisplay(window.State().display));
    window.SetSize(inside.Width(), inside.Height());
    window.SetPlace(inside.left, inside.top);
}

// Reacts to the desktop adding the frame, and to the player maximising, restoring or resizing the window.
void FollowFrame() {
    const platform::WindowState& state = own.window->State();
    const bool framed = HasFrame() && HasOwnSize() && !state.fullScreen && !state.maximized;
    if (framed && own.frame == Rect{} && own.window->FrameWidths() != own.frame) ApplyLayout();
    if (std::exchange(own.shownMaximized, state.maximized) != state.maximized && !state.fullScreen)
        own.maximized = state.maximized;
    const bool restored = own.layoutWaits && !own.maximized;  // on some desktops, restoring doesn't change the size
    const Size inside = SizeOf(state.inside);
    if (std::exchange(own.inside, inside) != inside || (restored && !own.resizing)) {
        own.resizedAt = GetMillisecondTime();
        own.resizing = true;
    }
    if (!own.resizing || GetMillisecondTime() - own.resizedAt < ResizeEnds || platform::IsMouseHeldAnywhere()) return;
    own.resizing = false;
    if (!HasOwnSize() || state.fullScreen) return;
    if (restored) {  // keep the position that the desktop chose
        if (!own.wish.place) own.wish.place = GetMainWindowPosition();
        return ApplyLayout();
    }
    if (own.inside == own.size) return;
    if (!own.fitToScreen) {
        own.dragged = own.size = own.inside;
        return;
    }
    // Resize from the current position, as far as the work area allows.
    const Size wanted = KeepShape(own.wish.screen, own.size, own.inside);
    own.wish.scaleX = own.wish.scaleY = double(wanted.width) / own.wish.screen.width;
    own.wish.place = GetMainWindowPosition();
    ApplyLayout();
}

void TellActivity() {
    const bool pauses = !IsMainWindowActive() && !own.runsInBackground;
    if (std::exchange(own.paused, pauses) == pauses) return;
    for (const auto hook : own.activationHooks) hook(!pauses);
}

}  // namespace

Result<void> StartWindow() {
    if (own.window) return {};
    own.endRequested = false;
    if (own.singleCopy) own.name = platform::ClaimName(own.title);
    if (own.singleCopy && !own.name) {
        own.endRequested = true;
        return Report({AlreadyRunning, "Another copy of the program is already running"});
    }
    const int number = own.display >= 0 ? own.display : platform::DisplayUnderMouse();
    const platform::Display display = CurrentDisplay(number);
    if (!own.scaleChosen) own.wish.scaleX = own.wish.scaleY = display.scale;
    own.maximized = own.windowFrame == WindowFrame::Maximized;
    own.frame = {};
    const Rect inside = PlanOn(display);
    own.inside = own.size;
    std::string reason;
    own.window = platform::Window::Open({.title = own.title,
                                         .width = own.size.width,
                                         .height = own.size.height,
                                         .place = {{inside.left, inside.top}},
                                         .display = number,
                                         .frame = HasFrame(),
                                         .resizable = own.resizable,
                                         .fullScreen = CoversDisplay()},
                                        &reason);
    if (!own.window) {
        own.name.reset();
        own.endRequested = true;
        return Report({0x01010003, "Cannot create the window: " + reason, reason});
    }
    own.shownMaximized = own.layoutWaits = own.paused = own.resizing = false;
    if (own.maximized || (!own.windowed && own.displayMode != DisplayMode::Desktop)) ApplyLayout();
    if (!own.icon.empty()) own.window->SetIcon(own.iconSize.width, own.iconSize.height, own.icon);
    if (!own.cursor) own.window->ShowCursor(false);
    return {};
}

void EndWindow() {
    own.window.reset();
    own.name.reset();
    own.displays.clear();
    detail::resting = false;
}

void SetSingleCopy(bool single) { own.singleCopy = single; }

platform::Window* GetMainWindow() { return own.window.get(); }

bool PumpMessages() {
    if (own.window && !own.pumping) {
        own.pumping = true;
        detail::resting = false;  // draw and sound calls in the pump steps must not block
        own.window->PumpEvents();
        if (own.window->State().closeRequested) RequestLibraryEnd();
        FollowFrame();
        TellActivity();
        for (size_t i = 0; i < own.pumpSteps.size(); ++i) own.pumpSteps[i]();
        own.pumping = false;
        detail::resting = own.paused && !own.endRequested;
        if (detail::resting) own.window->WaitForEvents(RestPause);
    }
    return !own.endRequested;
}

bool detail::RestUntilActive() {
    while (resting)
        if (!PumpMessages()) return false;
    return true;
}

void AddPumpStep(void (*step)()) {
    if (std::ranges::find(own.pumpSteps, step) == own.pumpSteps.end()) own.pumpSteps.push_back(step);
}
void AddActivationHook(void (*changed)(bool active)) {
    if (std::ranges::find(own.activationHooks, changed) == own.activationHooks.end())
        own.activationHooks.push_back(changed);
}

void RequestLibraryEnd() { own.endRequested = true; }
bool GetLibraryEndRequest() { return own.endRequested; }

void WaitMilliseconds(int milliseconds) {
    const int64_t end = platform::NowNanoseconds() + milliseconds * Millisecond;
    while (PumpMessages()) {
        const int64_t left = end - platform::NowNanoseconds();
        if (left > 0) platform::SleepFor(std::min(left, 10 * Millisecond));
        if (left <= 10 * Millisecond) return;
    }
}

bool IsMainWindowActive() { return own.window && own.window->State().active && !own.window->State().minimized; }
void SetRunsInBackground(bool runs) { own.runsInBackground = runs; }
bool RunsInBackground() { return own.runsInBackground; }

void ChangeWindowMode(bool windowed) {
    if (std::exchange(own.windowed, windowed) == windowed) return;
    ApplyLayout();
    SetMouseCursorVisible(windowed);
}
bool IsWindowedMode() { return own.windowed; }

void SetWindowFrame(WindowFrame frame) {
    own.windowFrame = frame;
    ApplyLayout();
}

void SetWindowResizable(bool resizable, bool fitToScreen) {
    if (fitToScreen) own.dragged.reset();
    const bool fitChanges = std::exchange(own.fitToScreen, fitToScreen) != fitToScreen;
    if (std::exchange(own.resizable, resizable) != resizable || fitChanges) ApplyLayout();
}

void SetWindowScaleRate(double x, double y) {
    const double rateX = x > 0 ? x : 1, rateY = y > 0 ? y : rateX;
    if (rateX == own.wish.scaleX && rateY == own.wish.scaleY) return;
    own.wish.scaleX = rateX;
    own.wish.scaleY = rateY;
    own.scaleChosen = true;
    ApplyLayout();
}
double GetWindowScaleRate() {
    if (!own.windowed) return 1;
    if (!own.window) return own.wish.scaleX;
    return double(StretchesPicture() ? own.size.width : GetLetterboxRect().Width()) / own.wish.screen.width;
}

void SetWindowScreenSize(Size size) {
    if (size.width < 1 || size.height < 1) size = {640, 480};
    if (std::exchange(own.wish.screen, size) == size) return;
    // Without `fitToScreen`, a program may adapt its screen to a window that the player or full screen has resized. The
    // window must not change in turn.
    const bool adapts = own.resizing && own.inside != own.size && (HasOwnSize() || size == own.inside);
    if (adapts && !own.fitToScreen && !own.dragged) own.dragged = own.size;
    if (!own.dragged) ApplyLayout();
}

void MoveMainWindow(int x, int y) {
    own.wish.place = {x, y};
    if (HasOwnSize()) ApplyLayout();
}
Point GetMainWindowPosition() {
    if (!own.window) return own.wish.place.value_or(Point{});
    const Rect frame = own.window->FrameWidths(), inside = own.window->State().inside;
    return {inside.left - frame.left, inside.top - frame.top};
}

void MaximizeMainWindow(bool maximized) {
    own.maximized = maximized;
    ApplyLayout();
}
bool IsWindowMaximized() { return own.maximized; }

Size GetLargestWindowSize() {
    const Size work = SizeOf(CurrentDisplay(own.window ? own.window->State().display : own.display).workArea);
    const Rect frame = own.window ? own.window->FrameWidths() : Rect{};
    return {work.width - frame.left - frame.right, work.height - frame.top - frame.bottom};
}
void SelectDisplay(int display) { own.display = display; }
std::span<const platform::Display> GetDisplays() {
    const unsigned changes = own.window ? own.window->State().displays : 0;
    if (std::exchange(own.displayChanges, changes) != changes || own.displays.empty())
        own.displays = platform::ListDisplays();
    return own.displays;
}
std::optional<double> GetRefreshRate() {
    constexpr double Least = 20;
    const size_t display = own.window ? size_t(own.window->State().display) : 0;
    const auto displays = GetDisplays();
    if (!own.window || display >= displays.size() || displays[display].refreshRate < Least) return {};
    return displays[display].refreshRate;
}

void RaiseMainWindow() {
    if (!own.window) return;
    if (own.window->State().minimized) own.window->Restore();
    own.window->Raise();
}

void SetMainWindowTitle(std::string_view title) {
    constexpr int Longest = 255;  // a desktop may disconnect a program that sends it thousands of bytes
    size_t end = 0;
    for (int i = 0; i < Longest; ++i) platform::ReadCharCode(title, end);
    own.title = title.substr(0, end);
    if (own.window) own.window->SetTitle(own.title);
}
void SetWindowIcon(Size size, std::span<const uint32_t> pixels) {
    own.icon.assign(pixels.begin(), pixels.end());
    own.iconSize = size;
    if (own.window) own.window->SetIcon(size.width, size.height, pixels);
}

void SetMouseCursorVisible(bool visible) {
    own.cursor = visible;
    if (own.window) own.window->ShowCursor(visible);
}
bool GetMouseCursorChoice() { return own.cursor; }

void SetMousePosition(int x, int y) {
    if (!own.window) return;
    const Point place = DrawScreenToWindowPos({x, y});
    own.window->MoveMouse(place.x, place.y);
}
void SetMouseClip(std::optional<Rect> area) {
    if (!own.window) return;
    own.window->KeepMouseIn(area);
}

void SetFullScreenScaled(bool scaled) { own.fullScreenScaled = scaled; }
void SetDisplayMode(DisplayMode mode, int refreshRate) {
    own.displayMode = mode;
    own.refreshRate = refreshRate;
    if (!own.windowed) ApplyLayout();
}
Rect GetLetterboxRect() {
    if (!own.window) return {0, 0, own.size.width, own.size.height};
    const Size inside = SizeOf(own.window->State().inside);
    if (!own.windowed && !own.fullScreenScaled) return CentrePicture(own.wish.screen, inside);
    return FitPicture(StretchesPicture() ? own.size : own.wish.screen, inside);
}
Point WindowToDrawScreenPos(Point inside) { return ToPicture(inside, GetLetterboxRect(), own.wish.screen); }
Point DrawScreenToWindowPos(Point pixel) { return FromPicture(pixel, GetLetterboxRect(), own.wish.screen); }
Point ScreenToDrawScreenPos(Point desktop) {
    const Rect inside = own.window ? own.window->State().inside : Rect{};
    return WindowToDrawScreenPos({desktop.x - inside.left, desktop.y - inside.top});
}

std::string ReadClipboardText() { return platform::ReadClipboard(); }
void WriteClipboardText(std::string_view text) { platform::WriteClipboard(std::string(text)); }

}  // namespace library
