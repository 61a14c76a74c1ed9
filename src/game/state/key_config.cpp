// The player's key bindings for confirm, cancel and sub, and the names of keys.
#include <algorithm>

#include "game/messages/messages.h"
#include "game/state/game.h"
#include "game/state/input.h"
#include "game/state/report.h"

namespace varn {
namespace {

constexpr int FirstKey = 100, LastKey = 355, FirstPad = 301, LastPad = 320;
constexpr int Buttons = 15;  // number of gamepad buttons that have their own code

// Returns the button mask for a gamepad code. The highest codes are aliases for other buttons.
int PadMask(int code) {
    switch (code) {
        case 318: return PadMask(307);
        case 319: return PadMask(310);
        case 320: return 0x400000;
        default: return 0x10 << (code - FirstPad);
    }
}

bool IsCode(int code, bool keyboard) {
    return keyboard ? code >= FirstKey && code <= LastKey : code >= FirstPad && code <= LastPad;
}

struct KeyName {
    Key key;
    std::string_view name;
    Text text = {};  // used instead of `name` if the name depends on the language
};
constexpr KeyName KeyNames[] = {
    {Key::Escape, "ESC"},
    {Key::Digit1, "1"},
    {Key::Digit2, "2"},
    {Key::Digit3, "3"},
    {Key::Digit4, "4"},
    {Key::Digit5, "5"},
    {Key::Digit6, "6"},
    {Key::Digit7, "7"},
    {Key::Digit8, "8"},
    {Key::Digit9, "9"},
    {Key::Digit0, "0"},
    {Key::Minus, "-"},
    {Key::Backspace, "BS"},
    {Key::Tab, "TAB"},
    {Key::Q, "Q"},
    {Key::W, "W"},
    {Key::E, "E"},
    {Key::R, "R"},
    {Key::T, "T"},
    {Key::Y, "Y"},
    {Key::U, "U"},
    {Key::I, "I"},
    {Key::O, "O"},
    {Key::P, "P"},
    {Key::LeftBracket, "["},
    {Key::RightBracket, "]"},
    {Key::Enter, "Enter"},
    {Key::LeftCtrl, {}, "Left Ctrl"},
    {Key::A, "A"},
    {Key::S, "S"},
    {Key::D, "D"},
    {Key::F, "F"},
    {Key::G, "G"},
    {Key::H, "H"},
    {Key::J, "J"},
    {Key::K, "K"},
    {Key::L, "L"},
    {Key::Semicolon, {}, ";"},
    {Key::LeftShift, {}, "Left Shift"},
    {Key::Backslash, "\\"},
    {Key::Z, "Z"},
    {Key::X, "X"},
    {Key::C, "C"},
    {Key::V, "V"},
    {Key::B, "B"},
    {Key::N, "N"},
    {Key::M, "M"},
    {Key::Comma, {}, ","},
    {Key::Period, "."},
    {Key::Slash, "/"},
    {Key::RightShift, {}, "Right Shift"},
    {Key::NumMultiply, "Num *"},
    {Key::LeftAlt, {}, "Left Alt"},
    {Key::Space, "SPACE"},
    {Key::CapsLock, "Caps"},
    {Key::F1, "F1"},
    {Key::F2, "F2"},
    {Key::F3, "F3"},
    {Key::F4, "F4"},
    {Key::F5, "F5"},
    {Key::F6, "F6"},
    {Key::F7, "F7"},
    {Key::F8, "F8"},
    {Key::F9, "F9"},
    {Key::F10, "F10"},
    {Key::NumLock, "NumLock"},
    {Key::ScrollLock, "Scroll"},
    {Key::Num7, "Num 7"},
    {Key::Num8, "Num 8"},
    {Key::Num9, "Num 9"},
    {Key::NumMinus, "Num -"},
    {Key::Num4, "Num 4"},
    {Key::Num5, "Num 5"},
    {Key::Num6, "Num 6"},
    {Key::NumPlus, "Num +"},
    {Key::Num1, "Num 1"},
    {Key::Num2, "Num 2"},
    {Key::Num3, "Num 3"},
    {Key::Num0, "Num 0"},
    {Key::NumPeriod, "Num ."},
    {Key::F11, "F11"},
    {Key::F12, "F12"},
    {Key::Yen, "\\"},
    {Key::Circumflex, "^"},
    {Key::At, "@"},
    {Key::Colon, {}, ":"},
    {Key::NumEnter, "Num Enter"},
    {Key::RightCtrl, {}, "Right Ctrl"},
    {Key::NumDivide, "Num /"},
    {Key::RightAlt, {}, "Right Alt"},
    {Key::Pause, "Pause"},
    {Key::Home, "HOME"},
    {Key::Up, {}, "↑"},
    {Key::PageUp, "PageUp"},
    {Key::Left, {}, "←"},
    {Key::Right, {}, "→"},
    {Key::End, "END"},
    {Key::Down, {}, "↓"},
    {Key::PageDown, "PageDown"},
    {Key::Delete, "DEL"},
};

}  // namespace

void ReportWrongKeyCode(Game& game, int code, bool keyboard) {
    if (IsCode(code, keyboard) || !game.run.start.testPlay) return;
    Report(game, keyboard ? Text("ERROR: Set key(Keyboard) is outside the allowed range(100-355)")
                          : Text("ERROR: Set key(Pad) is outside the allowed range(301-308)"));
}

void SetKeyConfig(SystemState& system, int code, int slot, bool keyboard) {
    if (slot < 0 || slot > 2 || !IsCode(code, keyboard)) return;
    auto& slots = keyboard ? system.keyConfigKeyboard : system.keyConfigPad;
    const int value = keyboard ? code : PadMask(code);
    std::ranges::replace(slots, value, slots[size_t(slot)]);
    slots[size_t(slot)] = value;
}

int GetKeyConfig(const SystemState& system, int slot, bool keyboard) {
    if (slot < 0 || slot > 2) return 0;
    if (keyboard) return system.keyConfigKeyboard[size_t(slot)];
    for (int button = 0; button < Buttons; ++button)
        if (system.keyConfigPad[size_t(slot)] == 0x10 << button) return FirstPad + button;
    return 0;
}

std::string GetKeyConfigName(const SystemState& system, int slot, bool keyboard) {
    const int code = GetKeyConfig(system, slot, keyboard);
    if (keyboard) return GetKeyName(code >= FirstKey && code <= LastKey ? Key(code - FirstKey) : Key::None);
    static constexpr Text buttons[Buttons] = {"Button 1",  "Button 2",  "Button 3",  "Button 4",  "Button 5",
                                              "Button 6",  "Button 7",  "Button 8",  "Button 9",  "Button 10",
                                              "Button 11", "Button 12", "Button 13", "Button 14", "Button 15"};
    return code ? Localize(buttons[size_t(code - FirstPad)]) : std::string();
}

std::string GetKeyName(Key key) {
    const auto found = std::ranges::find(KeyNames, key, &KeyName::key);
    if (found == std::end(KeyNames)) return "???";
    return found->text ? Localize(found->text) : std::string(found->name);
}

int FindPressedKeyCode(const Input& input, bool newOnly) {
    constexpr Key Skipped[] = {Key::Enter, Key::Backspace, Key::LeftShift, Key::RightShift,
                               Key::Space, Key::CapsLock,  Key::Kana};
    for (int number = int(Key::Digit1); number <= int(Key::Colon); ++number) {
        const Key key = Key(number);
        if (std::ranges::count(Skipped, key)) continue;
        if (newOnly ? input.KeyPressed(key) : input.KeyDown(key)) return number + FirstKey;
    }
    return 0;
}

int FindPressedPadCode(const Input& input, bool newOnly, int padCode) {
    const uint32_t down = newOnly ? input.padButtons & ~input.previousPadButtons : input.padButtons;
    const bool any = padCode < FirstPad - 1 || padCode > LastPad;
    for (int code = FirstPad; code < FirstPad + Buttons; ++code)
        if ((any || code == padCode) && down & uint32_t(PadMask(code))) return code;
    return 0;
}

}  // namespace varn
