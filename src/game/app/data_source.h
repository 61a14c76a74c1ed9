// Locates and loads a game's data, which can be a folder, a single archive that replaces the folder ("Data.varn" for
// "Data/"), or a folder that contains archives.
#pragma once
#include <string>
#include <string_view>

namespace varn {

struct GameData;

inline constexpr std::string_view ArchiveExtension = ".varn";

// The key for encrypted archives (docs/packing.md) and the file that holds it. Scripts can't access the file.
struct ArchiveKey {
    std::string file, text;  // `text` is empty if the file is missing or unreadable
};
// Reads the key from `keyFile` or, if that is empty, from the ".key" file next to the data folder.
ArchiveKey ReadArchiveKey(const std::string& folder, const std::string& keyFile);

// Returns the reason why the data in this folder can't be used, in the player's language, or "" if it can be.
std::string FindDataError(const std::string& folder, const ArchiveKey& key = {});

// Makes archives act as folders from now on. Only the data folder's archive and archives inside the game are allowed.
void UseArchives(const std::string& folder, const ArchiveKey& key);

// These load the data that the whole game needs, and report missing or corrupt files to the player. They return false
// if the game can't be played.
bool ReadBasicInfo(GameData& data);  // "Game.dat", from "BasicData" or the game folder; uses defaults if it is missing
bool ReadDataFiles(GameData& data);  // databases, common events and tilesets; only the tilesets are optional

void PreloadArchives(const std::string& folder);  // preloads in the background, if there is plenty of free memory

}  // namespace varn
