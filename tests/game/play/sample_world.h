// The sample game, played without a window.
#pragma once
#include "game/data/reports.h"
#include "play/begin.h"
#include "play/map/map_change.h"
#include "play/scripts/scripts.h"
#include "state/game.h"

namespace varn {

class SampleWorld : public testing::Test {
protected:
    SampleWorld() {
        data.folder = game.run.start.dataFolder = SAMPLE_GAME "/Data/";
        EXPECT_TRUE(LoadBasicInfo(data, data.folder + "BasicData/Game.dat"));
        ChooseLanguage(Language::Japanese);
        game.run.start.soundMask = 0;
        EXPECT_TRUE(LoadDatabases(data) && LoadCommonEvents(data) && LoadTileSets(data));
        game.now = Moment(data);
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
