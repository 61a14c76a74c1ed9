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

bool detail::isPaused = false;

namespace {

constexpr int64_t Millisecond = 1'000'000;
constexpr int PausedPumpInterval = 100;  // milliseconds between pumps while the game is paused, unless an event arrives
constexpr int ResizeTimeout = 250;       // a resize ends after this many ms without a change, unless the mouse is held

struct MainWindow {
    // Requested settings, which outlive the window.
    std::string title = "varn";
    std::vector<uint32_t> icon;
    Size iconSize;
    WindowPlacement placement = {.screen = {640, 480}};
    bool scaleChosen = false;  // if false, the desktop's scale factor is used
    bool windowed = true, fullScreenScaled = true;
    DisplayMode displayMode = {};
    int refreshRate = 0;
    WindowFrame windowFrame = {};
    bool resizable = false, fitToScreen = true;
    std::optional<Size> playerSize;  // the size chosen by the player; only used without `fitToScreen`
    int display = -1;
    bool singleInstance = false;
    bool runsInBackground = false;
    std::vector<void (*)()> pumpSteps;
    std::vector<void (*)(bool)> activationHooks;

    // Current state.
    std::shared_ptr<const void> instanceClaim;
    std::unique_ptr<platform::Window> window;
    bool maximized = false;          // by the game or the player
    bool reportedMaximized = false;  // as last reported by the window
    bool layoutPending = false;      // the layout is deferred until the player restores the window
    Rect frame;                      // the frame widths that the window's position allows for
    Size size;                       // size given to the window in windowed mode
    Size clientSize;                 // most recent size of the client area
    int64_t resizedAt = 0;
    bool resizing = false;
    bool cursorVisible = true;
    bool pumping = false, quitRequested = false;
    bool paused = false;                      // the activation hooks were last called with false
    std::vector<platform::Display> displays;  // empty if the list must be read again
    unsigned displayChanges = 0;              // the window's display change count when the list was read
};
MainWindow mainWindow;

bool HasFrame() { return mainWindow.windowFrame != WindowFrame::Frameless; }
bool CoversDisplay() { return !mainWindow.windowed || (mainWindow.maximized && !HasFrame()); }
bool HasOwnSize() { return mainWindow.windowed && !mainWindow.maximized; }
// Returns true if the image fills the client area, using separate horizontal and vertical scales.
bool StretchesImage() { return HasOwnSize() && !mainWindow.playerSize; }

// Returns the primary display if there is none with this index.
platform::Display GetDisplay(int index) {
    const auto displays = platform::ListDisplays();
    if (displays.empty()) return {};
    return displays[size_t(index) < displays.size() ? size_t(index) : 0];
}

// Computes the client area on the display that contains the requested position, or otherwise on `display`.
Rect PlanWindowOn(platform::Display display) {
    WindowPlacement placement = mainWindow.placement;
    placement.framed = HasFrame();
    if (mainWindow.playerSize) placement.screen = *mainWindow.playerSize, placement.scaleX = placement.scaleY = 1;
    if (placement.position)
        for (const platform::Display& other : platform::ListDisplays())
            if (other.area.Contains(*placement.position)) display = other;
    const Rect clientArea = PlanWindow(placement, {display.area, display.workArea, mainWindow.frame});
    mainWindow.size = {clientArea.Width(), clientArea.Height()};
    if (mainWindow.frame != Rect{} || !placement.framed)
        mainWindow.placement.position.reset();  // the request has been applied
    return clientArea;
}

// Returns the size of the display mode for full screen, or an empty size for the desktop's own mode.
Size ChooseDisplayMode() {
    if (mainWindow.windowed || mainWindow.displayMode == DisplayMode::Desktop) return {};
    const auto [width, height] = mainWindow.placement.screen;
    const platform::Display display = GetDisplay(mainWindow.window->State().display);
    Size best;
    std::pair<int, int> bestValue;  // the lowest value is best
    for (const platform::Display::Mode& mode : display.modes) {
        const bool otherRate = mainWindow.refreshRate && int(mode.refreshRate) != mainWindow.refreshRate;
        const int factor = mode.size.width / width;
        std::pair<int, int> value = {-mode.size.width * mode.size.height, otherRate};
        if (mainWindow.displayMode == DisplayMode::Multiple) {
            if (!factor || mode.size != Size{width * factor, height * factor}) continue;
            value = {otherRate, factor};
        }
        if (best == Size{} || value < bestValue) best = mode.size, bestValue = value;
    }
    return best;
}

// Applies the mode, frame, size and position from the settings to the window.
void ApplyLayout() {
    if (!mainWindow.window) return;
    platform::Window& window = *mainWindow.window;
    mainWindow.layoutPending = mainWindow.maximized;
    mainWindow.resizing = false;
    window.SetFullScreen(CoversDisplay(), ChooseDisplayMode(), mainWindow.refreshRate);
    if (CoversDisplay()) return;
    window.SetFrame(HasFrame());
    window.SetResizable(mainWindow.resizable || mainWindow.maximized);
    if (mainWindow.maximized) {
        window.Maximize();
        return;
    }
    // The window may have been maximised since the last pump. If it is only minimised, it stays minimised.
    if (window.State().maximized || !window.State().minimized) window.Restore();
    mainWindow.frame = window.FrameWidths();
    const Rect clientArea = PlanWindowOn(GetDisplay(window.State().display));
    window.SetSize(clientArea.Width(), clientArea.Height());
    window.SetPosition(clientArea.left, clientArea.top);
}

// Reacts to the desktop adding the frame, and to the player maximising, restoring or resizing the window.
void TrackWindowChanges() {
    const platform::WindowState& state = mainWindow.window->State();
    const bool framed = HasFrame() && HasOwnSize() && !state.fullScreen && !state.maximized;
    if (framed && mainWindow.frame == Rect{} && mainWindow.window->FrameWidths() != mainWindow.frame) ApplyLayout();
    if (std::exchange(mainWindow.reportedMaximized, state.maximized) != state.maximized && !state.fullScreen)
        mainWindow.maximized = state.maximized;
    const bool restored = mainWindow.layoutPending && !mainWindow.maximized;
    const Size clientSize = SizeOf(state.clientArea);
    // On some desktops, restoring the window doesn't change its size.
    if (std::exchange(mainWindow.clientSize, clientSize) != clientSize || (restored && !mainWindow.resizing)) {
        mainWindow.resizedAt = GetMillisecondTime();
        mainWindow.resizing = true;
    }
    if (!mainWindow.resizing || GetMillisecondTime() - mainWindow.resizedAt < ResizeTimeout ||
        platform::IsMouseButtonDownAnywhere())
        return;
    mainWindow.resizing = false;
    if (!HasOwnSize() || state.fullScreen) return;
    if (restored) {  // keep the position that the desktop chose
        if (!mainWindow.placement.position) mainWindow.placement.position = GetMainWindowPosition();
        return ApplyLayout();
    }
    if (mainWindow.clientSize == mainWindow.size) return;
    if (!mainWindow.fitToScreen) {
        mainWindow.playerSize = mainWindow.size = mainWindow.clientSize;
        return;
    }
    // Resize from the current position, as far as the work area allows.
    const Size wanted = KeepAspectRatio(mainWindow.placement.screen, mainWindow.size, mainWindow.clientSize);
    mainWindow.placement.scaleX = mainWindow.placement.scaleY =
        double(wanted.width) / mainWindow.placement.screen.width;
    mainWindow.placement.position = GetMainWindowPosition();
    ApplyLayout();
}

void NotifyActivity() {
    const bool pauses = !IsMainWindowActive() && !mainWindow.runsInBackground;
    if (std::exchange(mainWindow.paused, pauses) == pauses) return;
    for (const auto hook : mainWindow.activationHooks) hook(!pauses);
}

}  // namespace

