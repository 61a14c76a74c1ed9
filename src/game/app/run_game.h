// The application: finds the game, starts the library and runs the game until the player quits.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "game/state/input.h"

namespace varn {

// Replaces the input devices. Called once per frame with the current game, which it can end by setting the outcome.
using PlayerHook = std::function<InputDevices(Game&)>;

// Runs the game. The first argument is the program name. "-f FOLDER" selects the data folder, relative to the game
// folder; "--key-file FILE" selects the archive key; "Test_Of_Main" starts test play; "Use_Debug_Window" opens the
// debug window. Returns the exit code, which is 1 if the game can't be played; the reason is shown to the player.
int RunGame(const std::vector<std::string>& arguments, PlayerHook player = {});

}  // namespace varn
