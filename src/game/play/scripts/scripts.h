// All scripts of the running game but those of map events: who runs, the compiled lists, what test play watches, what
// has been reported.
#pragma once
#include <deque>
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "game/data/records.h"
#include "game/play/scripts/interpreter.h"
#include "game/play/scripts/parallel.h"

namespace varn {

struct Game;
struct Script;

// What a call hands over to a common event.
struct CallArguments {
    int commonEvent = -1;
    std::vector<int> numbers;        // into self variables 0 to 4, as many as there are
    std::vector<std::string> texts;  // into 5 to 9

    void Give(Game& game) const;
};

struct Scripts {
    Scripts() = default;
    Scripts(const Scripts&) = delete;
    ~Scripts();  // the text fields that are open close

    Interpreter main = {.main = true};          // stops the hero while it runs
    std::vector<ParallelCommonEvent> parallel;  // they go on when the hero changes the map
    const Interpreter* running = nullptr;       // that runs now; null between the scripts

    const Interpreter::Call* RunningCall() const {
        return running && running->Running() ? &running->calls.back() : nullptr;
    }

    std::shared_ptr<const CommonScripts> common = std::make_shared<CommonScripts>();  // always up to date
    std::vector<int> automatic;  // common events that start by themselves and stop the hero
    std::unordered_map<const void*, std::shared_ptr<const Script>> pages;  // of map events, by their command list
    size_t pagesKept = 64;                                                 // more than these: unused ones are dropped

    int lastLayout = 0;  // given to the variable store when its places move
    std::vector<int> watchedVariables, watchedPictures;
    std::unordered_set<const void*> slow;  // lists that were told to take too long
    int64_t answeredMs = 0;                // when the window was last looked after
    std::deque<CallArguments> reserved;    // common events that the main interpreter runs as soon as it is idle
    std::vector<int> reservedRan;          // those of them that began in this frame; each may do so once

    std::vector<int> textFields;  // that scripts have open
    int lastTextField = -1;       // of them, the one that was opened last
    bool reportedOffMap = false;  // a question about a place beyond the map
    int reportedCell = 0;  // id of a missing database cell that was just reported: the next read of it keeps silent

    size_t textBudget = 0;            // bytes that texts may still take before all of them are counted again
    std::vector<int> scratch;         // numbers that the running command has read beforehand
    std::string leftText, rightText;  // where the running command builds its texts
};

// The compiled form of a list. What is wrong in it is reported in test play when it is compiled.
std::shared_ptr<const Script> FindScript(Game& game, const CommandList& commands, const ScriptLocation& location);

// After every load of the common events: gives them their self variables and compiles their lists, so that nothing is
// left to do when they start. In test play it reports what is wrong in them.
void CompileCommonEvents(Game& game);

// The main script ends, and the parallel common events begin anew.
void RestartScripts(Game& game);

}  // namespace varn
