#include "library/graphics/frames.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "library/core/log.h"
#include "library/core/state.h"
#include "library/graphics/screens.h"
#include "library/graphics/state.h"
#include "library/window/window.h"
#include "platform/clock.h"

namespace library {

FramePacer::Frame FramePacer::Next(int64_t now, float drawRate) {
    constexpr int64_t maxStep = Millisecond / 10;  // largest step that causes no visible stutter
    const int64_t step = std::clamp(pendingAdjustment, -maxStep, maxStep);
    pendingAdjustment -= step;
    next = std::max(next + step + (shortened ? std::exchange(shortened, 0) : period), now - MaxFramesBehind * period);
    credit += std::min(drawRate, 0.5f);
    const int64_t deadline = drawRate < 1 ? next : next + period;  // the program is late after this time
    const bool draws = now <= deadline || credit >= 1;
    if (draws) credit = 0;
    return {next - ExpectedWorkTime(), next, draws};
}

int64_t FramePacer::ExpectedWorkTime() const {
    constexpr int64_t maxWorkTime = 12 * Millisecond;  // a program that needs longer is late and doesn't wait anyway
    return std::min(*std::ranges::max_element(workTimes) * 5 / 4 + Millisecond / 2, maxWorkTime);
}

void FramePacer::FollowDisplay(double refreshRate, int64_t waited) {
    constexpr int64_t margin = 7 * Millisecond;  // lead time before the refresh, to absorb an occasional slow frame
    const double perSecond = double(Second) / double(period);
    const double refreshes = std::round(refreshRate / perSecond);  // display refreshes per frame
    if (refreshes < 1 || std::abs(refreshRate - refreshes * perSecond) > 1) return;
    if (refreshRate * double(margin) > double(Second)) return;
    if (waited > Millisecond) pendingAdjustment = waited - margin;  // a shorter wait is just the overhead of the call
}

void PresentFrame(FramePacer& pacer, const FramePacer::Frame& frame, int64_t begun) {
    SubmitFrame();
    pacer.RecordWorkTime(platform::NowNanoseconds() - begun);
    platform::SleepUntil(frame.presentAt);
    const int64_t before = platform::NowNanoseconds();
    PresentFrame();
    if (UsesGpu() && GetWaitForVSync())
        pacer.FollowDisplay(GetRefreshRate().value_or(0), platform::NowNanoseconds() - before);
}

bool NextFrame(int perSecond) {
    if (!IsLibraryStarted()) {
        (void)Report({"NextFrame can't be called before StartLibrary or after EndLibrary"});
        return false;
    }
    // Bypass SetRenderTarget: leaving the front screen presents it, which would show an incomplete frame.
    if (graphics.settings.screen == FrontScreen) graphics.settings.screen = BackScreen;
    static struct {
        int perSecond = 0;
        FramePacer pacer{0, 60};
        FramePacer::Frame frame;
        int64_t begun = 0;
    } loop;
    if (const int64_t now = platform::NowNanoseconds(); std::exchange(loop.perSecond, perSecond) != perSecond)
        loop = {perSecond, FramePacer(now, std::max(perSecond, 1)), {}, now};
    PresentFrame(loop.pacer, loop.frame, loop.begun);
    loop.frame = loop.pacer.Next(platform::NowNanoseconds(), 1);
    platform::SleepUntil(loop.frame.start);
    const bool continues = PumpMessages();
    loop.begun = platform::NowNanoseconds();
    return continues;
}

}  // namespace library
