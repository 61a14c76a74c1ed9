// Movie pictures: playback, looping, control by scripts and resuming from a save.
#include <algorithm>

#include "game/presentation/picture.h"
#include "game/state/game.h"
#include "library/movie/movie.h"

namespace varn {

static void SetMovieVolume(const Game& game, int texture, int percent) {
    const int64_t volume = int64_t{percent} * game.state.system.masterVolume[0] / 100;
    const int attenuation = 100 - int(std::clamp<int64_t>(volume, 0, 100));
    library::SetMovieVolume(texture, 10000 - attenuation * attenuation * attenuation / 100);
}

// Makes the next update start the movie. When shown as a quad, a movie that is already there continues instead.
void PictureRecord::StartMovie(bool imageChanged, bool hasCorners) {
    if (imageChanged) movie = {};
    const auto state = GetMovieState();  // another picture may be playing it
    if (hasCorners && (!imageChanged || (state && state->isPlaying))) return;
    movie.time = 0;
    movie.playing = 1;
    movie.resume = true;
}

std::optional<library::MovieState> PictureRecord::GetMovieState() const {
    auto state = image && image->isMovie ? library::GetMovieState(image->texture) : std::nullopt;
    if (state && movie.resume) {
        state->isPlaying = movie.playing == 1;
        state->time = std::max(movie.time, 0);
    }
    return state;
}

// Handles a script's request to seek, or to change the volume or speed.
void PictureRecord::ControlMovie(Game& game, EffectCode effect, int value) {
    const int texture = image ? int(image->texture) : -1;
    if (effect == EffectCode::MoviePosition) {
        library::SeekMovie(texture, value);
        movie.time = value;
    } else if (effect == EffectCode::MovieVolume) {
        SetMovieVolume(game, texture, value);
        movie.volume = value;
    } else if (value > 0) {
        movie.playing = 1;
        movie.speed = value;
        library::SetMovieSpeed(texture, value * .01);
        if (const auto state = GetMovieState(); state && !state->isOver) library::PlayMovie(texture, false);
    } else {
        movie.playing = 0;
        library::PauseMovie(texture);
    }
}

void PictureRecord::UpdateMovie(Game& game) {
    const int texture = image->texture;
    if (movie.resume) {
        movie.resume = false;
        library::SeekMovie(texture, std::max(movie.time, 0));
        library::SetMovieSpeed(texture, movie.speed * .01);
        SetMovieVolume(game, texture, movie.volume);
        if (movie.playing == 1)
            library::PlayMovie(texture, false);
        else
            library::PauseMovie(texture);
    }
    const bool played = movie.playing == 1;
    const library::MovieState state = library::GetMovieState(texture).value_or(library::MovieState{});
    movie.time = state.time;
    movie.playing = state.isPlaying;
    if (image->loops && played && !movie.playing) {
        library::SeekMovie(texture, 0);
        library::PlayMovie(texture, false);
        movie.time = 0;
        movie.playing = 1;
    }
}

}  // namespace varn
