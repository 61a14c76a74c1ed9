// Updates and draws one frame of the running game: the map and its characters, windows, pictures and screen effects.
#pragma once
#include "game/state/game.h"

namespace varn {

Outcome PlayFrame(Game& game);  // the frame's input must already have been read
bool DrawFrame(Game& game);     // returns false if the previous frame stays on screen
// Replaces DrawFrame for a frame that won't be shown. Scripts can't detect the difference.
void SkipFrame(Game& game);

}  // namespace varn
