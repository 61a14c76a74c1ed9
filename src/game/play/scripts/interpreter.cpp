#include "play/scripts/interpreter.h"

#include <utility>

#include "core/clock.h"
#include "data/error_report.h"
#include "data/limits.h"
#include "play/commands/input.h"
#include "play/map/people.h"
#include "play/scripts/arithmetic.h"
#include "play/scripts/command_run.h"
#include "play/scripts/parallel.h"
#include "play/scripts/script.h"
#include "play/scripts/script_text.h"
#include "play/scripts/scripts.h"
#include "play/scripts/text_room.h"
#include "state/game.h"
#include "state/report.h"
#include "window/window.h"

namespace varn {
namespace {

constexpr int FrameCommands = 5000000;  // of all interpreters together; the rest waits for the next frame ...
constexpr int OwnCommands = 100000;     // ... but each may still run so many: an endless loop does not stop the others
constexpr int StepsPerLook = 65536;     // at the clock; commands with a handler may be slow, so each is followed by one
constexpr int AnswerMs = 100;           // so long a frame may leave the window alone
constexpr int MaxFrameMs = 500;         // a longer one is told to the author

using Call = Interpreter::Call;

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

void Push(Interpreter& interpreter, const std::shared_ptr<const Script>& script, int map, int event, int commonEvent,
          VariableId result = 0) {
    const size_t firstLoop = interpreter.loops.size();
    if (script->loops) interpreter.loops.resize(firstLoop + script->loops);
    interpreter.calls.emplace_back(script, 0, map, event, commonEvent, result, int(firstLoop));
}

[[gnu::cold]] bool TellTooDeep(Game& game, int commonEvent) {
    ReportLines(game,
                Say("【エラー】コモンイベント呼び出しが500階層を超えたため、以下のイベントは呼び出されませんでした。"),
                Say("コモンイベント %d [%s]", commonEvent, game.data.commonEvents[size_t(commonEvent)].name));
    return false;
}

inline bool PushCommonEvent(Game& game, const Scripts& scripts, Interpreter& interpreter, int commonEvent,
                            VariableId result) {
    if (interpreter.calls.size() >= limits::CallLevels) return TellTooDeep(game, commonEvent);
    const auto [map, event] = std::pair(interpreter.calls.back().mapId, interpreter.calls.back().eventId);
    Push(interpreter, scripts.common[size_t(commonEvent)], map, event, commonEvent, result);
    return true;
}

bool MapGoesOn(const Game& game) { return game.now.outcome == Outcome::GoesOn; }

// Where the list that runs stands, and all that its steps touch. It stays in registers as long as nobody holds its
// address: whatever is not worked out in place is handed what it needs.
struct Cursor {
    VariableStore& store;
    Interpreter& interpreter;
    std::vector<int>& scratch;
    int** const block;  // by Space
    int left;           // steps until the next look at the clock and the limits

    Call* call = nullptr;
    const Script* script = nullptr;
    const Step* at = nullptr;  // the next one
    Interpreter::Loop* loops = nullptr;
    int selfMap = -1, selfEvent = -1;  // whose self variables the event's block holds
    bool wrote = false;                // a variable, without a command

    [[gnu::always_inline]] void Enter() {  // the innermost call
        call = &interpreter.calls.back();
        script = call->script.get();
        at = script->steps.data() + call->position;
        loops = interpreter.loops.data() + call->firstLoop;
        block[int(Space::Constant)] = const_cast<int*>(script->constants.data());  // only read
        block[int(Space::Store)] = store.numbers.data();
        block[int(Space::Scratch)] = scratch.data();
        if (call->commonEventId >= 0)
            block[int(Space::Common)] = store.numbers.data() + store.CommonStart(call->commonEventId);
        if (script->common || call->eventId < 0 || (call->mapId == selfMap && call->eventId == selfEvent)) return;
        selfMap = call->mapId;
        selfEvent = call->eventId;
        block[int(Space::Event)] = store.OfEvent(selfMap, selfEvent).data();
    }
    void Leave() { call->position = int(at - script->steps.data()); }  // others ask for the line, or run another list
    void Jump(uint32_t target) { at = script->steps.data() + target; }

