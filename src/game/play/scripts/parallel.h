// Parallel common events, which run alongside the game while their conditions hold, and the evaluation of trigger
// conditions. Parallel common events keep running when the hero moves to another map.
#pragma once
#include <optional>

#include "game/play/scripts/interpreter.h"

namespace varn {

struct Game;

struct ParallelCommonEvent {
    int commonEvent = 0;
    std::optional<Interpreter> interpreter;  // exists while the condition holds

    void RefreshStart(Game& game);  // starts or stops the event according to its condition
    void Stop(Game& game);
    void RunFrame(Game& game);  // runs one frame, restarting the script if it has ended
};

// Stops all parallel common events and rebuilds the list of them from the game's current common events.
void CollectParallelEvents(Game& game);

// Returns whether the conditions hold for a page of map event `event` or, if `event` is -1, for a common event.
bool CheckEventPageConditions(Game& game, const StartCondition& start, int event);

// Returns whether the conditions use a value that can change without a write, such as the time, the mouse or a
// character's position. A map with such a page rechecks the conditions in every frame.
bool NeedsPolling(const StartCondition& start);

}  // namespace varn