Result<void> StartWindow() {
    if (mainWindow.window) return {};
    mainWindow.quitRequested = false;
    if (mainWindow.singleInstance) mainWindow.instanceClaim = platform::ClaimName(mainWindow.title);
    if (mainWindow.singleInstance && !mainWindow.instanceClaim) {
        mainWindow.quitRequested = true;
        return Report({AlreadyRunning, "Another copy of the program is already running"});
    }
    const int displayIndex = mainWindow.display >= 0 ? mainWindow.display : platform::DisplayUnderMouse();
    const platform::Display display = GetDisplay(displayIndex);
    if (!mainWindow.scaleChosen) mainWindow.placement.scaleX = mainWindow.placement.scaleY = display.scale;
    mainWindow.maximized = mainWindow.windowFrame == WindowFrame::Maximized;
    mainWindow.frame = {};
    const Rect clientArea = PlanWindowOn(display);
    mainWindow.clientSize = mainWindow.size;
    std::string reason;
    mainWindow.window = platform::Window::Open({.title = mainWindow.title,
                                                .width = mainWindow.size.width,
                                                .height = mainWindow.size.height,
                                                .position = {{clientArea.left, clientArea.top}},
                                                .display = displayIndex,
                                                .frame = HasFrame(),
                                                .resizable = mainWindow.resizable,
                                                .fullScreen = CoversDisplay()},
                                               &reason);
    if (!mainWindow.window) {
        mainWindow.instanceClaim.reset();
        mainWindow.quitRequested = true;
        return Report({0x01010003, "Cannot create the window: " + reason, reason});
    }
    mainWindow.reportedMaximized = mainWindow.layoutPending = mainWindow.paused = mainWindow.resizing = false;
    if (mainWindow.maximized || (!mainWindow.windowed && mainWindow.displayMode != DisplayMode::Desktop)) ApplyLayout();
    if (!mainWindow.icon.empty())
        mainWindow.window->SetIcon(mainWindow.iconSize.width, mainWindow.iconSize.height, mainWindow.icon);
    if (!mainWindow.cursorVisible) mainWindow.window->ShowCursor(false);
    return {};
}

