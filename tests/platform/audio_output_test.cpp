#include "platform/audio_output.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <thread>
#include <utility>

#include "tests/support/screen.h"
#include "tests/support/support.h"

namespace platform {
namespace {

using support::Eventually;
using Clock = std::chrono::steady_clock;

// Returns the rate of `frames` in `time`, as a multiple of the output's rate.
double RelativeRate(int64_t frames, std::chrono::duration<double> time) {
    return double(frames) / time.count() / AudioOutput::Rate;
}

// Runs both with the dummy driver and with a driver that doesn't exist.
TEST(AudioOutput, PullsSoundAtItsRate) {
    for (const char* driver : {"dummy", "no such driver"}) {
        SCOPED_TRACE(driver);
        setenv("SDL_AUDIODRIVER", driver, 1);
        std::atomic<int64_t> firstFrames = 0, secondFrames = 0;
        std::atomic<bool> wasOnTime = false;
        Clock::time_point previous;
        {
            const AudioOutput firstOutput([&](std::span<float> stereo) {
                const auto frames = int64_t(stereo.size() / 2);
                const auto now = Clock::now();
                if (std::abs(RelativeRate(frames, now - std::exchange(previous, now)) - 1) < 0.15) wasOnTime = true;
                firstFrames += frames;
            });
            ASSERT_TRUE(Eventually([&] { return firstFrames > 0; }));
            const AudioOutput secondOutput(
                [&](std::span<float> stereo) { secondFrames += int64_t(stereo.size() / 2); });
            // A busy machine can delay blocks, but not hasten them: the average rate must not be too high, and at
            // least one block must arrive on time.
            const auto begin = Clock::now();
            const int64_t framesBefore = firstFrames;
            ASSERT_TRUE(Eventually([&] { return firstFrames - framesBefore >= AudioOutput::Rate / 2; }));
            const int64_t pulled = firstFrames - framesBefore;
            EXPECT_LT(RelativeRate(pulled, Clock::now() - begin), 1.15);
            EXPECT_TRUE(Eventually([&] { return wasOnTime.load(); }));
            EXPECT_GT(secondFrames, 0);
        }
        const int64_t framesAtEnd = firstFrames;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        EXPECT_EQ(firstFrames, framesAtEnd);
    }
    unsetenv("SDL_AUDIODRIVER");
}

TEST(AudioOutput, ReleasesTheDeviceWhileSuspended) {
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    std::atomic<int64_t> frames = 0;
    const AudioOutput output([&](std::span<float> stereo) { frames += int64_t(stereo.size() / 2); });
    ASSERT_TRUE(Eventually([&] { return frames > 0; }));
    SuspendAudio(true);
    EXPECT_TRUE(Eventually([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        return frames.exchange(0) == 0;
    }));
    SuspendAudio(false);
    EXPECT_TRUE(Eventually([&] { return frames > 0; }));
    unsetenv("SDL_AUDIODRIVER");
}

TEST(AudioOutput, EndsEvenIfTheSoundServerDoesNotRespond) {
    const support::TemporaryFolder folder;
    sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
    std::ranges::copy(folder / "server", address.sun_path);
    const int server = socket(AF_UNIX, SOCK_STREAM, 0);
    ASSERT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    setenv("SDL_AUDIODRIVER", "pulseaudio", 1);
    setenv("PULSE_SERVER", ("unix:" + folder / "server").c_str(), 1);
    int connection = -1;
    Clock::time_point begin;
    {
        std::atomic<bool> playsSilently = false;
        const AudioOutput output([&](std::span<float>) { playsSilently = true; });
        ASSERT_TRUE(Eventually([&] { return playsSilently.load(); }));
        ASSERT_EQ(listen(server, 1), 0);
        pollfd client = {server, POLLIN, 0};
        ASSERT_EQ(poll(&client, 1, 30'000), 1) << "finds a server that starts later";
        connection = accept(server, nullptr, nullptr);
        begin = Clock::now();
    }
    EXPECT_LT(Clock::now() - begin, std::chrono::seconds(20)) << "the client gives up after 30 seconds";
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    std::atomic<bool> plays = false;
    const AudioOutput next([&](std::span<float>) { plays = true; });
    close(connection);
    close(server);
    EXPECT_TRUE(Eventually([&] { return plays.load(); })) << "sound works again";
    unsetenv("PULSE_SERVER");
    unsetenv("SDL_AUDIODRIVER");
}

}  // namespace
}  // namespace platform
