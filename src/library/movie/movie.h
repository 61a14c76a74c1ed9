// Movies: a texture that shows one is drawn like any other, and its picture follows the clock. The sound track is a
// sound handle of its own. LoadTexture opens movies, too, once the movie system has started.
//
// The calls take the texture. Without a movie behind it they do nothing, and answer nothing.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>

#include "library/graphics/hooks.h"

namespace library {

void StartMovies();
void EndMovies();

// On any thread. A texture shows the movie stopped at its first frame.
Result<MovieHooks::Show> OpenMovie(const MovieHooks::OpenFile& openFile);
void UpdateMovieFrame(int movie);  // brings the picture to the frame due now

void PlayMovie(int texture, std::optional<bool> loops = {});  // empty: once or over and over, as the last time
void PauseMovie(int texture);
bool SeekMovie(int texture, int ms);             // false at or beyond the end
void SetMovieVolume(int texture, int volume);    // 0 to 10000, in hundredths of a decibel
void SetMovieSpeed(int texture, double factor);  // 0 stands still, 100 at most; nothing below 0

struct MovieState {
    bool isPlaying = false;
    bool isOver = false;      // it has played to its end; PlayMovie begins it anew
    int time = 0;             // ms
    int frames = 0;           // of the whole movie
    int64_t framePeriod = 0;  // microseconds
};
std::optional<MovieState> GetMovieState(int texture);

// Called when the texture has got a new picture, with the number of its frame, once for each, also after a seek or a
// reset of the card; an empty function ends it. It runs inside the call that asked for the picture, and may filter or
// read the texture, seek and stop the movie, but not delete it.
void SetMovieFrameCallback(int texture, std::function<void(int texture, int64_t frame)> callback);

// What plays waits while the window is not active.
void PauseMoviesOnDeactivate();
void ResumeMoviesAfterActivate();

}  // namespace library
