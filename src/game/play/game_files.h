// The one door through which scripts and saves change files of the game's folder, named as scripts name them. What was
// written, added or deleted is told to whoever shows it or remembers something of it.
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

}  // namespace varn
