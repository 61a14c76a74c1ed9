// The ends of waits.
#include "interpreter/command_run.h"
#include "interpreter/commands/input.h"
#include "text_input/text_input.h"

namespace varn {

static bool IsAnswered(const WindowRequest& request, int number) { return !request.open || request.number != number; }

// The script goes on in the part for the case that the player chose.
static void TakeChoice(Game& game, Game_EventInterpreter& interpreter) {
    const WindowRequest& request = game.transient.choice;
    const int chosen = request.number == interpreter.wait.a ? request.result : -1;
    auto& call = interpreter.calls.back();
    const Step& choices = call.script->steps[size_t(call.position) - 1];
    call.position = int(call.script->cases[size_t(choices.more)].Find(chosen));
    if (const VariableId to = interpreter.wait.b) Game_VariableStore::SetInt(game, to, chosen);
}

bool IsOver(Game& game, WaitFor thing, int a, int) {
    const Game_SystemState& system = game.state.system;
    switch (thing) {
        case WaitFor::ScreenColor:
            return (a == FlashColor || system.tone.remaining < 0) && (a == ToneColor || system.flash.remaining <= 0);
        case WaitFor::Transition: return !game.transient.transition.Running();
        case WaitFor::Windows: return game.transient.messageText.empty() && game.transient.choiceTexts.empty();
        default: return true;
    }
}

bool WaitIsOver(Game& game, Game_EventInterpreter& interpreter) {
    const auto [kind, frames, a, b] = interpreter.wait;
    switch (WaitFor(kind)) {
        case WaitFor::Frames: return frames <= 0;
        case WaitFor::Message: return IsAnswered(game.transient.message, a);
        case WaitFor::Choice:
            if (!IsAnswered(game.transient.choice, a)) return false;
            TakeChoice(game, interpreter);
            return true;
        case WaitFor::Input: return commands::TakeInput(game, a, b);
        case WaitFor::TextInput: return commands::TakeTypedText(game, interpreter, a);
        default: return IsOver(game, WaitFor(kind), a, b);
    }
}

}  // namespace varn
