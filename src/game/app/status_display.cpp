#include "game/app/status_display.h"

#include <algorithm>

#include "game/app/debug_pages.h"
#include "game/app/loading_screen.h"
#include "game/app/reload.h"
#include "game/data/tokens.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/clock.h"
#include "library/font/font.h"
#include "library/graphics/textures.h"
#include "library/image/image.h"
#include "library/library.h"
#include "library/window/window.h"

namespace varn {
namespace {

constexpr int64_t Ms = 1000;  // one millisecond, in microseconds

// Returns a bar with one mark per millisecond of frame time. Beyond 10 ms, each mark covers several milliseconds.
std::string TimeBar(int64_t microseconds) {
    constexpr int maxMarks = 21;
    std::string bar = library::FormatText("%d.%dms", microseconds / Ms, microseconds % Ms / 100);
    int marks = 0;
    const auto add = [&](std::string_view mark) {
        bar += mark;
        ++marks;
    };
    for (int64_t i = 0; i < microseconds / Ms && marks < maxMarks; ++i) {
        if (i < 10)
            add("|");
        else if (i <= 25 && i % 3 == 0)
            add(Localize("-"));
        else if (i > 25 && i % 5 == 0)
            add(Localize("*"));
    }
    return bar;
}

std::string AuthorTitle(const Game& game, int maxCommands) {
    constexpr const char* skips[] = {"NoSkip", "Skipx2", "Skipx3"};
    const SystemState& system = game.state.system;
    const int64_t drawTime = game.now.drawTimeUs;
    return Localize("FPS[Screen%d=%I64d.%I64dms<%s>/Inner%d]MouseX%d Y%d/Sprite%d [(%d.%dk)Ev time]=%s",
                    system.drawnFps, drawTime / Ms, drawTime % Ms / 100, skips[system.frameSkipLevel],
                    system.measuredFps, game.input.mouseX, game.input.mouseY, library::CountTextures(),
                    maxCommands / 1000, maxCommands % 1000 / 100,
                    TimeBar(*std::ranges::max_element(game.now.frameTimesUs)));
}

std::string PlayerTitle(const Game& game) {
    constexpr Text qualities[] = {"High Spec/Smooth", "Med Spec/ Normal", "Low Spec / Rough"};
    const SystemState& system = game.state.system;
    const std::string quality = Localize(qualities[system.frameSkipLevel]);
    if (game.run.mouse.allowed)
        return Localize("[ScreenFPS%d/InnerFPS%d] [%s(F5:Change)]  F8:Change Info / F9:Cursor Lock[%s]",
                        system.drawnFps, system.measuredFps, quality, game.run.mouse.locked ? "ON" : "OFF");
    return Localize("[ScreenFPS%d/InnerFPS%d] [%s(F5:Change)]  F8:Change Info", system.drawnFps, system.measuredFps,
                    quality);
}

void DrawReplayClock(int frames) {
    const std::string clock =
        library::FormatText("%.2i:%.2i:%.2i", frames / 216000, frames % 216000 / 3600, frames % 3600 / 60);
    library::DrawText(clock, {530, 460}, {.color = {235, 235, 255}});
}

}  // namespace

void StatusDisplay::CountUpdate(Game& game) {
    SystemState& system = game.state.system;
    const int64_t now = library::GetMillisecondTime();
    int64_t& second = game.now.playSecondStartMs;
    if (halfSecondStart < 0) halfSecondStart = now;
    if (!second) second = now;
    ++updates;
    if (now - halfSecondStart >= 500) {
        halfSeconds[half ^= 1] = updates;
        updates = 0;
        halfSecondStart = now;
    }
    const int passed = int((now - second) / 1000);
    system.playSeconds += passed;
    second += passed * 1000;
    system.measuredFps = halfSeconds[0] + halfSeconds[1];
}

void StatusDisplay::Draw(Game& game) {
    const int64_t now = library::GetMillisecondTime();
    if (secondStart < 0) secondStart = now;
    ++drawn;
    if (now - secondStart >= 1000) {
        game.state.system.drawnFps = drawn;
        drawn = 0;
        secondStart = now;
    }
    if (game.state.replay.playing) DrawReplayClock(game.state.replay.playFrame);
    UpdateTitle(game);
    if (game.run.start.testPlay && game.input.KeyDown(Key::F8)) DrawDebugOverlay(game);
    if (game.run.showsLog) library::DrawLog();
    if (now < game.now.reloadNoticeUntilMs) DrawReloadNotice(game);
}

void StatusDisplay::UpdateTitle(Game& game) {
    TitleBar& title = game.run.titleBar;
    const SystemState& system = game.state.system;
    if (title.showsRates && game.run.start.testPlay) {
        if (drawn % 5) return;
        commandCounts[nextCount++ % commandCounts.size()] = game.now.commandsRun;
        return library::SetMainWindowTitle(AuthorTitle(game, *std::ranges::max_element(commandCounts)));
    }
    const bool wasUpToDate = std::exchange(title.upToDate, true);
    if (title.showsRates) {
        const Rates now = {system.drawnFps, system.measuredFps, system.frameSkipLevel};
        if (std::exchange(shownRates, now) != now || !wasUpToDate) library::SetMainWindowTitle(PlayerTitle(game));
    } else if (!wasUpToDate) {
        library::SetMainWindowTitle(GameWindowTitle(game.data.basic) + SpellOutTokens(system.titleAddition));
    }
}

}  // namespace varn
