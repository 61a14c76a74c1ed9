// The texts that scripts keep have a limit together: in variables, in databases, in pictures, in common events that
// wait for their turn, and in saves that were asked for single variables.
#pragma once
#include <cstddef>

namespace varn {

struct Game;

// Asked before texts of so many bytes are kept. False, and told to the player, when there is no room for them.
bool FindRoomForText(Game& game, size_t bytes);

}  // namespace varn
