#include "platform/input.h"

#include <SDL.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/report.h"
#include "platform/window.h"

namespace platform {
namespace {

struct KeyRow {
    SDL_Scancode scancode;
    Key key;
};
constexpr KeyRow Keys[] = {
    {SDL_SCANCODE_ESCAPE, Key::Escape},
    {SDL_SCANCODE_1, Key::Digit1},
    {SDL_SCANCODE_2, Key::Digit2},
    {SDL_SCANCODE_3, Key::Digit3},
    {SDL_SCANCODE_4, Key::Digit4},
    {SDL_SCANCODE_5, Key::Digit5},
    {SDL_SCANCODE_6, Key::Digit6},
    {SDL_SCANCODE_7, Key::Digit7},
    {SDL_SCANCODE_8, Key::Digit8},
    {SDL_SCANCODE_9, Key::Digit9},
    {SDL_SCANCODE_0, Key::Digit0},
    {SDL_SCANCODE_MINUS, Key::Minus},
    {SDL_SCANCODE_EQUALS, Key::Equals},
    {SDL_SCANCODE_BACKSPACE, Key::Backspace},
    {SDL_SCANCODE_TAB, Key::Tab},
    {SDL_SCANCODE_Q, Key::Q},
    {SDL_SCANCODE_W, Key::W},
    {SDL_SCANCODE_E, Key::E},
    {SDL_SCANCODE_R, Key::R},
    {SDL_SCANCODE_T, Key::T},
    {SDL_SCANCODE_Y, Key::Y},
    {SDL_SCANCODE_U, Key::U},
    {SDL_SCANCODE_I, Key::I},
    {SDL_SCANCODE_O, Key::O},
    {SDL_SCANCODE_P, Key::P},
    {SDL_SCANCODE_LEFTBRACKET, Key::LeftBracket},
    {SDL_SCANCODE_RIGHTBRACKET, Key::RightBracket},
    {SDL_SCANCODE_RETURN, Key::Enter},
    {SDL_SCANCODE_LCTRL, Key::LeftCtrl},
    {SDL_SCANCODE_A, Key::A},
    {SDL_SCANCODE_S, Key::S},
    {SDL_SCANCODE_D, Key::D},
    {SDL_SCANCODE_F, Key::F},
    {SDL_SCANCODE_G, Key::G},
    {SDL_SCANCODE_H, Key::H},
    {SDL_SCANCODE_J, Key::J},
    {SDL_SCANCODE_K, Key::K},
    {SDL_SCANCODE_L, Key::L},
    {SDL_SCANCODE_SEMICOLON, Key::Semicolon},
    {SDL_SCANCODE_APOSTROPHE, Key::Apostrophe},
    {SDL_SCANCODE_GRAVE, Key::Grave},
    {SDL_SCANCODE_LSHIFT, Key::LeftShift},
    {SDL_SCANCODE_BACKSLASH, Key::Backslash},
    {SDL_SCANCODE_NONUSHASH, Key::Backslash},
    {SDL_SCANCODE_Z, Key::Z},
    {SDL_SCANCODE_X, Key::X},
    {SDL_SCANCODE_C, Key::C},
    {SDL_SCANCODE_V, Key::V},
    {SDL_SCANCODE_B, Key::B},
    {SDL_SCANCODE_N, Key::N},
    {SDL_SCANCODE_M, Key::M},
    {SDL_SCANCODE_COMMA, Key::Comma},
    {SDL_SCANCODE_PERIOD, Key::Period},
    {SDL_SCANCODE_SLASH, Key::Slash},
    {SDL_SCANCODE_RSHIFT, Key::RightShift},
    {SDL_SCANCODE_KP_MULTIPLY, Key::NumMultiply},
    {SDL_SCANCODE_LALT, Key::LeftAlt},
    {SDL_SCANCODE_SPACE, Key::Space},
    {SDL_SCANCODE_CAPSLOCK, Key::CapsLock},
    {SDL_SCANCODE_F1, Key::F1},
    {SDL_SCANCODE_F2, Key::F2},
    {SDL_SCANCODE_F3, Key::F3},
    {SDL_SCANCODE_F4, Key::F4},
    {SDL_SCANCODE_F5, Key::F5},
    {SDL_SCANCODE_F6, Key::F6},
    {SDL_SCANCODE_F7, Key::F7},
    {SDL_SCANCODE_F8, Key::F8},
    {SDL_SCANCODE_F9, Key::F9},
    {SDL_SCANCODE_F10, Key::F10},
    {SDL_SCANCODE_NUMLOCKCLEAR, Key::NumLock},
    {SDL_SCANCODE_SCROLLLOCK, Key::ScrollLock},
    {SDL_SCANCODE_KP_7, Key::Num7},
    {SDL_SCANCODE_KP_8, Key::Num8},
    {SDL_SCANCODE_KP_9, Key::Num9},
    {SDL_SCANCODE_KP_MINUS, Key::NumMinus},
    {SDL_SCANCODE_KP_4, Key::Num4},
    {SDL_SCANCODE_KP_5, Key::Num5},
    {SDL_SCANCODE_KP_6, Key::Num6},
    {SDL_SCANCODE_KP_PLUS, Key::NumPlus},
    {SDL_SCANCODE_KP_1, Key::Num1},
    {SDL_SCANCODE_KP_2, Key::Num2},
    {SDL_SCANCODE_KP_3, Key::Num3},
    {SDL_SCANCODE_KP_0, Key::Num0},
    {SDL_SCANCODE_KP_PERIOD, Key::NumPeriod},
    {SDL_SCANCODE_NONUSBACKSLASH, Key::EuropeanBackslash},
    {SDL_SCANCODE_F11, Key::F11},
    {SDL_SCANCODE_F12, Key::F12},
    {SDL_SCANCODE_F13, Key::F13},
    {SDL_SCANCODE_F14, Key::F14},
    {SDL_SCANCODE_F15, Key::F15},
    {SDL_SCANCODE_INTERNATIONAL2, Key::Kana},
    {SDL_SCANCODE_INTERNATIONAL1, Key::JapaneseBackslash},
    {SDL_SCANCODE_INTERNATIONAL4, Key::Convert},
    {SDL_SCANCODE_INTERNATIONAL5, Key::NoConvert},
    {SDL_SCANCODE_INTERNATIONAL3, Key::Yen},
    {SDL_SCANCODE_KP_EQUALS, Key::NumEquals},
    {SDL_SCANCODE_LANG5, Key::Kanji},
    {SDL_SCANCODE_KP_ENTER, Key::NumEnter},
    {SDL_SCANCODE_RCTRL, Key::RightCtrl},
    {SDL_SCANCODE_KP_COMMA, Key::NumComma},
    {SDL_SCANCODE_KP_DIVIDE, Key::NumDivide},
    {SDL_SCANCODE_PRINTSCREEN, Key::PrintScreen},
    {SDL_SCANCODE_RALT, Key::RightAlt},
    {SDL_SCANCODE_PAUSE, Key::Pause},
    {SDL_SCANCODE_HOME, Key::Home},
    {SDL_SCANCODE_UP, Key::Up},
    {SDL_SCANCODE_PAGEUP, Key::PageUp},
    {SDL_SCANCODE_LEFT, Key::Left},
    {SDL_SCANCODE_RIGHT, Key::Right},
    {SDL_SCANCODE_END, Key::End},
    {SDL_SCANCODE_DOWN, Key::Down},
    {SDL_SCANCODE_PAGEDOWN, Key::PageDown},
    {SDL_SCANCODE_INSERT, Key::Insert},
    {SDL_SCANCODE_DELETE, Key::Delete},
    {SDL_SCANCODE_LGUI, Key::LeftWindows},
    {SDL_SCANCODE_RGUI, Key::RightWindows},
    {SDL_SCANCODE_APPLICATION, Key::Menu},
};

constexpr KeyRow JapaneseKeys[] = {
    {SDL_SCANCODE_EQUALS, Key::Circumflex},
    {SDL_SCANCODE_LEFTBRACKET, Key::At},
    {SDL_SCANCODE_RIGHTBRACKET, Key::LeftBracket},
    {SDL_SCANCODE_APOSTROPHE, Key::Colon},
    {SDL_SCANCODE_BACKSLASH, Key::RightBracket},
    {SDL_SCANCODE_NONUSHASH, Key::RightBracket},
    {SDL_SCANCODE_GRAVE, Key::Kanji},
};

Key KeyForLayout(const KeyRow& row) {
    if (SDL_GetKeyFromScancode(SDL_SCANCODE_LEFTBRACKET) != '@') return row.key;
    const auto other = std::ranges::find(JapaneseKeys, row.scancode, &KeyRow::scancode);
    return other == std::end(JapaneseKeys) ? row.key : other->key;
}

struct EditRow {
    SDL_Keycode key;
    EditKey edit;
    enum When { Always, WithControl, WithoutNumLock } when = Always;
};
constexpr EditRow EditKeys[] = {
    {SDLK_BACKSPACE, EditKey::Backspace},
    {SDLK_DELETE, EditKey::Delete},
    {SDLK_LEFT, EditKey::Left},
    {SDLK_RIGHT, EditKey::Right},
    {SDLK_UP, EditKey::Up},
    {SDLK_DOWN, EditKey::Down},
    {SDLK_HOME, EditKey::Home},
    {SDLK_END, EditKey::End},
    {SDLK_PAGEUP, EditKey::PageUp},
    {SDLK_PAGEDOWN, EditKey::PageDown},
    {SDLK_TAB, EditKey::Tab},
    {SDLK_RETURN, EditKey::Enter},
    {SDLK_KP_ENTER, EditKey::Enter},
    {SDLK_ESCAPE, EditKey::Escape},
    {SDLK_a, EditKey::SelectAll, EditRow::WithControl},
    {SDLK_c, EditKey::Copy, EditRow::WithControl},
    {SDLK_x, EditKey::Cut, EditRow::WithControl},
    {SDLK_v, EditKey::Paste, EditRow::WithControl},
    {SDLK_KP_PERIOD, EditKey::Delete, EditRow::WithoutNumLock},
    {SDLK_KP_4, EditKey::Left, EditRow::WithoutNumLock},
    {SDLK_KP_6, EditKey::Right, EditRow::WithoutNumLock},
    {SDLK_KP_8, EditKey::Up, EditRow::WithoutNumLock},
    {SDLK_KP_2, EditKey::Down, EditRow::WithoutNumLock},
    {SDLK_KP_7, EditKey::Home, EditRow::WithoutNumLock},
    {SDLK_KP_1, EditKey::End, EditRow::WithoutNumLock},
    {SDLK_KP_9, EditKey::PageUp, EditRow::WithoutNumLock},
    {SDLK_KP_3, EditKey::PageDown, EditRow::WithoutNumLock},
};

EditKey FindEditKey(const SDL_Keysym& key) {
    if (key.mod & KMOD_LALT) return EditKey::None;  // a shortcut such as Alt+Enter; the right Alt key may be AltGr
    for (const EditRow& row : EditKeys) {
        if (row.key != key.sym) continue;
        if (row.when == EditRow::WithControl && !(key.mod & KMOD_CTRL)) continue;
        if (row.when == EditRow::WithoutNumLock && key.mod & KMOD_NUM) continue;
        return row.edit;
    }
    return EditKey::None;
}

struct GamepadRow {
    SDL_GameControllerButton button;
    GamepadButton bit;
};
constexpr GamepadRow GamepadButtons[] = {
    {SDL_CONTROLLER_BUTTON_DPAD_UP, GamepadUp},
    {SDL_CONTROLLER_BUTTON_DPAD_DOWN, GamepadDown},
    {SDL_CONTROLLER_BUTTON_DPAD_LEFT, GamepadLeft},
    {SDL_CONTROLLER_BUTTON_DPAD_RIGHT, GamepadRight},
    {SDL_CONTROLLER_BUTTON_START, GamepadStart},
    {SDL_CONTROLLER_BUTTON_BACK, GamepadBack},
    {SDL_CONTROLLER_BUTTON_LEFTSTICK, GamepadLeftStick},
    {SDL_CONTROLLER_BUTTON_RIGHTSTICK, GamepadRightStick},
    {SDL_CONTROLLER_BUTTON_LEFTSHOULDER, GamepadLeftShoulder},
    {SDL_CONTROLLER_BUTTON_RIGHTSHOULDER, GamepadRightShoulder},
    {SDL_CONTROLLER_BUTTON_A, GamepadSouth},
    {SDL_CONTROLLER_BUTTON_B, GamepadEast},
    {SDL_CONTROLLER_BUTTON_X, GamepadWest},
    {SDL_CONTROLLER_BUTTON_Y, GamepadNorth},
};

// Tracks presses of one device's buttons, or of one key.
struct Presses {
    uint32_t pressed = 0;   // pressed since the last recall
    uint32_t reported = 0;  // reported as down by the last recall

