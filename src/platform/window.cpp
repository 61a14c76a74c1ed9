#include "platform/window.h"

#include <SDL.h>
#include <SDL_syswm.h>
#undef None  // an Xlib macro
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cmath>
#include <csignal>
#include <cstddef>
#include <cstdlib>
#include <functional>
#include <utility>

#include "platform/input.h"
#include "platform/module.h"
#include "platform/system.h"

namespace platform {
namespace {

bool hiddenDisplay = false;

void* FindInXlib(const char* symbol) {
    static const std::unique_ptr<Module> xlib = Module::Open("libX11.so.6").ValueOr(nullptr);
    return xlib ? xlib->Find(symbol) : nullptr;
}

void HandleXErrors() {
    using ErrorHandler = int (*)(void* display, void* error);
    using IOErrorHandler = int (*)(void* display);
    // Without an OpenGL driver the X server responds with errors, which would terminate the program by default.
    if (void* setHandler = FindInXlib("XSetErrorHandler"))
        reinterpret_cast<ErrorHandler (*)(ErrorHandler)>(setHandler)([](void*, void*) { return 0; });
    // This handler is called when the desktop has shut down. An orderly exit would wait forever for its replies.
    if (void* setHandler = FindInXlib("XSetIOErrorHandler"))
        reinterpret_cast<IOErrorHandler (*)(IOErrorHandler)>(setHandler)([](void*) -> int { std::quick_exit(1); });
    // Make writes to the closed connection return an error instead of killing the program with SIGPIPE.
    if (const auto previous = std::signal(SIGPIPE, SIG_IGN); previous != SIG_DFL) std::signal(SIGPIPE, previous);
}

// Treats a closed terminal or session as a request to quit, like SIGTERM.
void QuitOnHangUp() {
    if (const auto previous = std::signal(SIGHUP, [](int) { std::raise(SIGTERM); }); previous != SIG_DFL)
        std::signal(SIGHUP, previous);
}

// Initialises SDL's video subsystem on first use. Displays, the clipboard and windows all need it.
bool StartVideo(std::string* error = nullptr) {
    if (SDL_WasInit(SDL_INIT_VIDEO)) return true;
    const char* driverWanted = hiddenDisplay ? "offscreen" : std::getenv("SDL_VIDEODRIVER");
    SDL_SetHintWithPriority(SDL_HINT_VIDEODRIVER, driverWanted, SDL_HINT_OVERRIDE);  // replace the driver used before
    SDL_SetHint(SDL_HINT_APP_NAME, "varn");
    SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");
    SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");  // PumpEvents controls the screen saver
    SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");  // also deliver the click that focuses the window
    SDL_SetHint(SDL_HINT_IME_SUPPORT_EXTENDED_TEXT, "1");
    // SDL 2 on top of SDL 3 hides the desktop's scale factor by default. Override the value that it sets on start-up.
    SDL_SetHintWithPriority("SDL_VIDEO_WAYLAND_SCALE_TO_DISPLAY", "0", SDL_HINT_OVERRIDE);
    if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0) {
        if (error) *error = SDL_GetError();
        return false;
    }
    // Without a display, SDL silently falls back to invisible windows.
    const std::string_view driver = SDL_GetCurrentVideoDriver();
    if (!hiddenDisplay && EnvironmentValue("SDL_VIDEODRIVER").empty() && (driver == "offscreen" || driver == "dummy")) {
        SDL_QuitSubSystem(SDL_INIT_VIDEO);
        if (error) *error = "There is no display";
        return false;
    }
    if (driver == "x11") HandleXErrors();
    QuitOnHangUp();
    // On Wayland, SDL can only show a window surface through its own renderer.
    SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, driver == "wayland" ? "1" : "0");
    SDL_StopTextInput();
    // While these events are enabled, windows tell the desktop that they accept dropped files and text.
    SDL_EventState(SDL_DROPFILE, SDL_DISABLE);
    SDL_EventState(SDL_DROPTEXT, SDL_DISABLE);
    return true;
}

SDL_Window* Native(void* handle) { return static_cast<SDL_Window*>(handle); }

bool IsResizable(void* handle) { return SDL_GetWindowFlags(Native(handle)) & SDL_WINDOW_RESIZABLE; }

