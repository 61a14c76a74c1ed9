// Transfers the hero to another map, and saves and restores the map of a saved game.
#pragma once
#include <optional>

#include "game/data/records.h"

namespace varn {

struct Game;
struct SavedGame;
class SaveReader;
class SaveWriter;

std::optional<MapData> ReadMapFile(Game& game, int map);  // reports the error on failure

// Carries out the pending transfer, or leaves the hero in place if the destination map can't be read. Returns true if
// the map changed, in which case its images must be loaded.
bool ChangeMap(Game& game);

// Sets up a map and its events from the map file, without moving the hero. If the file can't be read, reports the error
// and returns false: the current map is kept, or the game ends if there is none yet.
bool OpenMap(Game& game, int map);
void OpenMap(Game& game, int map, MapData file);
void PlayMapSound(Game& game);
void PreloadMapSound(Game& game, int map);  // preloads its music and ambient sound

// A save interleaves the data of tiles and events, and stores only the events' state. RestoreMap fills in the rest from
// the map file, and must be called after `game.state` has been replaced by the loaded state.
void WriteMap(SaveWriter& a, const SavedGame& saved);
void ReadMap(SaveReader& a, SavedGame& saved);
void RestoreMap(Game& game, MapData file);

}  // namespace varn
