#include "game/app/devices.h"

#include "library/input/input.h"
#include "library/window/window.h"

namespace varn {

// Controllers keep their numbers when others are disconnected, so the player's could have any number.
static int ChoosePad() {
    int other = 0;
    for (int pad = 1; pad <= library::MaxPads; ++pad) {
        if (library::IsGamepad(pad)) return pad;
        if (!other && library::GetPad(pad)) other = pad;
    }
    return other;
}

InputDevices ReadInputDevices() {
    InputDevices devices;
    devices.active = library::IsMainWindowActive();
    library::RecallPresses();
    devices.keys = library::ReadKeyboardTable();
    const int number = ChoosePad();
    library::SetPadDeadZone(number, 0.15);
    if (const auto pad = library::GetPad(number)) {
        devices.padButtons = uint32_t(library::GetPadButtons(number));
        devices.hat = pad->hats[0];
        devices.stickX = pad->x, devices.stickY = pad->y, devices.stickZ = pad->z;
        devices.stickRx = pad->rx, devices.stickRy = pad->ry;
    }
    if (const auto triggers = library::GetGamepad(number))
        devices.leftTrigger = triggers->leftTrigger, devices.rightTrigger = triggers->rightTrigger;
    devices.mouse = library::GetMousePosition();
    devices.mouseButtons = library::GetMouseButtons();
    devices.wheel = library::GetMouseWheelRotation(true);
    return devices;
}

}  // namespace varn
