// All that the files of a game hold, and the functions that read it. While the game is played only scripts change it,
// when they write to the user or the system database.
#pragma once
#include <array>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "data/basic_info.h"
#include "data/data_rules.h"
#include "data/database.h"
#include "data/name_index.h"
#include "data/records.h"
#include "platform/result.h"

namespace varn {

struct GameData {
    std::string folder;  // the data folder, with "/" at its end
    BasicInfoData basic;
    DataRules rules = DataRules(basic);
    Database userDB, sysDB;  // the changeable database is part of the running game and saved with it
    std::array<std::shared_ptr<const Database>, 3> loaded;  // as the files hold them, by Database::Kind
    CommonEventList commonEvents;
    NameIndex commonEventNames;
    std::map<std::string, int> commonEventFiles;  // ".common" files read while the game runs, with their ids: the last
    TileSetList tileSets;
};

// The database of a kind; the changeable one belongs to the running game or to a save. Null: there is no such kind.
template <class Data, class Changeable>  // both const or neither
Changeable* FindDatabase(Data& data, Changeable* changeable, int kind) {
    switch (kind) {
        case Database::User: return &data.userDB;
        case Database::Changeable: return changeable;
        case Database::System: return &data.sysDB;
        default: return nullptr;
    }
}

// Each of these reads its files whole and checks them before anything changes: after a failure the old contents stand.
platform::Result<> LoadBasicInfo(GameData& data, std::string_view path);  // system texts take its language
// Into `loaded` only. The changeable one can keep what it has.
platform::Result<> ReadDatabases(GameData& data, bool keepChangeable);
// The same, and what scripts have written to the other two is forgotten.
platform::Result<> LoadDatabases(GameData& data, bool keepChangeable);
platform::Result<> LoadCommonEvents(GameData& data);
platform::Result<> LoadTileSets(GameData& data);  // there is always one, if only an empty one

// The id of the event in a ".common" file, which joins the common events at the first call; a fault also when there is
// no id left.
platform::Result<int> LoadCommonEventFile(GameData& data, std::string_view path);

std::shared_ptr<const TileSet> GetTileSet(const GameData& data, int number);  // an empty one when missing: reported

platform::Result<MapData> LoadMap(const GameData& data, std::string_view path);
platform::Result<std::vector<MapPlace>> LoadMapTree(const GameData& data);  // for editors; the game itself needs none

int FindCommonEvent(const GameData& data, std::string_view name);  // the last one of that name, -1 when there is none

}  // namespace varn
