// Loads a game's data again while it runs.
#pragma once

namespace varn {

struct Game;

// Test play: maps, tilesets, common events and databases as the author has just saved them. Variables, the hero and the
// changeable database stay.
void ReloadGameData(Game& game);
void DrawReloadNotice(const Game& game);  // over one frame: what was read again; for two seconds

}  // namespace varn
