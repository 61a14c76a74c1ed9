// The characters of the map as scripts name them, and the ten fields that variable ids reach.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "game/play/map/character.h"

namespace varn {

struct Game;
struct SavedGame;
using VariableId = int;

// The map event whose script runs now; -1 when there is none, or when it stayed behind on another map.
int RunningEvent(const Game& game);

void ReportMissingCharacter(Game& game, int character);

// At once, and the view goes with the hero.
void PutCharacter(Game& game, Character& character, int x, int y, bool halfTiles);

// Nothing or false when that character is not on the map.
std::optional<int> ReadCharacterField(Game& game, SavedGame& state, int character, int field);
bool WriteCharacterField(Game& game, SavedGame& state, int character, int field, int value);
std::optional<std::string> ReadCharacterImage(SavedGame& state, int character);
bool WriteCharacterImage(SavedGame& state, int character, std::string_view image);

}  // namespace varn
