// How a game begins: anew from the title, or where a save has left it.
#pragma once

namespace varn {

struct Game;
struct SavedGame;
struct MapData;
class LoadingScreen;

SavedGame NewGameState(const Game& game);
void ChooseFrameSkip(Game& game, int level);  // 0 to 2, also for the next start

// Everything that has happened is forgotten, the data are read again, and the hero waits to be put on the first map.
// False when the data can't be played any more, which the player has been told. The first title finds the data read and
// the loading screen open.
bool StartTitle(Game& game, LoadingScreen& loading, bool first);

// The game goes on from a proven save. `map` is the file of its map. Not from inside of a script.
void RestoreRunningGame(Game& game, SavedGame saved, MapData map);

}  // namespace varn
