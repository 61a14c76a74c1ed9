// Tests frame pacing against simulated workloads and displays.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <random>
#include <utility>

#include "library/graphics/frames.h"

namespace library {
namespace {

constexpr double Second = FramePacer::Second, Millisecond = FramePacer::Millisecond;

// Simulates frames with the given update and draw times, and counts them.
struct SimulatedRun {
    int updates = 0, drawn = 0, maxSkipped = 0;

    SimulatedRun(int seconds, int frameStep, int updateMs, int drawMs, float drawRate = 1) {
        int64_t now = 0;
        FramePacer pacer(now, 60. / frameStep);
        for (int skipped = 0; now < seconds * FramePacer::Second; ++updates) {
            const auto frame = pacer.Next(now, drawRate);
            now = std::max(now, frame.start) + updateMs * FramePacer::Millisecond;
            skipped = frame.draws ? 0 : skipped + 1;
            maxSkipped = std::max(maxSkipped, skipped);
            if (frame.draws) now += drawMs * FramePacer::Millisecond, ++drawn;
        }
    }
};

TEST(FramePacer, KeepsTheUpdateRateBySkippingDraws) {
    EXPECT_NEAR(SimulatedRun(10, 1, 1, 2).updates, 600, 1);
    EXPECT_NEAR(SimulatedRun(10, 2, 1, 2).updates, 300, 1);
    EXPECT_EQ(SimulatedRun(10, 1, 1, 2).maxSkipped, 0);
    const SimulatedRun slowDrawing(10, 1, 1, 22);  // updates stay on time; frames are drawn when possible
    EXPECT_NEAR(slowDrawing.updates, 600, 4);
    EXPECT_GT(slowDrawing.drawn, 350);
    EXPECT_EQ(slowDrawing.maxSkipped, 1);
    EXPECT_EQ(SimulatedRun(10, 1, 25, 5).maxSkipped, 1);  // updates alone are too slow: every second frame is drawn
    const SimulatedRun halfDrawRate(10, 1, 1, 22, 0.5f);  // the player has lowered the draw rate
    EXPECT_NEAR(halfDrawRate.updates, 600, 4);
    EXPECT_NEAR(halfDrawRate.drawn, 300, 4);
    EXPECT_EQ(SimulatedRun(10, 1, 1, 2, 0.25f).maxSkipped, 0);
}

TEST(FramePacer, CatchesUpOnOnlyAFewFrames) {
    FramePacer pacer(0, 60);
    int64_t now = 5 * FramePacer::Second;  // a long load
    int caughtUp = 0;
    while (pacer.Next(now, 1).start < now) ++caughtUp;
    EXPECT_LE(caughtUp, 7);
    pacer.Delay(FramePacer::Second);
    EXPECT_GT(pacer.Next(now, 1).start, now + FramePacer::Second);
}

// Simulates ten minutes of play in which frames take about 2 ms, and occasionally 8 ms.
struct SimulatedDisplay {
    double updateRate = 0;  // per second
    int droppedFrames = 0;  // dropped frames plus refreshes that missed a new frame, after the settling time
    double latency = 0;     // average latency from a key press to its frame, in milliseconds

    // `queueLength` is the number of frames that can wait for the display before presenting blocks. Only one frame in
    // `presentInterval` differs from the previous one and is presented.
    SimulatedDisplay(double refreshRate, int queueLength, bool followsDisplay, int presentInterval = 1) {
        constexpr double duration = 600 * Second, settlingTime = 20 * Second;
        const double refreshPeriod = Second / refreshRate, phase = .9 * refreshPeriod;
        const auto refreshTime = [&](int64_t refreshNumber) { return double(refreshNumber) * refreshPeriod + phase; };
        const int refreshesPerFrame = int(std::ceil(refreshRate / 60 - .01));
        std::mt19937 random(5);
        std::lognormal_distribution<double> workTime(std::log(2 * Millisecond), .3);
        std::uniform_int_distribution<int> chance(0, 299);
        std::deque<int64_t> queuedRefreshes;  // for each queued frame, the refresh that will show it
        FramePacer pacer(0, 60);
        double now = 0, lastInputTime = 0, totalLatency = 0;
        int64_t lastRefresh = 0;
        int frames = 0, presented = 0;
        for (; now < duration; ++frames) {
            const auto frame = pacer.Next(int64_t(now), 1);
            const double inputTime = now = std::max(now, double(frame.start));
            now += workTime(random) + (chance(random) ? 0 : 6 * Millisecond);
            droppedFrames += !frame.draws && inputTime > settlingTime;
            if (!frame.draws) continue;
            pacer.RecordWorkTime(int64_t(now - inputTime));
            const double begin = now = std::max(now, double(frame.presentAt)),
                         previousInputTime = std::exchange(lastInputTime, inputTime);
            if (frames % presentInterval) continue;
            const int64_t refreshNumber =
                std::max(int64_t(std::floor((now - phase) / refreshPeriod)) + 1, lastRefresh + 1);
            queuedRefreshes.push_back(refreshNumber);
            std::erase_if(queuedRefreshes, [&](int64_t queued) { return refreshTime(queued) <= now; });
            for (; int(queuedRefreshes.size()) > queueLength; queuedRefreshes.pop_front())
                now = refreshTime(queuedRefreshes.front());
            now += .3 * Millisecond;  // cost of the present call itself
            if (followsDisplay) pacer.FollowDisplay(refreshRate, int64_t(now - begin));
            if (inputTime > settlingTime)
                droppedFrames += std::max(int(refreshNumber - lastRefresh) - refreshesPerFrame * presentInterval, 0);
            totalLatency += refreshTime(refreshNumber) - (previousInputTime + inputTime) / 2;
            lastRefresh = refreshNumber;
            ++presented;
        }
        updateRate = frames / (now / Second);
        latency = totalLatency / presented / Millisecond;
    }
};

TEST(FramePacer, FollowsTheDisplayWithoutDroppingFrames) {
    const struct {
        double refreshRate;
        int queueLength;
        double updateRate, latency;
    } cases[] = {
        {59.94, 0, 59.94, 21}, {60, 0, 60, 21},    {60.06, 0, 60.06, 21}, {119.88, 0, 59.94, 21}, {120.2, 0, 60.1, 21},
        {59.94, 1, 59.94, 38}, {60.06, 1, 60, 38}, {59.94, 2, 59.94, 54}, {120, 1, 60, 21},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.refreshRate << " Hz, " << c.queueLength << " queued");
        const SimulatedDisplay display(c.refreshRate, c.queueLength, true);
        EXPECT_EQ(display.droppedFrames, 0);
        EXPECT_NEAR(display.updateRate, c.updateRate, .1);
        EXPECT_LT(display.latency, c.latency);
    }
    EXPECT_GT(SimulatedDisplay(59.94, 0, false).droppedFrames, 30);  // one every 17 seconds
    EXPECT_LT(SimulatedDisplay(60, 0, true, 500).latency, 21);       // a mostly static screen
}

TEST(FramePacer, KeepsItsRateOnOtherRefreshRates) {
    for (const double refreshRate : {30., 50., 75., 100., 144.})
        for (const int queueLength : {0, 1, 2})
            EXPECT_NEAR(SimulatedDisplay(refreshRate, queueLength, true).updateRate, 60, .1) << refreshRate;
}

}  // namespace
}  // namespace library
