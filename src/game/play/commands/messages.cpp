#include "game/data/text.h"
#include "game/data/tokens.h"
#include "game/play/scripts/command_run.h"
#include "game/play/scripts/script_text.h"
#include "game/play/scripts/system_variables.h"

namespace varn {
namespace {

bool ChoicesFollow(const Interpreter::Call& call) {
    return call.next->opcode == Opcode::Command && Code(call.next->extra) == Code::Choices;
}

}  // namespace

static void Message(CommandRun& run) {
    Dialogue& dialogue = run.game.now.dialogue;
    SystemState& system = run.game.state.system;
    if (!IsOver(run.game, WaitFor::Windows, 0, 0)) return run.RunAgain();
    const bool continues = run.Int(0);
    const std::string text = ExpandMessage(run.game, run.Call(), run.command.Text(0));
    if (text == ExpandMessage(run.game, run.Call(), "")) return;  // empty apart from the standard prefix and suffix
    system.lastMessage = text;
    if (run.game.run.settings.messagesToClipboard) WriteClipboard(run.game, StripTextTokens(text));
    dialogue.message.text = text;
    dialogue.message.closeRequested = false;
    dialogue.message.heldOpen = ChoicesFollow(run.Call());
    const int request = dialogue.message.request.Ask();
    if (dialogue.message.heldOpen) {
        run.interpreter.heldMessage = request;
        return;
    }
    if (!continues) run.Wait(WaitFor::Message, request);
}

static void Choices(CommandRun& run) {
    Dialogue& dialogue = run.game.now.dialogue;
    const bool holdsMessage =
        dialogue.message.heldOpen && dialogue.message.request.number == run.interpreter.heldMessage;
    if (!dialogue.choices.lines.empty() || (!dialogue.message.text.empty() && !holdsMessage)) return run.RunAgain();
    const auto [cancel, options, start, result] = run.Ints<4>();
    std::vector<std::string> lines;
    for (size_t i = 0; i < std::min<size_t>(run.TextCount(), 10); ++i)
        lines.push_back(ReplaceAll(run.Text(i), "\n", " "));  // each choice is one line of the window
    // Nothing to choose from. The request is left alone, as it may hold an answer that another script has yet to read.
    if (std::ranges::all_of(lines, &std::string::empty)) {
        run.game.state.system.choiceStart = 0;
        dialogue.message.heldOpen = false;
        return run.Wait(WaitFor::NoChoice, cancel, result);
    }
    if (start != Keep) run.game.state.system.choiceStart = start;
    dialogue.choices.cancel = cancel;
    dialogue.choices.options = options;
    dialogue.choices.closeRequested = false;
    dialogue.choices.lines = std::move(lines);
    run.Wait(WaitFor::Choice, dialogue.choices.request.Ask(), result);
}

static void CloseWindow(CommandRun& run) {
    Dialogue& dialogue = run.game.now.dialogue;
    if (run.Int(0) == 0)
        dialogue.message.closeRequested = !dialogue.message.text.empty();
    else
        dialogue.choices.closeRequested = !dialogue.choices.lines.empty();
}

constinit const CommandInfo MessageRows[] = {
    {Code::Message, "Message", "n go on=0", "T text", 'U', Message},
    {Code::Choices, "Choices", "n cancel=-1, n options=0, v start=K, d result=0", "then T line", 'U', Choices},
    {Code::CloseWindow, "CloseWindow", "n what", "", '-', CloseWindow},
};
constinit const std::span<const CommandInfo> MessageCommands = MessageRows;

}  // namespace varn