    uint32_t Recall(uint32_t down) {
        // A button that was released and pressed again is reported as up first, or it would appear to be held.
        down = (down & ~pressed) | (pressed & ~reported);
        pressed &= reported;
        return reported = down;
    }
};

// The device that owns a pad number. The entry is kept on disconnection so that the device gets the same number again.
struct PadDevice {
    SDL_JoystickID id = -1;
    SDL_Joystick* joystick = nullptr;
    SDL_GameController* controller = nullptr;
    std::string identity;
    uint32_t pressed = 0;  // pressed since the last pump
    Presses presses;
};

struct {
    KeyTable keys = {};
    std::array<Presses, 256> keyPresses;  // by Key
    Mouse mouse;
    Presses mousePresses;
    Rect clientArea;           // the window's client area at the last pump
    bool windowMoved = false;  // the window has moved since the last mouse movement
    int wheel = 0;
    std::vector<Touch> touches;
    std::vector<TypedInput> typed;
    Composition composition;
    std::vector<Pad> pads;
    std::vector<PadDevice> devices;  // one for each pad
    bool padsStarted = false;
} input;

std::string Identity(SDL_Joystick* joystick) {
    char guid[33];
    SDL_JoystickGetGUIDString(SDL_JoystickGetGUID(joystick), guid, sizeof guid);
    const char* serial = SDL_JoystickGetSerial(joystick);
    return std::string(guid) + (serial ? serial : "");
}

void AddPad(int index) {
    PadDevice device;
    if (SDL_IsGameController(index)) device.controller = SDL_GameControllerOpen(index);
    device.joystick = device.controller ? SDL_GameControllerGetJoystick(device.controller) : SDL_JoystickOpen(index);
    if (!device.joystick) return;
    device.id = SDL_JoystickInstanceID(device.joystick);
    const bool known = std::ranges::find(input.devices, device.id, &PadDevice::id) != input.devices.end();
    if (known || SDL_JoystickNumButtons(device.joystick) < 1) {
        device.controller ? SDL_GameControllerClose(device.controller) : SDL_JoystickClose(device.joystick);
        return;
    }
    device.identity = Identity(device.joystick);

    const auto isFree = [](const PadDevice& slot) { return !slot.joystick; };
    auto slot = std::ranges::find_if(
        input.devices, [&](const PadDevice& other) { return isFree(other) && other.identity == device.identity; });
    if (slot == input.devices.end()) slot = std::ranges::find_if(input.devices, isFree);
    const size_t number = size_t(slot - input.devices.begin());
    if (slot == input.devices.end()) {
        input.devices.emplace_back();
        input.pads.emplace_back();
    }
    input.devices[number] = device;
    input.pads[number] = {.connected = true, .gamepad = device.controller != nullptr};
    const char* const name = SDL_JoystickName(device.joystick);
    ReportLine("Pad " + std::to_string(number + 1) + ": " + (name ? name : "unnamed") +
               (device.controller ? " (known layout)" : " (unknown layout)"));
}

void RemovePad(SDL_JoystickID id) {
    const auto device = std::ranges::find(input.devices, id, &PadDevice::id);
    if (device == input.devices.end()) return;
    device->controller ? SDL_GameControllerClose(device->controller) : SDL_JoystickClose(device->joystick);
    *device = {.identity = device->identity};
    input.pads[size_t(device - input.devices.begin())] = {};
}

void ReadPad(PadDevice& device, Pad& pad) {
    pad.buttons = std::exchange(device.pressed, 0);
    device.presses.pressed |= pad.buttons;
    if (device.controller) {
        for (int i = 0; i < SDL_CONTROLLER_AXIS_MAX; ++i)
            pad.axes[size_t(i)] = SDL_GameControllerGetAxis(device.controller, SDL_GameControllerAxis(i));
        for (const auto& row : GamepadButtons)
            if (SDL_GameControllerGetButton(device.controller, row.button)) pad.buttons |= row.bit;
        return;
    }
    for (size_t i = 0; i < pad.axes.size(); ++i) pad.axes[i] = SDL_JoystickGetAxis(device.joystick, int(i));
    for (int i = 0; i < std::min(32, SDL_JoystickNumButtons(device.joystick)); ++i)
        if (SDL_JoystickGetButton(device.joystick, i)) pad.buttons |= 1u << i;
    for (size_t i = 0; i < pad.hats.size(); ++i) pad.hats[i] = SDL_JoystickGetHat(device.joystick, int(i));
}

// SDL also reports a gamepad's buttons as joystick buttons, so accept only the events that match the device's type.
void RecordPadPress(SDL_JoystickID id, bool gamepad, uint32_t button) {
    const auto device = std::ranges::find(input.devices, id, &PadDevice::id);
    if (device != input.devices.end() && (device->controller != nullptr) == gamepad) device->pressed |= button;
}

uint32_t ButtonBit(SDL_GameControllerButton button) {
    const auto row = std::ranges::find(GamepadButtons, button, &GamepadRow::button);
    return row == std::end(GamepadButtons) ? 0 : uint32_t(row->bit);
}

void UpdatePads(std::vector<int> addedPads) {
    // When several pads are connected at once, those with a known layout get the lowest numbers.
    std::ranges::stable_partition(addedPads, [](int index) { return SDL_IsGameController(index); });
    for (const int index : addedPads) AddPad(index);
    for (size_t i = 0; i < input.pads.size(); ++i)
        if (input.devices[i].joystick) ReadPad(input.devices[i], input.pads[i]);
}

void MoveTouch(const SDL_TouchFingerEvent& finger, const Rect& clientArea) {
    const Touch now = {finger.touchId, finger.fingerId, int(finger.x * float(clientArea.Width())),
                       int(finger.y * float(clientArea.Height()))};
    const auto same = [&](const Touch& touch) { return touch.device == now.device && touch.finger == now.finger; };
    const auto known = std::ranges::find_if(input.touches, same);
    if (finger.type == SDL_FINGERUP)
        std::erase_if(input.touches, same);
    else if (known == input.touches.end())
        input.touches.push_back(now);
    else
        *known = now;
}

void SetComposition(const char* text, int start, int length) { input.composition = {text, start, length}; }

double PixelsPerPoint(SDL_Window* window) {
    int pixels = 1, points = 1;
    SDL_GetWindowSizeInPixels(window, &pixels, nullptr);
    SDL_GetWindowSize(window, &points, nullptr);
    return double(pixels) / std::max(1, points);
}

unsigned MouseButtons(unsigned buttons) {  // converts from SDL's button mask
    constexpr int Order[] = {SDL_BUTTON_LEFT, SDL_BUTTON_RIGHT, SDL_BUTTON_MIDDLE, SDL_BUTTON_X1, SDL_BUTTON_X2};
    unsigned bits = 0;
    for (size_t i = 0; i < std::size(Order); ++i)
        if (buttons & unsigned(SDL_BUTTON(Order[i]))) bits |= 1u << i;
    return bits;
}

void ReadMouse(const Window& window, unsigned clicked) {
    int x = 0, y = 0;
    unsigned buttons = SDL_GetMouseState(&x, &y);
    double scale = 1;
    SDL_Window* focus = SDL_GetMouseFocus();
    if (focus && focus != window.Handle()) buttons = 0;  // the mouse is over another of the program's windows
    // No events are sent while the mouse is outside the window, or when the window moves under it.
    if (std::exchange(input.clientArea, window.State().clientArea) != window.State().clientArea)
        input.windowMoved = true;
    const bool reported = focus == window.Handle() && !input.windowMoved;
    if (!reported && std::string_view(SDL_GetCurrentVideoDriver()) == "x11") {  // only X11 has a global position
        SDL_GetGlobalMouseState(&x, &y);
        x -= window.State().clientArea.left;
        y -= window.State().clientArea.top;
    } else if (focus == window.Handle()) {
        scale = PixelsPerPoint(focus);
    } else if (focus) {
        x = input.mouse.x;
        y = input.mouse.y;
    }
    input.mouse = {int(x * scale), int(y * scale), MouseButtons(buttons | clicked)};
    input.mousePresses.pressed |= MouseButtons(clicked);
}

}  // namespace

void UpdateInput(const Window& window) {
    std::array<bool, SDL_NUM_SCANCODES> pressed = {};
    unsigned clicked = 0;
    std::vector<int> addedPads;
    const uint32_t windowId = SDL_GetWindowID(static_cast<SDL_Window*>(window.Handle()));
    SDL_Event event;
    while (SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_KEYDOWN, SDL_LASTEVENT) > 0) {
        switch (event.type) {
            case SDL_KEYDOWN:
                if (!event.key.repeat) pressed[event.key.keysym.scancode] = true;
                if (SDL_IsTextInputActive() && input.composition.text.empty())
                    if (const EditKey key = FindEditKey(event.key.keysym); key != EditKey::None)
                        input.typed.push_back({key,
                                               {},
                                               (event.key.keysym.mod & KMOD_SHIFT) != 0,
                                               (event.key.keysym.mod & KMOD_CTRL) != 0});
                break;
            case SDL_TEXTINPUT: input.typed.push_back({.text = event.text.text}); break;
            case SDL_TEXTEDITING: SetComposition(event.edit.text, event.edit.start, event.edit.length); break;
            case SDL_TEXTEDITING_EXT:
                SetComposition(event.editExt.text, event.editExt.start, event.editExt.length);
                SDL_free(event.editExt.text);
                break;
            case SDL_MOUSEMOTION: input.windowMoved = false; break;
            case SDL_MOUSEBUTTONDOWN:
                if (event.button.windowID == windowId) clicked |= unsigned(SDL_BUTTON(event.button.button));
                break;
            case SDL_MOUSEWHEEL: {
                if (event.wheel.windowID != windowId) break;
                const int rotation = int(std::lround(event.wheel.preciseY * 120));
                const bool isReversed = (rotation < 0 && input.wheel > 0) || (rotation > 0 && input.wheel < 0);
                input.wheel = isReversed ? rotation : input.wheel + rotation;
                break;
            }
            case SDL_FINGERDOWN:
            case SDL_FINGERMOTION:
            case SDL_FINGERUP: MoveTouch(event.tfinger, window.State().clientArea); break;
            case SDL_CONTROLLERBUTTONDOWN:
                RecordPadPress(event.cbutton.which, true, ButtonBit(SDL_GameControllerButton(event.cbutton.button)));
                break;
            case SDL_JOYBUTTONDOWN:
                if (event.jbutton.button < 32) RecordPadPress(event.jbutton.which, false, 1u << event.jbutton.button);
                break;
            case SDL_JOYDEVICEADDED: addedPads.push_back(event.jdevice.which); break;
            case SDL_JOYDEVICEREMOVED: RemovePad(event.jdevice.which); break;
        }
    }
    const uint8_t* held = SDL_GetKeyboardState(nullptr);
    input.keys = {};
    for (const KeyRow& row : Keys) {
        if (!held[row.scancode] && !pressed[row.scancode]) continue;
        const Key key = KeyForLayout(row);
        input.keys[key] = true;
        if (pressed[row.scancode]) input.keyPresses[size_t(key)].pressed = 1;
    }
    ReadMouse(window, clicked);
    if (!window.State().active) {
        input.touches.clear();
        input.composition = {};  // the input method has committed or discarded it, without always reporting that
    }
    if (input.padsStarted) UpdatePads(std::move(addedPads));
}

