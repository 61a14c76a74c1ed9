// Computes the position that a movie's audio should be at during playback.
// - If the movie plays once, the audio stays in sync with the video and continues to its own end.
// - If the movie loops, the audio restarts with each loop of the video, or loops independently (`ownLoop`).
#pragma once
#include <cstdint>
#include <optional>

namespace library {

struct MovieMoment {
    int64_t elapsed = 0;              // playback time in microseconds, accumulated across loops
    int64_t pictures = 0, sound = 0;  // durations of the video and the audio, in microseconds
    bool loops = false, moves = true;
    bool ownLoop = false;  // set for Theora movies whose audio is longer than the video
};

// Returns the position in microseconds, or nothing if the audio should be silent.
inline std::optional<int64_t> AudioPosition(const MovieMoment& now) {
    if (!now.moves || now.sound <= 0) return {};
    const int64_t round = !now.loops ? 0 : now.ownLoop ? now.sound : now.pictures;
    const int64_t place = round > 0 ? now.elapsed % round : now.elapsed;
    return place < now.sound ? std::optional(place) : std::nullopt;
}

}  // namespace library
