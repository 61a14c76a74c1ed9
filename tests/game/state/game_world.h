// A test fixture: a small game with 100 normal variables and 20 in each spare set. Error reports are collected in
// `reports`.
#pragma once
#include <string>
#include <vector>

#include "game/data/error_report.h"
#include "game/state/game.h"
#include "library/files/write_behind.h"
#include "platform/system.h"
#include "tests/game/data/reports.h"
#include "tests/support/support.h"

namespace varn {

// Makes a temporary folder the game folder, by pretending that the executable is in it.
struct TemporaryGameFolder : support::TemporaryFolder {
    TemporaryGameFolder() : originalPath(platform::ProgramPath()) {
        support::WriteText(*this / "varn", "");
        platform::SetProgramPath(*this / "varn");
    }
    ~TemporaryGameFolder() {
        library::AwaitWrites();
        platform::SetProgramPath(originalPath);
    }
    const std::string originalPath;
};

class GameWorld : public testing::Test {
protected:
    GameWorld() {
        game.run.start.testPlay = true;
        game.now.system.kind = Database::System;
        game.now.system.tables.resize(24);
        for (int set = 0; set < 10; ++set)
            game.now.system.Edit(sys::Variables + set).entries.resize(set == 0 ? 100 : 20);
        SetErrorPresenter([this](const ErrorReport& report) {
            if (!IsAboutSlowFrame(report)) reports.push_back(report.text);
        });
    }
    ~GameWorld() override { SetErrorPresenter({}); }

    Game game;
    GameData& data = game.data;
    std::vector<std::string> reports;
};

}  // namespace varn
