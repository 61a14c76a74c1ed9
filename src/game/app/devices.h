// Reads the current state of the keyboard, gamepad and mouse. Uses the first standard gamepad, or the first controller
// of any other kind if there is none.
#pragma once
#include "game/state/input.h"

namespace varn {

InputDevices ReadInputDevices();

}  // namespace varn
