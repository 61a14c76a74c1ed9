// Keyboard, pad and mouse, as the player holds them now. The pad is the first gamepad, or else the first other one.
#pragma once
#include "game/state/input.h"

namespace varn {

InputDevices ReadInputDevices();

}  // namespace varn
