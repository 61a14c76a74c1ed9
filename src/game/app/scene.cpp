#include "app/scene.h"

#include <algorithm>

#include "app/debug_window.h"
#include "app/frame_pacer.h"
#include "app/function_keys.h"
#include "core/clock.h"
#include "graphics/screens.h"
#include "platform/clock.h"
#include "play/frame.h"
#include "presentation/window_mode.h"
#include "window/window.h"

namespace varn {

// A recording plays faster while the player holds decide, and as fast as it can with sub.
static int64_t ReplayPeriod(const Game& game) {
    const uint8_t live = game.input.liveBits;
    if (!game.state.replay.playing || !(live & DecideBit)) return 0;
    return (live & SubBit ? 1 : 5) * FramePacer::Millisecond;
}

Outcome RunFrames(Game& game, StatusDisplay& status) {
    Moment& now = game.now;
    FramePacer pacer(platform::NowNanoseconds(), game.run.start.frameStep);
    game.input.hatTrusted = game.run.devices(game).hat == -1;
    bool presentPending = false;
    while (library::PumpMessages() == 0) {
        if (const int pause = std::exchange(now.pauseMs, 0)) {  // the window answers meanwhile
            library::WaitMilliseconds(pause);
            if (library::GetLibraryEndRequest()) return Outcome::Ends;
            pacer.Delay(pause * FramePacer::Millisecond);
        }
        pacer.HurryTo(ReplayPeriod(game));
        const auto frame = pacer.Next(platform::NowNanoseconds(), game.state.system.DrawRate());
        platform::SleepUntil(frame.start);
        if (std::exchange(presentPending, false)) library::PresentFrame();

        const int64_t start = library::GetMicrosecondTime();
        now.commandsRun = 0;
        game.input.Poll(game);
        UpdatePointer(game, game.input);
        Replay& replay = game.state.replay;
        if (replay.playing && (game.input.liveBits & CancelBit)) replay.stopRequested = true;
        if (replay.playing && replay.stopRequested) {
            replay.playing = replay.stopRequested = false;
            return now.outcome = Outcome::ToTitle;
        }
        PlayFrame(game);
        std::ranges::rotate(now.frameTimesUs, now.frameTimesUs.end() - 1);
        now.frameTimesUs[0] = library::GetMicrosecondTime() - start;
        if (const bool draws = std::exchange(now.mustDraw, false) || frame.draws;
            draws && now.outcome == Outcome::GoesOn) {
            const int64_t drawStart = library::GetMicrosecondTime();
            if (DrawFrame(game)) status.DrawFrame(game);
            presentPending = true;
            now.drawTimeUs = library::GetMicrosecondTime() - drawStart;
        }
        if (now.outcome == Outcome::GoesOn) {
            HandleFunctionKeys(game);
            game.run.debugWindow->Update(game);
        }
        status.CountUpdate(game);
        game.run.settingsFile.Follow(game.run.settings);
        if (now.outcome != Outcome::GoesOn) return now.outcome;
    }
    return Outcome::Ends;
}

}  // namespace varn
