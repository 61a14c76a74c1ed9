// Detects when a script's wait has ended, and completes it.
#include <algorithm>

#include "game/play/commands/input.h"
#include "game/play/download.h"
#include "game/play/map/people.h"
#include "game/play/scripts/command_run.h"
#include "game/presentation/pictures.h"
#include "game/presentation/sound.h"
#include "library/text_input/text_input.h"

namespace varn {
namespace {

bool IsAnswered(const WindowRequest& request, int number) { return !request.open || request.number != number; }

// Continues the script at the chosen case.
void ApplyChoice(Game& game, Interpreter& interpreter, int chosen) {
    auto& call = interpreter.calls.back();
    const Step& choices = call.next[-1];
    call.next = call.script->At(call.script->cases[choices.target].Find(chosen));
    if (const VariableId to = interpreter.wait.b) Variables(game).Put(to, chosen);
}

bool RouteRuns(SavedGame& state, int character) {
    if (character != Keep) {
        const Character* found = FindCharacter(state, character);
        return found && found->forcedRoute;
    }
    return state.people->hero.forcedRoute ||
           std::ranges::any_of(state.people->hero.followers, &Character::forcedRoute) ||
           std::ranges::any_of(state.people->events, &Character::forcedRoute);
}

bool MoviePlays(const PictureRecord* picture) {
    const auto movie = picture ? picture->GetMovieState() : std::nullopt;
    return movie && movie->isPlaying;
}

// A pending transfer interrupts the running transition to start its own, so wait for that too unless it is instant.
bool TransitionsAreOver(const Game& game) {
    const bool transitionPending =
        game.now.transfer && game.now.transfer->transition && game.state.system.transitionFrames > 0;
    return !transitionPending && !game.now.screen.transition.Running();
}

}  // namespace

bool IsOver(Game& game, WaitFor condition, int a, int b) {
    const SystemState& system = game.state.system;
    Pictures& pictures = *game.state.pictures;
    const SoundManager& sound = *game.sound;
    switch (condition) {
        case WaitFor::Route: return !RouteRuns(game.state, a);
        case WaitFor::Pictures:
            if (a == Keep && b == Keep) return std::ranges::none_of(pictures.pictures, &PictureRecord::IsMoving);
            return std::ranges::none_of(pictures.Range(a, b == Keep ? a : b), &PictureRecord::IsMoving);
        case WaitFor::Scroll: return !game.state.map.IsScrolling();
        case WaitFor::ScreenColor:
            return (a == FlashColor || system.tone.time.remaining < 0) &&
                   (a == ToneColor || system.flash.time.remaining <= 0);
        case WaitFor::Transition: return !game.now.screen.transition.Running();
        case WaitFor::SoundEffects: return sound.CountEffects(a == Keep ? -1 : a) == 0;
        case WaitFor::Windows: return !game.now.dialogue.IsOpen();
        case WaitFor::Download: return !IsDownloading(game);
        case WaitFor::Movie: return !MoviePlays(pictures.Find(a));
        case WaitFor::MusicFade: return !sound.IsFading(SoundManager::Music) && !sound.IsFading(SoundManager::Ambience);
        case WaitFor::Zoom: return game.state.map.zoom.time.remaining <= 0;
        default: return true;
    }
}

bool WaitIsOver(Game& game, Interpreter& interpreter) {
    const auto [condition, frames, a, b] = interpreter.wait;
    switch (condition) {
        case WaitFor::Frames: return frames <= 0;
        case WaitFor::Message: return IsAnswered(game.now.dialogue.message.request, a);
        case WaitFor::Choice:
            if (!IsAnswered(game.now.dialogue.choices.request, a)) return false;
            ApplyChoice(game, interpreter, game.now.dialogue.choices.request.ResultOf(a));
            return true;
        case WaitFor::NoChoice: ApplyChoice(game, interpreter, a); return true;
        case WaitFor::Input: return PollInput(game, a, b);
        case WaitFor::TextInput: return PollTypedText(game, interpreter, a);
        case WaitFor::Transfer: return game.now.transfersDone != b && (!a || TransitionsAreOver(game));
        case WaitFor::FailedLoad:
            if (a) Variables(game).Put(a, 0);
            return true;
        default: return IsOver(game, condition, a, b);
    }
}

}  // namespace varn