void EndWindow() {
    mainWindow.window.reset();
    mainWindow.instanceClaim.reset();
    mainWindow.displays.clear();
    detail::isPaused = false;
}

void SetSingleInstance(bool single) { mainWindow.singleInstance = single; }

platform::Window* GetMainWindow() { return mainWindow.window.get(); }

bool PumpMessages() {
    if (mainWindow.window && !mainWindow.pumping) {
        mainWindow.pumping = true;
        detail::isPaused = false;  // draw and sound calls in the pump steps must not block
        mainWindow.window->PumpEvents();
        if (mainWindow.window->State().closeRequested) RequestQuit();
        TrackWindowChanges();
        NotifyActivity();
        for (size_t i = 0; i < mainWindow.pumpSteps.size(); ++i) mainWindow.pumpSteps[i]();
        mainWindow.pumping = false;
        detail::isPaused = mainWindow.paused && !mainWindow.quitRequested;
        if (detail::isPaused) mainWindow.window->WaitForEvents(PausedPumpInterval);
    }
    return !mainWindow.quitRequested;
}

bool detail::WaitUntilActive() {
    while (isPaused)
        if (!PumpMessages()) return false;
    return true;
}

void AddPumpStep(void (*step)()) {
    if (std::ranges::find(mainWindow.pumpSteps, step) == mainWindow.pumpSteps.end())
        mainWindow.pumpSteps.push_back(step);
}
void AddActivationHook(void (*changed)(bool active)) {
    if (std::ranges::find(mainWindow.activationHooks, changed) == mainWindow.activationHooks.end())
        mainWindow.activationHooks.push_back(changed);
}

void RequestQuit() { mainWindow.quitRequested = true; }
bool IsQuitRequested() { return mainWindow.quitRequested; }

