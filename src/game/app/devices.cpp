#include "app/devices.h"

#include "input/input.h"
#include "window/window.h"

namespace varn {

InputDevices ReadInputDevices() {
    constexpr int Pad = 1;
    static const int deadZone [[maybe_unused]] = library::ChangePadDeadZone(Pad, 0.15);
    InputDevices devices;
    devices.active = library::IsMainWindowActive();
    library::ReadKeyboardTable(devices.keys);
    library::JoypadState pad;
    if (library::GetJoypadState(Pad, pad) == 0) {
        devices.padButtons = uint32_t(library::GetJoypadButtonBits(Pad));
        devices.hat = pad.hats[0];
        devices.stickX = pad.x, devices.stickY = pad.y, devices.stickZ = pad.z;
        devices.stickRx = pad.rx, devices.stickRy = pad.ry;
    }
    library::XInputPadState triggers;
    if (library::ReadXInputPadState(Pad, triggers) == 0)
        devices.leftTrigger = triggers.leftTrigger, devices.rightTrigger = triggers.rightTrigger;
    devices.mouse = library::GetMousePosition();
    devices.mouseButtons = library::GetMouseButtonBits();
    devices.wheel = library::TakeMouseWheelRotation(true);
    return devices;
}

}  // namespace varn
