// Commands for effects that cover the whole screen.
#include <algorithm>

#include "game/data/limits.h"
#include "game/play/scripts/command_run.h"
#include "game/presentation/screen_effects.h"
#include "game/presentation/screen_mask.h"

namespace varn {
namespace {

Progress Frames(int frames) {
    const int length = int(std::clamp<int64_t>(int64_t{frames} + 1, 1, 32767));
    return {length, length};
}
int FromPercent(int percent) { return (std::clamp(percent, 0, 200) - 100) * 255 / 100; }

}  // namespace

static void Tone(CommandRun& run) {
    const auto [red, green, blue, frames, wait] = run.Ints<5>();
    ScreenTone& tone = run.game.state.system.tone;
    tone.start = tone.current;
    tone.target = {int16_t(FromPercent(red)), int16_t(FromPercent(green)), int16_t(FromPercent(blue))};
    tone.time = Frames(frames);
    if (wait) run.WaitUntil(WaitFor::ScreenColor, ToneColor);
}

static void Flash(CommandRun& run) {
    const auto [red, green, blue, frames, wait] = run.Ints<5>();
    ScreenFlash& flash = run.game.state.system.flash;
    flash.color = {int16_t(FromPercent(red) + 255), int16_t(FromPercent(green) + 255),
                   int16_t(FromPercent(blue) + 255)};
    flash.time = Frames(frames);
    if (wait) run.WaitUntil(WaitFor::ScreenColor, FlashColor);
}

static void Filter(CommandRun& run) {
    const auto [kind, a, b, c, frames] = run.Ints<5>();
    using limits::Clamp, limits::Number;
    SetScreenFilter(run.game, FilterCode(kind), {Clamp(a, Number), Clamp(b, Number), Clamp(c, Number)},
                    Clamp(frames, limits::Frames));
}

static void Transition(CommandRun& run) {
    const auto [wipe, frames, wait] = run.Ints<3>();
    SystemState& system = run.game.state.system;
    system.transitionWipe = std::max(wipe, -1);
    constexpr int maxFrames = 1000000;  // about 4.6 hours
    system.transitionFrames = std::clamp(frames, 0, maxFrames);
    system.transitionWaits = wait;
}

static void HoldScreen(CommandRun& run) {
    varn::HoldScreen(run.game);
    run.interpreter.heldScreen = run.game.now.screen.transition.request;
    run.WaitFrames(1);
}

static void ShowScreen(CommandRun& run) {
    const bool wait = run.Int(0);
    varn::ShowScreen(run.game);
    if (wait) run.WaitUntil(WaitFor::Transition);
}

static void Mask(CommandRun& run) {
    enum What { Clear, Fill, DrawFile, ByObject, MapItself };
    const auto [what, a, b, mode, centred] = run.Ints<5>();
    Game& game = run.game;
    switch (what) {
        case Clear: game.now.screen.mask->Clear(); break;
        case Fill: game.now.screen.mask->Fill(game, a); break;
        case DrawFile: game.now.screen.mask->DrawMaskFile(game, {a, b}, mode, centred, run.Text(0)); break;
        case ByObject: game.now.screen.mask->SetPerObjectMasking(game, a); break;
        case MapItself: game.state.system.mapMask = std::clamp(a, -1, 1); break;
        default: break;
    }
}

static void Display(CommandRun& run) {
    int& display = run.game.state.system.display;
    EnsureScreenDrawn(run.game);  // the last frame may stay on screen
    display = std::clamp(run.Int(0), 0, 2);
    if (display != SystemState::FrozenMap) return;
    run.game.now.screen.frozenMap = {};  // the next frame captures a new image
    run.game.now.mustDraw = true;
    run.WaitFrames(1);
}

constinit const CommandInfo ScreenRows[] = {
    {Code::Tone, "Tone", "v red=100, v green=100, v blue=100, v frames=0, n wait=0", "", 'W', Tone},
    {Code::Flash, "Flash", "v red=100, v green=100, v blue=100, v frames=8, n wait=0", "", 'W', Flash},
    {Code::Filter, "Filter", "n kind=-1, v a=0, v b=0, v c=0, v frames=0", "", '-', Filter},
    {Code::Transition, "Transition", "v wipe=-1, v frames=20, n wait=1", "", '-', Transition},
    {Code::HoldScreen, "HoldScreen", "", "", 'F', HoldScreen},
    {Code::ShowScreen, "ShowScreen", "n wait=1", "", 'W', ShowScreen},
    {Code::Mask, "Mask", "n what, v a=0, v b=0, n mode=0, n centred=0", "P file", '-', Mask},
    {Code::Display, "Display", "n what=1", "", 'F', Display},
};
constinit const std::span<const CommandInfo> ScreenCommands = ScreenRows;

}  // namespace varn
