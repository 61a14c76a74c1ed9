// Stalls that the player notices: frames dropped by a game's first movie and by writing variables to a save (on a disk
// where fsync takes 20 ms), and the time from the first frame to the first response to a key.
//   stops GAME_FOLDER
#include <SDL.h>
#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "common.h"
#include "game/data/script_writer.h"
#include "game/presentation/pictures.h"
#include "games.h"
#include "platform/system.h"

namespace {

using namespace varn;
using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

Clock::time_point firstPicture, lastPicture;  // when the first and the latest frame were presented

constexpr int Rest = 60;  // idle frames before the measured action, during which the game may preload

// Returns the number of frames dropped while the game was stalled.
double CountLostFrames(const bench::GameCopy& game) {
    constexpr double frame = 1000 / 60.0;
    int frames = 0, lost = 0;
    Clock::time_point before;
    game.Play([&](Game& played) {
        const auto now = Clock::now();
        // Input is polled as late as recent frame times allow, so two polls can be almost two frames apart.
        if (++frames > Rest / 2) lost += std::max(int(Milliseconds(now - before).count() / frame + 0.1) - 1, 0);
        before = now;
        if (frames > 3 * Rest) played.now.outcome = Outcome::Quit;
        return InputDevices{.active = true};
    });
    return lost;
}

double LoseToMovie(const char* sample) {
    bench::GameCopy game(sample);
    game.AddMovie("Pictures/Movie.ogv");
    game.MakeScript(ScriptWriter()
                        .Do(Code::Wait, {Rest})
                        .Do(Code::Picture, {1}, {"Pictures/Movie.ogv"})
                        .Do(Code::Wait, {10 * Rest}));
    return CountLostFrames(game);
}

double LoseToSaves(const char* sample) {
    constexpr int slot = 1, firstVariable = 2000000;
    ScriptWriter script;
    script.Do(Code::Wait, {Rest});
    for (int i = 0; i < 10; ++i) script.Do(Code::WriteSave, {slot, firstVariable + i, 1 + i});
    bench::GameCopy game(sample);
    game.MakeScript(script.Do(Code::Wait, {10 * Rest}));
    return CountLostFrames(game);
}

// Returns the milliseconds from the first frame to the frame that responds to the key.
double WaitForFirstKey(const char* sample) {
    bench::GameCopy game(sample);
    game.MakeAnswering();
    double time = 0;
    game.Play([&](Game& played) {
        InputDevices devices = {.active = true};
        devices.keys[Key::Enter] = true;
        if (!played.state.pictures->Find(1)) return devices;
        time = Milliseconds(lastPicture - firstPicture).count();
        played.now.outcome = Outcome::Quit;
        return devices;
    });
    return time;
}

// Runs `measure` in five new processes, since first-use costs occur only once per process. Returns the minimum, because
// other load on the machine can only increase the result.
double MeasureAnew(double (*measure)(const char*), const char* sample) {
    double least = 1e9;
    for (int run = 0; run < 5; ++run) {
        int ends[2];
        if (pipe(ends)) std::abort();
        const pid_t child = fork();
        if (!child) {
            const double figure = measure(sample);
            _exit(write(ends[1], &figure, sizeof figure) != sizeof figure);
        }
        close(ends[1]);
        double figure = 0;
        if (read(ends[0], &figure, sizeof figure) != sizeof figure) std::exit(1);
        close(ends[0]);
        waitpid(child, nullptr, 0);
        least = std::min(least, figure);
    }
    return least;
}

template <class... Arguments>
int Show(const char* function, Arguments... arguments) {
    const int result = reinterpret_cast<int (*)(Arguments...)>(dlsym(RTLD_NEXT, function))(arguments...);
    lastPicture = Clock::now();
    if (firstPicture == Clock::time_point()) firstPicture = lastPicture;
    return result;
}

}  // namespace

// These override the system's and SDL's functions.
extern "C" int fsync(int) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return 0;
}
extern "C" int SDL_UpdateWindowSurface(SDL_Window* window) { return Show("SDL_UpdateWindowSurface", window); }
extern "C" int SDL_UpdateWindowSurfaceRects(SDL_Window* window, const SDL_Rect* areas, int count) {
    return Show("SDL_UpdateWindowSurfaceRects", window, areas, count);
}

int main(int count, char** arguments) {
    if (count != 2) return std::fprintf(stderr, "Usage: %s GAME_FOLDER\n", *arguments), 2;
    platform::UseLargePages();
    const struct {
        const char* what;
        double (*measure)(const char*);
    } rows[] = {{"frames dropped by the first movie", LoseToMovie},
                {"frames dropped by ten `WriteSave` commands", LoseToSaves},
                {"ms from the first frame to the first key response", WaitForFirstKey}};
    for (const auto& row : rows) bench::tellFigure(row.what, MeasureAnew(row.measure, arguments[1]));
}
