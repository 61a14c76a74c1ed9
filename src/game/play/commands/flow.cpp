#include <algorithm>

#include "game/data/error_report.h"
#include "game/data/limits.h"
#include "game/data/variable_ids.h"
#include "game/play/commands/characters.h"
#include "game/play/commands/files.h"
#include "game/play/map/people.h"
#include "game/play/scripts/command_run.h"
#include "game/play/scripts/script_text.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/text_budget.h"

namespace varn {

static void DebugText(CommandRun& run) {
    if (run.game.run.start.testPlay)
        WriteDebugLine(run.game, run.Text(0) + " " + DescribeLocation(run.interpreter.Location()));
}

static void Watch(std::vector<int>& watched, bool on, int number) {
    std::erase(watched, number);
    if (on) watched.push_back(number);
}

static void WatchVariable(CommandRun& run) {
    const auto [on, variable] = run.Ints<2>();
    if (!run.game.run.start.testPlay) return;
    Watch(run.game.now.scripts->watchedVariables, on, variable);
    CompileCommonEvents(run.game);  // optimised steps don't log writes, so watched variables need the full commands
    WriteDebugLine(run.game, Localize(on ? Text("# Start monitoring Value=> %d") : Text("# Stop monitoring Value=> %d"),
                                      variable));
}

static void WatchPicture(CommandRun& run) {
    const auto [on, picture] = run.Ints<2>();
    if (!run.game.run.start.testPlay) return;
    Watch(run.game.now.scripts->watchedPictures, on, picture);
    WriteDebugLine(run.game,
                   Localize(on ? Text("# Start monitoring Pic %d") : Text("# Stop monitoring Pic %d"), picture));
}

static void Wait(CommandRun& run) { run.WaitFrames(run.Int(0)); }

static void WaitUntil(CommandRun& run) {
    const auto [condition, a, b] = run.Ints<3>();
    if (condition < 0 || condition >= int(WaitFor::ConditionCount)) return;
    run.WaitUntil(WaitFor(condition), WaitFor(condition) == WaitFor::Route ? CharacterId(run, a) : a, b);
}

// Runs only for labels whose name is computed at run time or that don't exist. Other jumps are compiled.
static void Jump(CommandRun& run) {
    const std::string name = run.Text(0);
    const auto& labels = run.Call().script->labels;
    if (const auto label = labels.find(name); label != labels.end())
        run.Call().next = run.Call().script->At(label->second);
    else if (run.game.run.start.testPlay)
        ReportLines(run.game, Localize("[Script: Error for Test Play only]"), name);
}

static void Return(CommandRun& run) {
    const int number = run.Int(0);
    run.interpreter.EndCall(run.game, number, run.Text(0));
}

static void Stop(CommandRun& run) {
    run.interpreter.calls.clear();
    run.interpreter.loops.clear();
}

static CallArguments ReadArguments(const CommandRun& run, int commonEvent) {
    CallArguments arguments{commonEvent, {}, {}};
    for (size_t i = 2; i < std::min<size_t>(run.IntCount(), 7); ++i) arguments.numbers.push_back(run.Int(i));
    for (size_t i = 1; i < std::min<size_t>(run.TextCount(), 6); ++i) arguments.texts.push_back(run.Text(i));
    return arguments;
}

// Returns the common event specified by name or number. If there is none, returns -1 and reports it in test play.
static int FindCalledEvent(const CommandRun& run) {
    int event = run.Int(0);
    if (const std::string name = run.Text(0); !name.empty()) event = FindCommonEvent(run.game.data, name);
    if (event >= 0 && event < run.game.state.variables.CountCommonEvents()) return event;
    if (run.game.run.start.testPlay)
        ReportLines(run.game, Localize("[Error for Test Play only]"),
                    Localize("Attempted to call Common Ev%d, which does not exist", event));
    return -1;
}

static void Call(CommandRun& run) {
    const CallArguments arguments = ReadArguments(run, FindCalledEvent(run));
    if (arguments.commonEvent >= 0 && run.interpreter.CallCommonEvent(run.game, arguments.commonEvent, run.Int(1)))
        arguments.Store(run.game);
}

static void CallPage(CommandRun& run) {
    const auto [id, number] = run.Ints<2>();
    const Event* event = run.game.state.people->FindEvent(CharacterId(run, id));
    const bool hasPages = event && event->source;  // an event that exists only in a save has none
    const int page = !hasPages || number < 0 ? -1 : number ? number - 1 : event->page;
    if (page >= 0 && size_t(page) < event->source->pages.size())
        run.interpreter.CallPage(run.game, event->source->pages[size_t(page)].commands, event->id);
    else if (run.game.run.start.testPlay)
        ReportLines(run.game, Localize("[Error for Test Play only]"),
                    Localize("Attempted to call Map Ev%d, Page %d, which does not exist", id, number));
}

static void Reserve(CommandRun& run) {
    CallArguments arguments = ReadArguments(run, FindCalledEvent(run));
    if (arguments.commonEvent < 0) return;
    for (const std::string& text : arguments.texts)
        if (!ReserveTextBytes(run.game, text.size())) return;
    auto& reserved = run.game.now.scripts->reserved;
    if (reserved.size() < limits::Reserved)
        reserved.push_back(std::move(arguments));
    else
        ReportLines(run.game,
                    Localize("At most %d common events can be reserved. The following event was not reserved.",
                             limits::Reserved),
                    DescribeCommonEvent(run.game, arguments.commonEvent));
}

static void CallFile(CommandRun& run) {
    if (!run.interpreter.main) {
        Report(run.game, "[ERROR] A parallel event cannot load a .common file.");
        return;
    }
    if (run.interpreter.calls.size() >= limits::CallLevels) {
        Report(run.game, "Common event call: Calls are nested more than 500 levels deep! Please check the script.");
        return;
    }
    const std::string file = run.Text(0);
    int event = -1;
    if (MayUseFile(run.game, file, false))
        if (const auto read = LoadCommonEventFile(run.game.data, GameFile(file));
            ReadOrReport(run.game, read, "Read Failed"))
            event = *read;
    const CallArguments arguments = ReadArguments(run, event);
    if (event < 0) return;  // already reported
    if (event >= run.game.state.variables.CountCommonEvents()) CompileCommonEvents(run.game);
    if (run.interpreter.CallCommonEvent(run.game, event, run.Int(1))) arguments.Store(run.game);
}

constinit const CommandInfo FlowRows[] = {
    {Code::DebugText, "DebugText", "", "O text", '-', DebugText},
    {Code::WatchVariable, "WatchVariable", "n on=1, n variable", "", '-', WatchVariable},
    {Code::WatchPicture, "WatchPicture", "n on=1, v picture", "", '-', WatchPicture},
    {Code::Wait, "Wait", "v frames=1", "", 'U', Wait},
    {Code::WaitUntil, "WaitUntil", "n what, v a=K, v b=K", "", 'U', WaitUntil},
    {Code::Jump, "Jump", "", "P name", '-', Jump},
    {Code::Return, "Return", "v number=0", "T text", '-', Return},
    {Code::Stop, "Stop", "", "", '-', Stop},
    {Code::Call, "Call", "v common event, d result=0, then v number", "P name, then T text", 'U', Call},
    {Code::CallPage, "CallPage", "v event=-1, v page=0", "", 'U', CallPage},
    {Code::Reserve, "Reserve", "v common event, n unused=0, then v number", "P name, then T text", '-', Reserve},
    {Code::CallFile, "CallFile", "n unused=0, d result=0, then v number", "P file, then T text", 'U', CallFile},
};
constinit const std::span<const CommandInfo> FlowCommands = FlowRows;

}  // namespace varn
