#include "game/app/page_input.h"

#include <algorithm>

#include "game/app/debug_window.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/window_mode.h"
#include "game/state/game.h"
#include "library/input/input.h"
#include "library/text_input/text_input.h"
#include "library/window/window.h"
#include "platform/clock.h"

namespace varn {

static bool IsPressedOrRepeating(const InputButton& button) {
    constexpr int interval = 13;  // repeat interval, in polls
    return button.frames % interval == 1;
}

PageInput::PageInput(Game& game) : input(game.input), game(game) {
    input.allowed = {};
    input.simulated = {};
    library::RecallPresses();  // discard presses from before the page opened
    const int field = game.now.scripts->lastTextField;
    if (library::GetTextInputState(field) != library::TextInputState::Editing) return;
    textField = field;
    library::ActivateTextInput(-1);
}
PageInput::~PageInput() {
    game.input.ResumeAfterPage(game, game.run.devices(game));
    if (textField >= 0) library::ActivateTextInput(textField);
}

bool PageInput::Next() {
    constexpr int64_t pause = 16'000'000;
    platform::SleepFor(pause);
    if (!library::PumpMessages()) game.now.outcome = Outcome::Quit;
    if (game.now.outcome == Outcome::Quit) return false;
    input.PollLive(game, game.run.devices(game));
    UpdatePointer(game, input);
    game.run.debugWindow->Refresh(game);
    return true;
}

bool PageInput::Confirms() const {
    return IsPressedOrRepeating(input.confirm) || IsPressedOrRepeating(input.mouseButtons[0]);
}
bool PageInput::GoesDown() const {
    return IsPressedOrRepeating(input.directionButtons[Input::Down]) || input.mouseWheel < 0;
}
bool PageInput::GoesUp() const {
    return IsPressedOrRepeating(input.directionButtons[Input::Up]) || input.mouseWheel > 0;
}

bool PageInput::AnyDown() const {
    constexpr uint32_t directions = 15;  // an idle gamepad may report a direction as held
    return (input.padButtons & ~directions) || std::ranges::count(input.keys, true) ||
           std::ranges::any_of(input.mouseButtons, &InputButton::held);
}

bool PageInput::Cancels() const { return input.cancel.held || input.mouseButtons[1].held; }
bool PageInput::Closes() const {
    return Cancels() || input.KeyPressed(Key::LeftCtrl) || input.KeyPressed(Key::RightCtrl);
}

}  // namespace varn