// Direct Xlib access to a window. SDL assumes that every size and position it requests is granted, but a window manager
// rejects them while it has the window tiled or in full screen. After a request made here, SDL learns the real result
// from the server's events.
class X11Window {
public:
    // Returns nothing on other window systems.
    static std::optional<X11Window> From(void* handle) {
        SDL_SysWMinfo info = {};
        SDL_VERSION(&info.version);
        if (!SDL_GetWindowWMInfo(Native(handle), &info) || info.subsystem != SDL_SYSWM_X11) return {};
        return X11Window(info.info.x11.display, info.info.x11.window);
    }

    Size GetSize() const {
        const XWindowAttributes attributes = GetAttributes(id);
        return {attributes.width, attributes.height};
    }
    bool HasWindowManager() const {
        return GetAttributes(GetAttributes(id).root).all_event_masks & SubstructureRedirectMask;
    }

    void Resize(Size size) const {
        Call("XResizeWindow", id, unsigned(size.width), unsigned(size.height));
        Call("XFlush");
    }
    void Move(Point corner) const {  // `corner` is the frame's top-left corner
        Call("XMoveWindow", id, corner.x, corner.y);
        Call("XFlush");
    }

private:
    X11Window(::Display* display, ::Window id) : display(display), id(id) {}

    template <class... Values>
    void Call(const char* name, Values... values) const {
        if (void* function = FindInXlib(name))
            reinterpret_cast<int (*)(::Display*, Values...)>(function)(display, values...);
    }
    XWindowAttributes GetAttributes(::Window window) const {
        XWindowAttributes attributes = {};
        Call("XGetWindowAttributes", window, &attributes);
        return attributes;
    }

    ::Display* display;
    ::Window id;
};

// On X11 the window manager enlarges a full-screen window. Without a manager the window must do that itself.
void CoverDisplayIfUnmanaged(void* handle) {
    const auto x11 = X11Window::From(handle);
    SDL_Rect area = {};
    if (!x11 || x11->HasWindowManager() || SDL_GetDisplayBounds(SDL_GetWindowDisplayIndex(Native(handle)), &area) != 0)
        return;
    x11->Move({area.x, area.y});
    x11->Resize({area.w, area.h});
}

constexpr const char* WindowDataKey = "platform";  // key under which an SDL window stores a pointer to our Window
Window* FindWindow(uint32_t id) {
    SDL_Window* window = SDL_GetWindowFromID(id);
    return window ? static_cast<Window*>(SDL_GetWindowData(window, WindowDataKey)) : nullptr;
}

Rect ToRect(const SDL_Rect& area) { return {area.x, area.y, area.x + area.w, area.y + area.h}; }

bool IsOnWayland() { return std::string_view(SDL_GetCurrentVideoDriver()) == "wayland"; }

// Returns the display's scale factor. Only Wayland scales, and there the largest mode gives the physical resolution.
double ScaleOf(int display) {
    SDL_DisplayMode largest = {}, desktopMode = {};
    if (!IsOnWayland() || SDL_GetDisplayMode(display, 0, &largest) != 0 ||
        SDL_GetDesktopDisplayMode(display, &desktopMode) != 0 || desktopMode.w < 1)
        return 1;
    return std::max(1.0, double(largest.w) / desktopMode.w);
}

Rect GetWorkArea(int display) {  // in points
    SDL_Rect area = {};
    if (SDL_GetDisplayUsableBounds(display, &area) != 0) SDL_GetDisplayBounds(display, &area);
    return ToRect(area);
}

Rect ScaleRect(const Rect& box, double scale) {
    const auto toPixels = [&](int points) { return int(std::lround(points * scale)); };
    return {toPixels(box.left), toPixels(box.top), toPixels(box.right), toPixels(box.bottom)};
}

std::vector<Window*> openWindows;  // closing the last one shuts down the video subsystem

std::string TakeText(char* text) {  // copies and frees a string allocated by SDL
    std::string result = text ? text : "";
    SDL_free(text);
    return result;
}

}  // namespace

