// The keys that a player chooses for decide, cancel and sub, and the names of keys.
#include <algorithm>

#include "game/data/error_report.h"
#include "game/messages/messages.h"
#include "game/state/game.h"
#include "game/state/input.h"

namespace varn {
namespace {

constexpr int FirstKey = 100, LastKey = 355, FirstPad = 301, LastPad = 320;
constexpr int Buttons = 15;  // of a pad that have a code of their own

// Codes beyond the buttons that pads have stand for others.
int PadMask(int code) {
    switch (code) {
        case 318: return PadMask(307);
        case 319: return PadMask(310);
        case 320: return 0x400000;
        default: return 0x10 << (code - FirstPad);
    }
}

struct KeyName {
    int key;
    std::string_view name;
    Text text = {};  // in place of a name that depends on the language
};
constexpr KeyName KeyNames[] = {
    {0x01, "ESC"},
    {0x02, "1"},
    {0x03, "2"},
    {0x04, "3"},
    {0x05, "4"},
    {0x06, "5"},
    {0x07, "6"},
    {0x08, "7"},
    {0x09, "8"},
    {0x0A, "9"},
    {0x0B, "0"},
    {0x0C, "-"},
    {0x0E, "BS"},
    {0x0F, "TAB"},
    {0x10, "Q"},
    {0x11, "W"},
    {0x12, "E"},
    {0x13, "R"},
    {0x14, "T"},
    {0x15, "Y"},
    {0x16, "U"},
    {0x17, "I"},
    {0x18, "O"},
    {0x19, "P"},
    {0x1A, "["},
    {0x1B, "]"},
    {0x1C, "Enter"},
    {0x1D, {}, "Left Ctrl"},
    {0x1E, "A"},
    {0x1F, "S"},
    {0x20, "D"},
    {0x21, "F"},
    {0x22, "G"},
    {0x23, "H"},
    {0x24, "J"},
    {0x25, "K"},
    {0x26, "L"},
    {0x27, {}, ";"},
    {0x2A, {}, "Left Shift"},
    {0x2B, "\\"},
    {0x2C, "Z"},
    {0x2D, "X"},
    {0x2E, "C"},
    {0x2F, "V"},
    {0x30, "B"},
    {0x31, "N"},
    {0x32, "M"},
    {0x33, {}, ","},
    {0x34, "."},
    {0x35, "/"},
    {0x36, {}, "Right Shift"},
    {0x37, "Num *"},
    {0x38, {}, "Left Alt"},
    {0x39, "SPACE"},
    {0x3A, "Caps"},
    {0x3B, "F1"},
    {0x3C, "F2"},
    {0x3D, "F3"},
    {0x3E, "F4"},
    {0x3F, "F5"},
    {0x40, "F6"},
    {0x41, "F7"},
    {0x42, "F8"},
    {0x43, "F9"},
    {0x44, "F10"},
    {0x45, "NumLock"},
    {0x46, "Scroll"},
    {0x47, "Num 7"},
    {0x48, "Num 8"},
    {0x49, "Num 9"},
    {0x4A, "Num -"},
    {0x4B, "Num 4"},
    {0x4C, "Num 5"},
    {0x4D, "Num 6"},
    {0x4E, "Num +"},
    {0x4F, "Num 1"},
    {0x50, "Num 2"},
    {0x51, "Num 3"},
    {0x52, "Num 0"},
    {0x53, "Num ."},
    {0x57, "F11"},
    {0x58, "F12"},
    {0x7D, "\\"},
    {0x90, "^"},
    {0x91, "@"},
    {0x92, {}, ":"},
    {0x9C, "Num Enter"},
    {0x9D, {}, "Right Ctrl"},
    {0xB5, "Num /"},
    {0xB8, {}, "Right Alt"},
    {0xC5, "Pause"},
    {0xC7, "HOME"},
    {0xC8, {}, "↑"},
    {0xC9, "PageUp"},
    {0xCB, {}, "←"},
    {0xCD, {}, "→"},
    {0xCF, "END"},
    {0xD0, {}, "↓"},
    {0xD1, "PageDown"},
    {0xD3, "DEL"},
};

}  // namespace

void SetKeyConfig(Game& game, SystemState& system, int code, int slot, bool keyboard) {
    if (slot < 0 || slot > 2) return;
    const bool valid = keyboard ? code >= FirstKey && code <= LastKey : code >= FirstPad && code <= LastPad;
    if (!valid) {
        if (game.run.start.testPlay)
            ShowErrorBox(Say(keyboard ? Text("ERROR: Set key(Keyboard) is outside the allowed range(100-355)")
                                      : Text("ERROR: Set key(Pad) is outside the allowed range(301-308)")));
        return;
    }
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
    if (keyboard) return GetKeyCodeName(code - FirstKey);
    static constexpr Text buttons[Buttons] = {"Button 1",  "Button 2",  "Button 3",  "Button 4",  "Button 5",
                                              "Button 6",  "Button 7",  "Button 8",  "Button 9",  "Button 10",
                                              "Button 11", "Button 12", "Button 13", "Button 14", "Button 15"};
    return code ? Say(buttons[size_t(code - FirstPad)]) : std::string();
}

std::string GetKeyCodeName(int key) {
    const auto found = std::ranges::find(KeyNames, key, &KeyName::key);
    if (found == std::end(KeyNames)) return "???";
    return found->text ? Say(found->text) : std::string(found->name);
}

int FindPressedKeyCode(const Input& input, bool remember, bool newOnly, int& lastFound, int code) {
    if (remember) lastFound = 0;
    if (code >= FirstKey && code <= LastKey) return input.KeyDown(code - FirstKey) ? code : 0;
    constexpr int Skipped[] = {Key::Enter, Key::Back,     Key::LeftShift, Key::RightShift,
                               Key::Space, Key::CapsLock, Key::Kana};
    for (int key = 2; key <= 0x92; ++key) {
        if (!input.KeyDown(key) || std::ranges::count(Skipped, key)) continue;
        if (remember || newOnly) {
            if (key == lastFound || !input.KeyPressed(key)) continue;
            lastFound = remember ? key : 0;
        }
        return key + FirstKey;
    }
    lastFound = 0;
    return 0;
}

int FindPressedPadCode(const Input& input, bool remember, bool newOnly, int& lastFound, int padCode) {
    if (!remember && !newOnly) lastFound = 0;
    const auto isDown = [&](int code) { return (input.padButtons & uint32_t(0x10 << (code - FirstPad))) != 0; };
    int found = 0;
    if (padCode >= FirstPad && padCode < FirstPad + Buttons) {
        if (isDown(padCode)) found = padCode;
    } else if (padCode < 300 || padCode > LastPad) {
        for (int code = FirstPad + Buttons - 1; code >= FirstPad; --code)
            if (isDown(code)) found = code;
    }
    if (found && found == lastFound) return 0;
    lastFound = remember ? found : 0;
    return found;
}

}  // namespace varn
