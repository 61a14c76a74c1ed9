#include "interpreter/event_interpreter.h"

#include <utility>

#include "core/clock.h"
#include "data/error_report.h"
#include "data/limits.h"
#include "game.h"
#include "interpreter/arithmetic.h"
#include "interpreter/command_run.h"
#include "interpreter/commands/input.h"
#include "interpreter/parallel_common_event.h"
#include "interpreter/report.h"
#include "interpreter/script.h"
#include "interpreter/script_text.h"
#include "interpreter/text_room.h"
#include "window/window.h"

namespace varn {
namespace {

constexpr int FrameCommands = 5000000;  // of all interpreters together; the rest waits for the next frame ...
constexpr int OwnCommands = 100000;     // ... but each may still run so many: an endless loop does not stop the others
constexpr int StepsPerLook = 65536;     // at the clock; commands with a handler may be slow, so each is followed by one
constexpr int AnswerMs = 100;           // so long a frame may leave the window alone
constexpr int MaxFrameMs = 500;         // a longer one is told to the author

using Call = Game_EventInterpreter::Call;

ScriptLocation LocationOf(const Call& call) {
    const auto& lines = call.script->lines;
    const int line = lines[size_t(std::clamp(call.position - 1, 0, int(lines.size()) - 1))];
    return {call.mapId, call.eventId, call.commonEventId, line};
}

// The lists of a running script belong to an older layout: each call goes on at the same command of the new one.
void TakeNewLayout(Game& game, std::vector<Call>& calls) {
    for (Call& call : calls) {
        if (call.script->layout == game.state.variables.layout) continue;
        const int line = call.script->lines[size_t(call.position)];
        call.script = FindScript(game, call.script->commands, LocationOf(call));
        call.position = int(call.script->StepOf(line));
    }
}

void Push(Game_EventInterpreter& interpreter, const std::shared_ptr<const Script>& script, int map, int event,
          int commonEvent, VariableId result = 0) {
    const size_t firstLoop = interpreter.loops.size();
    if (script->loops) interpreter.loops.resize(firstLoop + script->loops);
    interpreter.calls.emplace_back(script, 0, map, event, commonEvent, result, int(firstLoop));
}

[[gnu::cold]] bool TellTooDeep(Game& game, int commonEvent) {
    ReportLines(game,
                Say("【エラー】コモンイベント呼び出しが500階層を超えたため、以下のイベントは呼び出されませんでした。"),
                Say("コモンイベント %d [%s]", commonEvent, game.data->commonEvents[size_t(commonEvent)].name));
    return false;
}

inline bool PushCommonEvent(Game& game, Game_EventInterpreter& interpreter, int commonEvent, VariableId result) {
    if (interpreter.calls.size() >= limits::CallLevels) return TellTooDeep(game, commonEvent);
    const auto [map, event] = std::pair(interpreter.calls.back().mapId, interpreter.calls.back().eventId);
    Push(interpreter, game.scripts.common[size_t(commonEvent)], map, event, commonEvent, result);
    return true;
}

bool MapGoesOn(const Game& game) { return game.transient.sceneMode == 1 && !game.transient.saveRestorePending; }

// Runs the steps of one interpreter in one frame. Position, blocks and the count of steps lie here while it runs; a
// step with a handler of its own finds them in the interpreter and the game.
class Runner {
public:
    Runner(Game& game, Game_EventInterpreter& interpreter)
        : game(game), store(game.state.variables), interpreter(interpreter), calls(interpreter.calls) {
        if (game.transient.eventCommandCounter == 0) game.scripts.answeredMs = startMs;  // the frame begins
    }

    void Run();

private:
    Game& game;
    Game_VariableStore& store;
    Game_EventInterpreter& interpreter;
    std::vector<Call>& calls;

    int own = 0;  // steps that this interpreter has run in this frame
    int64_t startMs = library::GetMillisecondTime();
    int reports = CountReports();  // the time that one stands open does not count

