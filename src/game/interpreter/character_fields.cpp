#include "interpreter/character_fields.h"

namespace varn {
std::optional<int> ReadCharacterField(Game&, Game_SaveSnapshot&, int, int) { return {}; }
bool WriteCharacterField(Game&, Game_SaveSnapshot&, int, int, int) { return false; }
std::optional<std::string> ReadCharacterImage(Game&, Game_SaveSnapshot&, int) { return {}; }
bool WriteCharacterImage(Game&, Game_SaveSnapshot&, int, std::string_view) { return false; }
void AskForRefresh(Game&) {}
int CurrentMapId(const Game&) { return 0; }
}  // namespace varn
