// Limits the total size of the strings that scripts store: in variables, databases, pictures, the arguments of queued
// common events, and saves that are cached because a script accessed their variables.
#pragma once
#include <cstddef>

#include "game/play/scripts/scripts.h"
#include "game/state/game.h"

namespace varn {

struct PictureRecord;

size_t TextBytesOf(const PictureRecord& picture);  // includes the strings of its delayed commands

bool RecountAndReserve(Game& game, size_t bytes);  // the slow path of ReserveTextBytes: recounts all strings

// Call this before storing `bytes` bytes of strings. Reports an error and returns false if they exceed the limit.
inline bool ReserveTextBytes(Game& game, size_t bytes) {
    size_t& budget = game.now.scripts->textBudget;
    if (bytes > budget) return RecountAndReserve(game, bytes);
    budget -= bytes;
    return true;
}

}  // namespace varn
