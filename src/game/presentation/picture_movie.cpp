// Pictures that are movies: they play, loop, and obey scripts and saves.
#include <algorithm>

#include "movie/movie.h"
#include "presentation/picture.h"
#include "state/game.h"

namespace varn {

static void SetMovieVolume(const Game& game, int graph, int percent) {
    const int64_t volume = int64_t{percent} * game.state.system.masterVolume[0] / 100;
    const int quiet = 100 - int(std::clamp<int64_t>(volume, 0, 100));
    library::SetMovieVolume(graph, 10000 - quiet * quiet * quiet / 100);
}

// From a script.
void PictureRecord::SteerMovie(Game& game, EffectCode effect, int value) {
    const int graph = image ? int(image->graph) : -1;
    if (effect == EffectCode::MoviePlace) {
        library::SeekMovie(graph, value);
        movie.time = value;
    } else if (effect == EffectCode::MovieVolume) {
        SetMovieVolume(game, graph, value);
        movie.volume = value;
    } else if (value > 0) {
        movie.playing = 1;
        movie.speed = value;
        library::SetMovieSpeed(graph, value * .01);
        library::PlayMovie(graph, false);
    } else {
        movie.playing = 0;
        library::PauseMovie(graph);
    }
}

void PictureRecord::UpdateMovie(Game& game) {
    const int graph = image->graph;
    if (movie.resume) {
        movie.resume = false;
        library::SeekMovie(graph, std::max(movie.time, 0));
        library::SetMovieSpeed(graph, movie.speed * .01);
        SetMovieVolume(game, graph, movie.volume);
        if (movie.playing == 1)
            library::PlayMovie(graph, false);
        else
            library::PauseMovie(graph);
    }
    const bool played = movie.playing == 1;
    const library::MovieState state = library::GetMovieState(graph).value_or(library::MovieState{});
    movie.time = state.time;
    movie.playing = state.isPlaying;
    if (image->loops && played && !movie.playing) {
        library::SeekMovie(graph, 0);
        library::PlayMovie(graph, false);
        movie.time = 0;
        movie.playing = 1;
    }
}

}  // namespace varn