std::unique_ptr<Window> Window::Open(const WindowOptions& options, std::string* error) {
    if (!StartVideo(error)) return nullptr;
    // SDL reuses the IDs of earlier windows, and the event queue outlives the video subsystem if gamepads are in use.
    if (openWindows.empty()) SDL_FlushEvents(SDL_WINDOWEVENT, SDL_MOUSEWHEEL);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 0);

    const int display = std::clamp(options.display, 0, std::max(0, SDL_GetNumVideoDisplays() - 1));
    const int centered = int(SDL_WINDOWPOS_CENTERED_DISPLAY(unsigned(display)));
    unsigned flags = SDL_WINDOW_ALLOW_HIGHDPI;
    if (!options.frame) flags |= SDL_WINDOW_BORDERLESS;
    if (options.resizable) flags |= SDL_WINDOW_RESIZABLE;
    if (options.fullScreen) flags |= SDL_WINDOW_FULLSCREEN_DESKTOP;
    const double scale = ScaleOf(display);
    const int width = std::max(1, int(std::lround(options.width / scale)));
    const int height = std::max(1, int(std::lround(options.height / scale)));
    void* handle = nullptr;
    for (const unsigned openGlFlag : {unsigned(SDL_WINDOW_OPENGL), 0u})  // ShowImage works even without OpenGL
        if (!handle && !(openGlFlag && options.owner))
            handle =
                SDL_CreateWindow(options.title.c_str(), options.position ? options.position->x : centered,
                                 options.position ? options.position->y : centered, width, height, flags | openGlFlag);
    if (!handle) {
        if (error) *error = SDL_GetError();
        return nullptr;
    }
    std::unique_ptr<Window> window(new Window);
    window->handle = handle;
    window->owner = options.owner;
    openWindows.push_back(window.get());
    SDL_SetWindowData(Native(handle), WindowDataKey, window.get());
    if (options.owner) {
        SDL_SetWindowModalFor(Native(handle), Native(options.owner->handle));
        SDL_RaiseWindow(Native(options.owner->handle));
    }
    if (options.fullScreen) CoverDisplayIfUnmanaged(handle);
    window->ReadState();
    if (window->state.scale != scale && !options.fullScreen) window->SetSize(options.width, options.height);
    return window;
}

Window::~Window() {
    std::erase(openWindows, this);
    if (IsOnWayland()) {
        // The compositor keeps sending events to a window that SDL has destroyed, and SDL writes them to freed memory.
        // Hide the window instead; it is destroyed with the video subsystem.
        SDL_SetWindowData(Native(handle), WindowDataKey, nullptr);
        SDL_HideWindow(Native(handle));
    } else {
        SDL_DestroyWindow(Native(handle));
    }
    if (openWindows.empty()) SDL_QuitSubSystem(SDL_INIT_VIDEO);
}

void Window::HandleEvent(int event) {
    // Some desktops don't let an owned window hand the focus back, so its focus is treated as the owner's.
    WindowState& focusState = (owner ? owner : this)->state;
    switch (event) {
        case SDL_WINDOWEVENT_CLOSE: state.closeRequested = true; break;
        case SDL_WINDOWEVENT_MINIMIZED: wasMaximized = state.maximized; break;
        case SDL_WINDOWEVENT_FOCUS_GAINED:
            focusState.active = true;
            if (std::exchange(wasMaximized, false)) Maximize();
            break;
        case SDL_WINDOWEVENT_FOCUS_LOST: focusState.active = false; break;
        case SDL_WINDOWEVENT_EXPOSED:
        case SDL_WINDOWEVENT_SIZE_CHANGED: ++state.exposeCount; break;
    }
    if (owner) ReadState();
}

// Records clicks and wheel rotation. After a click in an owned window, returns the keyboard focus to the owner.
void Window::HandleMouseEvents() {
    std::array<SDL_Event, 32> events;
    const int count =
        SDL_PeepEvents(events.data(), int(events.size()), SDL_PEEKEVENT, SDL_MOUSEBUTTONDOWN, SDL_MOUSEWHEEL);
    for (int i = 0; i < count; ++i) {
        if (events[size_t(i)].type == SDL_MOUSEWHEEL) {
            const SDL_MouseWheelEvent& wheel = events[size_t(i)].wheel;
            if (Window* window = FindWindow(wheel.windowID); window && window->owner)
                window->state.wheel += int(std::lround(wheel.preciseY * 120));
        }
        if (events[size_t(i)].type != SDL_MOUSEBUTTONDOWN) continue;
        const SDL_MouseButtonEvent& press = events[size_t(i)].button;
        Window* window = FindWindow(press.windowID);
        if (!window || press.button != SDL_BUTTON_LEFT) continue;
        ++window->state.clicks;
        window->state.clickX = int(press.x * window->state.scale);
        window->state.clickY = int(press.y * window->state.scale);
        if (window->owner) SDL_RaiseWindow(Native(window->owner->handle));
    }
}

