// The texts that scripts keep have a limit together: in variables, in databases, in pictures, in common events that
// wait for their turn, and in saves that were asked for single variables.
#pragma once
#include <cstddef>

#include "game/play/scripts/scripts.h"
#include "game/state/game.h"

namespace varn {

struct PictureRecord;

size_t TextBytesOf(const PictureRecord& picture);  // with those of the commands that wait for it

bool CountTexts(Game& game, size_t bytes);  // the next call's slow way

// Asked before texts of so many bytes are kept. False, and told to the player, when there is no room for them.
inline bool ReserveTextBytes(Game& game, size_t bytes) {
    size_t& room = game.now.scripts->textBudget;
    if (bytes > room) return CountTexts(game, bytes);
    room -= bytes;
    return true;
}

}  // namespace varn
