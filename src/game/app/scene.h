// The loop of the running game's frames. Each of them: wait for its time, show what was drawn, read the input, play,
// draw, function keys.
#pragma once
#include "app/status_display.h"
#include "state/game.h"

namespace varn {

Outcome RunFrames(Game& game, StatusDisplay& status);  // until the game does not go on

}  // namespace varn
