// Where a game's data lie: in a folder, in one archive that stands for it ("Data.varn" for "Data/"), or in a folder
// with archives in it.
#pragma once
#include <string>
#include <string_view>

namespace varn {

struct GameData;

inline constexpr std::string_view ArchiveExtension = ".varn";

// Archives under a key (docs/packing.md) are opened with the text in this file. Scripts don't get at it.
struct ArchiveKey {
    std::string file, text;  // no text: there is no such file
};
ArchiveKey ReadArchiveKey(const std::string& folder, const std::string& keyFile);  // without a file: beside the data

// Why the data of this folder can't be played, in the player's language; empty when they can.
std::string FindDataFault(const std::string& folder, const ArchiveKey& key = {});

// From now on archives stand for their folders: that of the data folder, and those that lie in the game.
void UseArchives(const std::string& folder, const ArchiveKey& key);

// These read what the whole game needs and tell the player what is missing or damaged. False: it can't be played.
bool ReadBasicInfo(GameData& data);  // "Game.dat", also from beside the program; without one, defaults
bool ReadDataFiles(GameData& data);  // databases, common events and tilesets; without the last, an empty one

void LoadArchivesAhead(const std::string& folder);  // into memory, in the background, as far as there is plenty

}  // namespace varn
