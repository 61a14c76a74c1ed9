// The game's window, and the message pump that drives the library.
//
// - The window shows the screen, the fixed-size image that you draw on (graphics/screens.h), at any window size.
// - You can change the settings before StartWindow, and the window then opens with them.
// - While the window is inactive the game is paused: functions that draw, play sound or read input block until it is
//   active again, unless the program is allowed to run in the background.
// - A maximised frameless window covers the whole display.
// - Call these functions only from the game thread.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "library/core/geometry.h"
#include "library/core/result.h"

namespace platform {
class Window;
struct Display;
}  // namespace platform

namespace library {

// Fails if there is no display. Also fails if SetSingleInstance is on and another copy of the program is running, in
// which case GetLastLibraryError (core/log.h) returns the code AlreadyRunning.
Result<void> StartWindow();
constexpr int AlreadyRunning = 0x01010002;
void SetSingleInstance(bool single);  // makes StartWindow fail while a program with the same window title is running
void EndWindow();
// Returns the window, or null before StartWindow. GetMainWindow()->State().clientArea is its client area.
platform::Window* GetMainWindow();

bool PumpMessages();               // handles window events, then runs each pump step; returns false once quitting
void AddPumpStep(void (*step)());  // for higher-level modules; adding the same step again has no effect
void AddActivationHook(void (*changed)(bool active));  // not called while the program may run in the background

// Asks the program to quit. From then on, PumpMessages returns false and no frames are presented.
void RequestQuit();
bool IsQuitRequested();
void WaitMilliseconds(int milliseconds);  // keeps pumping; returns early if the program is quitting

namespace detail {
extern bool isPaused;  // the window is inactive and the program may not run in the background
bool WaitUntilActive();
}  // namespace detail

// Blocks while the game is paused. Draw, sound and input functions call it first. Returns false if the program quits.
inline bool WaitWhileInactive() { return !detail::isPaused || detail::WaitUntilActive(); }

bool IsMainWindowActive();  // true if the window has the focus and is not minimised
void SetRunsInBackground(bool runs);
bool RunsInBackground();

void ChangeWindowMode(bool windowed);  // switches between windowed mode and full screen
bool IsWindowedMode();
enum class WindowFrame : uint8_t { Framed, Frameless, Maximized };  // Maximized: opens maximised, with a frame
void SetWindowFrame(WindowFrame frame);
// With `fitToScreen`, the window keeps the screen's aspect ratio. Otherwise it keeps any size the player gives it, and
// the program can adapt its screen to that size (ChangeScreenMode).
void SetWindowResizable(bool resizable, bool fitToScreen);
// Sets the number of window pixels per screen pixel. If `y` is 0 or less, `x` is used for both. The default is the
// desktop's scale factor, which also applies if you set 1 before StartWindow. The window, including its frame, never
// exceeds the display's work area.
void SetWindowScaleRate(double x, double y);
double GetWindowScaleRate();          // returns the actual horizontal scale; 1 in full screen
void SetWindowScreenSize(Size size);  // sets the size of the screen; the default is 640 x 480
void MoveMainWindow(int x, int y);    // desktop coordinates of the frame's top-left corner
Point GetMainWindowPosition();
void MaximizeMainWindow(bool maximized);
bool IsWindowMaximized();
Size GetLargestWindowSize();      // returns the largest client area of a framed window on the current display
void SelectDisplay(int display);  // selects the display for StartWindow; -1 means the one under the mouse
void RaiseMainWindow();           // brings the window to the front and gives it the keyboard focus

// Returns the displays (platform/window.h), primary first, or an empty span if there are none. The list is read on
// first use and again whenever the displays change, so the span is valid until the next pump.
std::span<const platform::Display> GetDisplays();
std::optional<double> GetRefreshRate();  // for the window's display; returns nothing if unknown or below 20 Hz

void SetMainWindowTitle(std::string_view title);                  // truncated to 255 characters
void SetWindowIcon(Size size, std::span<const uint32_t> pixels);  // 0xAARRGGBB

// Shows or hides the cursor over the window. Switching to windowed mode shows it and switching to full screen hides it.
void SetMouseCursorVisible(bool visible);
bool IsMouseCursorVisible();
void SetMousePosition(int x, int y);          // in pixels of the screen
void SetMouseClip(std::optional<Rect> area);  // confines the mouse to an area of the window; safe to call every frame

// Chooses whether the screen is scaled to fit the display or centred without scaling in full-screen mode.
void SetFullScreenScaled(bool scaled);
// Chooses the display mode for full screen. A changed mode lasts until the window leaves full screen, is minimised or
// loses the focus. If the process is killed, the display keeps that mode.
enum class DisplayMode : uint8_t {
    Desktop,   // the default, and the only choice on Wayland and with several displays
    Multiple,  // the smallest mode that is a whole multiple of the screen's size, or the desktop's if there is none
    Largest,
};
void SetDisplayMode(DisplayMode mode, int refreshRate = 0);  // prefers modes with that rate in Hz; 0 means any

Rect GetLetterboxRect();                      // returns the area of the window that shows the screen
Point WindowToDrawScreenPos(Point position);  // converts to pixels of the screen; the result may be outside it
Point DrawScreenToWindowPos(Point pixel);     // the inverse; the result is clamped to the letterbox rectangle
Point ScreenToDrawScreenPos(Point desktop);   // converts desktop coordinates to pixels of the screen

std::string ReadClipboardText();
void WriteClipboardText(std::string_view text);

}  // namespace library