void WaitMilliseconds(int milliseconds) {
    const int64_t end = platform::NowNanoseconds() + milliseconds * Millisecond;
    while (PumpMessages()) {
        const int64_t left = end - platform::NowNanoseconds();
        if (left > 0) platform::SleepFor(std::min(left, 10 * Millisecond));
        if (left <= 10 * Millisecond) return;
    }
}

bool IsMainWindowActive() {
    return mainWindow.window && mainWindow.window->State().active && !mainWindow.window->State().minimized;
}
void SetRunsInBackground(bool runs) { mainWindow.runsInBackground = runs; }
bool RunsInBackground() { return mainWindow.runsInBackground; }

void ChangeWindowMode(bool windowed) {
    if (std::exchange(mainWindow.windowed, windowed) == windowed) return;
    ApplyLayout();
    SetMouseCursorVisible(windowed);
}
bool IsWindowedMode() { return mainWindow.windowed; }

void SetWindowFrame(WindowFrame frame) {
    mainWindow.windowFrame = frame;
    ApplyLayout();
}

void SetWindowResizable(bool resizable, bool fitToScreen) {
    if (fitToScreen) mainWindow.playerSize.reset();
    const bool fitChanges = std::exchange(mainWindow.fitToScreen, fitToScreen) != fitToScreen;
    if (std::exchange(mainWindow.resizable, resizable) != resizable || fitChanges) ApplyLayout();
}

void SetWindowScaleRate(double x, double y) {
    const double rateX = x > 0 ? x : 1, rateY = y > 0 ? y : rateX;
    const bool changes = rateX != mainWindow.placement.scaleX || rateY != mainWindow.placement.scaleY;
    if (mainWindow.window && !changes) return;
    mainWindow.placement.scaleX = rateX;
    mainWindow.placement.scaleY = rateY;
    mainWindow.scaleChosen = mainWindow.window || rateX != 1 || rateY != 1;
    ApplyLayout();
}
double GetWindowScaleRate() {
    if (!mainWindow.windowed) return 1;
    if (!mainWindow.window) return mainWindow.placement.scaleX;
    return double(StretchesImage() ? mainWindow.size.width : GetLetterboxRect().Width()) /
           mainWindow.placement.screen.width;
}

void SetWindowScreenSize(Size size) {
    if (size.width < 1 || size.height < 1) size = {640, 480};
    if (std::exchange(mainWindow.placement.screen, size) == size) return;
    // Without `fitToScreen`, a program may adapt its screen to a window that the player or full screen has resized. The
    // window must not change in turn. A program may wait before it adapts to a maximised window.
    const bool isMaximized = mainWindow.windowed && mainWindow.maximized && HasFrame();
    const bool adapts = (mainWindow.resizing || isMaximized) && mainWindow.clientSize != mainWindow.size &&
                        (HasOwnSize() || size == mainWindow.clientSize);
    if (adapts && !mainWindow.fitToScreen && !mainWindow.playerSize) mainWindow.playerSize = mainWindow.size;
    if (!mainWindow.playerSize || !mainWindow.windowed) ApplyLayout();
}

void MoveMainWindow(int x, int y) {
    mainWindow.placement.position = {x, y};
    if (HasOwnSize()) ApplyLayout();
}
Point GetMainWindowPosition() {
    if (!mainWindow.window) return mainWindow.placement.position.value_or(Point{});
    const Rect frame = mainWindow.window->FrameWidths(), clientArea = mainWindow.window->State().clientArea;
    return {clientArea.left - frame.left, clientArea.top - frame.top};
}

void MaximizeMainWindow(bool maximized) {
    mainWindow.maximized = maximized;
    ApplyLayout();
}
bool IsWindowMaximized() { return mainWindow.maximized; }