    void Count(int steps) {
        own += steps;
        game.transient.eventCommandCounter += steps;
    }
    int StepsToGo();
    bool MayGoOn();
};

// A long frame holds up the whole game: its window still answers, and the author is told once for each script. False:
// the program ends.
bool Runner::MayGoOn() {
    const int64_t now = library::GetMillisecondTime();
    if (std::exchange(reports, CountReports()) != CountReports()) startMs = now;
    if (now - game.scripts.answeredMs > AnswerMs) {
        library::PumpMessages();
        game.scripts.answeredMs = now;
    }
    if (now - startMs > MaxFrameMs && game.start.testPlay &&
        game.scripts.slow.insert(calls.front().script->commands.get()).second)
        Report(game, "1フレームの処理時間が %d msになっています、1フレームの処理はなるべく%dms以下にしてください",
               now - startMs, game.start.frameStep * 1000 / 60);
    return !library::GetLibraryEndRequest();
}

// How many steps may run until the next look at the clock and the limits. 0: the script rests until the next frame.
int Runner::StepsToGo() {
    if (!MayGoOn()) return 0;
    const int rest = std::max(FrameCommands - game.transient.eventCommandCounter, OwnCommands - own);
    if (rest <= 0) Report(game, "1フレームあたりの処理が500万回を越えました！ 無限ループに入った疑いがあります");
    return std::clamp(rest, 0, StepsPerLook);
}

void Runner::Run() {
    int given = StepsToGo(), left = given;
    if (!given) return;
    Call* call;
    const Script* script;
    const Step* at;
    Game_EventInterpreter::Loop* loops;
    int* block[5];
    int selfMap = -1, selfEvent = -1;  // whose self variables the event's block holds

    const auto takeBlocks = [&]() __attribute__((always_inline)) {
        block[int(Space::Store)] = store.numbers.data();
        if (call->commonEventId >= 0)
            block[int(Space::Common)] = store.numbers.data() + store.CommonStart(call->commonEventId);
        block[int(Space::Scratch)] = game.scripts.scratch.data();
    };
    const auto enterCall = [&]() __attribute__((always_inline)) {
        call = &calls.back();
        script = call->script.get();
        at = script->steps.data() + call->position;
        loops = interpreter.loops.data() + call->firstLoop;
        block[int(Space::Constant)] = const_cast<int*>(script->constants.data());  // only read
        if (!script->common && call->eventId >= 0 && (call->mapId != selfMap || call->eventId != selfEvent)) {
            selfMap = call->mapId;
            selfEvent = call->eventId;
            block[int(Space::Event)] = store.OfEvent(selfMap, selfEvent).data();
        }
        takeBlocks();
    };
    bool wrote = false;  // a variable, without a command: pages and parallel events look at their conditions again
    const auto count = [&] {
        Count(given - left);
        given = left;
        if (wrote) game.state.map.refreshRequested = true;
    };
    // Every step that jumps back or calls asks whether the script may go on; `at` must stand behind it.
    const auto mustRest = [&] {
        if (left >= 0) [[likely]]
            return false;
        --at;
        call->position = int(at - script->steps.data());
        count();
        given = left = StepsToGo();
        ++at;
        return left == 0;
    };
    // Steps that work with texts, or on places that have to be looked up, may be slow, too: some of them are one look.
    int slow = 0;
    const auto look = [&] {
        constexpr int together = 32;
        if (++slow % together == 0 && !MayGoOn()) left = -1;  // rests at the next jump
    };
    const auto leaveCall = [&] { call->position = int(at - script->steps.data()); };
    const auto value = [&](Operand place) -> int { return block[place.space][place.index]; };
    const auto place = [&](Operand place) -> int& {
        wrote = true;
        return block[place.space][place.index];
    };
    const auto jump = [&](uint32_t target) { at = script->steps.data() + target; };
    const auto text = [&](Operand index, std::string& buffer) -> std::string_view {
        const ScriptText& source = script->texts[index.index];
        if (source.kind == ScriptText::Constant) return source.rest;
        if (source.kind == ScriptText::Variable) return ReadInPlace(store, source);
        leaveCall();  // reports name the line
        return BuildText(game, *call, source, buffer);
    };

    enterCall();
    for (;;) {
        const Step& step = *at++;
        --left;
        switch (step.what) {
            case Do::Set: place(step.to) = value(step.a); break;
            case Do::Add: place(step.to) = Saturate(int64_t{value(step.to)} + value(step.a)); break;
            case Do::Subtract: place(step.to) = Saturate(int64_t{value(step.to)} - value(step.a)); break;
            case Do::Multiply: place(step.to) = Saturate(int64_t{value(step.to)} * value(step.a)); break;
            case Do::SetSum: place(step.to) = Saturate(int64_t{value(step.a)} + value(step.b)); break;
            case Do::SetDifference: place(step.to) = Saturate(int64_t{value(step.a)} - value(step.b)); break;
            case Do::SetProduct: place(step.to) = Saturate(int64_t{value(step.a)} * value(step.b)); break;
            case Do::SetQuotient: {
                const int64_t divisor = value(step.b);
                place(step.to) = divisor ? Saturate(value(step.a) / divisor) : 0;
                break;
            }
            case Do::SetRemainder: {
                const int64_t divisor = value(step.b);
                place(step.to) = divisor ? int(value(step.a) % divisor) : 0;
                break;
            }
            case Do::Calculate: {
                const bool wrap = step.more & 256;
                const auto calculate = Operator(step.more & 255);
                int a = value(step.a);
                if (calculate != Operator::Take) a = varn::Calculate(calculate, a, value(step.b), store.random, wrap);
                place(step.to) = varn::Calculate(Operator(step.extra), value(step.to), a, store.random, wrap);
                break;
            }

            case Do::IfEqual:
                if (value(step.a) != value(step.b)) jump(step.target);
                break;
            case Do::IfNotEqual:
                if (value(step.a) == value(step.b)) jump(step.target);
                break;
            case Do::IfLess:
                if (value(step.a) >= value(step.b)) jump(step.target);
                break;
            case Do::IfLessOrEqual:
                if (value(step.a) > value(step.b)) jump(step.target);
                break;
            case Do::IfGreater:
                if (value(step.a) <= value(step.b)) jump(step.target);
                break;
            case Do::IfGreaterOrEqual:
                if (value(step.a) < value(step.b)) jump(step.target);
                break;
            case Do::IfAllBits:
                if (!Holds(value(step.a), Compare::AllBits, value(step.b))) jump(step.target);
                break;
            case Do::IfNoBits:
                if (!Holds(value(step.a), Compare::NoBits, value(step.b))) jump(step.target);
                break;
            case Do::IfNotAllBits:
                if (Holds(value(step.a), Compare::AllBits, value(step.b))) jump(step.target);
                break;
            case Do::IfAnyBit:
                if (Holds(value(step.a), Compare::NoBits, value(step.b))) jump(step.target);
                break;
            case Do::IfText:
            case Do::IfNotText: {
                const std::string_view a = text(step.a, game.scripts.leftText);
                const std::string_view b = text(step.b, game.scripts.rightText);
                if (Holds(a, TextCompare(step.extra), b) != (step.what == Do::IfText)) jump(step.target);
                look();
                break;
            }
            case Do::Switch: jump(script->cases[step.target].Find(value(step.a))); break;
            case Do::SwitchText: jump(script->textCases[step.target].Find(text(step.a, game.scripts.leftText))); break;

            case Do::Jump:
                if (mustRest()) return;
                jump(step.target);
                break;
            case Do::Loop: {
                const int passes = value(step.a);
                loops[step.extra] = {passes < 0 ? -1 : passes - 1, 0};
                if (passes)
                    place(step.to) = 0;
                else
                    jump(step.target);
                break;
            }
            case Do::NextPass: {
                Game_EventInterpreter::Loop& loop = loops[step.extra];
                if (!loop.left) break;
                if (mustRest()) return;
                if (loop.left > 0) --loop.left;
                place(step.to) = loop.pass = Saturate(int64_t{loop.pass} + 1);
                jump(step.target);
                break;
            }

            case Do::SetText: {
                if (size_t(step.more) >= store.texts.size()) store.texts.resize(size_t(step.more) + 1);
                const std::string_view from = text(step.b, game.scripts.rightText);
                leaveCall();
                if (FindRoomForText(game, from.size()))
                    PutText(store.texts[size_t(step.more)], TextPlacement(step.extra), from);
                look();
                break;
            }
            case Do::Load:
                leaveCall();
                count();  // a script may ask how many have run
                block[step.to.space][step.to.index] = Game_VariableStore::GetInt(game, step.more);
                break;
            case Do::Store:
                leaveCall();
                Game_VariableStore::SetInt(game, step.more, value(step.a));
                look();
                break;

            case Do::Call: {
                if (mustRest()) return;
                leaveCall();
                const ScriptCall& next = script->calls[step.target];
                int* self = store.numbers.data() + store.CommonStart(next.commonEvent);
                for (const Operand number : next.numbers) *self++ = value(number), wrote = true;
                if (PushCommonEvent(game, interpreter, next.commonEvent, next.result)) enterCall();
                break;
            }
            case Do::Return:
            case Do::End: {
                const int number = step.what == Do::Return ? value(step.a) : 0;
                if (call->result) {
                    interpreter.EndCall(game, number, {});
                } else {
                    if (script->loops) interpreter.loops.resize(size_t(call->firstLoop));
                    calls.pop_back();
                }
                if (calls.empty()) return count();
                enterCall();
                break;
            }
            case Do::Command: {
                leaveCall();
                count();
                const size_t levels = calls.size();
                const int layout = script->layout;
                const CommandInfo& info = *FindCommand(Code(step.extra));
                CommandRun run(game, interpreter, (*script->commands)[step.target], info);
                info.run(run);
                if (interpreter.wait.kind >= 0 || calls.empty()) return;
                if (!MapGoesOn(game)) return;
                if (left >= 0 ? !MayGoOn() : !(given = left = StepsToGo())) return;  // it may have jumped back
                if (layout != store.layout) TakeNewLayout(game, calls);
                if (layout != store.layout || calls.size() != levels)
                    enterCall();
                else
                    takeBlocks(), at = script->steps.data() + call->position;
                break;
            }
        }
    }
}

}  // namespace

ScriptLocation Game_EventInterpreter::Location() const {
    return calls.empty() ? ScriptLocation() : LocationOf(calls.back());
}

std::vector<std::string> DescribeCalls(const Game_EventInterpreter& interpreter) {
    std::vector<std::string> calls;
    for (const Call& call : interpreter.calls) {
        const auto id = [](int number) { return number < 0 ? std::string() : std::to_string(number); };
        const bool event = call.eventId >= 0, common = call.commonEventId >= 0;
        calls.push_back(Say("<%s%s%s%s %d行>", event ? "Ev" : "", id(call.eventId),
                            common ? Say(" ｺﾓﾝ") : std::string(), id(call.commonEventId), LocationOf(call).line));
    }
    return calls;
}

// The last line of a report: the place, and behind it the calls that led there.
static std::string DescribePlace(const Game_EventInterpreter& interpreter) {
    constexpr size_t shown = 4;
    std::string text = DescribeLocation(interpreter.Location());
    if (interpreter.calls.size() < 2) return text;
    const auto calls = DescribeCalls(interpreter);
    for (size_t i = calls.size() - std::min(shown, calls.size()); i < calls.size(); ++i)
        text += (i ? " -> " : " ") + calls[i];
    return text;
}

void Game_EventInterpreter::Setup(Game& game, bool isMain) {
    Clear(game);
    main = isMain;
    if (!main) return;
    game.scripts.reserved.clear();  // such events may be gone
    CollectParallelEvents(game);
}

void Game_EventInterpreter::Clear(Game& game) {
    CloseTextField(game, *this);
    Game_TransientState& transient = game.transient;
    const auto asked = [&](WaitFor what, const WindowRequest& request) {
        return wait.kind == int(what) && request.open && request.number == wait.a;
    };
    if (asked(WaitFor::Message, transient.message)) transient.closeMessage = true;
    if (asked(WaitFor::Choice, transient.choice)) transient.closeChoice = true;
    if (transient.messageHeld && transient.message.number == heldMessage && transient.choiceTexts.empty())
        transient.messageHeld = false;
    calls.clear();
    loops.clear();
    wait = {};
    heldMessage = 0;
    startedEvent = -1;
    lastFound = -1;
}

void Game_EventInterpreter::Start(Game& game, const CommandList& commands, int map, int event, int commonEvent) {
    Clear(game);
    Push(*this, FindScript(game, commands, {map, event, commonEvent, 0}), map, event, commonEvent);
}

bool Game_EventInterpreter::CallCommonEvent(Game& game, int commonEvent, VariableId result) {
    return PushCommonEvent(game, *this, commonEvent, result);
}

bool Game_EventInterpreter::CallPage(Game& game, const CommandList& commands, int event) {
    if (calls.size() >= limits::CallLevels) {
        Report(game, "コモンイベントの呼び出しが500階層を超えました、処理できません。");
        return false;
    }
    const int map = game.state.map.id;
    Push(*this, FindScript(game, commands, {map, event, -1, 0}), map, event, -1);
    return true;
}

void Game_EventInterpreter::EndCall(Game& game, int number, std::string_view text) {
    const VariableId result = calls.back().result;
    loops.resize(size_t(calls.back().firstLoop));
    calls.pop_back();
    if (!result || calls.empty()) return;
    if (HoldsText(game, result))
        Game_VariableStore::SetString(game, result, text);
    else
        Game_VariableStore::SetInt(game, result, number);
}

void Game_EventInterpreter::RunFrame(Game& game) {
    if (wait.frames > 0) {
        wait.frames -= game.start.frameStep;
        if (wait.frames > 0) return;
    }
    const Game_EventInterpreter* outer = std::exchange(game.running, this);
    SetErrorLocator([this] { return DescribePlace(*this); });
    if (wait.kind < 0 || WaitIsOver(game, *this)) {
        wait = {};
        if (!calls.empty() && calls.back().script->layout != game.state.variables.layout) TakeNewLayout(game, calls);
        Runner runner(game, *this);
        int left = main ? CountStarts(game) : 0;
        if (main) game.scripts.reservedRan.clear();
        while (!calls.empty() || (main && StartNext(game, left))) {
            runner.Run();
            if (!calls.empty() || !MapGoesOn(game)) break;
            if (main) EndEvent(game);
        }
    }
    SetErrorLocator({});
    game.running = outer;
}

}  // namespace varn
