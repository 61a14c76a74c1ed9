// How the modules above take part in drawing.
#pragma once
#include <string_view>

#include "core/geometry.h"

namespace DoRir {

struct MovieHooks {
    // A Movie handle whose picture the graph shows, with the picture's size; -1 when the file is no movie. The graph's
    // pixels are made after the call; deleting the graph deletes the movie.
    int (*open)(int graph, std::string_view path, Size& size) = nullptr;
    int (*update)(int movie) = nullptr;  // brings the picture to the frame due now; comes before every draw of it
};
void SetMovieHooks(const MovieHooks& hooks);

struct ModelHooks {
    int (*drawPending)() = nullptr;  // before a frame is shown
    int (*deleteAll)() = nullptr;    // before the graphics end
};
void SetModelHooks(const ModelHooks& hooks);

}  // namespace DoRir
