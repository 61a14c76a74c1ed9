// The main loop. In each frame it waits for the frame's start time, polls input, updates the game, draws, presents the
// frame on schedule and handles the function keys.
#pragma once
#include "game/app/status_display.h"
#include "game/state/game.h"

namespace varn {

Outcome RunFrames(Game& game, StatusDisplay& status);  // runs until the game quits or returns to the title screen

}  // namespace varn
