// The sample game's data, which the generator saves through game/data.
#pragma once
#include <string>
#include <vector>

#include "game/data/game_data.h"

namespace sample {

// Indices shared by several source files.
namespace map {
enum { Village, House, Pier };
}
namespace item {
enum { LampOil, Shell, SilverKey };
}
namespace sound {
enum { Confirm, Move, Cancel, Door, Chest, Cat };
}
constexpr int MistFog = 1, WaveWipe = 0;

varn::TileSet MakeTileSet();
varn::MapData MakeMap(int number);  // includes its events

std::vector<std::shared_ptr<const varn::MapEvent>> MakeVillageEvents();
std::vector<std::shared_ptr<const varn::MapEvent>> MakeHouseEvents();
std::vector<std::shared_ptr<const varn::MapEvent>> MakePierEvents();
varn::CommonEventList MakeCommonEvents();

varn::BasicInfo MakeBasicInfo();
varn::Database MakeUserDatabase();
varn::Database MakeChangeableDatabase();
varn::Database MakeSystemDatabase();

}  // namespace sample
