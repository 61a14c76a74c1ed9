#include "tests/support/devices.h"

#include <SDL.h>

#include <algorithm>

namespace support {

VirtualPad::VirtualPad(Kind kind, int axes, int buttons, int hats) {
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
    SDL_InitSubSystem(SDL_INIT_JOYSTICK);
    const int index = SDL_JoystickAttachVirtual(
        kind == Gamepad ? SDL_JOYSTICK_TYPE_GAMECONTROLLER : SDL_JOYSTICK_TYPE_UNKNOWN, axes, buttons, hats);
    joystick = SDL_JoystickOpen(index);
    id = SDL_JoystickGetDeviceInstanceID(index);
}

VirtualPad::~VirtualPad() {
    SDL_JoystickClose(static_cast<SDL_Joystick*>(joystick));
    for (int i = 0; i < SDL_NumJoysticks(); ++i)
        if (SDL_JoystickGetDeviceInstanceID(i) == id) SDL_JoystickDetachVirtual(i);
    SDL_QuitSubSystem(SDL_INIT_JOYSTICK);
}

void VirtualPad::SetAxis(int axis, int value) {
    SDL_JoystickSetVirtualAxis(static_cast<SDL_Joystick*>(joystick), axis, Sint16(value));
}
void VirtualPad::Press(int button, bool down) {
    SDL_JoystickSetVirtualButton(static_cast<SDL_Joystick*>(joystick), button, down);
}
void VirtualPad::SetHat(int hat, int directions) {
    SDL_JoystickSetVirtualHat(static_cast<SDL_Joystick*>(joystick), hat, Uint8(directions));
}

void TapKey(int key, Modifier modifier) {
    constexpr Uint16 modifiers[] = {KMOD_NONE, KMOD_LSHIFT, KMOD_LALT};
    SDL_Event event = {};
    event.type = SDL_KEYDOWN;
    event.key.keysym = {SDL_GetScancodeFromKey(key), key, modifiers[size_t(modifier)], 0};
    SDL_PushEvent(&event);
}

void SendQuitEvent() {
    SDL_Event event = {};
    event.type = SDL_QUIT;
    SDL_PushEvent(&event);
}

std::string TitleOf(void* window) { return SDL_GetWindowTitle(static_cast<SDL_Window*>(window)); }
bool AcceptsDrops() { return SDL_GetEventState(SDL_DROPFILE) || SDL_GetEventState(SDL_DROPTEXT); }

void Compose(const std::string& text, int targetStart, int targetLength) {
    SDL_Event event = {};
    event.editExt = {
        .type = SDL_TEXTEDITING_EXT, .text = SDL_strdup(text.c_str()), .start = targetStart, .length = targetLength};
    SDL_PushEvent(&event);
}

void Commit(const std::string& text) {
    Compose("", 0, 0);
    SDL_Event event = {};
    event.text.type = SDL_TEXTINPUT;
    SDL_utf8strlcpy(event.text.text, text.c_str(), sizeof event.text.text);
    SDL_PushEvent(&event);
}

}  // namespace support
