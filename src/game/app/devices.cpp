#include "game/app/devices.h"

#include "library/input/input.h"
#include "library/window/window.h"

namespace varn {

InputDevices ReadInputDevices() {
    constexpr int Pad = 1;
    library::SetPadDeadZone(Pad, 0.15);
    InputDevices devices;
    devices.active = library::IsMainWindowActive();
    library::RecallPresses();
    devices.keys = library::ReadKeyboardTable();
    if (const auto pad = library::GetPad(Pad)) {
        devices.padButtons = uint32_t(library::GetPadButtons(Pad));
        devices.hat = pad->hats[0];
        devices.stickX = pad->x, devices.stickY = pad->y, devices.stickZ = pad->z;
        devices.stickRx = pad->rx, devices.stickRy = pad->ry;
    }
    if (const auto triggers = library::GetGamepad(Pad))
        devices.leftTrigger = triggers->leftTrigger, devices.rightTrigger = triggers->rightTrigger;
    devices.mouse = library::GetMousePosition();
    devices.mouseButtons = library::GetMouseButtons();
    devices.wheel = library::TakeMouseWheelRotation(true);
    return devices;
}

}  // namespace varn