void Window::PumpEvents() {
    SDL_PumpEvents();
    SDL_Event event;
    while (SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_FIRSTEVENT, SDL_KEYDOWN - 1) > 0) {
        if (event.type == SDL_QUIT)  // the system asks the program to quit
            for (Window* window : openWindows) window->state.closeRequested = true;
        if (event.type == SDL_DISPLAYEVENT)
            for (Window* window : openWindows) ++window->state.displayChanges;
        if (event.type != SDL_WINDOWEVENT) continue;
        if (Window* window = FindWindow(event.window.windowID)) window->HandleEvent(event.window.event);
    }
    ReadState();
    HandleMouseEvents();
    if (bool(SDL_IsScreenSaverEnabled()) == state.active)
        state.active ? SDL_DisableScreenSaver() : SDL_EnableScreenSaver();
    UpdateInput(*this);
}

void Window::WaitForEvents(int milliseconds) { SDL_WaitEventTimeout(nullptr, milliseconds); }

void Window::ReadState() {
    int width = 1, height = 1, pointWidth = 1, left = 0, top = 0;
    SDL_GetWindowSizeInPixels(Native(handle), &width, &height);
    SDL_GetWindowSize(Native(handle), &pointWidth, nullptr);
    SDL_GetWindowPosition(Native(handle), &left, &top);
    state.scale = double(width) / std::max(1, pointWidth);
    left = int(std::lround(left * state.scale));
    top = int(std::lround(top * state.scale));
    state.clientArea = {left, top, left + width, top + height};
    state.display = std::max(0, SDL_GetWindowDisplayIndex(Native(handle)));
    SDL_DisplayMode mode = {};
    state.refreshRate = SDL_GetCurrentDisplayMode(state.display, &mode) == 0 ? mode.refresh_rate : 0;
    const unsigned flags = SDL_GetWindowFlags(Native(handle));
    state.minimized = flags & SDL_WINDOW_MINIMIZED;
    state.maximized = flags & SDL_WINDOW_MAXIMIZED || wasMaximized;
    state.fullScreen = flags & SDL_WINDOW_FULLSCREEN;
}

int Window::ToPoints(int pixels) const { return int(std::lround(pixels / state.scale)); }

Rect Window::FrameWidths() const {
    Rect frame;
    SDL_GetWindowBordersSize(Native(handle), &frame.top, &frame.left, &frame.bottom, &frame.right);
    return frame;
}

void Window::SetTitle(const std::string& title) { SDL_SetWindowTitle(Native(handle), title.c_str()); }

void Window::SetIcon(int width, int height, std::span<const uint32_t> pixels) {
    if (pixels.size() < size_t(width) * size_t(height)) return;
    SDL_Surface* icon = SDL_CreateRGBSurfaceWithFormatFrom(const_cast<uint32_t*>(pixels.data()), width, height, 32,
                                                           width * 4, SDL_PIXELFORMAT_ARGB8888);
    SDL_SetWindowIcon(Native(handle), icon);
    SDL_FreeSurface(icon);
}

