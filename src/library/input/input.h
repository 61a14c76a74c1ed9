// What the player presses: keyboard, pads, mouse and touch as plain state of the last pump.
//
// - Pads count from 1 to MaximumPads, and keep their numbers while others come and go.
// - Keys, buttons and pads are read only while the game may run: the calls wait for that, as drawing does.
// - A short press is down for one pump. Whoever looks less often than the program pumps recalls it first.
#pragma once
#include <array>
#include <cstdint>
#include <optional>

#include "library/core/geometry.h"
#include "platform/keys.h"

namespace library {

using platform::Key, platform::KeyTable;

void StartInput();

// Until the next pump all keys and buttons that went down since the last call are down, even if they are up again.
void RecallPresses();

bool IsKeyDown(Key key);
KeyTable ReadKeyboardTable();  // which ones are down

constexpr int MaximumPads = 16;
struct Pad {
    int x = 0, y = 0, z = 0, rx = 0, ry = 0, rz = 0;  // -1000 to 1000, right and down positive; 0 in the dead zone
    std::array<int, 2> sliders = {};
    std::array<int, 4> hats = {-1, -1, -1, -1};  // 1/100 degree clockwise from up; -1 centred
    std::array<bool, 32> buttons = {};
};
std::optional<Pad> GetPad(int pad);  // empty when there is none of that number

// What a game asks of a pad, as bits. From PadButton1 on each button is twice the last one; on gamepads they are the
// lower, the right, the left and the upper one, left and right shoulder, back and start.
enum PadBits : int { PadDown = 1, PadLeft = 2, PadRight = 4, PadUp = 8, PadButton1 = 0x10, PadButton2 = 0x20 };
// To a pad's number: cursor keys count, too, and Z, X, C, A, S, D as buttons, whether there is such a pad or not.
constexpr int AddKeyboard = 0x1000;
int GetPadButtons(int pad);

struct Gamepad {
    // Up, down, left, right, start, back, left and right stick, left and right shoulder, two unused, A, B, X, Y.
    std::array<uint8_t, 16> buttons = {};
    uint8_t leftTrigger = 0, rightTrigger = 0;
    int16_t leftX = 0, leftY = 0, rightX = 0, rightY = 0;  // right and up positive
};
std::optional<Gamepad> GetGamepad(int pad);  // empty when the pad is none of that kind
bool IsGamepad(int pad);                     // its layout is known: the call above has an answer
void SetPadDeadZone(int pad, double zone);   // fraction of the half range; 0.35 at first

int GetMouseButtons();                  // 1 left, 2 right, 4 middle, 8 and 0x10 the side ones
Point GetMousePosition();               // on the draw screen; may lie outside
int TakeMouseWheelRotation(bool take);  // whole notches, away from the player positive; false only looks

struct TouchPoint {
    int x = 0, y = 0;  // on the draw screen
    int id = 0, device = 0;
};
int GetTouchPointCount();
std::optional<TouchPoint> GetTouchPoint(int index);

// 1 keys, 2 pads, 4 mouse. The first key that is down; None: a pad or the mouse.
std::optional<Key> CheckAnyInputDown(int devices);
void WaitForAnyKey();  // until all is released, then until something is pressed or the program ends

}  // namespace library
