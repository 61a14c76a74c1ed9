// Stalls that the player notices: frames dropped by a game's first movie and by writing variables to a save (on a disk
// where fsync takes 20 ms), and the time from the first frame to the first response to a key.
//   dropped_frames GAME_FOLDER
#include <SDL.h>
#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "clock.h"
#include "common.h"
#include "game/data/script_writer.h"
#include "game/presentation/pictures.h"
#include "games.h"
#include "platform/system.h"

namespace {

using namespace varn;

double firstPresent = 0, lastPresent = 0;  // when the first and the latest frame were presented (bench::WallTime)

constexpr int IdleFrames = 60;  // before the measured action, during which the game may preload

// Returns the number of frames dropped while the game was stalled.
double CountDroppedFrames(const bench::GameCopy& game) {
    constexpr double framePeriod = 1 / 60.0;
    int frames = 0, droppedFrames = 0;
    double previousPoll = 0;
    game.Play([&](Game& runningGame) {
        const double now = bench::WallTime();
        // Input is polled as late as recent frame times allow, so two polls can be almost two frames apart.
        if (++frames > IdleFrames / 2) droppedFrames += std::max(int((now - previousPoll) / framePeriod + 0.1) - 1, 0);
        previousPoll = now;
        if (frames > 3 * IdleFrames) runningGame.now.outcome = Outcome::Quit;
        return InputDevices{.active = true};
    });
    return droppedFrames;
}

double CountFramesDroppedByMovie(const char* sample) {
    bench::GameCopy game(sample);
    game.AddMovie("Pictures/Movie.ogv");
    game.ReplaceWithScript(ScriptWriter()
                               .Do(Code::Wait, {IdleFrames})
                               .Do(Code::Picture, {1}, {"Pictures/Movie.ogv"})
                               .Do(Code::Wait, {10 * IdleFrames}));
    return CountDroppedFrames(game);
}

double CountFramesDroppedBySaves(const char* sample) {
    constexpr int slot = 1, firstVariable = 2000000;
    ScriptWriter script;
    script.Do(Code::Wait, {IdleFrames});
    for (int i = 0; i < 10; ++i) script.Do(Code::WriteSave, {slot, firstVariable + i, 1 + i});
    bench::GameCopy game(sample);
    game.ReplaceWithScript(script.Do(Code::Wait, {10 * IdleFrames}));
    return CountDroppedFrames(game);
}

// Returns the milliseconds from the first frame to the frame that responds to the key.
double MeasureFirstKeyResponse(const char* sample) {
    bench::GameCopy game(sample);
    game.ReplaceWithKeyTest();
    double time = 0;
    game.Play([&](Game& runningGame) {
        InputDevices devices = {.active = true};
        devices.keys[Key::Enter] = true;
        if (!runningGame.state.pictures->Find(1)) return devices;
        time = (lastPresent - firstPresent) * 1e3;
        runningGame.now.outcome = Outcome::Quit;
        return devices;
    });
    return time;
}

// Runs `measure` in five new processes, since first-use costs occur only once per process. Returns the minimum, because
// other load on the machine can only increase the result.
double MeasureInNewProcesses(double (*measure)(const char*), const char* sample) {
    double minimum = 1e9;
    for (int run = 0; run < 5; ++run) {
        int ends[2];
        if (pipe(ends)) std::abort();
        const pid_t child = fork();
        if (!child) {
            const double result = measure(sample);
            _exit(write(ends[1], &result, sizeof result) != sizeof result);
        }
        close(ends[1]);
        double result = 0;
        if (read(ends[0], &result, sizeof result) != sizeof result) std::exit(1);
        close(ends[0]);
        waitpid(child, nullptr, 0);
        minimum = std::min(minimum, result);
    }
    return minimum;
}

template <class... Arguments>
int PresentAndRecordTime(const char* function, Arguments... arguments) {
    const int result = reinterpret_cast<int (*)(Arguments...)>(dlsym(RTLD_NEXT, function))(arguments...);
    lastPresent = bench::WallTime();
    if (!firstPresent) firstPresent = lastPresent;
    return result;
}

}  // namespace

// These override the system's and SDL's functions.
extern "C" int fsync(int) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return 0;
}
extern "C" int SDL_UpdateWindowSurface(SDL_Window* window) {
    return PresentAndRecordTime("SDL_UpdateWindowSurface", window);
}
extern "C" int SDL_UpdateWindowSurfaceRects(SDL_Window* window, const SDL_Rect* areas, int count) {
    return PresentAndRecordTime("SDL_UpdateWindowSurfaceRects", window, areas, count);
}

int main(int count, char** arguments) {
    if (count != 2) return std::fprintf(stderr, "Usage: %s GAME_FOLDER\n", *arguments), 2;
    platform::UseHugePages();
    const struct {
        const char* workload;
        double (*measure)(const char*);
    } rows[] = {{"frames dropped by the first movie", CountFramesDroppedByMovie},
                {"frames dropped by ten `WriteSave` commands", CountFramesDroppedBySaves},
                {"ms from the first frame to the first key response", MeasureFirstKeyResponse}};
    for (const auto& row : rows)
        bench::PrintMeasuredValue(row.workload, MeasureInNewProcesses(row.measure, arguments[1]));
}
