// Variable operations that many commands share: assigning with an operator, and copying numbers or strings.
#pragma once
#include <algorithm>
#include <string>
#include <string_view>

#include "game/data/limits.h"
#include "game/play/scripts/scripts.h"
#include "game/state/game.h"

namespace varn {

// Returns the result of combining `old` and `value` with the operator `assign`.
int ApplyOperator(Game& game, int assign, int old, int value, bool wrap = false);
void AssignNumber(Game& game, VariableId to, int assign, int value, bool wrap = false);
void AssignText(Game& game, VariableId to, int assign, std::string_view text);  // `assign` is a TextPlacement

// Stores a string in a variable of either type. A numeric variable receives the number at the start of the string.
void StoreText(Game& game, VariableId to, std::string_view text);
std::string ReadAsText(Game& game, VariableId id);

constexpr VariableId VariableAt(VariableId first, int i) { return Saturate(int64_t{first} + i); }

// Calls write(i) for i from 0 to count - 1, stopping after the first call that reports an error.
void ForRange(Game& game, int count, auto write) {
    const int reported = game.now.reports.count;
    count = std::min(count, limits::VariableRun);
    for (int i = 0; i < count && game.now.reports.count == reported; ++i) write(i);
}

}  // namespace varn