void Window::SetSize(int width, int height) {
    const Size size = {std::max(1, ToPoints(width)), std::max(1, ToPoints(height))};
    // SDL is still needed to change the limits of a fixed-size window. It is also needed if the size is unchanged: X11
    // then sends no event, and SDL may still assume the size from a full-screen request that was never granted.
    if (const auto x11 = X11Window::From(handle); x11 && IsResizable(handle) && x11->GetSize() != size)
        x11->Resize(size);
    else
        SDL_SetWindowSize(Native(handle), size.width, size.height);
}
void Window::SetPosition(int x, int y) {
    const Rect frame = FrameWidths();
    if (const auto x11 = X11Window::From(handle); x11 && IsResizable(handle))
        x11->Move({x - frame.left, y - frame.top});
    else
        SDL_SetWindowPosition(Native(handle), ToPoints(x), ToPoints(y));
}
void Window::SetFrame(bool frame) { SDL_SetWindowBordered(Native(handle), SDL_bool(frame)); }
void Window::SetResizable(bool resizable) { SDL_SetWindowResizable(Native(handle), SDL_bool(resizable)); }
void Window::SetFullScreen(bool fullScreen, Size mode, int refreshRate) {
    // A window that returns from full screen straight to the maximised state is too tall by the height of its title
    // bar, which libdecor draws, and Weston then closes the connection. Weston also closes it if the window is restored
    // while in full screen.
    const bool enters = fullScreen && !(SDL_GetWindowFlags(Native(handle)) & SDL_WINDOW_FULLSCREEN);
    if (enters && IsOnWayland()) Restore();
    const SDL_DisplayMode wanted = {0, mode.width, mode.height, refreshRate, nullptr};
    // SDL also resizes the whole desktop to the mode. With several displays, that can switch one of them off. Xwayland,
    // which SDL prefers on a Wayland desktop, only pretends to change the mode, and the image may cover only a corner.
    const bool canChangeMode =
        X11Window::From(handle) && EnvironmentValue("WAYLAND_DISPLAY").empty() && SDL_GetNumVideoDisplays() == 1;
    if (fullScreen && mode != Size{} && canChangeMode && workArea.IsEmpty()) workArea = GetWorkArea(0);
    const bool changesMode = fullScreen && mode != Size{} && canChangeMode &&
                             SDL_SetWindowDisplayMode(Native(handle), &wanted) == 0 &&
                             SDL_SetWindowFullscreen(Native(handle), SDL_WINDOW_FULLSCREEN) == 0;
    if (!changesMode) SDL_SetWindowFullscreen(Native(handle), fullScreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
    if (fullScreen) return CoverDisplayIfUnmanaged(handle);
    // The window manager updates the work area some time after the mode. Until then, the window would be laid out for
    // the display's previous size.
    constexpr int MaxWait = 1000, Interval = 10;  // milliseconds
    const Rect previous = std::exchange(workArea, {});
    for (int i = 0; !previous.IsEmpty() && GetWorkArea(0) != previous && i < MaxWait / Interval; ++i)
        SDL_Delay(Interval);
}
void Window::Maximize() {
    // Weston ignores the request while the end of full screen is uncommitted. SDL commits it with the next frame, or
    // when a size limit is set.
    if (IsOnWayland() && !(SDL_GetWindowFlags(Native(handle)) & SDL_WINDOW_MAXIMIZED))
        SDL_SetWindowMinimumSize(Native(handle), 1, 1);
    SDL_MaximizeWindow(Native(handle));
}
void Window::Restore() {
    wasMaximized = false;
    SDL_RestoreWindow(Native(handle));
}
void Window::Raise() { SDL_RaiseWindow(Native(handle)); }

void Window::ShowCursor(bool shown) { SDL_ShowCursor(shown ? SDL_ENABLE : SDL_DISABLE); }
void Window::MoveMouse(int x, int y) { SDL_WarpMouseInWindow(Native(handle), ToPoints(x), ToPoints(y)); }
void Window::ConfineMouse(std::optional<Rect> area) {
    SDL_Rect bounds = {};  // empty means unconfined
    if (area) bounds = {ToPoints(area->left), ToPoints(area->top), ToPoints(area->Width()), ToPoints(area->Height())};
    const SDL_Rect* const current = SDL_GetWindowMouseRect(Native(handle));
    const SDL_Rect previous = current ? *current : SDL_Rect{};
    if (!SDL_RectEquals(&previous, &bounds)) SDL_SetWindowMouseRect(Native(handle), &bounds);
}

bool Window::ShowImage(const uint32_t* pixels, int width, int height, int pitch, const Rect& destination, bool smooth,
                       std::optional<Rows> changed) {
    SDL_Surface* screen = SDL_GetWindowSurface(Native(handle));
    if (!screen) return false;
    SDL_Surface* image = SDL_CreateRGBSurfaceWithFormatFrom(const_cast<uint32_t*>(pixels), width, height, 32, pitch,
                                                            SDL_PIXELFORMAT_RGB888);
    // SDL's window surface has one pixel per point.
    const Rect shown = {ToPoints(destination.left), ToPoints(destination.top), ToPoints(destination.right),
                        ToPoints(destination.bottom)};
    SDL_Rect target = {shown.left, shown.top, shown.Width(), shown.Height()};
    const bool inside = shown.left >= 0 && shown.top >= 0 && shown.right <= screen->w && shown.bottom <= screen->h;
    if (changed && inside && target.w == width && target.h == height) {
        const SDL_Rect part = {0, changed->begin, width, changed->end - changed->begin};
        target.y += part.y, target.h = part.h;
        const bool copied = SDL_BlitSurface(image, &part, screen, &target) == 0;
        SDL_FreeSurface(image);
        return copied && SDL_UpdateWindowSurfaceRects(Native(handle), &target, 1) == 0;
    }
    if (shown.left > 0 || shown.top > 0 || shown.right < screen->w || shown.bottom < screen->h)
        SDL_FillRect(screen, nullptr, 0);
    const bool done = smooth && inside && screen->format->format == SDL_PIXELFORMAT_RGB888
                          ? SDL_SoftStretchLinear(image, nullptr, screen, &target) == 0
                          : SDL_BlitScaled(image, nullptr, screen, &target) == 0;
    SDL_FreeSurface(image);
    return done && SDL_UpdateWindowSurface(Native(handle)) == 0;
}

static Display::Mode ToMode(const SDL_DisplayMode& mode) {
    return {{mode.w, mode.h}, int(SDL_BYTESPERPIXEL(mode.format)) * 8, double(mode.refresh_rate)};
}

static std::vector<Display::Mode> ListModes(int display) {
    std::vector<Display::Mode> modes;
    for (int i = 0; i < SDL_GetNumDisplayModes(display); ++i) {
        SDL_DisplayMode mode = {};
        if (SDL_GetDisplayMode(display, i, &mode) != 0) continue;
        const Display::Mode displayMode = ToMode(mode);
        if (displayMode.bits >= 16 && std::ranges::find(modes, displayMode) == modes.end())
            modes.push_back(displayMode);
    }
    return modes;
}

std::vector<Display> ListDisplays() {
    std::vector<Display> displays;
    if (!StartVideo()) return displays;
    for (int i = 0; i < SDL_GetNumVideoDisplays(); ++i) {
        SDL_Rect area = {};
        SDL_GetDisplayBounds(i, &area);
        const double scale = ScaleOf(i);
        SDL_DisplayMode desktopMode = {};
        SDL_GetDesktopDisplayMode(i, &desktopMode);
        float dotsPerInch = 0;
        if (SDL_GetDisplayDPI(i, nullptr, &dotsPerInch, nullptr) != 0) dotsPerInch = 0;
        const char* name = SDL_GetDisplayName(i);
        const Rect pixels = ScaleRect(ToRect(area), scale);
        displays.push_back({.area = pixels,
                            .workArea = ScaleRect(GetWorkArea(i), scale),
                            .scale = scale,
                            .name = name ? name : "",
                            .resolution = {pixels.Width(), pixels.Height()},
                            .bits = ToMode(desktopMode).bits,
                            .refreshRate = double(desktopMode.refresh_rate),
                            .dotsPerInch = dotsPerInch,
                            .modes = ListModes(i)});
    }
    return displays;
}

int DisplayUnderMouse() {
    if (!StartVideo()) return 0;
    SDL_Point mouse = {};
    SDL_GetGlobalMouseState(&mouse.x, &mouse.y);
    return std::max(0, SDL_GetPointDisplayIndex(&mouse));
}

std::shared_ptr<const void> ClaimName(const std::string& name) {
    // Use an abstract socket, which the kernel releases however the process ends.
    std::string scopedName = std::to_string(getuid()) + " " + name;
    for (const char* display : {"DISPLAY", "WAYLAND_DISPLAY"}) scopedName.append(" ").append(EnvironmentValue(display));
    if (hiddenDisplay) scopedName += " " + std::to_string(getpid());
    const std::string path = "varn-" + std::to_string(std::hash<std::string>()(scopedName));
    sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
    std::ranges::copy(path, address.sun_path + 1);
    const int descriptor = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const auto size = socklen_t(offsetof(sockaddr_un, sun_path) + 1 + path.size());
    const bool taken =
        descriptor >= 0 && bind(descriptor, reinterpret_cast<sockaddr*>(&address), size) != 0 && errno == EADDRINUSE;
    const std::shared_ptr<const int> claim(new int(descriptor), [](const int* socket) {
        if (*socket >= 0) close(*socket);
        delete socket;
    });
    return taken ? nullptr : claim;
}

std::string ReadClipboard() { return StartVideo() ? TakeText(SDL_GetClipboardText()) : ""; }
void WriteClipboard(const std::string& text) {
    if (StartVideo()) SDL_SetClipboardText(text.c_str());
}

void UseHiddenDisplay(bool hidden) { hiddenDisplay = hidden; }
bool IsDisplayHidden() { return hiddenDisplay; }

}  // namespace platform
