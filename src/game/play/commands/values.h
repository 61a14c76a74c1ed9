// What many commands do with variables: assign with an operator, and move contents of either kind.
#pragma once
#include <algorithm>
#include <string>
#include <string_view>

#include "game/data/limits.h"
#include "game/play/scripts/scripts.h"
#include "game/state/game.h"

namespace varn {

// The old value and the new one by the operator `assign`.
int Assigned(Game& game, int assign, int old, int value, bool wrap = false);
void AssignNumber(Game& game, VariableId to, int assign, int value, bool wrap = false);
void AssignText(Game& game, VariableId to, int assign, std::string_view text);  // by a TextPlacement

// Text into a place of either kind: a place for numbers takes the number that the text begins with.
void StoreText(Game& game, VariableId to, std::string_view text);
std::string ReadAsText(Game& game, VariableId id);

constexpr VariableId Neighbour(VariableId first, int i) { return Saturate(int64_t{first} + i); }

// Calls `write` (i) for 0 to count - 1 and ends at the first one that had to be reported.
void ForRange(Game& game, int count, auto write) {
    const int reported = game.now.reports.count;
    count = std::min(count, limits::Places);
    for (int i = 0; i < count && game.now.reports.count == reported; ++i) write(i);
}

}  // namespace varn
