#include "game/play/game_files.h"

#include <string>

#include "game/data/paths.h"
#include "game/presentation/pictures.h"
#include "library/files/streams.h"

namespace varn {

static platform::Result<> Told(Game& game, std::string_view name, platform::Result<> done) {
    if (done) FilesHaveChanged(game, {std::string(name)});
    return done;
}

platform::Result<> WriteGameFile(Game& game, std::string_view name, std::span<const std::byte> bytes) {
    return Told(game, name, library::WriteWholeFile(GameFolder(), name, bytes));
}

platform::Result<> WriteGameText(Game& game, std::string_view name, std::string_view text) {
    return Told(game, name, WriteTextFile(name, text));
}

platform::Result<> AppendToGameFile(Game& game, std::string_view name, std::span<const std::byte> bytes) {
    return Told(game, name, library::AppendToFile(GameFolder(), name, bytes));
}

platform::Result<> DeleteGameFile(Game& game, std::string_view name) {
    return Told(game, name, GameFolder().Delete(name));
}

}  // namespace varn
