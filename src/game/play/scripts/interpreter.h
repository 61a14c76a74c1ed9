// The interpreter runs scripts, the command lists of events. The same struct is used for the main interpreter, which
// stops the hero while it runs, for each parallel map event and for each parallel common event.
//
// A compiled script is immutable, and a running script keeps the command list it started with even if the data is
// reloaded. An interpreter holds plain values and can be copied; a copy that never runs costs nothing.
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

// What a script is waiting for. `a` and `b` below are the fields of Interpreter::Wait. The conditions of the
// `WaitUntil` command come first, in the order of its numbering.
enum class WaitFor : int {
    Nothing = -1,
    Route,     // forced route of character a; Keep means all characters
    Pictures,  // pictures a to b; all pictures if both are Keep
    Scroll,
    ScreenColor,  // ScreenColorPart a; Keep means both tone and flash
    Transition,
    SoundEffects,  // sound effects with tag a; Keep means all
    Windows,       // messages and choices
    Download,
    Movie,  // movie in picture a
    MusicFade,
    Zoom,
    ConditionCount,  // number of `WaitUntil` conditions

    Frames,
    Message,     // request a
    Choice,      // request a; the chosen case is stored in variable b
    NoChoice,    // there was nothing to choose from, so case a is taken and stored in variable b
    Input,       // buttons a, as for PollInput; the pressed buttons are stored in variable b
    TextInput,   // the text is stored in variable a
    Transfer,    // until more than b transfers are done and, if a is 1, the transition has finished
    FailedLoad,  // sets variable a to 0; only completes if loading failed, since a successful load ends all scripts
};

struct Interpreter {
    // A call stack entry. The first is the script itself, followed by the events that it has called.
    struct Call {
        const Script* script = nullptr;
        std::shared_ptr<const Script> owned;  // owns `script`, unless the interpreter's `usedCommonScripts` does
        const Step* next = nullptr;           // next step to run
        int mapId = -1;                       // map on which the script started
        int eventId = -1;                     // "this event"; a called common event inherits its caller's
        VariableId result = 0;                // the caller's variable that receives the return value
        int firstLoop = 0;                    // index of this call's first entry in `loops`

        ScriptLocation Location() const;  // returns the location of the current or most recent command
    };
    struct Loop {
        static constexpr int64_t Endless = std::numeric_limits<int64_t>::max();
        int64_t left = 0;   // iterations remaining after this one
        int iteration = 0;  // starts at 0
    };
    struct Wait {
        WaitFor condition = WaitFor::Nothing;
        int frames = 0;  // time remaining, in 60ths of a second
        int a = 0, b = 0;
    };

    std::vector<Call> calls;  // empty when idle
    std::vector<Loop> loops;  // for each call, one per indent level up to its deepest loop
    std::shared_ptr<const CommonScripts> usedCommonScripts;  // keeps alive the scripts that `calls` borrows from it
    Wait wait;
    int heldMessage = 0;  // request number of a message held open for this script's choices
    int heldScreen = 0;   // request number of this script's last HoldScreen; 0 means none
    int textInput = -1;   // the text field that the script has open
    bool main = false;
    int startedEvent = -1;  // the map event whose script the main interpreter is running
    int lastChecked = -1;   // the candidate event checked last; the search resumes after it

    bool Running() const { return !calls.empty(); }
    ScriptLocation Location() const { return calls.empty() ? ScriptLocation() : calls.back().Location(); }

    // Ends the script and closes its windows and text field. If it had commands left, also cancels its HoldScreen.
    void Clear(Game& game);
    // Starts a script. `event` is the map event that runs it; `commonEvent` is the common event it belongs to, or -1.
    void Start(Game& game, const CommandList& commands, int map, int event, int commonEvent = -1);
    // Runs until a command waits or the script ends. The main interpreter then looks for the next event to start.
    void RunFrame(Game& game);
    void DrawTextField(Game& game) const;  // draws the open text field, if any

    // The main interpreter's search for its next script. Each candidate event is checked at most once per frame.
    int CountCandidates(const Game& game) const;
    bool StartNext(Game& game, int& candidatesLeft);  // starts a queued common event, or else the next triggered event
    bool StartEvent(Game& game, Event& event);        // starts the event if it has been triggered
    void EndEvent(Game& game);                        // restores the direction that the started map event was facing

    // For command handlers. The called script starts after the handler returns. If calls are already nested 500 levels
    // deep, these report an error and return false.
    bool CallCommonEvent(Game& game, int commonEvent, VariableId result);
    bool CallPage(Game& game, const CommandList& commands, int event);
    // Returns from the innermost call. The result variable receives `number` or `text`, depending on its type.
    void EndCall(Game& game, int number, std::string_view text);

    // Pushes a call without checking the depth limit; `Pop` removes one without storing a result. Scripts in
    // `usedCommonScripts` are borrowed, because reference counting would take longer than the call itself.
    [[gnu::always_inline]] void Push(const Script& script, int map, int event, VariableId result = 0) {
        const int firstLoop = int(loops.size());
        if (script.loopLevels) loops.resize(loops.size() + script.loopLevels);
        calls.emplace_back(&script, nullptr, script.steps.data(), map, event, result, firstLoop);
    }
    void Push(std::shared_ptr<const Script> script, int map, int event, VariableId result = 0) {
        Push(*script, map, event, result);
        calls.back().owned = std::move(script);
    }
    [[gnu::always_inline]] void Pop() {
        if (calls.back().script->loopLevels) loops.resize(size_t(calls.back().firstLoop));
        calls.pop_back();
    }
};

// Describes the call stack for error reports and debug pages, innermost call last, e.g. "<Ev3 Common7 line 12>".
std::vector<std::string> DescribeCalls(const Interpreter& interpreter);

std::string DescribeCommonEvent(const Game& game, int id);  // returns its number and name

// Describes the running script's location and the calls that led to it, for the last line of a report. Returns an empty
// string if no script is running.
std::string DescribeRunningScript(const Game& game);

}  // namespace varn
