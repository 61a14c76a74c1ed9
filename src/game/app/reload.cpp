#include "game/app/reload.h"

#include "game/data/error_report.h"
#include "game/play/map/map_change.h"
#include "game/play/map/map_view.h"
#include "game/play/scripts/scripts.h"
#include "game/presentation/fonts.h"
#include "game/presentation/images.h"
#include "game/presentation/pictures.h"
#include "game/presentation/screen_effects.h"
#include "game/presentation/sound.h"
#include "game/presentation/window_images.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/clock.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"

namespace varn {

constexpr int NoticeMs = 2000;

void DrawReloadNotice(const Game& game) {
    constexpr struct {
        int y;
        Text text;
    } lines[] = {
        {150, "[Note] In Test Play, press Shift+F11 for full screen. (Outside Test Play, just press F11.)"},
        {168, "- Map file"},
        {186, "- Tile set settings"},
        {204, "- User Database, System Database"},
        {222, "- Common Events"},
        {249, "Reloading the latest versions of the files above."},
        {294, "* Please note that the Variant Database is not updated."},
    };
    const library::FontSettings font = library::GetDefaultFont();
    const library::DrawOn onBackScreen(library::BackScreen);
    library::SetDefaultFontSize(10);
    library::DrawBox({0, 0, game.run.start.screenWidth, game.run.start.screenHeight}, {0, 0, 0}, {.opacity = 180});
    for (const auto& line : lines) library::DrawText(Localize(line.text), {50, line.y}, {.color = {200, 200, 255}});
    library::SetDefaultFont(font);
}

void ReloadGameData(Game& game) {
    DrawReloadNotice(game);
    library::PresentFrame();
    GameData& data = game.data;
    // Data that can't be read keeps its old contents; everything else is replaced.
    if (ReadOrReport(LoadDatabases(data, true))) {
        game.now.user = *data.databases[Database::User];
        game.now.system = *data.databases[Database::System];
    }
    ReadOrReport(LoadCommonEvents(data), "Read Failed");
    ReadOrReport(LoadTileSets(data));
    ReleaseImages(game);
    ClearFontCache(game);
    game.now.screen.images = {};
    game.sound->Reset();
    game.state.variables.Fit(data, game.now.system);
    CompileCommonEvents(game);
    RestartScripts(game);
    game.now.dialogue = {};
    LoadWindowImages(game);

    game.state.pictures->LoadImages(game);
    game.sound->ResumeAfterLoad(game);

    Map& map = game.state.map;
    const int x = map.x.viewPosition, y = map.y.viewPosition;
    OpenMap(game, map.id);  // if the file is corrupt, the old map is kept
    BackdropSettings& fog = game.state.system.fog;
    SetBackdrop(game, fog, fog.number);
    PlayMapSound(game);
    map.x.viewPosition = x;
    map.y.viewPosition = y;
    game.now.screen.map = {};
    ShowScreen(game);  // any script that was holding the screen has ended
    game.now.reloadNoticeUntilMs = library::GetMillisecondTime() + NoticeMs;
}

}  // namespace varn
