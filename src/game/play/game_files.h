// Scripts change files in the game folder through these functions, with names relative to that folder. After a write,
// append or delete, any code that shows or caches the file is notified. Saved games, which may still be waiting to be
// written to disk, are handled separately by saves.h.
#pragma once
#include <cstddef>
#include <span>
#include <string_view>

#include "platform/result.h"

namespace varn {

struct Game;

platform::Result<> WriteGameFile(Game& game, std::string_view name, std::span<const std::byte> bytes);
platform::Result<> WriteGameText(Game& game, std::string_view name, std::string_view text);  // uses WriteTextFile
platform::Result<> AppendToGameFile(Game& game, std::string_view name, std::span<const std::byte> bytes);
platform::Result<> DeleteGameFile(Game& game, std::string_view name);

// Finishes any pending saves to this file or folder. Call it before a script reads, looks up or lists files.
void AwaitGameFile(Game& game, std::string_view name);

}  // namespace varn
