// Runs scripts, the command lists of events. Three kinds of interpreters share this record: the main one, which stops
// the hero while it runs, one in each parallel map event, and one in each parallel common event.
//
// A script is compiled once and never changes; a running one keeps the list it began with, whatever is reloaded around
// it. An interpreter holds plain values and may be copied; a copy that never runs costs nothing.
#pragma once
#include <cstdint>
#include <limits>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "game/data/records.h"
#include "game/play/scripts/script.h"
#include "game/state/script_location.h"

namespace varn {

struct Event;
struct Game;

// What a script waits for. `a` and `b` of its Wait belong to it. The things of `WaitUntil` come first, in its order.
enum class WaitFor : int {
    Nothing = -1,
    Route,     // of character a, Keep: of all
    Pictures,  // a to b, both Keep: all
    Scroll,
    ScreenColor,  // part a, Keep: tone and flash
    Transition,
    SoundEffects,  // with tag a, Keep: all
    Windows,       // messages and choices
    Download,
    Movie,  // of picture a
    MusicFade,
    Zoom,
    Things,  // so many

    Frames,
    Message,     // request a
    Choice,      // request a; variable b takes the case
    Input,       // buttons a; variable b takes what was pressed
    TextInput,   // variable a takes the text
    Transfer,    // until more than b are done; a 1: until the transition is over, too
    FailedLoad,  // of a saved game: a load that works ends all scripts; variable a becomes 0
};

struct Interpreter {
    // A list that runs: the script itself, then each event that it has called.
    struct Call {
        const Script* script = nullptr;
        std::shared_ptr<const Script> own;  // the script, unless the interpreter's `common` keeps it
        const Step* next = nullptr;         // step of the script
        int mapId = -1;                     // where the script began
        int eventId = -1;                   // "this event"; a called common event has that of its caller
        VariableId result = 0;              // of the caller: takes what the list returns
        int firstLoop = 0;                  // its part of `loops`

        ScriptLocation Location() const;  // of the command that runs or ran last
    };
    struct Loop {
        static constexpr int64_t Endless = std::numeric_limits<int64_t>::max();
        int64_t left = 0;  // passes after this one
        int pass = 0;      // counts from 0
    };
    struct Wait {
        WaitFor what = WaitFor::Nothing;
        int frames = 0;  // left, in 60ths of a second
        int a = 0, b = 0;
    };

    std::vector<Call> calls;                      // empty when idle
    std::vector<Loop> loops;                      // of each call one for every indent that has loops
    std::shared_ptr<const CommonScripts> common;  // keeps the lists that calls borrow from it
    Wait wait;
    int heldMessage = 0;  // request of a message that stays open for this script's choices
    int heldScreen = 0;   // request of this script's last HoldScreen; 0 means none
    int textInput = -1;   // the text field that the script has open
    bool main = false;
    int startedEvent = -1;  // the map event whose script the main interpreter runs
    int lastAsked = -1;     // of the events that may start: the search goes on behind it

    bool Running() const { return !calls.empty(); }
    ScriptLocation Location() const { return calls.empty() ? ScriptLocation() : calls.back().Location(); }

    // Ends the script and closes its windows and text field. If it had commands left, releases a screen that it holds.
    void Clear(Game& game);
    // Begins a script. `event` is the map event that runs it, `commonEvent` the common event whose list it is, or -1.
    void Start(Game& game, const CommandList& commands, int map, int event, int commonEvent = -1);
    // Goes on until a command waits or the script ends. The main interpreter then looks for the next event to start.
    void RunFrame(Game& game);
    void DrawTextField(Game& game) const;  // the one that is open

    // The main interpreter's search, at most once a frame for each event that may start.
    int CountStarts(const Game& game) const;
    bool StartNext(Game& game, int& left);      // a reserved common event, else the next one whose turn it is
    bool StartEvent(Game& game, Event& event);  // when it was asked for
    void EndEvent(Game& game);                  // the started map event goes back to how it stood

    // For commands. A call runs when the command is over; false, and reported, beyond 500 levels.
    bool CallCommonEvent(Game& game, int commonEvent, VariableId result);
    bool CallPage(Game& game, const CommandList& commands, int event);
    void EndCall(Game& game, int number, std::string_view text);  // the caller's result takes one of the two

    // The innermost call, without a look at the levels and the result. A script of `common` is borrowed: to count who
    // has it would take longer than to call it.
    [[gnu::always_inline]] void Push(const Script& script, int map, int event, VariableId result = 0) {
        const int firstLoop = int(loops.size());
        if (script.loops) loops.resize(loops.size() + script.loops);
        calls.emplace_back(&script, nullptr, script.steps.data(), map, event, result, firstLoop);
    }
    void Push(std::shared_ptr<const Script> script, int map, int event, VariableId result = 0) {
        Push(*script, map, event, result);
        calls.back().own = std::move(script);
    }
    [[gnu::always_inline]] void Pop() {
        if (calls.back().script->loops) loops.resize(size_t(calls.back().firstLoop));
        calls.pop_back();
    }
};

// The calls of a running script, the innermost one last: "<Ev3 Common7 line 12>". For error reports and debug pages.
std::vector<std::string> DescribeCalls(const Interpreter& interpreter);

std::string DescribeCommonEvent(const Game& game, int id);  // its number and its name

// Where the running script stands, and the calls that led there: the last line of a report. Empty when none runs.
std::string DescribeRunningScript(const Game& game);

}  // namespace varn
