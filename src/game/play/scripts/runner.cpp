// Executes the steps of compiled scripts. A Cursor tracks the position in the running script, and a Runner ensures that
// no script starves the others or makes the window unresponsive.
#include <utility>

#include "game/data/error_report.h"
#include "game/data/limits.h"
#include "game/play/map/people.h"
#include "game/play/scripts/arithmetic.h"
#include "game/play/scripts/command_run.h"
#include "game/play/scripts/interpreter.h"
#include "game/play/scripts/script_text.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/text_budget.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/clock.h"
#include "library/window/window.h"

namespace varn {
namespace {

constexpr int MaxFrameCommands = 5000000;  // per-frame limit for all interpreters; the rest runs in the next frame
constexpr int MinCommands = 100000;   // guaranteed to each interpreter, so an infinite loop can't starve the others
constexpr int StepsPerCheck = 65536;  // steps between clock checks; there is also a check after every command handler
constexpr int PumpMs = 100;           // interval at which window events are processed during a long frame
constexpr int MaxFrameMs = 500;       // a longer frame is reported in test play

// After the common events are recompiled, resumes each call at the same command of its recompiled script.
void UpdateScripts(Game& game, Interpreter& interpreter) {
    const auto& currentScripts = game.now.scripts->commonScripts;
    if (interpreter.usedCommonScripts == currentScripts) return;
    for (Interpreter::Call& call : interpreter.calls) {
        if (call.script->layoutVersion == game.state.variables.layoutVersion) continue;
        const int line = call.script->lines[size_t(call.next - call.script->steps.data())];
        call.owned = FindScript(game, call.script->commands, call.Location());
        call.script = call.owned.get();
        call.next = call.script->At(call.script->StepOf(line));
    }
    interpreter.usedCommonScripts = currentScripts;
}

bool IsContinuing(const Game& game) { return game.now.outcome == Outcome::Continue; }

// The position in the running script, and all the data that its steps access. It stays in registers as long as its
// address doesn't escape, so functions that aren't inlined must be passed the individual values they need.
struct Cursor {
    VariableStore& store;
    Interpreter& interpreter;
    std::vector<int>& scratch;
    int** const memory;  // indexed by AddressSpace
    int stepsLeft;       // steps until the clock and the limits are next checked

    Interpreter::Call* call = nullptr;
    const Script* script = nullptr;
    const Step* at = nullptr;  // the next step
    Interpreter::Loop* loops = nullptr;
    int selfMap = -1, selfEvent = -1;  // the event whose self variables are in the AddressSpace::Event block
    bool wrote = false;                // a step has written a variable directly

    [[gnu::always_inline]] void ReloadPointers() {  // a command may have invalidated them
        memory[int(AddressSpace::Store)] = store.numbers.data();
        memory[int(AddressSpace::Scratch)] = scratch.data();
        LoadInnermostCall();
        if (call->eventId < 0 || (call->mapId == selfMap && call->eventId == selfEvent)) return;
        selfMap = call->mapId;
        selfEvent = call->eventId;
        memory[int(AddressSpace::Event)] = store.GetEventSelf(selfMap, selfEvent).data();
    }
    [[gnu::always_inline]] void LoadInnermostCall() {
        call = &interpreter.calls.back();
        script = call->script;
        at = call->next;
        loops = interpreter.loops.data() + call->firstLoop;
        memory[int(AddressSpace::Constant)] = const_cast<int*>(script->constants.data());  // never written
    }
    void SavePosition() { call->next = at; }  // for code that reads it or runs another script
    void Jump(const Step& step) {             // uses a byte offset, since all later work depends on this address
        at = reinterpret_cast<const Step*>(reinterpret_cast<const std::byte*>(&step) + int32_t(step.target));
    }

    int Value(Operand operand) const { return memory[int(operand.space)][operand.index]; }
    int& Destination(Operand operand) {
        wrote = true;
        return memory[int(operand.space)][operand.index];
    }
};

// Runs the steps of one interpreter in one frame.
class Runner {
public:
    Runner(Game& game, Interpreter& interpreter) : game(game), interpreter(interpreter) {
        if (game.now.commandsRun == 0) scripts.lastPumpMs = startMs;  // the frame begins
    }

    [[gnu::noinline]] void Run();  // until the script waits or ends

private:
    Game& game;
    Scripts& scripts = *game.now.scripts;
    VariableStore& store = game.state.variables;
    Interpreter& interpreter;

