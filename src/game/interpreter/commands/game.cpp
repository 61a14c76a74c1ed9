#include <algorithm>

#include "interpreter/arithmetic.h"
#include "interpreter/command_run.h"
#include "interpreter/commands/commands.h"
#include "interpreter/commands/values.h"
#include "interpreter/places.h"

namespace varn::commands {

Next Title(CommandRun& run) {
    run.game.state.system.resetHistory = 2;
    run.game.transient.sceneMode = 0;
    return Next::GoOn;
}

Next EndGame(CommandRun& run) {
    run.game.transient.sceneMode = -1;
    return Next::GoOn;
}

Next Pause(CommandRun& run) {
    int& wait = run.game.transient.extraWaitMs;
    wait = Saturate(int64_t{wait} + std::max(run.Int(0), 0));
    return Next::GoOn;
}

Next Clipboard(CommandRun& run) {
    constexpr VariableId clipboard = SystemTextIds + 45;
    const auto [write, to] = run.Ints<2>();
    if (write)
        Game_VariableStore::SetString(run.game, clipboard, run.Text(0));
    else if (to)
        StoreText(run.game, to, Game_VariableStore::GetString(run.game, clipboard));
    return Next::GoOn;
}

}  // namespace varn::commands
