// The contents of a game's data files, and the functions that load them. Playing never changes this data, except that
// scripts can load additional common events.
#pragma once
#include <array>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "game/data/basic_info.h"
#include "game/data/data_rules.h"
#include "game/data/database.h"
#include "game/data/name_index.h"
#include "game/data/records.h"
#include "platform/result.h"

namespace varn {

struct GameData {
    std::string folder;  // the data folder; ends with "/"
    BasicInfo basic;
    DataRules rules = DataRules(basic);
    std::array<std::shared_ptr<const Database>, 3> databases;  // indexed by Database::Kind
    CommonEventList commonEvents;
    NameIndex commonEventNames;
    std::map<std::string, int> commonEventFiles;  // ids of events appended at run time, by library::FileKey
    TileSetList tileSets;
};

// Each load function reads and validates its files completely before changing `data`, so a failure keeps the old
// contents.
platform::Result<> LoadBasicInfo(GameData& data, std::string_view path);        // also selects the message language
platform::Result<> LoadDatabases(GameData& data, bool keepChangeable = false);  // can skip the changeable database
bool SaveDatabase(std::string_view path, const Database& database);  // for game generators; `path` has no extension
platform::Result<> LoadCommonEvents(GameData& data);
platform::Result<> LoadTileSets(GameData& data);  // adds an empty tileset if there is none, even on failure

// Returns the id of the event in a ".common" file. The first call loads it and appends it to the common events, where
// it runs only when called. Also fails if no ids are left.
platform::Result<int> LoadCommonEventFile(GameData& data, std::string_view path);

// Returns a tileset. If it doesn't exist, reports an error and returns an empty one.
std::shared_ptr<const TileSet> GetTileSet(const GameData& data, int number);

platform::Result<MapData> LoadMap(const GameData& data, std::string_view path);
platform::Result<std::vector<MapTreeNode>> LoadMapTree(const GameData& data);  // for editors; the game doesn't use it

int FindCommonEvent(const GameData& data, std::string_view name);  // returns the last one with this name, or -1

}  // namespace varn
