#include "library.h"

#include <cstdlib>
#include <iterator>

#include "core/log.h"
#include "core/state.h"
#include "font/font.h"
#include "graphics/screens.h"
#include "input/input.h"
#include "model/live2d.h"
#include "model/models.h"
#include "movie/movie.h"
#include "sound/sound.h"
#include "text_input/text_input.h"
#include "window/window.h"

namespace library {
namespace {

struct Module {
    int (*start)();
    int (*end)();
    bool needed;  // without it the program can't run
};
// Graphics come early, since they show the first picture; movies before sound, since they are to pause first.
constexpr Module Modules[] = {
    {StartUpMainWindow, [] { return ShutDownMainWindow(), 0; }, true},
    {InitGraphics, TerminateGraphics, true},
    {SetupInputSystem, ShutdownInputSystem, false},
    {InitMovieSystem, TerminateMovieSystem, false},
    {StartSoundSystem, EndSoundSystem, false},
    {InitFontSystem, TerminateFontSystem, false},
    {InitTextInput, TerminateTextInput, false},
    {InitModels, TerminateModels, false},
    {InitLive2D, TerminateLive2D, false},
};

void EndModules(size_t count) {
    while (count) Modules[--count].end();
}

}  // namespace

int LibraryStartUp() {
    if (IsLibraryStarted()) return 0;
    for (size_t i = 0; i < std::size(Modules); ++i) {
        if (Modules[i].start() == 0 || !Modules[i].needed) continue;
        EndModules(i);
        return -1;
    }
    SetLibraryStarted(true);
    // A program may also end by `exit`: the window's device has to go before the system's libraries do.
    [[maybe_unused]] static const int registered = std::atexit(LibraryShutDown);
    return 0;
}

void LibraryShutDown() {
    if (!IsLibraryStarted()) return;
    SetLibraryStarted(false);
    EndModules(std::size(Modules));
}

}  // namespace library
