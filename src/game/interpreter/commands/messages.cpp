#include "data/text.h"
#include "data/tokens.h"
#include "interpreter/command_run.h"
#include "interpreter/script_text.h"
#include "interpreter/system_variables.h"

namespace varn {
namespace {

bool ChoicesFollow(const Game_EventInterpreter::Call& call) {
    const Step& next = call.script->steps[size_t(call.position)];
    return next.what == Do::Command && Code(next.extra) == Code::Choices;
}

}  // namespace

static void Message(CommandRun& run) {
    Game_TransientState& transient = run.game.transient;
    Game_SystemState& system = run.game.state.system;
    if (!IsOver(run.game, WaitFor::Windows, 0, 0)) return run.TryAgain();
    const bool goesOn = run.Int(0);
    const std::string text = ExpandMessage(run.game, run.Call(), run.command.Text(0));
    system.lastMessage = text;
    if (text == ExpandMessage(run.game, run.Call(), "")) return;  // only the texts around every message
    if (run.game.ini.messagesToClipboard) WriteClipboard(run.game, StripTextTokens(text));
    transient.messageText = text;
    transient.closeMessage = false;
    transient.messageHeld = ChoicesFollow(run.Call());
    const int request = transient.message.Ask();
    if (transient.messageHeld) {
        run.interpreter.heldMessage = request;
        return;
    }
    if (!goesOn) run.Wait(WaitFor::Message, request);
}

static void Choices(CommandRun& run) {
    Game_TransientState& transient = run.game.transient;
    const bool holdsMessage = transient.messageHeld && transient.message.number == run.interpreter.heldMessage;
    if (!transient.choiceTexts.empty() || (!transient.messageText.empty() && !holdsMessage)) return run.TryAgain();
    const auto [cancel, options, start, result] = run.Ints<4>();
    std::vector<std::string> lines;
    for (size_t i = 0; i < std::min<size_t>(run.TextCount(), 10); ++i)
        lines.push_back(ReplaceAll(run.Text(i), "\n", " "));  // each is one line of the window
    if (start != Keep) run.game.state.system.choiceStart = start;
    transient.choiceCancel = cancel;
    transient.choiceOptions = options;
    transient.closeChoice = false;
    const int request = transient.choice.Ask();
    if (std::ranges::all_of(lines, &std::string::empty)) {
        transient.messageHeld = false;
        transient.choice.Answer(cancel);
    } else {
        transient.choiceTexts = std::move(lines);
    }
    run.Wait(WaitFor::Choice, request, result);
}

static void CloseWindow(CommandRun& run) {
    Game_TransientState& transient = run.game.transient;
    if (run.Int(0) == 0)
        transient.closeMessage = !transient.messageText.empty();
    else
        transient.closeChoice = !transient.choiceTexts.empty();
}

constinit const CommandInfo MessageRows[] = {
    {Code::Message, "Message", "n go on=0", "T text", 'U', Message},
    {Code::Choices, "Choices", "n cancel=-1, n options=0, v start=K, d result=0", "then T line", 'U', Choices},
    {Code::CloseWindow, "CloseWindow", "n what", "", '-', CloseWindow},
};
constinit const std::span<const CommandInfo> MessageCommands = MessageRows;

}  // namespace varn
