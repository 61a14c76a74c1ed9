// System variables and strings: the settings and states of the program that scripts may read, and mostly change.
#pragma once
#include <limits>
#include <span>
#include <string>
#include <string_view>

#include "game/data/variable_ids.h"

namespace varn {

struct Game;
struct SavedGame;

// One of them. A reader takes the state of the running game or of a saved one; only the running one has effects.
struct SystemVariable {
    VariableId id;
    std::string_view name;
    int (*read)(Game&, SavedGame&);
    void (*write)(SavedGame&, int value);        // null: read only
    void (*effect)(Game&, int value) = nullptr;  // what a write does to the running game
    int lowest = std::numeric_limits<int>::min(), highest = std::numeric_limits<int>::max();  // what is written is cut

    constexpr SystemVariable Within(int least, int most) const {
        SystemVariable cut = *this;
        cut.lowest = least;
        cut.highest = most;
        return cut;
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
void CutSystemVariables(Game& game, SavedGame& saved);    // that no script could have written so
const SystemVariable* FindSystemVariable(VariableId id);  // null: reads 0, refuses writes
const SystemText* FindSystemText(VariableId id);

void WriteClipboard(Game& game, std::string_view text);  // for scripts and messages, unless the player forbids it

}  // namespace varn