Size GetLargestWindowSize() {
    const Size work =
        SizeOf(GetDisplay(mainWindow.window ? mainWindow.window->State().display : mainWindow.display).workArea);
    const Rect frame = mainWindow.window ? mainWindow.window->FrameWidths() : Rect{};
    return {work.width - frame.left - frame.right, work.height - frame.top - frame.bottom};
}
void SelectDisplay(int display) { mainWindow.display = display; }
std::span<const platform::Display> GetDisplays() {
    const unsigned changes = mainWindow.window ? mainWindow.window->State().displayChanges : 0;
    if (std::exchange(mainWindow.displayChanges, changes) != changes || mainWindow.displays.empty())
        mainWindow.displays = platform::ListDisplays();
    return mainWindow.displays;
}
std::optional<double> GetRefreshRate() {
    constexpr int MinRate = 20;
    if (!mainWindow.window || mainWindow.window->State().refreshRate < MinRate) return {};
    return mainWindow.window->State().refreshRate;
}

void RaiseMainWindow() {
    if (!mainWindow.window) return;
    if (mainWindow.window->State().minimized) mainWindow.window->Restore();
    mainWindow.window->Raise();
}

void SetMainWindowTitle(std::string_view title) {
    constexpr int MaxLength = 255;  // a desktop may disconnect a program that sends it thousands of bytes
    size_t end = 0;
    for (int i = 0; i < MaxLength; ++i) platform::ReadCharCode(title, end);
    mainWindow.title = title.substr(0, end);
    if (mainWindow.window) mainWindow.window->SetTitle(mainWindow.title);
}
void SetWindowIcon(Size size, std::span<const uint32_t> pixels) {
    mainWindow.icon.assign(pixels.begin(), pixels.end());
    mainWindow.iconSize = size;
    if (mainWindow.window) mainWindow.window->SetIcon(size.width, size.height, pixels);
}

void SetMouseCursorVisible(bool visible) {
    mainWindow.cursorVisible = visible;
    if (mainWindow.window) mainWindow.window->ShowCursor(visible);
}
bool IsMouseCursorVisible() { return mainWindow.cursorVisible; }

void SetMousePosition(int x, int y) {
    if (!mainWindow.window) return;
    const Point position = DrawScreenToWindowPos({x, y});
    mainWindow.window->MoveMouse(position.x, position.y);
}
void SetMouseClip(std::optional<Rect> area) {
    if (!mainWindow.window) return;
    mainWindow.window->ConfineMouse(area);
}

void SetFullScreenScaled(bool scaled) { mainWindow.fullScreenScaled = scaled; }
void SetDisplayMode(DisplayMode mode, int refreshRate) {
    mainWindow.displayMode = mode;
    mainWindow.refreshRate = refreshRate;
    if (!mainWindow.windowed) ApplyLayout();
}
Rect GetLetterboxRect() {
    if (!mainWindow.window) return {0, 0, mainWindow.size.width, mainWindow.size.height};
    const Size clientSize = SizeOf(mainWindow.window->State().clientArea);
    if (!mainWindow.windowed && !mainWindow.fullScreenScaled)
        return CentreImage(mainWindow.placement.screen, clientSize);
    return FitImage(StretchesImage() ? mainWindow.size : mainWindow.placement.screen, clientSize);
}
Point WindowToDrawScreenPos(Point position) {
    return ToImage(position, GetLetterboxRect(), mainWindow.placement.screen);
}
Point DrawScreenToWindowPos(Point pixel) { return FromImage(pixel, GetLetterboxRect(), mainWindow.placement.screen); }
Point ScreenToDrawScreenPos(Point desktop) {
    const Rect clientArea = mainWindow.window ? mainWindow.window->State().clientArea : Rect{};
    return WindowToDrawScreenPos({desktop.x - clientArea.left, desktop.y - clientArea.top});
}

std::string ReadClipboardText() { return platform::ReadClipboard(); }
void WriteClipboardText(std::string_view text) { platform::WriteClipboard(std::string(text)); }

}  // namespace library
