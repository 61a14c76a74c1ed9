// A fixture for script tests: a small game with three common events.
#pragma once
#include <string>
#include <vector>

#include "game/data/script_writer.h"
#include "game/play/scripts/interpreter.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/variables.h"
#include "tests/game/state/game_world.h"

namespace varn {

class ScriptWorld : public GameWorld {
protected:
    ScriptWorld() {
        data.commonEvents.resize(3);
        CompileCommonEvents(game);
        SetErrorLocator([this] { return DescribeRunningScript(game); });
    }
    ~ScriptWorld() override { SetErrorLocator({}); }

    // Sets a common event's command list.
    void SetCommonEvent(int id, std::vector<EventCommand> commands) {
        data.commonEvents[size_t(id)].commands = List(std::move(commands));
        CompileCommonEvents(game);
    }
    // Starts a command list as map event 3 of map 1 and runs it for `frames` frames.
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

    Interpreter interpreter;
};

constexpr int V = 2000000, S = 3000000;  // IDs of the first normal variable and the first string variable

}  // namespace varn
