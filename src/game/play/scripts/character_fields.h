// Script access to the characters on the map, and to their ten fields that have variable ids.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "game/play/map/character.h"

namespace varn {

struct Game;
struct SavedGame;
using VariableId = int;

// Returns the map event whose script is running, or -1 if there is none or the script started on another map.
int RunningEvent(const Game& game);

void ReportMissingCharacter(Game& game, int character);

// Moves a character instantly. If it is the hero, the view follows unless scrolling is locked.
void PlaceCharacter(Game& game, Character& character, int x, int y, bool halfTiles);

// These return an empty optional or false if the character is not on the map.
std::optional<int> ReadCharacterField(Game& game, SavedGame& state, int character, int field);
bool WriteCharacterField(Game& game, SavedGame& state, int character, int field, int value);
std::optional<std::string> ReadCharacterImage(SavedGame& state, int character);
bool WriteCharacterImage(SavedGame& state, int character, std::string_view image);

}  // namespace varn
