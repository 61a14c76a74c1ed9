// Runs scripts, the command lists of events. Three kinds of interpreters share this record: the main one, which stops
// the hero while it runs, one in each parallel map event, and one in each parallel common event.
//
// A script is compiled once and never changes; a running one keeps the list it began with, whatever is reloaded around
// it. An interpreter holds plain values and may be copied; a copy that never runs costs nothing.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "data/records.h"
#include "state/script_place.h"
#include "state/variable_store.h"

namespace varn {

struct Game;
struct Event;
struct Script;  // a compiled command list

struct Interpreter {
    // A list that runs: the script itself, then each event that it has called.
    struct Call {
        std::shared_ptr<const Script> script;
        int position = 0;        // of the next step in the compiled script
        int mapId = -1;          // where the script began
        int eventId = -1;        // "this event"; a called common event has that of its caller
        int commonEventId = -1;  // -1: a page of a map event
        VariableId result = 0;   // of the caller: takes what the list returns
        int firstLoop = 0;       // its part of `loops`
    };
    struct Loop {
        int left = 0;  // passes after this one; below 0: endless
        int pass = 0;  // counts from 0
    };
    struct Wait {
        int kind = -1;   // a WaitFor, -1: the script goes on
        int frames = 0;  // left, in 60ths of a second
        int a = 0, b = 0;
    };

    std::vector<Call> calls;  // empty when idle
    std::vector<Loop> loops;  // of each call one for every indent that has loops
    Wait wait;
    int heldMessage = 0;  // request of a message that stays open for this script's choices
    int textInput = -1;   // the text field that the script has open
    int lastFound = -1;   // of the search for a pressed key
    bool main = false;
    int startedEvent = -1;  // the map event whose script the main interpreter runs
    int cursor = -1;        // the last one looked at of the events that may start

    bool Running() const { return !calls.empty(); }
    ScriptLocation Location() const;  // of the command that runs or ran last

    // Ends the script; its open windows and text field close.
    void Clear(Game& game);
    // Begins a script. `event` is the map event that runs it, `commonEvent` the common event whose list it is, or -1.
    void Start(Game& game, const CommandList& commands, int map, int event, int commonEvent = -1);
    // Goes on until a command waits or the script ends. The main interpreter then looks for the next event to start.
    void RunFrame(Game& game);
    void UpdateTextInputColors(Game& game);  // draws the open text field

    // The main interpreter's search, at most once a frame for each event that may start.
    int CountStarts(const Game& game) const;
    bool StartNext(Game& game, int& left);      // a reserved common event, else the next one whose turn it is
    bool StartEvent(Game& game, Event& event);  // when it was asked for
    void EndEvent(Game& game);                  // the started map event goes back to how it stood

    // For commands. A call runs when the command is over; false, and reported, beyond 500 levels.
    bool CallCommonEvent(Game& game, int commonEvent, VariableId result);
    bool CallPage(Game& game, const CommandList& commands, int event);
    void EndCall(Game& game, int number, std::string_view text);  // the caller's result takes one of the two
};

// The calls of a running script, the innermost one last: "<Ev3 ｺﾓﾝ7 12行>". For error reports and debug pages.
std::vector<std::string> DescribeCalls(const Interpreter& interpreter);
}  // namespace varn
