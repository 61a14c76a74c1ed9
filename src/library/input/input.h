// Player input: the state of the keyboard, pads, mouse and touch points as of the last pump, that is, the last call to
// PumpMessages (window/window.h). NextFrame pumps once per frame.
//
// - A pad is any game controller or joystick. A gamepad is a pad whose layout is known.
// - Pads are numbered from 1 to MaxPads and keep their numbers when other pads are connected or disconnected.
// - Like drawing functions, those that read keys, buttons and pads block while the game is paused (WaitWhileInactive).
// - A short press is reported as down for one pump. If you poll less often than you pump, call RecallPresses first.
#pragma once
#include <array>
#include <cstdint>
#include <optional>

#include "library/core/geometry.h"
#include "platform/keys.h"

namespace library {

using platform::Key, platform::KeyTable;

void StartInput();

// Makes every key and button that was pressed since the previous call read as down until the next pump, even if it has
// already been released.
void RecallPresses();

bool IsKeyDown(Key key);
KeyTable ReadKeyboardTable();  // returns whether each key is down

constexpr int MaxPads = 16;
struct Pad {
    int x = 0, y = 0, z = 0, rx = 0, ry = 0, rz = 0;  // -1000 to 1000, right and down positive; 0 in the dead zone
    std::array<int, 2> sliders = {};
    std::array<int, 4> hats = {-1, -1, -1, -1};  // hundredths of a degree clockwise from up; -1 means centred
    std::array<bool, 32> buttons = {};
};
std::optional<Pad> GetPad(int pad);  // returns nothing if no such pad is connected

// Bits returned by GetPadButtons. From PadButton1 on, each button uses the next higher bit. On a gamepad the order is:
// bottom, right, left and top face buttons, left and right shoulder, back, start, left and right stick.
enum PadBits : int { PadDown = 1, PadLeft = 2, PadRight = 4, PadUp = 8, PadButton1 = 0x10, PadButton2 = 0x20 };
// Add this to pad number 1, or pass it alone, to include the keyboard even if no pad is connected. The arrow keys and
// numeric keypad act as directions, and Z, X, C, A, S, D, Q, W, Escape and Space as buttons.
constexpr int WithKeyboard = 0x1000;
int GetPadButtons(int pad);

struct Gamepad {
    // Up, down, left, right, start, back, left and right stick, left and right shoulder, two unused, A, B, X, Y.
    std::array<uint8_t, 16> buttons = {};
    uint8_t leftTrigger = 0, rightTrigger = 0;
    int16_t leftX = 0, leftY = 0, rightX = 0, rightY = 0;  // right and up positive
};
std::optional<Gamepad> GetGamepad(int pad);  // returns nothing if the pad is not a gamepad
bool IsGamepad(int pad);                     // true if the pad's layout is known, so GetGamepad works
void SetPadDeadZone(int pad, double zone);   // as a fraction of half the axis range; the default is 0.35

int GetMouseButtons();     // bit mask: 1 left, 2 right, 4 middle, 8 and 0x10 the side buttons
Point GetMousePosition();  // in pixels of the screen (graphics/screens.h); may be outside it
// Returns the wheel rotation in whole notches, positive away from the player. Consumes it only if `consume` is true.
int GetMouseWheelRotation(bool consume);

struct TouchPoint {
    int x = 0, y = 0;  // in pixels of the screen
    int id = 0, device = 0;
};
int GetTouchPointCount();
std::optional<TouchPoint> GetTouchPoint(int index);

// Returns the first key that is down, Key::None if only a pad or the mouse is in use, or nothing if there is no input.
// `devices` is a bit mask: 1 keyboard, 2 pads, 4 mouse.
std::optional<Key> CheckAnyInputDown(int devices);
void WaitForAnyKey();  // waits until everything is released, then until something is pressed or the program ends

}  // namespace library
