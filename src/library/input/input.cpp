#include "library/input/input.h"

#include <algorithm>
#include <cstdlib>
#include <initializer_list>

#include "library/core/math.h"
#include "library/window/window.h"
#include "platform/input.h"

namespace library {
namespace {

// Dead zones are fractions of half the axis range, in 16.16 fixed point.
constexpr int DefaultDeadZone = 0.35 * 0x10000;
std::array<int, MaxPads> deadZones = [] {
    std::array<int, MaxPads> zones;
    zones.fill(DefaultDeadZone);
    return zones;
}();

// Keys that emulate pad 1. Row n sets bit n.
constexpr Key KeysByBit[][2] = {
    {Key::Down, Key::Num2},
    {Key::Left, Key::Num4},
    {Key::Right, Key::Num6},
    {Key::Up, Key::Num8},
    {Key::Z},
    {Key::X},
    {Key::C},
    {Key::A},
    {Key::S},
    {Key::D},
    {Key::Q},
    {Key::W},
    {Key::Escape},
    {Key::Space},
};
constexpr Key LockingKeys[] = {Key::CapsLock, Key::Kana, Key::Kanji};  // their down state is meaningless

const platform::Pad* FindPad(int number) {
    const auto pads = platform::Pads();
    if (number < 1 || number > std::min(int(pads.size()), MaxPads)) return nullptr;
    const platform::Pad& pad = pads[size_t(number - 1)];
    return pad.connected ? &pad : nullptr;
}

// Maps the device's full range to the range -1000 to 1000. The output starts from 0 at the edge of the dead zone.
int ApplyDeadZone(int value, int deadZone, int maxValue = 32767) {
    const int zone = int(int64_t(deadZone) * maxValue >> 16);
    const int magnitude = std::min(std::abs(value), maxValue);
    if (magnitude <= zone) return 0;
    const int result = (magnitude - zone) * 1000 / (maxValue - zone);
    return value < 0 ? -result : result;
}

enum Direction { Up = 1, Right = 2, Down = 4, Left = 8 };
constexpr int HatAngles[16] = {-1,    0,     9000, 4500, 18000, 0,     13500, 4500,
                               27000, 31500, 9000, 4500, 22500, 22500, 13500, 4500};

void ReadGamepad(const platform::Pad& pad, int deadZone, Pad& state) {
    state.x = ApplyDeadZone(pad.axes[0], deadZone);
    state.y = ApplyDeadZone(pad.axes[1], deadZone);
    state.rx = ApplyDeadZone(pad.axes[2], deadZone);
    state.ry = ApplyDeadZone(pad.axes[3], deadZone);
    // The triggers share an axis: left minus right.
    state.z = ApplyDeadZone(pad.axes[4], deadZone) - ApplyDeadZone(pad.axes[5], deadZone);
    constexpr platform::GamepadButton Order[] = {
        platform::GamepadSouth,        platform::GamepadEast,          platform::GamepadWest, platform::GamepadNorth,
        platform::GamepadLeftShoulder, platform::GamepadRightShoulder, platform::GamepadBack, platform::GamepadStart,
        platform::GamepadLeftStick,    platform::GamepadRightStick};
    for (size_t i = 0; i < std::size(Order); ++i) state.buttons[i] = pad.buttons & Order[i];
    const int dpad = (pad.buttons & platform::GamepadUp ? Up : 0) | (pad.buttons & platform::GamepadRight ? Right : 0) |
                     (pad.buttons & platform::GamepadDown ? Down : 0) |
                     (pad.buttons & platform::GamepadLeft ? Left : 0);
    state.hats[0] = HatAngles[dpad];
}

void ReadJoystick(const platform::Pad& pad, int deadZone, Pad& state) {
    int* const axes[] = {&state.x,  &state.y,  &state.z,          &state.rx,
                         &state.ry, &state.rz, &state.sliders[0], &state.sliders[1]};
    for (size_t i = 0; i < std::size(axes); ++i) *axes[i] = ApplyDeadZone(pad.axes[i], deadZone);
    for (size_t i = 0; i < state.buttons.size(); ++i) state.buttons[i] = pad.buttons >> i & 1;
    for (size_t i = 0; i < state.hats.size(); ++i) state.hats[i] = HatAngles[pad.hats[i] & 15];
}

int ButtonBits(const Pad& state) {
    int bits = (state.y > 0 ? 1 : 0) | (state.x < 0 ? 2 : 0) | (state.x > 0 ? 4 : 0) | (state.y < 0 ? 8 : 0);
    constexpr int BitsByAngle[] = {8, 0xC, 4, 5, 1, 3, 2, 0xA};  // clockwise from up
    if (const int angle = state.hats[0]; angle >= 0 && angle % 4500 == 0) bits |= BitsByAngle[angle / 4500 % 8];
    for (int i = 0; i < 24; ++i)
        if (state.buttons[size_t(i)]) bits |= 0x10 << i;
    return bits;
}

Key FirstKeyDown() {
    const KeyTable& keys = platform::KeysDown();
    for (size_t i = 0; i < keys.size(); ++i)
        if (keys[i] && !std::ranges::count(LockingKeys, Key(i))) return Key(i);
    return Key::None;
}

bool IsAnyPadUsed() {
    for (int pad = 1; pad <= MaxPads; ++pad)
        if (GetPadButtons(pad)) return true;
    return false;
}

bool IsMouseUsed() {
    const platform::Mouse& mouse = platform::GetMouse();
    return mouse.buttons && IsMainWindowActive() && GetLetterboxRect().Contains({mouse.x, mouse.y});
}

}  // namespace

void StartInput() { deadZones.fill(DefaultDeadZone); }

void RecallPresses() {
    WaitWhileInactive();
    platform::RecallPresses();
}

bool IsKeyDown(Key key) {
    WaitWhileInactive();
    return platform::KeysDown()[key];
}

KeyTable ReadKeyboardTable() {
    WaitWhileInactive();
    return platform::KeysDown();
}

std::optional<Pad> GetPad(int number) {
    WaitWhileInactive();
    const platform::Pad* pad = FindPad(number & ~WithKeyboard);
    if (!pad) return {};
    Pad state;
    (pad->gamepad ? ReadGamepad : ReadJoystick)(*pad, deadZones[size_t((number & ~WithKeyboard) - 1)], state);
    return state;
}

int GetPadButtons(int number) {
    const auto state = GetPad(number);
    int bits = state ? ButtonBits(*state) : 0;
    if (number & WithKeyboard && (number & ~WithKeyboard) <= 1)
        for (size_t i = 0; i < std::size(KeysByBit); ++i)
            for (const Key key : KeysByBit[i])
                if (platform::KeysDown()[key]) bits |= 1 << i;
    return bits;
}

std::optional<Gamepad> GetGamepad(int number) {
    WaitWhileInactive();
    const platform::Pad* pad = FindPad(number & ~WithKeyboard);
    if (!pad || !pad->gamepad) return {};
    Gamepad state;
    for (size_t i = 0; i < state.buttons.size(); ++i) state.buttons[i] = pad->buttons >> i & 1;
    const auto upward = [](int16_t down) { return int16_t(std::min(-down, 32767)); };
    state.leftTrigger = uint8_t(pad->axes[4] >> 7);
    state.rightTrigger = uint8_t(pad->axes[5] >> 7);
    state.leftX = pad->axes[0];
    state.leftY = upward(pad->axes[1]);
    state.rightX = pad->axes[2];
    state.rightY = upward(pad->axes[3]);
    return state;
}

bool IsGamepad(int number) {
    const platform::Pad* pad = FindPad(number & ~WithKeyboard);
    return pad && pad->gamepad;
}

void SetPadDeadZone(int number, double zone) {
    const int pad = number & ~WithKeyboard;
    if (pad >= 1 && pad <= MaxPads) deadZones[size_t(pad - 1)] = TruncateToInt(std::clamp(zone, 0.0, 0.99) * 0x10000);
}

int GetMouseButtons() {
    WaitWhileInactive();
    return int(platform::GetMouse().buttons);
}

Point GetMousePosition() {
    const platform::Mouse& mouse = platform::GetMouse();
    return WindowToDrawScreenPos({mouse.x, mouse.y});
}

int GetMouseWheelRotation(bool consume) {
    constexpr int Notch = 120;
    const int notches = platform::WheelRotation() / Notch;
    if (consume) platform::ConsumeWheelRotation(notches * Notch);
    return notches;
}

int GetTouchPointCount() { return std::min(int(platform::Touches().size()), 16); }

std::optional<TouchPoint> GetTouchPoint(int index) {
    if (index < 0 || index >= GetTouchPointCount()) return {};
    const platform::Touch& touch = platform::Touches()[size_t(index)];
    const Point position = WindowToDrawScreenPos({touch.x, touch.y});
    return TouchPoint{position.x, position.y, int(touch.finger), 0};
}

std::optional<Key> CheckAnyInputDown(int devices) {
    WaitWhileInactive();
    if (const Key key = devices & 1 ? FirstKeyDown() : Key::None; key != Key::None) return key;
    if ((devices & 2 && IsAnyPadUsed()) || (devices & 4 && IsMouseUsed())) return Key::None;
    return {};
}

void WaitForAnyKey() {
    for (const bool down : {false, true})
        while (CheckAnyInputDown(7).has_value() != down && !IsQuitRequested()) WaitMilliseconds(10);
}

}  // namespace library
