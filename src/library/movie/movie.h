// Movies: a graph that shows one is drawn like any other, and its picture follows the clock. The sound track is a sound
// handle of its own. LoadGraph opens movies, too, once the movie system has started.
#pragma once
#include <cstdint>

#include "graphics/hooks.h"

namespace library {

int InitMovieSystem();
int TerminateMovieSystem();

// The Movie handle whose picture the graph shows, stopped at its first frame.
platform::Result<int> OpenMovie(int graph, const MovieHooks::OpenFile& openFile, Size& size);
int UpdateMovieFrame(int movie);  // brings the picture to the frame due now

// The movie behind a graph. All answer 0 for a graph without a movie, -1 for a bad handle.
int PlayGraphMovie(int graph, int type);  // 1 once, 3 over and over, -1 as the last time
int PauseGraphMovie(int graph);
int SeekGraphMovie(int graph, int ms);                // -1 at or beyond the end
int SetGraphMovieVolume(int volume, int graph);       // 0 to 10000
int SetGraphMoviePlaySpeed(int graph, double speed);  // 1.0 normal, 0 stands still, 100 at most; -1 below 0
int GetGraphMovieTime(int graph);                     // ms
int GetGraphMoviePlayState(int graph);                // 1 playing
int GetGraphMovieFrameCount(int graph);
int64_t GetGraphMovieFramePeriodUs(int graph);  // microseconds

// What plays waits while the window is not active.
int PauseMoviesOnDeactivate();
int ResumeMoviesAfterActivate();

}  // namespace library
