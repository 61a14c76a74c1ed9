// Stores a game's script variables: numbers, strings and the self variables of events.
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
    int CountCommonEvents() const { return int(commonTexts.size()); }
    EventSelf& GetEventSelf(int map, int event) { return events[map][event]; }
    int FindSelf(int map, int event, int n) const;  // returns 0 if the event has no self variables yet

    // Resizes the store to match the system database and common events. Variables that still exist keep their values.
    void Fit(const GameData& data, const Database& system);

    // All numbers are in one array, so that scripts access them uniformly: first the sets in order, then the self
    // variables of the common events.
    std::vector<int> numbers;
    std::array<int, Sets + 1> setStart{};  // index of each set in `numbers`, then of the common events
    std::vector<std::string> texts;        // the string variables
    std::vector<std::array<std::string, CommonTexts>> commonTexts;
    int savedCommonEvents = 0;  // count of the game's own events; those from ".common" files follow and aren't saved
    std::map<int, std::map<int, EventSelf>> events;  // keyed by map, then by event
    int layoutVersion = 0;  // changes whenever variables move in memory; a script is compiled for one layout
};
void Fields(SaveWriter& a, VariableStore& store);
void Fields(SaveReader& a, VariableStore& store);

}  // namespace varn
