#include "app/game_start.h"

#include <algorithm>
#include <random>

#include "app/data_source.h"
#include "app/download.h"
#include "app/loading_screen.h"
#include "data/error_report.h"
#include "game.h"
#include "interpreter/script_state.h"
#include "presentation/game_fonts.h"
#include "presentation/graphic_cache.h"
#include "presentation/screen_effects.h"
#include "presentation/sound_manager.h"
#include "presentation/window_images.h"
#include "window/window.h"

namespace varn {
void ChooseFrameSkip(Game& game, int level) {
    Game_SystemState& system = game.state.system;
    game.run.settings.frameSkip = system.frameSkipLevel = std::clamp(level, 0, 2);
    system.drawRate = 1.0f / float(1 << system.frameSkipLevel);
}

SavedGame NewGameState(const Game& game) {
    const GameData& data = *game.data;
    SavedGame state;
    state.system = Game_SystemState(game.run.start, data.basic);
    state.player = Game_Player(data.basic);
    state.player.graphic = data.basic.strings[BasicInfoData::HeroGraphic];
    state.changeable = *data.loaded[Database::Changeable];
    state.variables.Fit(data);
    return state;
}

bool StartTitle(Game& game, LoadingScreen& loading, bool first) {
    GameData& data = *game.data;
    if (!first) {
        AbortDownload(game);
        game.now.screen = {};  // no mask lies over the loading screen
        ReleaseGraphicCache(game);
        loading.Open(LoadingPictures(data));
        loading.Fade({-100, -67, -34, -1});
        loading.Show(20);
        if (!ReadBasicInfo(data) || !ReadDataFiles(data)) return false;  // an author may have changed them
    }
    if (game.now.outcome == Outcome::Ends) return false;  // a report has ended the program
    library::SetRunInBackgroundFlag(data.basic.settings[BasicInfoData::RunInBackground] != 0);
    if (first) ShowStartTitle(data.basic, 2);
    loading.Show(40);

    // Over a title last: how the game was reset, and a recording that plays, with its seed.
    const int resetHistory = game.state.system.resetHistory;
    Game_InputReplay replay = std::move(game.state.replay);
    const int seed = replay.playing ? replay.Seed() : int(std::random_device()() >> 1);
    game.state = NewGameState(game);
    game.state.system.resetHistory = resetHistory;
    game.state.variables.random.state = seed;
    game.state.replay = replay.playing ? std::move(replay) : Game_InputReplay(seed);
    game.now = {};
    game.input.StartAnew();
    // What scripts have asked of the program ends with their game.
    game.sound->Reset();
    game.run.mouse = {.inArea = game.run.mouse.inArea};
    game.run.titleBar = {.showsRates = game.run.start.testPlay};
    ChooseFrameSkip(game, game.run.settings.frameSkip);
    loading.Show(60);

    SetupFontFaces(game);
    LoadWindowImages(game);
    loading.Show(80);
    if (first) ShowStartTitle(data.basic, 3);
    CompileCommonEvents(game);
    RestartScripts(game);
    library::SetMouseCursorVisible(game.state.system.showMouseCursor);

    const auto start = [&](int field) { return GetNumber(data.sysDB, {sys::Start, 0, field}); };
    game.now.transfer = {.map = start(0), .x = 2 * start(1), .y = 2 * start(2)};

    if (first) ShowStartTitle(data.basic, 4);
    loading.Fade({100, 130, 160, 190});
    loading.Close();
    return true;
}

void RestoreRunningGame(Game& game, SavedGame saved, MapData map) {
    GameData& data = *game.data;
    if (saved.map.id != game.state.map.id) ReleaseGraphicCache(game);
    if (game.run.start.testPlay)
        ReadOrReport(LoadCommonEvents(data), "読み込み失敗");  // as the author has just saved them
    // What scripts wrote to the databases belongs to the game that ends here.
    data.userDB = *data.loaded[Database::User];
    data.sysDB = *data.loaded[Database::System];

    // Over a load last the recording and the player's frame skip.
    Game_InputReplay recording = std::move(game.state.replay);
    game.state = std::move(saved);
    game.state.replay = std::move(recording);
    game.state.system.holdsSave = false;
    game.now = {};
    ChooseFrameSkip(game, game.run.settings.frameSkip);
    if (!game.run.start.testPlay) game.run.titleBar = {};

    game.state.variables.Fit(data);
    CompileCommonEvents(game);
    RestartScripts(game);
    game.state.map.Restore(game, std::move(map));
    const auto& faces = game.state.system.fontFaces;
    for (size_t slot = 0; slot < faces.size(); ++slot) SetFontSlotFace(game, int(slot), faces[slot]);
    game.state.pictures.LoadImages(game);
    ApplyLoadedSystemState(game);
    game.sound->ResumeAfterLoad(game);
}

}  // namespace varn