void RecallPresses() {
    for (size_t i = 0; i < input.keys.size(); ++i) input.keys[i] = input.keyPresses[i].Recall(input.keys[i]);
    input.mouse.buttons = input.mousePresses.Recall(input.mouse.buttons);
    for (size_t i = 0; i < input.pads.size(); ++i)
        input.pads[i].buttons = input.devices[i].presses.Recall(input.pads[i].buttons);
}

const KeyTable& KeysDown() { return input.keys; }
const Mouse& GetMouse() { return input.mouse; }
bool IsMouseButtonDownAnywhere() { return SDL_GetGlobalMouseState(nullptr, nullptr) != 0; }
int WheelRotation() { return input.wheel; }
void ConsumeWheelRotation(int amount) { input.wheel -= amount; }
const std::vector<Touch>& Touches() { return input.touches; }

void StartTextInput() { SDL_StartTextInput(); }
void StopTextInput() {
    SDL_StopTextInput();
    input.composition = {};
}
void SetTextInputArea(const Rect& area) {
    static Rect reported;  // skip repeated calls, since the input method is a separate process
    SDL_Window* focus = SDL_GetKeyboardFocus();
    if (!focus || std::exchange(reported, area) == area) return;
    const double scale = PixelsPerPoint(focus);
    const SDL_Rect scaledArea = {int(area.left / scale), int(area.top / scale), int(area.Width() / scale),
                                 int(area.Height() / scale)};
    SDL_SetTextInputRect(&scaledArea);
}
std::vector<TypedInput> TakeTypedInput() { return std::exchange(input.typed, {}); }
const Composition& GetComposition() { return input.composition; }

std::span<const Pad> Pads() {
    if (!input.padsStarted) {
        input.padsStarted = SDL_InitSubSystem(SDL_INIT_JOYSTICK | SDL_INIT_GAMECONTROLLER) == 0;
        std::vector<int> present(size_t(std::max(0, SDL_NumJoysticks())));
        for (size_t i = 0; i < present.size(); ++i) present[i] = int(i);
        UpdatePads(std::move(present));
    }
    return input.pads;
}

}  // namespace platform
