// How the modules above take part in drawing.
#pragma once
#include <functional>
#include <memory>

#include "library/core/geometry.h"
#include "library/files/streams.h"
#include "platform/result.h"

namespace library {

struct MovieHooks {
    // Opens the movie's file: pictures and sound are read through a stream each, for as long as the movie lives.
    using OpenFile = std::function<platform::Result<std::unique_ptr<StreamSource>>()>;
    // Makes a Movie handle whose picture the texture shows, with the picture's size. The texture's pixels are made
    // after the call; the movie goes with the last texture that shows a part of it.
    using Show = std::function<platform::Result<int>(int texture, Size& size)>;
    platform::Result<Show> (*open)(const OpenFile& openFile) = nullptr;  // on any thread; what it gives is called once
    void (*update)(int movie) = nullptr;  // brings the picture to the frame due now; comes before every draw of it
};
void SetMovieHooks(const MovieHooks& hooks);

struct ModelHooks {
    void (*deleteAll)() = nullptr;  // before the graphics end
};
void SetModelHooks(const ModelHooks& hooks);

}  // namespace library
