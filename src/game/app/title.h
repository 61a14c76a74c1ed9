// Starts the title screen: reloads the game's data files and begins a new game.
#pragma once

namespace varn {

struct Game;
class LoadingScreen;

// Applies the game's smoothing setting to enlarged pictures and to the scaling of the window.
void ApplySmoothing(Game& game);

// Returns false, after telling the player why, if the data can no longer be used. If `first` is true, the data must
// already be loaded and the loading screen open.
bool StartTitle(Game& game, LoadingScreen& loading, bool first);

}  // namespace varn
