// Starts a new game or resumes a saved one. These functions also carry over the few values that persist across a
// restart or a load, even though their position in `Game` suggests otherwise.
#pragma once

namespace varn {

struct Game;
struct SavedGame;
struct MapData;

SavedGame NewGameState(const Game& game);

// Resets the game state and requests the hero's transfer to the first map.
void BeginNewGame(Game& game);

// Resumes from a validated save. `map` is the contents of its map file. Must not be called from inside a script.
void RestoreRunningGame(Game& game, SavedGame saved, MapData map);

void SetFrameSkip(Game& game, int level);  // 0 to 2; also stored in the player's settings

}  // namespace varn
