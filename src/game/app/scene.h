// The loop of the running game's frames. Each of them: wait until its work has to begin, read the input, play, draw,
// show the picture at its moment, function keys.
#pragma once
#include "game/app/status_display.h"
#include "game/state/game.h"

namespace varn {

Outcome RunFrames(Game& game, StatusDisplay& status);  // until the game does not go on

}  // namespace varn
