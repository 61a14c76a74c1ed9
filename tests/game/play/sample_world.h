// A test fixture that runs the sample game without a window.
#pragma once
#include "game/play/begin.h"
#include "game/play/map/map_change.h"
#include "game/play/scripts/scripts.h"
#include "game/state/game.h"
#include "tests/game/data/reports.h"

namespace varn {

class SampleWorld : public testing::Test {
protected:
    SampleWorld() {
        data.folder = game.run.start.dataFolder = SAMPLE_GAME "/Data/";
        EXPECT_TRUE(LoadBasicInfo(data, data.folder + "BasicData/Game.dat"));
        SetLanguage(Language::Japanese);
        game.run.start.soundMask = 0;
        EXPECT_TRUE(LoadDatabases(data) && LoadCommonEvents(data) && LoadTileSets(data));
        game.now = TransientState(data);
        game.state = NewGameState(game);
        CompileCommonEvents(game);
        game.now.transfer = {.map = 1, .x = 10, .y = 10};
        ChangeMap(game);
        EXPECT_EQ(reports.Take(), "");
    }

    Reports reports;
    Game game;
    GameData& data = game.data;
};

}  // namespace varn
