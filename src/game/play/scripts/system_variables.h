// System variables and system strings: the program's settings and state. Scripts can read all of them and write most.
#pragma once
#include <limits>
#include <span>
#include <string>
#include <string_view>

#include "game/data/variable_ids.h"

namespace varn {

struct Game;
struct SavedGame;

// A system variable. `read` and `write` work on the running game or a save; `effect` applies only to the running game.
struct SystemVariable {
    VariableId id;
    std::string_view name;
    int (*read)(Game&, SavedGame&);
    void (*write)(SavedGame&, int value);        // null if the variable is read-only
    void (*effect)(Game&, int value) = nullptr;  // side effect of a write on the running game
    int lowest = std::numeric_limits<int>::min(), highest = std::numeric_limits<int>::max();  // writes are clamped

    constexpr SystemVariable Within(int least, int most) const {
        SystemVariable clamped = *this;
        clamped.lowest = least;
        clamped.highest = most;
        return clamped;
    }
};
struct SystemText {
    VariableId id;
    std::string_view name;
    std::string (*read)(Game&, SavedGame&);
    void (*write)(SavedGame&, std::string_view text);
    void (*effect)(Game&, std::string_view text) = nullptr;
};

std::span<const SystemVariable> SystemVariables();
std::span<const SystemText> SystemTexts();
void ClampSystemVariables(Game& game, SavedGame& saved);  // clamps loaded values to the range that writes allow
const SystemVariable* FindSystemVariable(VariableId id);  // null if unknown; such ids read as 0 and reject writes
const SystemText* FindSystemText(VariableId id);

void WriteClipboard(Game& game, std::string_view text);  // does nothing if the player has disabled clipboard access

}  // namespace varn
