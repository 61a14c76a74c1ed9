// The characters of the map as scripts name them, and the ten fields that variable ids reach.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace varn {

struct Game;
struct Game_SaveSnapshot;

constexpr int ThisEvent = -1, Hero = -2, FirstFollower = -3, LastFollower = -7;
constexpr int CharacterImageField = 7;  // a text, the other nine are numbers

// Nothing or false when that character is not on the map.
std::optional<int> ReadCharacterField(Game& game, Game_SaveSnapshot& state, int character, int field);
bool WriteCharacterField(Game& game, Game_SaveSnapshot& state, int character, int field, int value);
std::optional<std::string> ReadCharacterImage(Game& game, Game_SaveSnapshot& state, int character);
bool WriteCharacterImage(Game& game, Game_SaveSnapshot& state, int character, std::string_view image);

int CurrentMapId(const Game& game);

// Pages and parallel events look at their conditions again before the next frame's scripts.
void AskForRefresh(Game& game);

}  // namespace varn
