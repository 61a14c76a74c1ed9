#include "library/movie/audio_sync.h"

#include <gtest/gtest.h>

namespace library {
namespace {

TEST(AudioPosition, FollowsThePictures) {
    constexpr bool Loops = true, Moves = true, OwnLoop = true;
    constexpr std::optional<int64_t> Silent;
    const struct {
        const char* what;
        MovieMoment now;
        std::optional<int64_t> place;
    } cases[] = {
        {"once", {700, 1000, 900}, 700},
        {"once, the sound is over", {950, 1000, 900}, Silent},
        {"once, behind the last picture", {1200, 1000, 1500}, 1200},
        {"once, all is over", {1500, 1000, 1500}, Silent},
        {"third round", {2300, 1000, 1000, Loops}, 300},
        {"third round, the sound is over", {2950, 1000, 900, Loops}, Silent},
        {"third round, a long sound of no loop of its own", {2300, 1000, 1500, Loops}, 300},
        {"a loop of its own", {2300, 1000, 1500, Loops, Moves, OwnLoop}, 800},
        {"a loop of its own counts only in a movie that loops", {1200, 1000, 1500, !Loops, Moves, OwnLoop}, 1200},
        {"stands still", {700, 1000, 1000, Loops, !Moves}, Silent},
        {"no sound", {0, 1000, 0, Loops}, Silent},
    };
    for (const auto& c : cases) EXPECT_EQ(AudioPosition(c.now), c.place) << c.what;
}

}  // namespace
}  // namespace library
