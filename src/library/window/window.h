// The game's window: one draw screen of fixed size, shown in a window of any size, and the pump that keeps everything
// alive.
//
// - The settings can be made before the start; the window then opens with them.
// - While the window is inactive the game rests: calls that draw, sound or read input first wait until it is active
//   again, unless the program may run in the background.
// - A window without a frame that is maximised covers the whole display.
// - All of it belongs to the game's thread.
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

// Fails when there is no display, or a second copy that isn't wanted: the last error has the code AlreadyRunning then.
Result<void> StartWindow();
constexpr int AlreadyRunning = 0x01010002;
void SetSingleCopy(bool single);  // for the start: refused while another program of this window's title runs
void EndWindow();
platform::Window* GetMainWindow();  // for what draws into it; null before the start

bool PumpMessages();               // one pass: window events, then every pump step; false once the program ends
void AddPumpStep(void (*step)());  // for modules above; adding one again changes nothing
void AddActivationHook(void (*changed)(bool active));  // called unless the program runs in the background
void RequestLibraryEnd();                              // the pump then answers false and batches draw nothing
bool GetLibraryEndRequest();
void WaitMilliseconds(int milliseconds);  // keeps pumping; ends early with the program

namespace detail {
extern bool resting;  // inactive, and not to run in the background
bool RestUntilActive();
}  // namespace detail

// First line of every draw, sound and input call. False when the program ends meanwhile.
inline bool WaitWhileInactive() { return !detail::resting || detail::RestUntilActive(); }

bool IsMainWindowActive();  // has the focus and is not minimised
void SetRunsInBackground(bool runs);
bool RunsInBackground();

void ChangeWindowMode(bool windowed);  // a window or the full screen
bool IsWindowedMode();
enum class WindowFrame : uint8_t { Framed, Frameless, Maximized };  // Maximized: it opens so, with its frame
void SetWindowFrame(WindowFrame frame);
// fitToScreen: the window takes the shape of the draw screen. Else it keeps the size that the player gives it.
void SetWindowResizable(bool resizable, bool fitToScreen);
// Window pixels for one screen pixel; y of 0 or less takes x. Until it is set, the window is enlarged as the desktop
// enlarges everything. With its frame the window is never larger than what panels leave free of the display.
void SetWindowScaleRate(double x, double y);
double GetWindowScaleRate();          // of x, as the window really is; 1 in full screen
void SetWindowScreenSize(Size size);  // the draw screen's; 640 x 480 before
void MoveMainWindow(int x, int y);    // the frame's corner, on the desktop
Point GetMainWindowPosition();
void MaximizeMainWindow(bool maximized);
bool IsWindowMaximized();
Size GetLargestWindowSize();      // of a picture in a window with a frame, on this display
void SelectDisplay(int display);  // for the start; -1: where the mouse is
void RaiseMainWindow();           // above others, with the keyboard

// The first is the main one; empty without a display. The table (platform/window.h) is read when it is first asked for
// and when displays come or go: it serves until the next pump.
std::span<const platform::Display> GetDisplays();
std::optional<double> GetRefreshRate();  // of the display with the window; empty when it isn't told, or below 20

void SetMainWindowTitle(std::string_view title);                  // its first 255 characters
void SetWindowIcon(Size size, std::span<const uint32_t> pixels);  // 0xAARRGGBB

void SetMouseCursorVisible(bool visible);  // over the window; a change of mode shows it, or hides it for full screen
bool GetMouseCursorChoice();
void SetMousePosition(int x, int y);          // in screen pixels
void SetMouseClip(std::optional<Rect> area);  // of the window; may be said in each frame

// In full screen the draw screen is scaled to the display, or shown pixel for pixel in its middle.
void SetFullScreenScaled(bool scaled);
Rect GetLetterboxRect();                    // where the draw screen appears in the window
Point WindowToDrawScreenPos(Point inside);  // the pixel of the draw screen that is seen there; may lie outside
Point DrawScreenToWindowPos(Point pixel);   // back again, clamped to the picture
Point ScreenToDrawScreenPos(Point desktop);

std::string ReadClipboardText();
void WriteClipboardText(std::string_view text);

}  // namespace library
