// The running game's script state, except for the interpreters of parallel map events: the other interpreters, the
// compiled scripts, test-play watches and a record of which errors have been reported.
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

// The arguments of a call to a common event.
struct CallArguments {
    int commonEvent = -1;
    std::vector<int> numbers;        // stored in self variables 0 to 4; there may be fewer
    std::vector<std::string> texts;  // stored in self variables 5 to 9

    void Store(Game& game) const;
};

struct Scripts {
    Scripts() = default;
    Scripts(const Scripts&) = delete;
    ~Scripts();  // closes any open text fields

    Interpreter main = {.main = true};          // stops the hero while it runs
    std::vector<ParallelCommonEvent> parallel;  // these keep running when the hero moves to another map
    const Interpreter* running = nullptr;       // the interpreter now running; null between scripts

    const Interpreter::Call* RunningCall() const {
        return running && running->Running() ? &running->calls.back() : nullptr;
    }

    std::shared_ptr<const CommonScripts> commonScripts = std::make_shared<CommonScripts>();  // always up to date
    std::vector<int> automatic;  // common events that start automatically and stop the hero
    std::unordered_map<const void*, std::shared_ptr<const Script>> pages;  // map event scripts, keyed by command list
    size_t pageLimit = 64;                                                 // unused pages are evicted at this size

    int lastLayoutVersion = 0;  // of the variable store; increases when its variables may have moved
    std::vector<int> watchedVariables, watchedPictures;
    std::unordered_set<const void*> reportedSlow;  // command lists
    int64_t lastPumpMs = 0;                        // when window events were last processed
    std::deque<CallArguments> reserved;  // queued common events; the main interpreter runs them once it is idle
    std::vector<int> reservedStarted;    // queued events started in this frame; each may start only once

    std::vector<int> textFields;  // text fields that scripts have open
    int lastTextField = -1;       // the most recently opened one
    bool reportedOffMap = false;  // a query for a position outside the map has been reported
    int reportedCell = 0;  // id of a missing database cell that was just reported, so the next read doesn't report it

    size_t textBudget = 0;            // bytes that can be stored before all strings must be counted again
    std::vector<int> scratch;         // temporary values of the running command
    std::string leftText, rightText;  // buffers for the running command's strings
};

// Returns the compiled script for a command list, compiling it if necessary. Compile errors are reported in test play.
std::shared_ptr<const Script> FindScript(Game& game, const CommandList& commands, const ScriptLocation& location);

// Allocates the common events' self variables and compiles their scripts, so that starting one needs no further work.
// Call this whenever the common events are loaded. Compile errors are reported in test play.
void CompileCommonEvents(Game& game);

// Ends the main script, discards queued common events and restarts the parallel common events.
void RestartScripts(Game& game);

}  // namespace varn
