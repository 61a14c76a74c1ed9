// Where the sound of a movie belongs while the pictures play.
// - Once: it is as far as the movie, and runs on to its own end.
// - Over and over: it begins anew with each round, or goes round by itself.
#pragma once
#include <cstdint>
#include <optional>

namespace library {

struct MovieMoment {
    int64_t elapsed = 0;              // microseconds that it has played, counted on over all rounds
    int64_t pictures = 0, sound = 0;  // their lengths
    bool loops = false, moves = true;
    bool ownLoop = false;  // Theora, with a sound longer than the pictures
};

inline std::optional<int64_t> AudioPosition(const MovieMoment& now) {  // microseconds; nothing: silent
    if (!now.moves || now.sound <= 0) return {};
    const int64_t round = !now.loops ? 0 : now.ownLoop ? now.sound : now.pictures;
    const int64_t place = round > 0 ? now.elapsed % round : now.elapsed;
    return place < now.sound ? std::optional(place) : std::nullopt;
}

}  // namespace library
