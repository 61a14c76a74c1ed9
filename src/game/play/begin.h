// How a game begins: anew, or where a save has left it. Here stands, too, what lasts over that although its place in
// `Game` says otherwise.
#pragma once

namespace varn {

struct Game;
struct SavedGame;
struct MapData;

SavedGame NewGameState(const Game& game);

// Everything that has happened is forgotten, and the hero waits to be put on the first map.
void BeginNewGame(Game& game);

// The game goes on from a proven save. `map` is the file of its map. Not from inside of a script.
void RestoreRunningGame(Game& game, SavedGame saved, MapData map);

void ChooseFrameSkip(Game& game, int level);  // 0 to 2, also for the next start

}  // namespace varn
