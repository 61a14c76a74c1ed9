#include "game/state/game.h"

namespace varn {

TransientState::TransientState(const GameData& data)
    : user(*data.databases[Database::User]), system(*data.databases[Database::System]) {}

Database* FindDatabase(Game& game, int kind) {
    switch (kind) {
        case Database::User: return &game.now.user;
        case Database::Changeable: return &game.state.changeable;
        case Database::System: return &game.now.system;
        default: return nullptr;
    }
}

AllDatabases GetNameDatabases(const Game& game) {
    return {&game.now.user, game.data.databases[Database::Changeable].get(), &game.now.system};
}

}  // namespace varn
