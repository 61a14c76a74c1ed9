// The program's window, plus displays, the clipboard and message boxes.
//
// - Lengths are in physical pixels, even on a HiDPI display. A window's position and size refer to its client area,
//   which excludes the frame.
// - Window::PumpEvents updates State() and everything in input.h. Nothing changes between calls.
// - The screen saver is suppressed while the window is active.
// - A window can own a small secondary window, which shows images and counts clicks. The owner's PumpEvents updates its
//   state, and the keyboard and mouse in input.h still refer to the owner.
// - Call these functions only from the thread that opened the window.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/geometry.h"

namespace platform {

class Window;

struct WindowOptions {
    std::string title;
    int width = 640, height = 480;
    std::optional<Point> position;  // if empty, the window is centred on the display
    int display = 0;                // index into ListDisplays
    bool frame = true;
    bool resizable = false;
    bool fullScreen = false;
    Window* owner = nullptr;  // must outlive this window, which stays on top of it
};

struct WindowState {
    bool closeRequested = false;  // by the player or the system; stays true
    bool active = true;           // this window or one it owns has the keyboard focus; true until it is first lost
    bool minimized = false, maximized = false, fullScreen = false;
    Rect clientArea;           // in desktop coordinates; starts at 0, 0 if the desktop hides window positions
    int display = 0;           // the display that shows most of the window
    double scale = 1;          // HiDPI scale factor: physical pixels per point, the desktop's unit of length
    int refreshRate = 0;       // current refresh rate of that display in Hz; 0 if unknown
    unsigned exposeCount = 0;  // incremented whenever part of the window must be redrawn
    unsigned clicks = 0;       // number of left mouse button presses in the client area
    int clickX = 0, clickY = 0;
    int wheel = 0;  // owned windows only: total rotation in 1/120 of a notch, positive away from the player
    unsigned displayChanges = 0;  // incremented whenever a display is connected, disconnected or moved
};

class Window {
public:
    // Returns null and stores the reason in `error` if there is no display or the window can't be created.
    static std::unique_ptr<Window> Open(const WindowOptions& options, std::string* error = nullptr);
    ~Window();

    void PumpEvents();
    void WaitForEvents(int milliseconds);  // sleeps until an event arrives or the time is up
    const WindowState& State() const { return state; }
    // Returns the width of the frame on each side, or 0 until the desktop has created the frame.
    Rect FrameWidths() const;

    void SetTitle(const std::string& title);
    void SetIcon(int width, int height, std::span<const uint32_t> pixels);  // 0xAARRGGBB
    void SetSize(int width, int height);
    void SetPosition(int x, int y);
    void SetFrame(bool frame);
    void SetResizable(bool resizable);
    // Keeps the desktop's display mode, unless `mode` is the size of another one. That mode ends when the window leaves
    // full screen, is minimised or closes, and SDL minimises the window when it loses the focus. `mode` is ignored on
    // Wayland and with several displays. On Wayland, entering full screen ends the maximised state.
    void SetFullScreen(bool fullScreen, Size mode = {}, int refreshRate = 0);  // a rate of 0 means the desktop's
    void Maximize();
    void Restore();
    void Raise();  // brings the window to the front and gives it the keyboard focus

    void ShowCursor(bool shown);                  // applies over the client area
    void MoveMouse(int x, int y);                 // in client coordinates
    void ConfineMouse(std::optional<Rect> area);  // in client coordinates; safe to call every frame

    struct Rows {
        int begin, end;
    };
    // Displays an image without a graphics device, so don't use it on a window that a device renders to. The pixels are
    // rows of 0x??RRGGBB, `pitch` bytes apart. They are scaled into `destination` and the rest of the window is filled
    // with black. If `changed` is given, all other rows must be the same as in the previous call.
    bool ShowImage(const uint32_t* pixels, int width, int height, int pitch, const Rect& destination, bool smooth,
                   std::optional<Rows> changed = {});

    void* Handle() const { return handle; }  // for use within the platform layer only

private:
    Window() = default;
    void ReadState();
    void HandleEvent(int event);
    void HandleMouseEvents();
    int ToPoints(int pixels) const;

    void* handle = nullptr;
    Window* owner = nullptr;
    WindowState state;
    bool wasMaximized = false;  // SDL forgets the maximised state when the window is minimised
    Rect workArea;              // of the display before full screen changed its mode; empty if it hasn't
};

struct Display {
    Rect area, workArea;  // the work area is the part not covered by panels
    double scale = 1;     // as in WindowState
    std::string name;
    Size resolution;
    int bits = 32;                            // bits per pixel
    double refreshRate = 0, dotsPerInch = 0;  // 0 if unknown
    struct Mode {
        Size size;
        int bits = 32;
        double refreshRate = 0;
        bool operator==(const Mode&) const = default;
    };
    std::vector<Mode> modes;  // no duplicates, and none below 16 bits per pixel
};
std::vector<Display> ListDisplays();  // the primary display comes first; empty if there is none
int DisplayUnderMouse();

// Claims a name for this program until the last copy of the returned pointer is destroyed. Returns null if another
// program on this display has claimed it.
std::shared_ptr<const void> ClaimName(const std::string& name);

std::string ReadClipboard();
void WriteClipboard(const std::string& text);

// Shows a message box and blocks until the player closes it. Intended for use before the program has a window. If there
// is no display, the text is written to standard error.
void ShowMessageBox(const std::string& title, const std::string& text);

// For tests: makes new windows invisible, though graphics devices still render to them. Call it while none is open.
void UseHiddenDisplay(bool hidden = true);
bool IsDisplayHidden();

}  // namespace platform
