#include "platform/audio_output.h"

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "tests/support/support.h"

namespace platform {
namespace {

bool WaitFor(auto condition) {
    for (int i = 0; i < 500 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return condition();
}

// With the silent driver asked for, and where the real one doesn't exist.
TEST(AudioOutput, PullsSoundAtItsRate) {
    for (const char* driver : {"dummy", "no such driver"}) {
        SCOPED_TRACE(driver);
        setenv("SDL_AUDIODRIVER", driver, 1);
        std::atomic<int64_t> first = 0, second = 0;
        {
            const AudioOutput one([&](std::span<float> stereo) { first += int64_t(stereo.size() / 2); });
            ASSERT_TRUE(WaitFor([&] { return first > 0; }));
            const AudioOutput two([&](std::span<float> stereo) { second += int64_t(stereo.size() / 2); });
            const auto begin = std::chrono::steady_clock::now();
            const int64_t before = first;
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
            const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - begin;
            EXPECT_NEAR(double(first - before) / seconds.count(), AudioOutput::Rate, AudioOutput::Rate * 0.15);
            EXPECT_GT(second, 0);
        }
        const int64_t end = first;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        EXPECT_EQ(first, end);
    }
    unsetenv("SDL_AUDIODRIVER");
}

TEST(AudioOutput, GivesTheDeviceBackWhileItRests) {
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    std::atomic<int64_t> frames = 0;
    const AudioOutput output([&](std::span<float> stereo) { frames += int64_t(stereo.size() / 2); });
    ASSERT_TRUE(WaitFor([&] { return frames > 0; }));
    RestAudio(true);
    EXPECT_TRUE(WaitFor([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        return frames.exchange(0) == 0;
    }));
    RestAudio(false);
    EXPECT_TRUE(WaitFor([&] { return frames > 0; }));
    unsetenv("SDL_AUDIODRIVER");
}

}  // namespace
}  // namespace platform
