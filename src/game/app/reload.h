// Reloads a game's data while it is running.
#pragma once

namespace varn {

struct Game;

// Reloads the current map, tilesets, common events and databases in test play, to pick up the author's latest changes.
// Keeps the variables, the hero and the changeable database.
void ReloadGameData(Game& game);
void DrawReloadNotice(const Game& game);  // lists what was reloaded; drawn over each frame for two seconds

}  // namespace varn
