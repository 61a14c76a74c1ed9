#include <algorithm>

#include "interpreter/arithmetic.h"
#include "interpreter/command_run.h"
#include "interpreter/commands/commands.h"

namespace varn::commands {
namespace {

int16_t Frames(int frames) { return int16_t(std::clamp<int64_t>(int64_t{frames} + 1, 1, 32767)); }
int FromPercent(int percent) { return (std::clamp(percent, 0, 200) - 100) * 255 / 100; }

}  // namespace

Next Tone(CommandRun& run) {
    const auto [red, green, blue, frames, wait] = run.Ints<5>();
    ScreenTone& tone = run.game.state.system.tone;
    tone.start = tone.current;
    tone.target = {int16_t(FromPercent(red)), int16_t(FromPercent(green)), int16_t(FromPercent(blue))};
    tone.remaining = tone.total = Frames(frames);
    return wait ? run.WaitUntil(WaitFor::ScreenColor, ToneColor) : Next::GoOn;
}

Next Flash(CommandRun& run) {
    const auto [red, green, blue, frames, wait] = run.Ints<5>();
    ScreenFlash& flash = run.game.state.system.flash;
    flash.color = {int16_t(FromPercent(red) + 255), int16_t(FromPercent(green) + 255),
                   int16_t(FromPercent(blue) + 255)};
    flash.remaining = flash.total = Frames(frames);
    return wait ? run.WaitUntil(WaitFor::ScreenColor, FlashColor) : Next::GoOn;
}

Next Display(CommandRun& run) {
    run.game.state.system.display = std::clamp(run.Int(0), 0, 2);
    return Next::GoOn;
}

}  // namespace varn::commands
