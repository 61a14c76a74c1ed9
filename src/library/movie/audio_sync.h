// Computes the position that a movie's audio should be at during playback.
// - If the movie plays once, the audio stays in sync with the video and continues to its own end.
// - If the movie loops, the audio restarts with each loop of the video, or loops independently (`audioLoops`).
#pragma once
#include <cstdint>
#include <optional>

namespace library {

struct PlaybackState {
    int64_t elapsed = 0;                       // playback time in microseconds, accumulated across loops
    int64_t videoLength = 0, audioLength = 0;  // durations of the video and the audio, in microseconds
    bool loops = false, isPlaying = true;
    bool audioLoops = false;  // set for Theora movies whose audio is longer than the video
};

// Returns the position in microseconds, or nothing if the audio should be silent.
inline std::optional<int64_t> AudioPosition(const PlaybackState& now) {
    if (!now.isPlaying || now.audioLength <= 0) return {};
    const int64_t loopLength = !now.loops ? 0 : now.audioLoops ? now.audioLength : now.videoLength;
    const int64_t position = loopLength > 0 ? now.elapsed % loopLength : now.elapsed;
    return position < now.audioLength ? std::optional(position) : std::nullopt;
}

}  // namespace library
