// A common event that runs beside the game, for as long as its condition holds. They go on when the hero changes the
// map.
#pragma once
#include <optional>

#include "game/play/scripts/interpreter.h"

namespace varn {

struct Game;

struct ParallelCommonEvent {
    int commonEvent = 0;
    std::optional<Interpreter> interpreter;  // while the condition holds

    void RefreshStart(Game& game);  // starts or stops by the condition
    void Stop(Game& game);
    void RunFrame(Game& game);  // one frame; a list that has ended begins again
};

// Their records, made anew for the common events that the game has now.
void CollectParallelEvents(Game& game);

// Whether a page of this map event may start, or, with event -1, a common event.
bool CheckEventPageConditions(Game& game, const StartCondition& start, int event);

// Whether a value that it compares can change without a write: the time, the mouse, the place of a character. A map
// with such a page looks at it in every frame.
bool ChangesByItself(const StartCondition& start);

}  // namespace varn
