#include "game/play/game_files.h"

#include <string>

#include "game/data/paths.h"
#include "game/play/saves.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "library/files/streams.h"
#include "library/files/write_behind.h"

namespace varn {

// Calls `change` to modify the file and, if it succeeds, notifies the code that uses the file.
static platform::Result<> Change(Game& game, std::string_view name, auto change) {
    AwaitGameFile(game, name);
    const platform::Result<> done = change();
    if (done) InvalidateFiles(game, {std::string(name)});
    return done;
}

platform::Result<> WriteGameFile(Game& game, std::string_view name, std::span<const std::byte> bytes) {
    return Change(game, name, [&] { return library::WriteWholeFile(GameFolder(), name, bytes); });
}

platform::Result<> WriteGameText(Game& game, std::string_view name, std::string_view text) {
    return Change(game, name, [&] { return WriteTextFile(name, text); });
}

platform::Result<> AppendToGameFile(Game& game, std::string_view name, std::span<const std::byte> bytes) {
    return Change(game, name, [&] { return library::AppendToFile(GameFolder(), name, bytes); });
}

platform::Result<> DeleteGameFile(Game& game, std::string_view name) {
    // A new save must be on disk before the one it replaces is deleted. Pending changes to the deleted save itself are
    // not written, since that would fail on a full disk. They are discarded only once the save is deleted.
    const std::string key = library::FileKey(GamePath() + std::string(name));
    if (!FinishSaves(game, key)) return platform::Error{"A new save could not be written"};
    const platform::Result<> deleted = GameFolder().Delete(name);
    const bool wasOnlyInMemory = game.now.changedSaves.contains(key) && !library::FindEntry(GameFolder(), name);
    if (!deleted && !wasOnlyInMemory) return deleted;
    game.now.changedSaves.erase(key);
    game.now.failedSaves.erase(key);
    InvalidateFiles(game, {std::string(name)});
    return {};
}

void AwaitGameFile(Game& game, std::string_view name) {
    UpdateSaves(game);
    library::AwaitWrites(GamePath() + std::string(name));
    library::AwaitWrites(GamePath() + std::string(platform::TrimPathEnd(name)));  // lookup may fall back to this
}

}  // namespace varn
