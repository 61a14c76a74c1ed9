#include <algorithm>

#include "game/data/limits.h"
#include "game/play/commands/values.h"
#include "game/play/scripts/command_run.h"

namespace varn {

static void Title(CommandRun& run) {
    run.game.state.system.resetHistory = 2;
    run.game.now.outcome = Outcome::ReturnToTitle;
}

static void EndGame(CommandRun& run) { run.game.now.outcome = Outcome::Quit; }

static void Pause(CommandRun& run) {
    int& wait = run.game.now.pauseMs;
    wait = Saturate(int64_t{wait} + std::max(run.Int(0), 0));
}

static void Clipboard(CommandRun& run) {
    constexpr VariableId clipboard = system_id::Clipboard;
    const auto [write, to] = run.Ints<2>();
    if (write)
        Variables(run.game).Put(clipboard, run.Text(0));
    else if (to)
        StoreText(run.game, to, Variables(run.game).Text(clipboard));
}

constinit const CommandInfo GameRows[] = {
    {Code::Title, "Title", "", "", 'F', Title},
    {Code::EndGame, "EndGame", "", "", 'F', EndGame},
    {Code::Pause, "Pause", "v milliseconds", "", '-', Pause},
    {Code::Clipboard, "Clipboard", "n write=0, d to", "O text", '-', Clipboard},
};
constinit const std::span<const CommandInfo> GameCommands = GameRows;

}  // namespace varn
