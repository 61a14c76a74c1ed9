// Files that scripts name: relative to the program's folder, and never outside it.
#pragma once
#include <string>
#include <string_view>

#include "library/core/geometry.h"
#include "platform/result.h"

namespace varn {

struct Game;

// Whether a script may read or write this file; the reason against it has been reported.
bool MayUseFile(Game& game, std::string_view name, bool write);
std::string GameFile(std::string_view name);  // where it lies

// Writes a part of the draw screen as a PNG file of the game.
platform::Result<void> SaveScreen(Game& game, const library::Rect& area, std::string_view name);

// "*" stands for any number of letters; their case does not count.
bool MatchesPattern(std::string_view name, std::string_view pattern);

}  // namespace varn
