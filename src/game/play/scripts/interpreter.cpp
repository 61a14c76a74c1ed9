#include "game/play/scripts/interpreter.h"

#include <algorithm>

#include "game/data/limits.h"
#include "game/play/commands/input.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/variables.h"
#include "game/presentation/screen_effects.h"
#include "game/state/game.h"
#include "game/state/report.h"

namespace varn {

ScriptLocation Interpreter::Call::Location() const {
    const int line = script->lines[size_t(std::max(next - script->steps.data() - 1, ptrdiff_t{0}))];
    return {mapId, eventId, script->commonEvent, line};
}

std::vector<std::string> DescribeCalls(const Interpreter& interpreter) {
    std::vector<std::string> calls;
    for (const Interpreter::Call& call : interpreter.calls) {
        const auto id = [](int number) { return number < 0 ? std::string() : std::to_string(number); };
        const int commonEvent = call.script->commonEvent;
        const bool event = call.eventId >= 0, common = commonEvent >= 0;
        calls.push_back(Localize("<%s%s%s%s line %d>", event ? "Ev" : "", id(call.eventId),
                                 common ? Localize(" Common") : std::string(), id(commonEvent), call.Location().line));
    }
    return calls;
}

std::string DescribeCommonEvent(const Game& game, int id) {
    return Localize("Common Event %d [%s]", id, game.data.commonEvents[size_t(id)].name);
}

std::string DescribeRunningScript(const Game& game) {
    const Interpreter* running = game.now.scripts->running;
    if (!running) return {};
    constexpr size_t shown = 4;
    std::string text = DescribeLocation(running->Location());
    if (running->calls.size() < 2) return text;
    const auto calls = DescribeCalls(*running);
    for (size_t i = calls.size() - std::min(shown, calls.size()); i < calls.size(); ++i)
        text += (i ? " -> " : " ") + calls[i];
    return text;
}

void Interpreter::Clear(Game& game) {
    CloseTextField(game, *this);
    Dialogue& dialogue = game.now.dialogue;
    const auto isWaitingFor = [&](WaitFor condition, const WindowRequest& request) {
        return wait.condition == condition && request.open && request.number == wait.a;
    };
    if (isWaitingFor(WaitFor::Message, dialogue.message.request)) dialogue.message.closeRequested = true;
    if (isWaitingFor(WaitFor::Choice, dialogue.choices.request)) dialogue.choices.closeRequested = true;
    if (dialogue.message.heldOpen && dialogue.message.request.number == heldMessage && dialogue.choices.lines.empty())
        dialogue.message.heldOpen = false;
    const auto unfinished = [](const Call& call) { return call.next->opcode != Opcode::End; };
    if (heldScreen && heldScreen == game.now.screen.transition.request && std::ranges::any_of(calls, unfinished))
        ShowScreen(game);
    calls.clear();
    loops.clear();
    wait = {};
    heldMessage = heldScreen = 0;
    startedEvent = -1;
}

void Interpreter::Start(Game& game, const CommandList& commands, int map, int event, int commonEvent) {
    Clear(game);
    Push(FindScript(game, commands, {map, event, commonEvent, 0}), map, event);
}

bool Interpreter::CallCommonEvent(Game& game, int commonEvent, VariableId result) {
    if (calls.size() >= limits::CallLevels) {
        ReportLines(
            game,
            Localize(
                "[ERROR] Common event calls are nested more than 500 levels deep. The following event was not called."),
            DescribeCommonEvent(game, commonEvent));
        return false;
    }
    const auto& script = (*game.now.scripts->commonScripts)[size_t(commonEvent)];
    Push(script, calls.back().mapId, calls.back().eventId, result);
    return true;
}

bool Interpreter::CallPage(Game& game, const CommandList& commands, int event) {
    if (calls.size() >= limits::CallLevels) {
        Report(game, "Common call event has exceeded the 500 level, cannot process.");
        return false;
    }
    const int map = game.state.map.id;
    Push(FindScript(game, commands, {map, event, -1, 0}), map, event);
    return true;
}

void Interpreter::EndCall(Game& game, int number, std::string_view text) {
    const VariableId result = calls.back().result;
    Pop();
    if (!result || calls.empty()) return;
    const Variables variables(game);
    if (variables.HoldsText(result))
        variables.Put(result, text);
    else
        variables.Put(result, number);
}

}  // namespace varn
