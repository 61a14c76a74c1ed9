// The hero comes to another map, or the game goes on where a save has left it.
#pragma once
#include <optional>

#include "game/data/records.h"

namespace varn {

struct Game;
struct SavedGame;
class SaveReader;
class SaveWriter;

std::optional<MapData> ReadMapFile(Game& game, int map);  // what is wrong with it has been shown

// Brings the hero to the pending target, or leaves him where he is when that map can't be read. True: it is another
// map, whose images must be loaded.
bool ChangeMap(Game& game);

// The map as its file has it, with its events, and without the hero's step onto it. False: its file can't be read,
// which has been shown; the map before stays, and a game that has none yet ends.
bool OpenMap(Game& game, int map);
void OpenMap(Game& game, int map, MapData file);
void PlayMapSound(Game& game);
void ExpectMapSound(Game& game, int map);  // preloads its music and ambient sound

// In a save the tiles and the people lie among each other. It has only the state of the events: the rest comes from the
// map's file, when `game.state` is the loaded one.
void WriteMap(SaveWriter& a, const SavedGame& saved);
void ReadMap(SaveReader& a, SavedGame& saved);
void RestoreMap(Game& game, MapData file);

}  // namespace varn
