// All that the scripts of a game remember: numbers, texts, and the numbers of their own that events have.
#pragma once
#include <array>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "game/data/mix.h"
#include "game/data/serialization.h"
#include "game/data/variable_ids.h"

namespace varn {

struct Database;
struct GameData;

struct VariableStore {
    static constexpr int Sets = 10;  // the normal variables and nine spare sets
    using EventSelf = std::array<int, EventSelfNumbers>;

    GameRandom random;

    int SetSize(int set) const { return setStart[size_t(set) + 1] - setStart[size_t(set)]; }
    size_t CommonStart(int event) const { return size_t(setStart[Sets]) + size_t(event) * CommonSelfNumbers; }
    int CommonEvents() const { return int(commonTexts.size()); }
    EventSelf& OfEvent(int map, int event) { return events[map][event]; }
    int FindSelf(int map, int event, int n) const;  // 0 when the event has none

    // Takes the sizes that the databases and common events ask for. What has a place in both keeps its value.
    void Fit(const GameData& data, const Database& system);

    // One block, so that a script reaches every number in the same way: the sets one behind another, then the self
    // variables of the common events.
    std::vector<int> numbers;
    std::array<int, Sets + 1> setStart{};  // of each set in `numbers`; the last one: of the common events
    std::vector<std::string> texts;        // the string variables
    std::vector<std::array<std::string, CommonTexts>> commonTexts;
    int savedCommonEvents = 0;  // the game's own; those from ".common" files stand behind them and begin anew
    std::map<int, std::map<int, EventSelf>> events;  // by map and event
    int layout = 0;                                  // changes whenever places move; scripts are compiled for one
};
void Fields(SaveWriter& a, VariableStore& store);
void Fields(SaveReader& a, VariableStore& store);

}  // namespace varn
