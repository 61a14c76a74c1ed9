// Every number that a script can give, at both ends of `int`, in the whole program without a window. Then the game goes
// on: a message with choices, a step, a save and a load. The sanitizers tell what is wrong.
#include <sanitizer/common_interface_defs.h>

#include <cstdio>
#include <filesystem>

#include "app/run_game.h"
#include "data/error_report.h"
#include "data/script_writer.h"
#include "odd_commands.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "platform/window.h"
#include "play/saves.h"
#include "play/scripts/scripts.h"
#include "play/scripts/system_variables.h"
#include "play/scripts/variables.h"
#include "sample/player.h"
#include "state/game.h"
#include "support/support.h"

namespace varn {
namespace {

std::string trying;  // told when the program ends with a report

struct Case {
    std::string name;
    std::vector<std::function<void(Game&)>> changes;  // a frame each
};

void Run(Game& game, std::vector<EventCommand> commands) {
    game.now.scripts->main.Start(game, List(std::move(commands)), game.state.map.id, 1);
}

std::vector<Case> SystemVariableCases() {
    std::vector<Case> cases;
    constexpr size_t together = 8;  // system variables
    for (const int end : {std::numeric_limits<int>::max(), std::numeric_limits<int>::min()})
        for (const SystemVariable& variable : SystemVariables()) {
            if (!variable.write) continue;
            if (cases.empty() || cases.back().changes.size() == together) cases.emplace_back();
            cases.back().name += (cases.back().name.empty() ? "" : ", ") + std::string(variable.name);
            cases.back().changes.push_back([id = variable.id, end](Game& game) { Variables(game).Put(id, end); });
        }
    return cases;
}

std::vector<Case> CommandCases() {
    std::vector<Case> cases;
    for (const OddCommands& odd : EveryOddCommand()) {
        Case& each = cases.emplace_back(odd.name);
        for (const EventCommand& command : odd.commands)
            each.changes.push_back([command](Game& game) { Run(game, {command}); });
    }
    return cases;
}

constexpr const char* Clean = "Save/Clean";

struct Place {
    size_t each = 0, change = 0;  // what comes next
};

// On a map that goes round no edge stops anybody.
enum class Edges { Stop, GoRound };

SamplePlayer Sweep(Game& game, const std::vector<Case>& cases, Edges edges, Place& next) {
    while (game.state.map.id < 0) co_yield 0;
    SetErrorPresenter([](const ErrorReport&) {});
    Run(game, {});
    Variables(game).Put(VariableIds, 1);  // the prologue was seen
    co_yield 0;
    WriteSaveFile(game, 0, Clean);
    for (; next.each < cases.size(); next = {next.each + 1}) {
        const Case& each = cases[next.each];
        game.state.map.x.loops = game.state.map.y.loops = edges == Edges::GoRound;
        while (next.change < each.changes.size()) {
            trying = each.name + " " + std::to_string(next.change);
            Variables(game).Put(HoldsMost, std::numeric_limits<int>::max());
            each.changes[next.change++](game);
            co_yield 0;
        }
        trying = each.name + ", then a message with choices";
        Run(game, {Line(0, Code::Message, {}, {"a"}), Line(0, Code::Choices, {}, {"a", "b"}), Line(0, Code::End)});
        for (int frame = 0; frame < 8; ++frame) co_yield frame % 2 ? Key::Enter : 0;
        trying = each.name + ", then a step";
        Run(game, {});
        for (int frame = 0; frame < 2; ++frame) co_yield Key::Left;
        trying = each.name + ", then a save and a load";
        Run(game, {Line(0, Code::Save, {3}), Line(0, Code::Load, {3})});
        for (int frame = 0; frame < 2; ++frame) co_yield 0;
        EXPECT_EQ(game.now.outcome, Outcome::GoesOn) << trying;
        game.now.outcome = Outcome::GoesOn;
        game.now.load = {0, Clean, false};
        co_yield 0;
    }
    game.now.outcome = Outcome::Ends;
}

void Play(const std::vector<Case>& cases, Edges edges = Edges::Stop) {
    __sanitizer_set_death_callback([] { std::fprintf(stderr, "While trying %s\n", trying.c_str()); });
    const support::TemporaryFolder folder;
    std::filesystem::copy(SAMPLE_GAME, folder.path, std::filesystem::copy_options::recursive);
    support::WriteText(folder / "Game.ini", "SoftModeFlag=1\r\n");
    support::WriteText(folder / "tiles.txt", "1,2\n3,4");
    platform::SetProgramPath(folder / "varn");
    platform::StepClock();
    platform::UseHiddenDisplay();
    Place next;
    std::shared_ptr<SamplePlayer> player;
    const auto play = [&](Game& game) {
        if (!player) player = std::make_shared<SamplePlayer>(Sweep(game, cases, edges, next));
        InputDevices devices;
        devices.active = true;
        if (const int key = player->Done() ? 0 : player->NextKey()) devices.keys[size_t(key)] = 1;
        return devices;
    };
    // A way to a map that there isn't ends the game. Then it starts again, and goes on behind that.
    int starts = 0;
    for (; next.each < cases.size() && starts < 20; ++starts) {
        player = nullptr;
        EXPECT_EQ(RunGame({folder / "varn"}, play), 0) << trying;
    }
    EXPECT_LT(starts, 20) << trying;
    platform::UseHiddenDisplay(false);
}

}  // namespace

TEST(Sweep, NoSystemVariableDoesHarm) { Play(SystemVariableCases()); }

TEST(Sweep, NoCommandDoesHarm) { Play(CommandCases()); }
TEST(Sweep, NoCommandDoesHarmWhereMapsGoRound) { Play(CommandCases(), Edges::GoRound); }

}  // namespace varn
