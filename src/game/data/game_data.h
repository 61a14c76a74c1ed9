// All that the files of a game hold, and the functions that read it. Playing changes none of it, but that scripts may
// read more common events.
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
    std::string folder;  // the data folder, with "/" at its end
    BasicInfo basic;
    DataRules rules = DataRules(basic);
    std::array<std::shared_ptr<const Database>, 3> databases;  // by Database::Kind
    CommonEventList commonEvents;
    NameIndex commonEventNames;
    std::map<std::string, int> commonEventFiles;  // ids of the last ones, read while the game runs; by library::FileKey
    TileSetList tileSets;
};

// Each of these reads its files whole and checks them before anything changes: after a failure the old contents stand.
platform::Result<> LoadBasicInfo(GameData& data, std::string_view path);        // system texts take its language
platform::Result<> LoadDatabases(GameData& data, bool keepChangeable = false);  // the changeable one as it was
bool SaveDatabase(std::string_view path, const Database& database);             // for what makes games; no ending
platform::Result<> LoadCommonEvents(GameData& data);
platform::Result<> LoadTileSets(GameData& data);  // there is always one, if only an empty one

// The id of the event in a ".common" file, which joins the common events at the first call and only runs when called; a
// fault also when there is no id left.
platform::Result<int> LoadCommonEventFile(GameData& data, std::string_view path);

std::shared_ptr<const TileSet> GetTileSet(const GameData& data, int number);  // an empty one when missing: reported

platform::Result<MapData> LoadMap(const GameData& data, std::string_view path);
platform::Result<std::vector<MapPlace>> LoadMapTree(const GameData& data);  // for editors; the game itself needs none

int FindCommonEvent(const GameData& data, std::string_view name);  // the last one of that name, -1 when there is none

}  // namespace varn
