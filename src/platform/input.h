// Keyboard, mouse, touch and pads as plain state, as of the last Window::PumpEvents.
//
// - Keys count by their position, typed text by the layout. Of a Japanese keyboard the five signs right of the letters
//   count by what they write: Circumflex, At, LeftBracket, Colon, RightBracket. The key left of 1 is Kanji there.
// - What goes down and up again between two pumps is down for one of them; whoever looks less often recalls it. What is
//   held when the focus or a pad goes away is released.
// - Typed text, its composition and the wheel are kept until somebody asks.
// - Mouse and touch positions are real pixels of the window's inside.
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
    int x = 0, y = 0;      // may lie outside
    unsigned buttons = 0;  // 1 left, 2 right, 4 middle, 8 and 0x10 the side ones
};
const Mouse& GetMouse();
bool IsMouseHeldAnywhere();  // also over frames and other windows, where the desktop tells

// In 1/120 of a notch, away from the player positive. Turning back drops what was left of the other way.
int WheelRotation();
void TakeWheelRotation(int amount);

struct Touch {
    int64_t device = 0, finger = 0;
    int x = 0, y = 0;
};
const std::vector<Touch>& Touches();

// Text input: off until somebody writes, since an input method takes keys for itself while it is on.
void StartTextInput();
void StopTextInput();
void SetTextInputArea(const Rect& area);  // of the inside: where the input method puts its own windows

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
struct Typed {
    EditKey key = EditKey::None;  // None: text
    std::string text;
    bool shift = false, control = false;  // held when the key went down
};
std::vector<Typed> TakeTyped();  // in order, since the last call

struct Composition {  // what the input method works on; it is no text yet
    std::string text;
    int targetStart = 0, targetLength = 0;  // characters that are being converted
};
const Composition& GetComposition();

// Pads keep their number: one that comes back gets its old one. Devices without buttons are no pads.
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
    bool gamepad = false;              // its layout is known: axes and buttons stand for the same on every one
    std::array<int16_t, 8> axes = {};  // down and right positive. A gamepad: left x, y, right x, y, triggers 0 to 32767
    uint32_t buttons = 0;              // a gamepad: GamepadButton; others: bit n is button n
    std::array<uint8_t, 4> hats = {};  // 1 up, 2 right, 4 down, 8 left
};
std::span<const Pad> Pads();

// Until the next pump all that went down since the last call is down, even if it is up again.
void RecallPresses();

void UpdateInput(const Window& window);  // the window's pump calls this

}  // namespace platform
