// The program: finds the game, starts the library, and plays until the player leaves.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "game/state/input.h"

namespace varn {

// Plays in place of the devices: called once a frame with the game as it stands. May end it by its outcome.
using PlayerHook = std::function<InputDevices(Game&)>;

// The arguments begin with the program's own name. "-f FOLDER" names the game's data folder, seen from the program's
// folder; "Test_Of_Main" starts test play, "Use_Debug_Window" opens the debug window. The answer is the exit code: 1
// when the game could not be played, which the player has been told.
int RunGame(const std::vector<std::string>& arguments, PlayerHook player = {});

}  // namespace varn
