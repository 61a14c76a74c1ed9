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
struct Play {
    int updates = 0, drawn = 0, longestPause = 0;

    Play(int seconds, int frameStep, int updateMs, int drawMs, float drawRate = 1) {
        int64_t now = 0;
        FramePacer pacer(now, 60. / frameStep);
        for (int pause = 0; now < seconds * FramePacer::Second; ++updates) {
            const auto frame = pacer.Next(now, drawRate);
            now = std::max(now, frame.start) + updateMs * FramePacer::Millisecond;
            pause = frame.draws ? 0 : pause + 1;
            longestPause = std::max(longestPause, pause);
            if (frame.draws) now += drawMs * FramePacer::Millisecond, ++drawn;
        }
    }
};

TEST(FramePacer, KeepsTheUpdateRateBySkippingDraws) {
    EXPECT_NEAR(Play(10, 1, 1, 2).updates, 600, 1);
    EXPECT_NEAR(Play(10, 2, 1, 2).updates, 300, 1);
    EXPECT_EQ(Play(10, 1, 1, 2).longestPause, 0);
    const Play slowDrawing(10, 1, 1, 22);  // updates stay on time; frames are drawn when possible
    EXPECT_NEAR(slowDrawing.updates, 600, 4);
    EXPECT_GT(slowDrawing.drawn, 350);
    EXPECT_EQ(slowDrawing.longestPause, 1);
    EXPECT_EQ(Play(10, 1, 25, 5).longestPause, 1);  // updates alone are too slow: every second frame is drawn
    const Play rough(10, 1, 1, 22, 0.5f);           // the player has lowered the draw rate
    EXPECT_NEAR(rough.updates, 600, 4);
    EXPECT_NEAR(rough.drawn, 300, 4);
    EXPECT_EQ(Play(10, 1, 1, 2, 0.25f).longestPause, 0);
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
struct Show {
    double steps = 0;     // updates per second
    int lost = 0;         // dropped frames plus refreshes that missed a new frame, after the settling time
    double answered = 0;  // average latency from a key press to its frame, in milliseconds

    // `queue` is the number of frames that can wait for the display before presenting blocks. Only one frame in `every`
    // differs from the previous one and is presented.
    Show(double rate, int queue, bool follows, int every = 1) {
        constexpr double length = 600 * Second, settled = 20 * Second;
        const double refresh = Second / rate, phase = .9 * refresh;
        const auto timeOf = [&](int64_t number) { return double(number) * refresh + phase; };
        const int usual = int(std::ceil(rate / 60 - .01));  // refreshes per frame
        std::mt19937 random(5);
        std::lognormal_distribution<double> work(std::log(2 * Millisecond), .3);
        std::uniform_int_distribution<int> chance(0, 299);
        std::deque<int64_t> waiting;  // for each queued frame, the refresh that will show it
        FramePacer pacer(0, 60);
        double now = 0, lastRead = 0, sum = 0;
        int64_t last = 0;
        int frames = 0, shown = 0;
        for (; now < length; ++frames) {
            const auto frame = pacer.Next(int64_t(now), 1);
            const double read = now = std::max(now, double(frame.start));
            now += work(random) + (chance(random) ? 0 : 6 * Millisecond);
            lost += !frame.draws && read > settled;
            if (!frame.draws) continue;
            pacer.AddWork(int64_t(now - read));
            const double begin = now = std::max(now, double(frame.shown)), readBefore = std::exchange(lastRead, read);
            if (frames % every) continue;
            const int64_t number = std::max(int64_t(std::floor((now - phase) / refresh)) + 1, last + 1);
            waiting.push_back(number);
            std::erase_if(waiting, [&](int64_t one) { return timeOf(one) <= now; });
            for (; int(waiting.size()) > queue; waiting.pop_front()) now = timeOf(waiting.front());
            now += .3 * Millisecond;  // cost of the present call itself
            if (follows) pacer.FollowDisplay(rate, int64_t(now - begin));
            if (read > settled) lost += std::max(int(number - last) - usual * every, 0);
            sum += timeOf(number) - (readBefore + read) / 2;
            last = number;
            ++shown;
        }
        steps = frames / (now / Second);
        answered = sum / shown / Millisecond;
    }
};

TEST(FramePacer, FollowsTheDisplayWithoutDroppingFrames) {
    const struct {
        double rate;
        int queue;
        double steps, answered;
    } cases[] = {
        {59.94, 0, 59.94, 21}, {60, 0, 60, 21},    {60.06, 0, 60.06, 21}, {119.88, 0, 59.94, 21}, {120.2, 0, 60.1, 21},
        {59.94, 1, 59.94, 38}, {60.06, 1, 60, 38}, {59.94, 2, 59.94, 54}, {120, 1, 60, 21},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.rate << " Hz, " << c.queue << " queued");
        const Show show(c.rate, c.queue, true);
        EXPECT_EQ(show.lost, 0);
        EXPECT_NEAR(show.steps, c.steps, .1);
        EXPECT_LT(show.answered, c.answered);
    }
    EXPECT_GT(Show(59.94, 0, false).lost, 30);       // one every 17 seconds
    EXPECT_LT(Show(60, 0, true, 500).answered, 21);  // a mostly static screen
}

TEST(FramePacer, KeepsItsRateOnOtherRefreshRates) {
    for (const double rate : {30., 50., 75., 100., 144.})
        for (const int queue : {0, 1, 2}) EXPECT_NEAR(Show(rate, queue, true).steps, 60, .1) << rate;
}

}  // namespace
}  // namespace library