    int Value(Operand place) const { return block[place.space][place.index]; }
    int& Place(Operand place) {
        wrote = true;
        return block[place.space][place.index];
    }
};

// Runs the steps of one interpreter in one frame.
class Runner {
public:
    Runner(Game& game, Interpreter& interpreter)
        : game(game), store(game.state.variables), interpreter(interpreter), calls(interpreter.calls) {
        if (game.now.commandsRun == 0) scripts.answeredMs = startMs;  // the frame begins
    }

    void Run();

private:
    Game& game;
    Scripts& scripts = *game.now.scripts;
    VariableStore& store;
    Interpreter& interpreter;
    std::vector<Call>& calls;

    int own = 0;      // steps that this interpreter has run in this frame
    int given = 0;    // those that may run until the next look
    size_t slow = 0;  // work of steps that may have taken long
    int64_t startMs = library::GetMillisecondTime();
    int reports = CountReports();  // the time that one stands open does not count

    void Count(int left, bool wrote);
    int StepsToGo();
    bool MayGoOn();
    bool MustRest(Cursor& cursor);
    void Look(Cursor& cursor, size_t bytes);
    std::string_view Text(Cursor& cursor, Operand index, std::string& buffer);
    bool RunCommand(const Step& step);
};

// A long frame holds up the whole game: its window still answers, and the author is told once for each script. False:
// the program ends.
bool Runner::MayGoOn() {
    const int64_t now = library::GetMillisecondTime();
    if (std::exchange(reports, CountReports()) != CountReports()) startMs = now;
    if (now - scripts.answeredMs > AnswerMs) {
        library::PumpMessages();
        scripts.answeredMs = now;
    }
    if (now - startMs > MaxFrameMs && game.run.start.testPlay &&
        scripts.slow.insert(calls.front().script->commands.get()).second)
        Report(game, "1フレームの処理時間が %d msになっています、1フレームの処理はなるべく%dms以下にしてください",
               now - startMs, game.run.start.frameStep * 1000 / 60);
    return !library::GetLibraryEndRequest();
}

// How many steps may run until the next look at the clock and the limits. 0: the script rests until the next frame.
int Runner::StepsToGo() {
    if (!MayGoOn()) return 0;
    const int rest = std::max(FrameCommands - game.now.commandsRun, OwnCommands - own);
    if (rest <= 0) Report(game, "1フレームあたりの処理が500万回を越えました！ 無限ループに入った疑いがあります");
    return given = std::clamp(rest, 0, StepsPerLook);
}

// All of the given steps have run but those that are left.
void Runner::Count(int left, bool wrote) {
    own += given - left;
    game.now.commandsRun += given - left;
    given = left;
    if (wrote) game.state.people->refreshRequested = true;  // pages and parallel events look at their conditions again
}

// Every step that jumps back or calls asks this before it does.
[[gnu::always_inline]] inline bool Runner::MustRest(Cursor& cursor) {
    if (cursor.left >= 0) [[likely]]
        return false;
    --cursor.at;
    cursor.Leave();
    Count(cursor.left, cursor.wrote);
    cursor.left = StepsToGo();
    ++cursor.at;
    return cursor.left == 0;
}

// Steps that work with texts, or on places that have to be looked up, may be slow, too: many of them are one look.
[[gnu::always_inline]] inline void Runner::Look(Cursor& cursor, size_t bytes) {
    constexpr size_t together = 1024;
    slow += 1 + bytes / together;
    if (slow < together) [[likely]]
        return;
    slow = 0;
    if (!MayGoOn()) cursor.left = -1;  // rests at the next jump
}

[[gnu::always_inline]] inline std::string_view Runner::Text(Cursor& cursor, Operand index, std::string& buffer) {
    const ScriptText& source = cursor.script->texts[index.index];
    if (source.kind == ScriptText::Constant) return source.rest;
    if (source.kind == ScriptText::Variable) return ReadInPlace(store, source);
    cursor.Leave();
    return BuildText(game, *cursor.call, source, buffer);
}

// False: the script waits or has ended, or the game wants something else first.
bool Runner::RunCommand(const Step& step) {
    const Script& script = *calls.back().script;
    const int layout = script.layout;
    const CommandInfo& info = *FindCommand(Code(step.extra));
    CommandRun run(game, interpreter, (*script.commands)[step.target], info);
    info.run(run);
    if (interpreter.wait.kind >= 0 || calls.empty() || !MapGoesOn(game) || !MayGoOn()) return false;
    if (layout != store.layout) TakeNewLayout(game, calls);
    return true;
}

void Runner::Run() {
    if (!StepsToGo()) return;
    int* block[5];
    Cursor cursor{store, interpreter, scripts.scratch, block, given};
    cursor.Enter();
    for (;;) {
        const Step& step = *cursor.at++;
        --cursor.left;
        switch (step.what) {
            case Do::Set: cursor.Place(step.to) = cursor.Value(step.a); break;
            case Do::Add:
                cursor.Place(step.to) = Saturate(int64_t{cursor.Value(step.to)} + cursor.Value(step.a));
                break;
            case Do::Subtract:
                cursor.Place(step.to) = Saturate(int64_t{cursor.Value(step.to)} - cursor.Value(step.a));
                break;
            case Do::Multiply:
                cursor.Place(step.to) = Saturate(int64_t{cursor.Value(step.to)} * cursor.Value(step.a));
                break;
            case Do::SetSum:
                cursor.Place(step.to) = Saturate(int64_t{cursor.Value(step.a)} + cursor.Value(step.b));
                break;
            case Do::SetDifference:
                cursor.Place(step.to) = Saturate(int64_t{cursor.Value(step.a)} - cursor.Value(step.b));
                break;
            case Do::SetProduct:
                cursor.Place(step.to) = Saturate(int64_t{cursor.Value(step.a)} * cursor.Value(step.b));
                break;
            case Do::SetQuotient: {
                const int64_t divisor = cursor.Value(step.b);
                cursor.Place(step.to) = divisor ? Saturate(cursor.Value(step.a) / divisor) : 0;
                break;
            }
            case Do::SetRemainder: {
                const int64_t divisor = cursor.Value(step.b);
                cursor.Place(step.to) = divisor ? int(cursor.Value(step.a) % divisor) : 0;
                break;
            }
            case Do::Calculate: {
                const bool wrap = step.more & 256;
                const auto calculate = Operator(step.more & 255);
                int a = cursor.Value(step.a);
                if (calculate != Operator::Take)
                    a = varn::Calculate(calculate, a, cursor.Value(step.b), store.random, wrap);
                cursor.Place(step.to) =
                    varn::Calculate(Operator(step.extra), cursor.Value(step.to), a, store.random, wrap);
                break;
            }

            case Do::IfEqual:
                if (cursor.Value(step.a) != cursor.Value(step.b)) cursor.Jump(step.target);
                break;
            case Do::IfNotEqual:
                if (cursor.Value(step.a) == cursor.Value(step.b)) cursor.Jump(step.target);
                break;
            case Do::IfLess:
                if (cursor.Value(step.a) >= cursor.Value(step.b)) cursor.Jump(step.target);
                break;
            case Do::IfLessOrEqual:
                if (cursor.Value(step.a) > cursor.Value(step.b)) cursor.Jump(step.target);
                break;
            case Do::IfGreater:
                if (cursor.Value(step.a) <= cursor.Value(step.b)) cursor.Jump(step.target);
                break;
            case Do::IfGreaterOrEqual:
                if (cursor.Value(step.a) < cursor.Value(step.b)) cursor.Jump(step.target);
                break;
            case Do::IfAllBits:
                if (!Holds(cursor.Value(step.a), Compare::AllBits, cursor.Value(step.b))) cursor.Jump(step.target);
                break;
            case Do::IfNoBits:
                if (!Holds(cursor.Value(step.a), Compare::NoBits, cursor.Value(step.b))) cursor.Jump(step.target);
                break;
            case Do::IfNotAllBits:
                if (Holds(cursor.Value(step.a), Compare::AllBits, cursor.Value(step.b))) cursor.Jump(step.target);
                break;
            case Do::IfAnyBit:
                if (Holds(cursor.Value(step.a), Compare::NoBits, cursor.Value(step.b))) cursor.Jump(step.target);
                break;
            case Do::IfText:
            case Do::IfNotText: {
                const std::string_view a = Text(cursor, step.a, scripts.leftText);
                const std::string_view b = Text(cursor, step.b, scripts.rightText);
                if (Holds(a, TextCompare(step.extra), b) != (step.what == Do::IfText)) cursor.Jump(step.target);
                Look(cursor, a.size() + b.size());
                break;
            }
            case Do::Switch: cursor.Jump(cursor.script->cases[step.target].Find(cursor.Value(step.a))); break;
            case Do::SwitchText:
                cursor.Jump(cursor.script->textCases[step.target].Find(Text(cursor, step.a, scripts.leftText)));
                break;

            case Do::Jump:
                if (MustRest(cursor)) return;
                cursor.Jump(step.target);
                break;
            case Do::Loop: {
                const int passes = cursor.Value(step.a);
                cursor.loops[step.extra] = {passes < 0 ? -1 : passes - 1, 0};
                if (passes)
                    cursor.Place(step.to) = 0;
                else
                    cursor.Jump(step.target);
                break;
            }
            case Do::NextPass: {
                Interpreter::Loop& loop = cursor.loops[step.extra];
                if (!loop.left) break;
                if (MustRest(cursor)) return;
                if (loop.left > 0) --loop.left;
                cursor.Place(step.to) = loop.pass = Saturate(int64_t{loop.pass} + 1);
                cursor.Jump(step.target);
                break;
            }

            case Do::SetText: {
                if (size_t(step.more) >= store.texts.size()) store.texts.resize(size_t(step.more) + 1);
                const std::string_view from = Text(cursor, step.b, scripts.rightText);
                cursor.Leave();
                std::string& to = store.texts[size_t(step.more)];
                if (FindRoomForText(game, from.size())) PutText(to, TextPlacement(step.extra), from);
                Look(cursor, to.size());
                break;
            }
            case Do::Load:
                cursor.Leave();
                Count(cursor.left, cursor.wrote);  // a script may ask how many have run
                block[step.to.space][step.to.index] = Variables(game).Number(step.more);
                break;
            case Do::Store:
                cursor.Leave();
                Variables(game).Put(step.more, cursor.Value(step.a));
                Look(cursor, 1 << 16);
                break;

            case Do::Call: {
                if (MustRest(cursor)) return;
                cursor.Leave();
                const ScriptCall& next = cursor.script->calls[step.target];
                int* self = store.numbers.data() + store.CommonStart(next.commonEvent);
                for (const Operand number : next.numbers) *self++ = cursor.Value(number), cursor.wrote = true;
                if (PushCommonEvent(game, scripts, interpreter, next.commonEvent, next.result)) cursor.Enter();
                break;
            }
            case Do::Return:
            case Do::End: {
                const int number = step.what == Do::Return ? cursor.Value(step.a) : 0;
                if (cursor.call->result) {
                    interpreter.EndCall(game, number, {});
                } else {
                    if (cursor.script->loops) interpreter.loops.resize(size_t(cursor.call->firstLoop));
                    calls.pop_back();
                }
                if (calls.empty()) return Count(cursor.left, cursor.wrote);
                cursor.Enter();
                break;
            }
            case Do::Command:
                cursor.Leave();
                Count(cursor.left, cursor.wrote);
                if (!RunCommand(step)) return;
                if (cursor.left < 0 && !(cursor.left = StepsToGo())) return;  // it may have jumped back
                cursor.Enter();
                break;
        }
    }
}

}  // namespace

ScriptLocation Interpreter::Location() const { return calls.empty() ? ScriptLocation() : LocationOf(calls.back()); }

std::vector<std::string> DescribeCalls(const Interpreter& interpreter) {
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
static std::string DescribePlace(const Interpreter& interpreter) {
    constexpr size_t shown = 4;
    std::string text = DescribeLocation(interpreter.Location());
    if (interpreter.calls.size() < 2) return text;
    const auto calls = DescribeCalls(interpreter);
    for (size_t i = calls.size() - std::min(shown, calls.size()); i < calls.size(); ++i)
        text += (i ? " -> " : " ") + calls[i];
    return text;
}

void Interpreter::Clear(Game& game) {
    CloseTextField(game, *this);
    Dialogue& dialogue = game.now.dialogue;
    const auto asked = [&](WaitFor what, const WindowRequest& request) {
        return wait.kind == int(what) && request.open && request.number == wait.a;
    };
    if (asked(WaitFor::Message, dialogue.message.request)) dialogue.message.closes = true;
    if (asked(WaitFor::Choice, dialogue.choices.request)) dialogue.choices.closes = true;
    if (dialogue.message.held && dialogue.message.request.number == heldMessage && dialogue.choices.lines.empty())
        dialogue.message.held = false;
    calls.clear();
    loops.clear();
    wait = {};
    heldMessage = 0;
    startedEvent = -1;
    lastFound = -1;
}

void Interpreter::Start(Game& game, const CommandList& commands, int map, int event, int commonEvent) {
    Clear(game);
    Push(*this, FindScript(game, commands, {map, event, commonEvent, 0}), map, event, commonEvent);
}

bool Interpreter::CallCommonEvent(Game& game, int commonEvent, VariableId result) {
    return PushCommonEvent(game, *game.now.scripts, *this, commonEvent, result);
}

bool Interpreter::CallPage(Game& game, const CommandList& commands, int event) {
    if (calls.size() >= limits::CallLevels) {
        Report(game, "コモンイベントの呼び出しが500階層を超えました、処理できません。");
        return false;
    }
    const int map = game.state.map.id;
    Push(*this, FindScript(game, commands, {map, event, -1, 0}), map, event, -1);
    return true;
}

void Interpreter::EndCall(Game& game, int number, std::string_view text) {
    const VariableId result = calls.back().result;
    loops.resize(size_t(calls.back().firstLoop));
    calls.pop_back();
    if (!result || calls.empty()) return;
    const Variables variables(game);
    if (variables.HoldsText(result))
        variables.Put(result, text);
    else
        variables.Put(result, number);
}

void Interpreter::RunFrame(Game& game) {
    if (wait.frames > 0) {
        wait.frames -= game.run.start.frameStep;
        if (wait.frames > 0) return;
    }
    const Interpreter* outer = std::exchange(game.now.scripts->running, this);
    SetErrorLocator([this] { return DescribePlace(*this); });
    if (wait.kind < 0 || WaitIsOver(game, *this)) {
        wait = {};
        if (!calls.empty() && calls.back().script->layout != game.state.variables.layout) TakeNewLayout(game, calls);
        Runner runner(game, *this);
        int left = main ? CountStarts(game) : 0;
        if (main) game.now.scripts->reservedRan.clear();
        while (!calls.empty() || (main && StartNext(game, left))) {
            runner.Run();
            if (!calls.empty() || !MapGoesOn(game)) break;
            if (main) EndEvent(game);
        }
    }
    SetErrorLocator({});
    game.now.scripts->running = outer;
}

}  // namespace varn
