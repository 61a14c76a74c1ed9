#include "game/app/title.h"

#include "game/app/data_source.h"
#include "game/app/loading_screen.h"
#include "game/play/begin.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/fonts.h"
#include "game/presentation/images.h"
#include "game/presentation/window_images.h"
#include "game/state/game.h"
#include "library/graphics/screens.h"
#include "library/window/window.h"

namespace varn {

void ApplySmoothing(Game& game) {
    game.run.start.smooth = game.data.basic.settings[BasicInfo::Smoothing] == 1;
    library::SetSmoothWindow(game.run.start.smooth);
}

bool StartTitle(Game& game, LoadingScreen& loading, bool first) {
    GameData& data = game.data;
    if (!first) {
        game.now.screen = {};  // so that no mask covers the loading screen
        ReleaseImages(game);
        loading.Open(LoadingImages(data));
        loading.FadeIn({100, 67, 34, 1});
        loading.Show(20);
        if (!ReadBasicInfo(data) || !ReadDataFiles(data)) return false;  // the author may have changed the files
    }
    if (game.now.outcome == Outcome::Quit) return false;  // a fatal error was reported
    library::SetRunsInBackground(data.basic.settings[BasicInfo::RunInBackground] != 0);
    ApplySmoothing(game);
    if (first) ShowStartTitle(data.basic, 2);
    loading.Show(40);

    BeginNewGame(game);
    loading.Show(60);

    SetupFontFaces(game);
    LoadWindowImages(game);
    loading.Show(80);
    if (first) ShowStartTitle(data.basic, 3);
    CompileCommonEvents(game);
    RestartScripts(game);
    if (first) ShowStartTitle(data.basic, 4);
    loading.FadeOut({0, 30, 60, 90});
    loading.Close();
    return true;
}

}  // namespace varn
