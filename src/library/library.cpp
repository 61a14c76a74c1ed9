#include "library/library.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <string>

#include "library/core/clock.h"
#include "library/core/loads.h"
#include "library/core/log.h"
#include "library/core/state.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/input/input.h"
#include "library/model/live2d.h"
#include "library/model/models.h"
#include "library/movie/movie.h"
#include "library/sound/sound.h"
#include "library/text_input/text_input.h"
#include "library/window/window.h"
#include "platform/system.h"

namespace library {
namespace {

struct Module {
    const char* name;
    Result<void> (*start)();  // an error means that the program can't run
    void (*end)();
};
template <auto start>
Result<void> Started() {
    return start(), Result<void>();
}
// Graphics start early so that the first frame appears quickly. Movies start before sound so that they are paused first
// when the window becomes inactive.
constexpr Module Modules[] = {
    {"window", StartWindow, EndWindow},
    {"graphics", StartGraphics, EndGraphics},
    {"input", Started<StartInput>, [] {}},
    {"movies", Started<StartMovies>, EndMovies},
    {"sound", Started<StartSound>, EndSound},
    {"fonts", Started<StartFonts>, EndFonts},
    {"text input", Started<StartTextInput>, EndTextInput},
    {"models", Started<StartModels>, EndModels},
    {"Live2D", Started<StartLive2D>, EndLive2D},
};

void EndModules(size_t count) {
    while (count) Modules[--count].end();
}

// Logs the system information that is most useful for troubleshooting a player's problem.
void LogMachine() {
    constexpr int64_t MiB = 1 << 20;
    LogFormat("System: %s", platform::SystemName());
    LogFormat("Processor: %s", platform::CpuName());
    LogFormat("Memory: %d MB, %d MB free", platform::TotalMemory() / MiB, platform::FreeMemory() / MiB);
}

}  // namespace

Result<void> StartLibrary() {
    if (IsLibraryStarted()) return {};
    LogMachine();
    const int64_t begun = GetMillisecondTime();
    std::string times;
    for (size_t i = 0; i < std::size(Modules); ++i) {
        const int64_t before = GetMillisecondTime();
        const Result<void> started = Modules[i].start();
        if (const int64_t time = GetMillisecondTime() - before; time > 0)
            times += FormatText("%s%s %d", times.empty() ? ": " : ", ", Modules[i].name, time);
        if (started) continue;
        LogFormat("The program can't run: the %s module failed to start", Modules[i].name);
        EndModules(i);
        return started.GetError();
    }
    LogFormat("Started in %d ms%s", GetMillisecondTime() - begun, times);
    AddPumpStep(FinishLoads);
    SetLibraryStarted(true);
    // The program may exit without calling EndLibrary, but the GPU device must be destroyed before the system libraries
    // shut down.
    [[maybe_unused]] static const int registered = std::atexit(EndLibrary);
    return {};
}

void EndLibrary() {
    if (!IsLibraryStarted()) return;
    SetLibraryStarted(false);
    detail::isPaused = false;  // don't wait for the window to become active again
    EndLoads();
    EndModules(std::size(Modules));
}

void DrawLog() {
    constexpr int lineHeight = 14, margin = 4;
    static int font = -1;
    if (!GetFontState(font))
        font = MakeFont({.size = lineHeight - 2, .smoothing = Smoothing::Plain}).ValueOr(DefaultFont);
    const Size screen = GetTextureSize(GetDrawSettings().screen).value_or(Size{});
    const auto lines = GetLastLogLines(size_t(std::max(screen.height - 2 * margin, 0) / lineHeight));
    DrawBox({0, 0, screen.width, int(lines.size()) * lineHeight + 2 * margin}, {}, {.opacity = 200});
    for (size_t i = 0; i < lines.size(); ++i)
        DrawText(lines[i], {margin, margin + int(i) * lineHeight}, {.font = font});
}

void EndWithMessage(std::string_view text) {
    (void)Report({std::string(text)});
    EndLibrary();
    std::exit(1);
}

}  // namespace library
