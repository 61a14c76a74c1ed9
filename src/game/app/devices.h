// Keyboard, pad 1 and mouse, as the player holds them now.
#pragma once
#include "app/input_state.h"

namespace varn {

InputDevices ReadInputDevices();

}  // namespace varn