    int stepsRun = 0;          // number of steps that this interpreter has run in this frame
    int stepsGranted = 0;      // number of steps allowed until the next check
    size_t uncheckedWork = 0;  // estimated work of potentially slow steps since the clock was last checked
    int64_t startMs = library::GetMillisecondTime();
    int reportCount = CountReports();  // used to exclude the time for which an error report is open

    void CountSteps(int stepsLeft, bool wrote);
    int StepsAllowed();
    bool MayContinue();
    bool MustYield(Cursor& cursor);
    void CheckClock(Cursor& cursor, size_t bytes);
    std::string_view Text(Cursor& cursor, Operand index, std::string& buffer);
    int Calculate(const Step& step, int to, int a, int b);
    bool RunCommand(const Step& step);
};

// A long frame stalls the whole game, so this keeps the window responsive and, in test play, warns the author once per
// script. Returns false if the program is quitting.
bool Runner::MayContinue() {
    const int64_t now = library::GetMillisecondTime();
    if (std::exchange(reportCount, CountReports()) != CountReports()) startMs = now;
    if (now - scripts.lastPumpMs > PumpMs) {
        library::PumpMessages();
        scripts.lastPumpMs = now;
    }
    if (now - startMs > MaxFrameMs && game.run.start.testPlay &&
        scripts.reportedSlow.insert(interpreter.calls.front().script->commands.get()).second)
        Report(game,
               "The processing time of one frame is %d ms. Please try to keep the processing time of one frame under "
               "%d ms.",
               now - startMs, game.run.start.frameStep * 1000 / 60);
    return !library::IsQuitRequested();
}

// Returns how many steps may run before the next check of the clock and the limits; 0 means yield until the next frame.
int Runner::StepsAllowed() {
    if (!MayContinue()) return 0;
    const int remaining = std::max(MaxFrameCommands - game.now.commandsRun, MinCommands - stepsRun);
    if (remaining <= 0)
        Report(game,
               "Processed per frame is greater than 5 000 000 pieces! The process may have entered an infinite loop.");
    return stepsGranted = std::clamp(remaining, 0, StepsPerCheck);
}

// Adds the steps run so far to the totals. `stepsLeft` is the number of allowed steps that remain.
void Runner::CountSteps(int stepsLeft, bool wrote) {
    stepsRun += stepsGranted - stepsLeft;
    game.now.commandsRun += stepsGranted - stepsLeft;
    stepsGranted = stepsLeft;
    if (wrote) game.state.people->refreshRequested = true;  // pages and parallel events recheck their conditions
}

// Returns whether the script must yield. Called before every step that jumps backwards or makes a call.
[[gnu::always_inline]] inline bool Runner::MustYield(Cursor& cursor) {
    if (cursor.stepsLeft >= 0) [[likely]]
        return false;
    --cursor.at;
    cursor.SavePosition();
    CountSteps(cursor.stepsLeft, cursor.wrote);
    cursor.stepsLeft = StepsAllowed();
    ++cursor.at;
    return cursor.stepsLeft == 0;
}

// Steps that process strings or look up variables can also be slow, so this checks the clock after enough of them.
[[gnu::always_inline]] inline void Runner::CheckClock(Cursor& cursor, size_t bytes) {
    constexpr size_t checkInterval = 1024;  // in steps; this many bytes count as another step
    uncheckedWork += 1 + bytes / checkInterval;
    if (uncheckedWork < checkInterval) [[likely]]
        return;
    uncheckedWork = 0;
    if (!MayContinue()) cursor.stepsLeft = -1;  // yield at the next jump
}

[[gnu::always_inline]] inline std::string_view Runner::Text(Cursor& cursor, Operand index, std::string& buffer) {
    const ScriptText& text = cursor.script->texts[index.index];
    if (text.kind == ScriptText::Constant) return text.rest;
    if (text.kind == ScriptText::Variable && text.variable < store.texts.size()) return store.texts[text.variable];
    cursor.SavePosition();
    return BuildText(game, *cursor.call, text, buffer);
}

[[gnu::noinline]] int Runner::Calculate(const Step& step, int to, int a, int b) {
    const bool wrap = step.target;
    const auto calculate = Operator(step.extra);
    if (calculate != Operator::Assign) a = varn::Calculate(calculate, a, b, store.random, wrap);
    return varn::Calculate(Operator(step.mode), to, a, store.random, wrap);
}

// Returns false if the script is waiting or has ended, or if the game is quitting or returning to the title screen.
[[gnu::noinline]] bool Runner::RunCommand(const Step& step) {
    const Interpreter::Call& call = interpreter.calls.back();
    const CommandInfo& info = *FindCommand(Code(step.extra));
    CommandRun run(game, interpreter, (*call.script->commands)[size_t(call.Location().line)], info);
    info.run(run);
    if (interpreter.wait.condition != WaitFor::Nothing || !interpreter.Running() || !IsContinuing(game) ||
        !MayContinue())
        return false;
    UpdateScripts(game, interpreter);
    return true;
}

void Runner::Run() {
    if (!StepsAllowed()) return;
    int* memory[AddressSpaces];
    Cursor cursor{store, interpreter, scripts.scratch, memory, stepsGranted};
    cursor.ReloadPointers();
    for (;;) {
        const Step& step = *cursor.at++;
        --cursor.stepsLeft;
        switch (step.opcode) {
            case Opcode::Set: cursor.Destination(step.to) = cursor.Value(step.a); break;
            case Opcode::Add:
                cursor.Destination(step.to) = SaturatingAdd(cursor.Value(step.to), cursor.Value(step.a));
                break;
            case Opcode::Subtract:
                cursor.Destination(step.to) = SaturatingSubtract(cursor.Value(step.to), cursor.Value(step.a));
                break;
            case Opcode::Multiply:
                cursor.Destination(step.to) = Saturate(int64_t{cursor.Value(step.to)} * cursor.Value(step.a));
                break;
            case Opcode::SetSum:
                cursor.Destination(step.to) = SaturatingAdd(cursor.Value(step.a), cursor.Value(step.b));
                break;
            case Opcode::SetDifference:
                cursor.Destination(step.to) = SaturatingSubtract(cursor.Value(step.a), cursor.Value(step.b));
                break;
            case Opcode::SetProduct:
                cursor.Destination(step.to) = Saturate(int64_t{cursor.Value(step.a)} * cursor.Value(step.b));
                break;
            case Opcode::SetQuotient: {
                const int64_t divisor = cursor.Value(step.b);
                cursor.Destination(step.to) = divisor ? Saturate(cursor.Value(step.a) / divisor) : 0;
                break;
            }
            case Opcode::SetRemainder: {
                const int64_t divisor = cursor.Value(step.b);
                cursor.Destination(step.to) = divisor ? int(cursor.Value(step.a) % divisor) : 0;
                break;
            }
            case Opcode::Calculate:
                cursor.Destination(step.to) =
                    Calculate(step, cursor.Value(step.to), cursor.Value(step.a), cursor.Value(step.b));
                break;

            case Opcode::IfEqual:
                if (cursor.Value(step.a) != cursor.Value(step.b)) cursor.Jump(step);
                break;
            case Opcode::IfNotEqual:
                if (cursor.Value(step.a) == cursor.Value(step.b)) cursor.Jump(step);
                break;
            case Opcode::IfLess:
                if (cursor.Value(step.a) >= cursor.Value(step.b)) cursor.Jump(step);
                break;
            case Opcode::IfLessOrEqual:
                if (cursor.Value(step.a) > cursor.Value(step.b)) cursor.Jump(step);
                break;
            case Opcode::IfGreater:
                if (cursor.Value(step.a) <= cursor.Value(step.b)) cursor.Jump(step);
                break;
            case Opcode::IfGreaterOrEqual:
                if (cursor.Value(step.a) < cursor.Value(step.b)) cursor.Jump(step);
                break;
            case Opcode::IfAllBits:
                if (!Holds(cursor.Value(step.a), Compare::AllBits, cursor.Value(step.b))) cursor.Jump(step);
                break;
            case Opcode::IfNoBits:
                if (!Holds(cursor.Value(step.a), Compare::NoBits, cursor.Value(step.b))) cursor.Jump(step);
                break;
            case Opcode::IfNotAllBits:
                if (Holds(cursor.Value(step.a), Compare::AllBits, cursor.Value(step.b))) cursor.Jump(step);
                break;
            case Opcode::IfAnyBit:
                if (Holds(cursor.Value(step.a), Compare::NoBits, cursor.Value(step.b))) cursor.Jump(step);
                break;
            case Opcode::IfText:
            case Opcode::IfNotText: {
                const std::string_view a = Text(cursor, step.a, scripts.leftText);
                const std::string_view b = Text(cursor, step.b, scripts.rightText);
                if (Holds(a, TextCompare(step.mode), b) != (step.opcode == Opcode::IfText)) cursor.Jump(step);
                CheckClock(cursor, a.size() + b.size());
                break;
            }
            case Opcode::Switch:
                cursor.at = cursor.script->At(cursor.script->cases[step.target].Find(cursor.Value(step.a)));
                break;
            case Opcode::SwitchText:
                cursor.at = cursor.script->At(
                    cursor.script->textCases[step.target].Find(Text(cursor, step.a, scripts.leftText)));
                break;

            case Opcode::Jump:
                if (MustYield(cursor)) return;
                cursor.Jump(step);
                break;
            case Opcode::Loop: {
                const int iterations = cursor.Value(step.a);
                cursor.loops[step.extra] = {iterations < 0 ? Interpreter::Loop::Endless : std::max(iterations - 1, 0),
                                            0};
                if (iterations)
                    cursor.Destination(step.to) = 0;
                else
                    cursor.Jump(step);
                break;
            }
            case Opcode::NextIteration: {
                Interpreter::Loop& loop = cursor.loops[step.extra];
                if (!loop.left) break;
                if (MustYield(cursor)) return;
                --loop.left;
                cursor.Destination(step.to) = loop.iteration = SaturatingAdd(loop.iteration, 1);
                cursor.Jump(step);
                break;
            }

            case Opcode::SetText: {
                if (step.target >= store.texts.size()) store.texts.resize(size_t{step.target} + 1);
                const std::string_view from = Text(cursor, step.b, scripts.rightText);
                cursor.SavePosition();
                std::string& to = store.texts[step.target];
                if (ReserveTextBytes(game, from.size())) PutText(to, TextPlacement(step.mode), from);
                CheckClock(cursor, to.size());
                break;
            }
            case Opcode::Load:
                cursor.SavePosition();
                CountSteps(cursor.stepsLeft, cursor.wrote);  // the script may be reading the number of commands run
                memory[int(step.to.space)][step.to.index] = Variables(game).Number(VariableId(step.target));
                break;
            case Opcode::Store:
                cursor.SavePosition();
                Variables(game).Put(VariableId(step.target), cursor.Value(step.a));
                CheckClock(cursor, 1 << 16);
                break;

            case Opcode::Call: {
                if (MustYield(cursor)) return;
                cursor.SavePosition();
                const ScriptCall& next = cursor.script->calls[step.target];
                int* self = store.numbers.data() + next.self;
                for (const Operand number : next.numbers) *self++ = cursor.Value(number), cursor.wrote = true;
                if (cursor.interpreter.calls.size() >= limits::CallLevels) {
                    interpreter.CallCommonEvent(game, next.commonEvent, next.result);  // reports the error
                    break;
                }
                cursor.interpreter.Push(*(*cursor.interpreter.usedCommonScripts)[size_t(next.commonEvent)],
                                        cursor.call->mapId, cursor.call->eventId, next.result);
                cursor.LoadInnermostCall();
                break;
            }
            case Opcode::Return:
            case Opcode::End: {
                const int number = step.opcode == Opcode::Return ? cursor.Value(step.a) : 0;
                const bool wasCommonEvent = cursor.script->commonEvent >= 0;
                if (cursor.call->result)
                    cursor.interpreter.EndCall(game, number, {});
                else
                    cursor.interpreter.Pop();
                if (!cursor.interpreter.Running()) return CountSteps(cursor.stepsLeft, cursor.wrote);
                if (wasCommonEvent)
                    cursor.LoadInnermostCall();
                else
                    cursor.ReloadPointers();  // the caller may belong to another map event
                break;
            }
            case Opcode::Command:
                cursor.SavePosition();
                CountSteps(cursor.stepsLeft, cursor.wrote);
                if (!RunCommand(step)) return;
                // The command may have jumped backwards.
                if (cursor.stepsLeft < 0 && !(cursor.stepsLeft = StepsAllowed())) return;
                cursor.ReloadPointers();
                break;
        }
    }
}

}  // namespace

void Interpreter::RunFrame(Game& game) {
    if (wait.frames > 0) {
        wait.frames -= game.run.start.frameStep;
        if (wait.frames > 0) return;
    }
    const Interpreter* outer = std::exchange(game.now.scripts->running, this);
    if (wait.condition == WaitFor::Nothing || WaitIsOver(game, *this)) {
        wait = {};
        UpdateScripts(game, *this);
        Runner runner(game, *this);
        int candidatesLeft = main ? CountCandidates(game) : 0;
        if (main) game.now.scripts->reservedStarted.clear();
        while (Running() || (main && StartNext(game, candidatesLeft))) {
            runner.Run();
            if (Running() || !IsContinuing(game)) break;
            if (main) EndEvent(game);
        }
    }
    game.now.scripts->running = outer;
}

}  // namespace varn
