#include "library/movie/audio_sync.h"

#include <gtest/gtest.h>

namespace library {
namespace {

TEST(AudioPosition, FollowsTheVideo) {
    constexpr bool Loops = true, Playing = true, AudioLoops = true;
    constexpr std::optional<int64_t> Silent;
    const struct {
        const char* what;
        PlaybackState now;
        std::optional<int64_t> position;
    } cases[] = {
        {"once", {700, 1000, 900}, 700},
        {"once, after the end of the audio", {950, 1000, 900}, Silent},
        {"once, after the last frame", {1200, 1000, 1500}, 1200},
        {"once, after the end of both", {1500, 1000, 1500}, Silent},
        {"third loop", {2300, 1000, 1000, Loops}, 300},
        {"third loop, after the end of the audio", {2950, 1000, 900, Loops}, Silent},
        {"third loop, longer audio that restarts with the video", {2300, 1000, 1500, Loops}, 300},
        {"audio loops independently", {2300, 1000, 1500, Loops, Playing, AudioLoops}, 800},
        {"audioLoops is ignored unless the movie loops", {1200, 1000, 1500, !Loops, Playing, AudioLoops}, 1200},
        {"not playing", {700, 1000, 1000, Loops, !Playing}, Silent},
        {"no audio", {0, 1000, 0, Loops}, Silent},
    };
    for (const auto& c : cases) EXPECT_EQ(AudioPosition(c.now), c.position) << c.what;
}

}  // namespace
}  // namespace library
