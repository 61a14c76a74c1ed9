// The one door through which scripts change files of the game's folder, named as scripts name them. What was written,
// added or deleted is told to whoever shows it or remembers something of it. Saved games, which may still be on their
// way to the disk, have a door of their own, saves.h.
#pragma once
#include <cstddef>
#include <span>
#include <string_view>

#include "platform/result.h"

namespace varn {

struct Game;

platform::Result<> WriteGameFile(Game& game, std::string_view name, std::span<const std::byte> bytes);
platform::Result<> WriteGameText(Game& game, std::string_view name, std::string_view text);  // as WriteTextFile does
platform::Result<> AppendToGameFile(Game& game, std::string_view name, std::span<const std::byte> bytes);
platform::Result<> DeleteGameFile(Game& game, std::string_view name);

// Before a script reads a file, or looks for one or for those in a folder: what was saved there can be found.
void AwaitGameFile(Game& game, std::string_view name);

}  // namespace varn
