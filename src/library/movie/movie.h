// Movie playback. A movie texture is drawn like any other texture, and its frames advance in real time. The audio track
// is a separate sound handle. Once the movie system has started, LoadTexture also opens movies.
//
// The playback functions take the texture's handle. If it is not a movie texture, they do nothing and return false or
// an empty result.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>

#include "library/graphics/hooks.h"

namespace library {

void StartMovies();
void EndMovies();

// Opens a movie, paused at its first frame. Can be called on any thread.
Result<MovieHooks::Show> OpenMovie(const MovieHooks::OpenFile& openFile);
void UpdateMovieFrame(int movie);  // advances the movie's texture to the current frame

// Starts or resumes playback. If `loops` is omitted, the previous setting is kept. Does nothing if the movie is already
// playing, so pause it before you change `loops`.
void PlayMovie(int texture, std::optional<bool> loops = {});
void PauseMovie(int texture);
bool SeekMovie(int texture, int ms);             // returns false if `ms` is negative, or at or beyond the end
void SetMovieVolume(int texture, int volume);    // 0 (silent) to 10000 (full volume), in hundredths of a decibel
void SetMovieSpeed(int texture, double factor);  // 0 freezes playback; clamped to 100; negative values are ignored

struct MovieState {
    bool isPlaying = false;
    bool isOver = false;      // playback has reached the end; PlayMovie restarts it
    int time = 0;             // current position, in milliseconds
    int frames = 0;           // total number of frames
    int64_t framePeriod = 0;  // duration of one frame, in microseconds
};
std::optional<MovieState> GetMovieState(int texture);

// Sets a function that is called with the frame number each time the texture receives a new frame, including after a
// seek or the loss of the GPU context. Pass an empty function to remove it. The callback runs inside the call that
// needed the frame. It may filter or read the texture, and seek or pause the movie, but must not delete it.
void SetMovieFrameCallback(int texture, std::function<void(int texture, int64_t frame)> callback);

// Suspend and resume playing movies when the window becomes inactive or active. The library calls these automatically.
void PauseMoviesOnDeactivate();
void ResumeMoviesAfterActivate();

}  // namespace library
