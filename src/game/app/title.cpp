#include "app/title.h"

#include "app/data_source.h"
#include "app/loading_screen.h"
#include "play/begin.h"
#include "play/scripts/scripts.h"
#include "presentation/fonts.h"
#include "presentation/images.h"
#include "presentation/window_images.h"
#include "state/game.h"
#include "window/window.h"

namespace varn {

bool StartTitle(Game& game, LoadingScreen& loading, bool first) {
    GameData& data = game.data;
    if (!first) {
        game.now.screen = {};  // no mask lies over the loading screen
        ReleaseImages(game);
        loading.Open(LoadingPictures(data));
        loading.Fade({-100, -67, -34, -1});
        loading.Show(20);
        if (!ReadBasicInfo(data) || !ReadDataFiles(data)) return false;  // an author may have changed them
    }
    if (game.now.outcome == Outcome::Ends) return false;  // a report has ended the program
    library::SetRunInBackgroundFlag(data.basic.settings[BasicInfo::RunInBackground] != 0);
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
    loading.Fade({100, 130, 160, 190});
    loading.Close();
    return true;
}

}  // namespace varn
