// Movies: a graph that shows one is drawn like any other, and its picture follows the clock. The sound track is a sound
// handle of its own. LoadGraph opens movies, too, once the movie system has started.
//
// The calls take the graph. Without a movie behind it they do nothing, and answer 0 or false.
#pragma once
#include <cstdint>
#include <functional>

#include "graphics/hooks.h"

namespace library {

int InitMovieSystem();
int TerminateMovieSystem();

// The Movie handle whose picture the graph shows, stopped at its first frame.
platform::Result<int> OpenMovie(int graph, const MovieHooks::OpenFile& openFile, Size& size);
void UpdateMovieFrame(int movie);  // brings the picture to the frame due now

void PlayGraphMovie(int graph, int type);  // 1 once, 3 over and over, -1 as the last time
void PauseGraphMovie(int graph);
bool SeekGraphMovie(int graph, int ms);                // false at or beyond the end
void SetGraphMovieVolume(int volume, int graph);       // 0 to 10000
void SetGraphMoviePlaySpeed(int graph, double speed);  // 1.0 normal, 0 stands still, 100 at most; nothing below 0
int GetGraphMovieTime(int graph);                      // ms
bool GetGraphMoviePlayState(int graph);
int GetGraphMovieFrameCount(int graph);
int64_t GetGraphMovieFramePeriodUs(int graph);  // microseconds

// Called when the graph has got a new picture, with the number of its frame, once for each, also after a seek; an empty
// function ends it. It runs inside the draw that asked for the picture, and may filter or read the graph, seek and stop
// the movie, but not delete it.
void SetMovieFrameCallback(int graph, std::function<void(int graph, int64_t frame)> callback);

// What plays waits while the window is not active.
void PauseMoviesOnDeactivate();
void ResumeMoviesAfterActivate();

}  // namespace library
