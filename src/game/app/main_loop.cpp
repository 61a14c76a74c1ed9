#include "game/app/main_loop.h"

#include <algorithm>

#include "game/app/debug_window.h"
#include "game/app/function_keys.h"
#include "game/play/frame.h"
#include "game/presentation/window_mode.h"
#include "library/core/clock.h"
#include "library/graphics/frames.h"
#include "library/graphics/screens.h"
#include "library/window/window.h"
#include "platform/clock.h"

namespace varn {

using library::FramePacer;

// A replay runs faster while the player holds the confirm button, and faster still if they also hold the sub button.
static int64_t ReplayPeriod(const Game& game) {
    const uint8_t live = game.input.liveBits;
    if (!game.state.replay.playing || !(live & ConfirmBit)) return 0;
    return (live & SubBit ? 1 : 5) * FramePacer::Millisecond;
}

// Pauses for as long as a script requested, keeping the window responsive. Returns false if the program should exit.
static bool Pause(Game& game, FramePacer& pacer) {
    const int pause = std::exchange(game.now.pauseMs, 0);
    if (!pause) return true;
    library::WaitMilliseconds(pause);
    pacer.Delay(pause * FramePacer::Millisecond);
    return !library::IsQuitRequested();
}

// Stops the replay and returns true if it has finished or the player has cancelled it.
static bool EndReplay(Game& game) {
    Replay& replay = game.state.replay;
    const bool ends = replay.playing && (replay.stopRequested || (game.input.liveBits & CancelBit));
    if (ends) replay.playing = replay.stopRequested = false;
    return ends;
}

// Returns whether to draw this frame, and clears the requests that apply to it alone. `isDue` is false if the game is
// running late or its window isn't visible.
static bool ShouldDraw(TransientState& now, bool isDue) {
    const bool mustDraw = std::exchange(now.mustDraw, false), justLoaded = std::exchange(now.justLoaded, false);
    return now.outcome == Outcome::Continue && (mustDraw || (isDue && !justLoaded));
}

static void Draw(Game& game, StatusDisplay& status) {
    const int64_t start = library::GetMicrosecondTime();
    if (DrawFrame(game)) status.Draw(game);
    game.now.drawTimeUs = library::GetMicrosecondTime() - start;
}

// Warms up shaders for later draws, for only as long as the player won't notice: the spare time of a frame, longer
// while the screen is static, and longer still if the player is also idle.
class ShaderWarmUp {
public:
    void EndFrame(const Game& game, bool isNew, bool inTime) {
        staticFrames = isNew ? 0 : staticFrames + 1;
        idleFrames = game.input.liveBits ? 0 : idleFrames + 1;
        const int milliseconds = staticFrames < 6 ? 6 : idleFrames < 60 ? 100 : 1000;
        if (inTime) library::WarmUpDraw(milliseconds);
    }

private:
    int staticFrames = 0, idleFrames = 0;  // drawn frames since the screen changed, and since a button was held
};

Outcome RunFrames(Game& game, StatusDisplay& status) {
    TransientState& now = game.now;
    FramePacer pacer(platform::NowNanoseconds(), 60. / game.run.start.frameStep);
    game.input.hatTrusted = game.run.devices(game).hat == -1;
    ShaderWarmUp warmUp;
    while (Pause(game, pacer)) {
        pacer.ShortenNextFrame(ReplayPeriod(game));
        const auto frame = pacer.Next(platform::NowNanoseconds(), game.state.system.DrawRate());
        platform::SleepUntil(frame.start);
        if (!library::PumpMessages()) break;

        const int64_t start = platform::NowNanoseconds();
        game.input.Poll(game);
        UpdatePointer(game, game.input);
        if (EndReplay(game)) return now.outcome = Outcome::ReturnToTitle;
        PlayFrame(game);
        std::ranges::rotate(now.frameTimesUs, now.frameTimesUs.end() - 1);
        now.frameTimesUs[0] = (platform::NowNanoseconds() - start) / 1000;

        const bool isVisible = library::IsScreenVisible();
        if (ShouldDraw(now, frame.draws && isVisible)) {
            Draw(game, status);
            const bool isNew = library::SubmitFrame(), inTime = platform::NowNanoseconds() < frame.presentAt;
            library::PresentFrame(pacer, frame, start);
            warmUp.EndFrame(game, isNew, inTime);
        } else if (!isVisible && now.outcome == Outcome::Continue) {
            SkipFrame(game);
            status.UpdateTitle(game);
        }
        if (now.outcome == Outcome::Continue) {
            HandleFunctionKeys(game);
            game.run.debugWindow->Update(game);
        }
        status.CountUpdate(game);
        game.run.settingsFile.WriteChanges(game.run.settings);
        if (now.outcome != Outcome::Continue) return now.outcome;
    }
    return Outcome::Quit;
}

}  // namespace varn
