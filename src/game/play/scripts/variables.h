// The one door to all that a VariableId names: numbers and texts of scripts, fields of characters, system variables,
// cells of databases.
//
// A place that does not exist, or holds the other kind, is reported to the player; it reads as 0 or "", and a write
// changes nothing. Every write that works has all the effects that the value stands for: a window moves, music changes
// its volume, pages of events look at their conditions again.
#pragma once
#include <string>
#include <string_view>

#include "game/data/variable_ids.h"

namespace varn {

struct Game;
struct SavedGame;

class Variables {  // a view, made where it is needed
public:
    explicit Variables(Game& game) : game(game) {}  // as the running script sees them
    // Of a saved game, where nothing runs and nothing else is changed.
    Variables(Game& game, SavedGame& saved) : game(game), saved(&saved) {}

    // The same, but ids of self variables mean the events of that map; below 0: of the one that the game is on.
    Variables OfMap(int number) const {
        Variables other = *this;
        other.map = number;
        return other;
    }

    int Number(VariableId id) const { return id < FirstId ? id : ReadNumber(id); }
    std::string Text(VariableId id) const;  // "<<ERROR>>" for a place that holds a number
    void Put(VariableId id, int value) const;
    void Put(VariableId id, std::string_view text) const;
    bool HoldsText(VariableId id) const;  // the place takes a text, not a number

private:
    Game& game;
    SavedGame* saved = nullptr;  // null: the running game
    int map = -1;

    int ReadNumber(VariableId id) const;
};

}  // namespace varn
