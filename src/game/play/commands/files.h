// Helpers for files that scripts name. Names are relative to the game folder and must stay inside it.
#pragma once
#include <string>
#include <string_view>

#include "library/core/geometry.h"
#include "platform/result.h"

namespace varn {

struct Game;

// Returns whether a script may read or write this file, and reports the reason if not (for "", only in test play).
bool MayUseFile(Game& game, std::string_view name, bool write);
std::string GameFile(std::string_view name);        // returns the full path
bool CheckUtf8(Game& game, std::string_view text);  // reports an error if text from a file isn't UTF-8

// Saves an area of the draw screen as a PNG file in the game folder.
platform::Result<void> SaveScreen(Game& game, const library::Rect& area, std::string_view name);

// Matches case-insensitively (ASCII only). "*" matches any number of characters.
bool MatchesPattern(std::string_view name, std::string_view pattern);

}  // namespace varn
