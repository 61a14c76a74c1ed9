// The single access point for everything that a VariableId can refer to: script integers and strings, character fields,
// system variables and database cells.
//
// If an id is invalid or refers to the wrong type, a read returns 0, "" or "<<ERROR>>" and a write changes nothing.
// Most such accesses are also reported to the player. A successful write has all the side effects of the variable: a
// window moves, the music volume changes, event pages recheck their conditions.
#pragma once
#include <string>
#include <string_view>

#include "game/data/variable_ids.h"

namespace varn {

struct Game;
struct SavedGame;

class Variables {  // a lightweight view; create one wherever it is needed
public:
    explicit Variables(Game& game) : game(game) {}  // the variables as the running script sees them
    // Accesses the variables of a saved game. It has no running script, and writes have no side effects.
    Variables(Game& game, SavedGame& saved) : game(game), saved(&saved) {}

    // Returns a view in which self variable ids refer to the events of map `number`, or of the current map if negative.
    Variables OfMap(int number) const {
        Variables other = *this;
        other.map = number;
        return other;
    }

    int Number(VariableId id) const { return id < FirstId ? id : ReadNumber(id); }
    std::string Text(VariableId id) const;  // returns "<<ERROR>>" for a writable integer variable
    void Put(VariableId id, int value) const;
    void Put(VariableId id, std::string_view text) const;
    bool HoldsText(VariableId id) const;  // returns whether the variable holds a string rather than an integer

private:
    Game& game;
    SavedGame* saved = nullptr;  // null means the running game
    int map = -1;

    int ReadNumber(VariableId id) const;
};

}  // namespace varn
