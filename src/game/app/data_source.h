// Where a game's data lie: in a folder, in one archive that stands for it ("Data.varn" for "Data/"), or in a folder
// with archives in it.
#pragma once
#include <string>
#include <string_view>

namespace varn {

struct GameData;

inline constexpr std::string_view ArchiveExtension = ".varn";

// Why the data of this folder can't be played, in the player's language; empty when they can.
std::string FindDataFault(const std::string& folder);

// "Game.dat" may also lie beside the program. Without one every setting has its default. False: it is damaged.
bool ReadBasicInfo(GameData& data);
// All else that the whole game needs; without tilesets it has empty ones. False: it can't be played.
bool ReadDataFiles(GameData& data);
// What these find missing or damaged, the player has been told.

void LoadArchivesAhead(const std::string& folder);  // into memory, in the background, as far as there is plenty

}  // namespace varn
