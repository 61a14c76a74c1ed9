// The way to the title: what the game's files hold is read again, and a new game begins.
#pragma once

namespace varn {

struct Game;
class LoadingScreen;

// Applies the game's smoothing setting to enlarged pictures and to the scaling of the window.
void ApplySmoothing(Game& game);

// False when the data can't be played any more, which the player has been told. The first title finds the data read and
// the loading screen open.
bool StartTitle(Game& game, LoadingScreen& loading, bool first);

}  // namespace varn
