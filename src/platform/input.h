// The state of the keyboard, mouse, touch points and pads as of the last Window::PumpEvents.
//
// - Keys are identified by physical position, while typed text depends on the layout. On a Japanese keyboard, the five
//   symbol keys to the right of the letters are identified by their symbols instead (Circumflex, At, LeftBracket, Colon
//   and RightBracket), and the key to the left of 1 is Kanji.
// - A key or button pressed and released between two pumps is down for one pump. If you poll less often, use
//   RecallPresses. Anything held when the focus is lost or a pad is disconnected is released.
// - Typed text, the IME composition and wheel rotation are kept until you read them.
// - Mouse and touch positions are in physical pixels, relative to the window's client area.
#pragma once
#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/geometry.h"
#include "platform/keys.h"

namespace platform {

class Window;

const KeyTable& KeysDown();

struct Mouse {
    int x = 0, y = 0;      // may be outside the window
    unsigned buttons = 0;  // bit mask: 1 left, 2 right, 4 middle, 8 and 0x10 the side buttons
};
const Mouse& GetMouse();
bool IsMouseButtonDownAnywhere();  // includes window frames and other windows, if the desktop reports that

// Returns the rotation in 1/120 of a notch, positive away from the player. Reversing direction discards the remainder.
int WheelRotation();
void ConsumeWheelRotation(int amount);

struct Touch {
    int64_t device = 0, finger = 0;
    int x = 0, y = 0;
};
const std::vector<Touch>& Touches();

// Text input is off by default, because the input method (IME) intercepts keys while it is on.
void StartTextInput();
void StopTextInput();
void SetTextInputArea(const Rect& area);  // in client coordinates; positions the input method's windows

enum class EditKey : uint8_t {
    None,
    Backspace,
    Delete,
    Left,
    Right,
    Up,
    Down,
    Home,
    End,
    PageUp,
    PageDown,
    Tab,
    Enter,
    Escape,
    SelectAll,
    Copy,
    Cut,
    Paste,
};
struct TypedInput {
    EditKey key = EditKey::None;  // None means that this is text
    std::string text;
    bool shift = false, control = false;  // modifiers held when the key was pressed
};
std::vector<TypedInput> TakeTypedInput();  // returns the input since the last call, in order

struct Composition {  // text that the input method has not committed yet
    std::string text;
    int targetStart = 0, targetLength = 0;  // range of characters being converted
};
const Composition& GetComposition();

enum GamepadButton : uint32_t {
    GamepadUp = 1,
    GamepadDown = 2,
    GamepadLeft = 4,
    GamepadRight = 8,
    GamepadStart = 0x10,
    GamepadBack = 0x20,
    GamepadLeftStick = 0x40,
    GamepadRightStick = 0x80,
    GamepadLeftShoulder = 0x100,
    GamepadRightShoulder = 0x200,
    GamepadSouth = 0x1000,
    GamepadEast = 0x2000,
    GamepadWest = 0x4000,
    GamepadNorth = 0x8000,
};
struct Pad {
    bool connected = false;
    bool gamepad = false;  // the layout is known, so axes and buttons mean the same on every device
    // Down and right are positive. On a gamepad: left stick x and y, right stick x and y, then triggers (0 to 32767).
    std::array<int16_t, 8> axes = {};
    uint32_t buttons = 0;              // GamepadButton bits on a gamepad; otherwise bit n is button n
    std::array<uint8_t, 4> hats = {};  // 1 up, 2 right, 4 down, 8 left
};
// A pad that is reconnected gets its old number back if that is still free. Devices without buttons are ignored.
std::span<const Pad> Pads();

// Until the next pump, reports keys and buttons pressed since the previous call as down, even if already released.
void RecallPresses();

void UpdateInput(const Window& window);  // called by Window::PumpEvents

}  // namespace platform
