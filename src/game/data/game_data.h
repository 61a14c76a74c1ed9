// All that the files of a game hold, and the functions that read it. Nothing here changes while the game is played,
// except the user and system database, which scripts may write to.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "data/basic_info.h"
#include "data/database.h"
#include "data/records.h"

namespace varn {

struct GameData {
    std::string folder;  // the data folder, with "/" at its end
    BasicInfoData basic;
    Database userDB, sysDB;
    Database varDB;  // the changeable database as a new game begins with it; the running one is saved with the game
    CommonEventList commonEvents;
    std::map<std::string, int> commonEventFiles;  // ".common" files read while the game runs, with their ids
    std::vector<std::shared_ptr<const TileSet>> tileSets;
};

// Each of these reads its files whole and checks them before anything changes. 0: done. -1: the old contents stand,
// and what is wrong has been shown.
int LoadDatabases(GameData& data, bool keepChangeable);
int LoadCommonEvents(GameData& data);
int LoadTileSets(GameData& data);

// The id of the event in a ".common" file, which joins the common events at the first call; -1 when it can't be read.
int LoadCommonEventFile(GameData& data, std::string_view path);

int FindCommonEvent(const GameData& data, std::string_view name);  // the last one of that name, -1 when there is none

}  // namespace varn
