// Hooks through which higher-level modules (movies and models) take part in drawing.
#pragma once
#include <functional>
#include <memory>

#include "library/core/geometry.h"
#include "library/files/streams.h"
#include "platform/result.h"

namespace library {

struct MovieHooks {
    // Opens the movie's file. Video and audio are each read from a separate stream for the lifetime of the movie.
    using OpenFile = std::function<platform::Result<std::unique_ptr<StreamSource>>()>;
    // Creates a Movie handle that supplies the texture's frames, and sets `size` to the frame size. The texture's
    // pixels are allocated after the call. The movie is deleted with the last texture that shows any part of it.
    using Show = std::function<platform::Result<int>(int texture, Size& size)>;
    // Can be called on any thread. The function that it returns is called once.
    platform::Result<Show> (*open)(const OpenFile& openFile) = nullptr;
    void (*update)(int movie) = nullptr;  // advances the texture to the current frame; called before every draw of it
};
void SetMovieHooks(const MovieHooks& hooks);

struct ModelHooks {
    void (*deleteAll)() = nullptr;  // called before the graphics system shuts down
};
void SetModelHooks(const ModelHooks& hooks);

}  // namespace library
