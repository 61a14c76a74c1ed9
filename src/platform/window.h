// The program's window, with its displays, clipboard and message boxes.
//
// - Lengths are real pixels, also where the desktop scales what it shows. A window's place and size are those of its
//   inside, without the frame.
// - Window::PumpEvents brings State() and all of input.h up to date; nothing changes between two calls.
// - The screen saver is held off while the window is active.
// - A small window can stand beside it, owned by it: that one shows pictures and counts clicks, and the pump of its
//   owner keeps its state. Keyboard and mouse of input.h stay with the owner.
// - Everything here belongs to the thread that opened the window.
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
    std::optional<Point> place;  // none: the middle of the display
    int display = 0;             // as in ListDisplays
    bool frame = true;
    bool resizable = false;
    bool fullScreen = false;
    Window* owner = nullptr;  // stays open longer, and below
};

struct WindowState {
    bool closeRequested = false;  // by the player or the system; stays true
    bool active = true;           // has the keyboard, or one that it owns has; true until it is first taken away
    bool minimized = false, maximized = false, fullScreen = false;
    Rect inside;           // on the desktop; where the desktop tells no places, it starts at 0, 0
    int display = 0;       // that shows the most of it
    double scale = 1;      // real pixels for one of the desktop's own units: how much it enlarges what it shows
    unsigned exposed = 0;  // counts how often something of the picture has to be shown again
    unsigned clicks = 0;   // counts presses of the left mouse button inside
    int clickX = 0, clickY = 0;
    int wheel = 0;  // of an owned window: sum of all turns over it, in 1/120 of a notch, away from the player positive
    unsigned displays = 0;  // counts how often displays came, went or changed their place
};

class Window {
public:
    // Null when there is no display, or no window can be made on it; the reason is in `error`.
    static std::unique_ptr<Window> Open(const WindowOptions& options, std::string* error = nullptr);
    ~Window();

    void PumpEvents();
    void WaitForEvents(int milliseconds);  // returns as soon as there is one; costs nothing meanwhile
    const WindowState& State() const { return state; }
    // Widths of the frame on each side, 0 until the desktop has made one.
    Rect FrameWidths() const;

    void SetTitle(const std::string& title);
    void SetIcon(int width, int height, std::span<const uint32_t> pixels);  // 0xAARRGGBB
    void SetSize(int width, int height);
    void SetPlace(int x, int y);
    void SetFrame(bool frame);
    void SetResizable(bool resizable);
    // Uses the desktop's own display mode. On Wayland, entering full screen ends the maximised state.
    void SetFullScreen(bool fullScreen);
    void Maximize();
    void Restore();
    void Raise();  // above others, with the keyboard

    void ShowCursor(bool shown);                 // over the inside
    void MoveMouse(int x, int y);                // in the inside
    void KeepMouseIn(std::optional<Rect> area);  // of the inside; may be said in each frame

    // Shows a picture without any graphics device: rows of 0x??RRGGBB, `pitch` bytes apart, scaled into `place`, black
    // around it. Not for a window that a device draws to. `changed`: all other rows are those that were shown there
    // last.
    struct Rows {
        int begin, end;
    };
    bool ShowPicture(const uint32_t* pixels, int width, int height, int pitch, const Rect& place, bool smooth,
                     std::optional<Rows> changed = {});

    void* Handle() const { return handle; }  // for the platform's own files

private:
    Window() = default;
    void ReadState();
    void Follow(int event);
    void FollowMouse();
    int ToPoints(int pixels) const;

    void* handle = nullptr;
    Window* owner = nullptr;
    WindowState state;
    bool returnsMaximized = false;  // SDL forgets that when the window is minimised
};

struct Display {
    Rect area, workArea;  // the work area is what panels leave free
    double scale = 1;     // as in WindowState
    std::string name;
    Size pixels;
    int bits = 32;                            // of a pixel
    double refreshRate = 0, dotsPerInch = 0;  // 0: not told
    struct Mode {
        Size size;
        int bits = 32;
        double refreshRate = 0;
        bool operator==(const Mode&) const = default;
    };
    std::vector<Mode> modes;  // each once, none below 16 bits
};
std::vector<Display> ListDisplays();  // the first is the main one; empty without a display
int DisplayUnderMouse();

// Null when another program on this display has claimed the name. It is free again with the last copy of the pointer.
std::shared_ptr<const void> ClaimName(const std::string& name);

std::string ReadClipboard();
void WriteClipboard(const std::string& text);

// For the time before the program has a window. Waits until the player has closed it. Without a display the text goes
// to the standard error output.
void ShowMessageBox(const std::string& title, const std::string& text);

// For tests: the next windows are shown nowhere, although graphics devices draw into them. Not while one is open.
void UseHiddenDisplay(bool hidden = true);
bool IsDisplayHidden();

}  // namespace platform
