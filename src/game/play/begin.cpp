#include "game/play/begin.h"

#include <algorithm>
#include <random>

#include "game/data/error_report.h"
#include "game/messages/messages.h"
#include "game/play/download.h"
#include "game/play/map/map_change.h"
#include "game/play/map/people.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/fonts.h"
#include "game/presentation/images.h"
#include "game/presentation/pictures.h"
#include "game/presentation/sound.h"
#include "game/state/game.h"
#include "library/font/font.h"
#include "library/window/window.h"

namespace varn {

void SetFrameSkip(Game& game, int level) {
    game.run.settings.frameSkip = game.state.system.frameSkipLevel = std::clamp(level, 0, 2);
}

SavedGame NewGameState(const Game& game) {
    const GameData& data = game.data;
    SavedGame state;
    state.system = SystemState(game.run.start, data.basic);
    state.people->hero = Player(data.basic);
    state.people->hero.graphic = data.basic.strings[BasicInfo::HeroGraphic];
    state.changeable = *data.databases[Database::Changeable];
    state.variables.Fit(data, game.now.system);
    return state;
}

void BeginNewGame(Game& game) {
    // The reason for the reset, and any replay that is playing (with its seed), persist across the restart.
    const int resetHistory = game.state.system.resetHistory;
    Replay replay = std::move(game.state.replay);
    const int seed = replay.playing ? replay.Seed() : int(std::random_device()() >> 1);
    game.now = TransientState(game.data);
    game.state = NewGameState(game);
    game.state.system.resetHistory = resetHistory;
    game.state.variables.random.state = seed;
    game.state.replay = replay.playing ? std::move(replay) : Replay(seed);
    game.input.Restart();
    // Undo the changes that the previous game's scripts made to the program's state.
    game.sound->Reset();
    AbortDownload(game);
    game.run.mouse = {};
    game.run.titleBar = {.showsRates = game.run.start.testPlay};
    SetFrameSkip(game, game.run.settings.frameSkip);
    library::SetMouseCursorVisible(game.state.system.showMouseCursor);

    const auto start = [&](sys::Column column) { return GetNumber(game.now.system, column.Of(0)); };
    const auto halfTile = [&](sys::Column column) {
        return 2 * std::clamp(start(column), -BeyondAnyMap, BeyondAnyMap);
    };
    game.now.transfer = {.map = start(sys::StartMap), .x = halfTile(sys::StartX), .y = halfTile(sys::StartY)};
}

void RestoreRunningGame(Game& game, SavedGame saved, MapData map) {
    GameData& data = game.data;
    ReleaseImages(game);
    if (game.run.start.testPlay)
        ReadOrReport(LoadCommonEvents(data), "Read Failed");  // picks up the author's latest changes

    // The replay and the player's frame skip setting persist across a load.
    Replay recording = std::move(game.state.replay);
    game.state = std::move(saved);
    game.state.replay = std::move(recording);
    game.state.system.isSavedGame = false;
    game.now = TransientState(game.data);
    SetFrameSkip(game, game.run.settings.frameSkip);
    if (!game.run.start.testPlay) game.run.titleBar = {};

    game.state.variables.Fit(data, game.now.system);
    CompileCommonEvents(game);
    RestartScripts(game);
    RestoreMap(game, std::move(map));
    SystemState& system = game.state.system;
    for (size_t slot = 0; slot < system.fontFaces.size(); ++slot)
        SetFontSlotFace(game, int(slot), system.fontFaces[slot]);
    game.state.pictures->LoadImages(game);
    if (data.rules.foreignEditor) {  // these games start with both features off
        system.characterShiftY = 0;
        system.immediateMoveRoute = false;
    }
    library::SetMouseCursorVisible(system.showMouseCursor);
    library::SetDefaultFontSize(system.messageFontSize);
    if (system.language != -1) SetLanguage(LanguageOf(system.language));
    game.sound->ResumeAfterLoad(game);
}

}  // namespace varn
