// A small game for tests of scripts: 100 normal variables, 20 in each spare set, and what the test adds.
#pragma once
#include <string>
#include <vector>

#include "data/error_report.h"
#include "data/script_writer.h"
#include "game.h"
#include "interpreter/event_interpreter.h"
#include "interpreter/variables.h"
#include "messages/messages.h"
#include "support/support.h"

namespace varn {

class ScriptWorld : public testing::Test {
protected:
    ScriptWorld() {
        game.data = &data;
        game.run.start.testPlay = true;
        data.sysDB.kind = Database::System;
        data.sysDB.types.resize(24);
        data.sysDB.defs.resize(24);
        for (int set = 0; set < 10; ++set)
            data.sysDB.types[size_t(sys::Variables + set)].Edit().data.resize(set == 0 ? 100 : 20);
        data.commonEvents.resize(3);
        CompileCommonEvents(game);
        SetErrorPresenter([this](const ErrorReport& report) { reports.push_back(report.text); });
    }
    ~ScriptWorld() override { SetErrorPresenter({}); }

    // Gives a common event its list.
    void Common(int id, std::vector<EventCommand> commands) {
        data.commonEvents[size_t(id)].commands = List(std::move(commands));
        CompileCommonEvents(game);
    }
    // Starts a list as map event 3 of map 1 and runs it for some frames.
    void Run(std::vector<EventCommand> commands, int frames = 1) {
        interpreter.Start(game, List(std::move(commands)), 1, 3);
        RunFrames(frames);
    }
    void RunFrames(int frames) {
        for (; frames > 0; --frames) {
            game.now.commandsRun = 0;
            interpreter.RunFrame(game);
        }
    }
    int Get(VariableId id) { return Variables(game).Number(id); }
    std::string GetText(VariableId id) { return Variables(game).Text(id); }
    void Put(VariableId id, int value) { Variables(game).Put(id, value); }

    GameData data;
    Game game;
    Game_EventInterpreter interpreter;
    std::vector<std::string> reports;
};

constexpr int V = 2000000, S = 3000000;  // normal and string variables

}  // namespace varn
