// One frame of the running game, and its picture: the map with its characters, windows, pictures, screen effects.
#pragma once
#include "game/state/game.h"

namespace varn {

Outcome PlayFrame(Game& game);   // its input has been read
bool DrawFrame(Game& game);      // false: the last picture stays
void LeaveOutFrame(Game& game);  // in place of DrawFrame where nobody sees it; scripts don't notice

}  // namespace varn
