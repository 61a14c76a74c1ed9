// All that the scripts of a game remember: numbers, texts, and the numbers of their own that events have. One number,
// a VariableId, names every operand of a command: docs/variables.md lists the ranges.
#pragma once
#include <array>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "data/archive.h"
#include "data/mix.h"

namespace varn {

struct Game;
struct GameData;
struct Game_SaveSnapshot;

// Below 1000000 the number itself, else where a value lies: a variable, a system variable, a field of a character, a
// database cell.
using VariableId = int;

struct Game_VariableStore {
    static constexpr int Sets = 10;                 // the normal variables and nine spare sets
    static constexpr int EventNumbers = 10;         // self variables of a map event
    static constexpr int CommonNumbers = 100;       // self variables of a common event ...
    static constexpr int FirstText = 5, Texts = 5;  // ... of which these hold texts
    using EventSelf = std::array<int, EventNumbers>;

    GameRandom random;
    int selfVariableMapId = -1;  // the map whose events the ids from 1000000 on mean

    // Reading and writing by id. A place that does not exist, or holds the other kind, is reported to the player; it
    // reads as 0 or "", and a write changes nothing.
    static int GetInt(Game& game, VariableId id);
    static std::string GetString(Game& game, VariableId id);  // "<<ERROR>>" for a number
    static void SetInt(Game& game, VariableId id, int value);
    static void SetString(Game& game, VariableId id, std::string_view text);

    // Self variable n of an event of any map, as "\self[n]" names it; without an event it is reported and 0.
    static int GetSelf(Game& game, int map, int event, int n);

    // The same in a saved game.
    static int GetInt(Game& game, Game_SaveSnapshot& saved, VariableId id);
    static std::string GetString(Game& game, Game_SaveSnapshot& saved, VariableId id);
    static void SetInt(Game& game, Game_SaveSnapshot& saved, VariableId id, int value);
    static void SetString(Game& game, Game_SaveSnapshot& saved, VariableId id, std::string_view text);

    // Writes system variable n with all that the value stands for: a window moves, music changes its volume.
    static void WriteSystemVariable(Game& game, int n, int value);

    int SetSize(int set) const { return setStart[size_t(set) + 1] - setStart[size_t(set)]; }
    size_t CommonStart(int event) const { return size_t(setStart[Sets]) + size_t(event) * CommonNumbers; }
    int CommonEvents() const { return int(commonTexts.size()); }
    EventSelf& OfEvent(int map, int event) { return events[map][event]; }
    int FindSelf(int map, int event, int n) const;  // 0 when the event has none

    // Takes the sizes that the databases and common events ask for. What has a place in both keeps its value.
    void Fit(const GameData& data);

    // One block, so that a script reaches every number in the same way: the sets one behind another, then the self
    // variables of the common events.
    std::vector<int> numbers;
    std::array<int, Sets + 1> setStart{};  // of each set in `numbers`; the last one: of the common events
    std::vector<std::string> texts;        // the string variables
    std::vector<std::array<std::string, Texts>> commonTexts;
    int savedCommonEvents = 0;  // the game's own; those from ".common" files stand behind them and begin anew
    std::map<int, std::map<int, EventSelf>> events;  // by map and event
    int layout = 0;                                  // changes whenever places move; scripts are compiled for one
};
void Fields(SaveWriter& a, Game_VariableStore& store);
void Fields(SaveReader& a, Game_VariableStore& store);

bool HoldsText(Game& game, VariableId id);  // the place takes a text, not a number

// After every load of the common events: gives them their self variables and compiles their lists, so that nothing is
// left to do when they start. In test play it reports what is wrong in them.
void CompileCommonEvents(Game& game);

}  // namespace varn
