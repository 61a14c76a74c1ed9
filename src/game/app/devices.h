// Keyboard, pad 1 and mouse, as the player holds them now.
#pragma once
#include "game/state/input.h"

namespace varn {

InputDevices ReadInputDevices();

}  // namespace varn
