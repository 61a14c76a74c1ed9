// What keeps the player waiting: frames that a game loses to its first movie and to variables that it writes into a
// save, on a disk that needs 20 ms to keep them; and the time from the first picture to the first key that is answered.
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

Clock::time_point firstPicture, lastPicture;  // when they were shown

constexpr int Rest = 60;  // frames before something happens, in which the game may prepare it

// Frames that didn't come while the game stood still.
double CountLostFrames(const bench::GameCopy& game) {
    constexpr double frame = 1000 / 60.0;
    int frames = 0, lost = 0;
    Clock::time_point before;
    game.Play([&](Game& played) {
        const auto now = Clock::now();
        // Keys are read as late as the last frames allow: two looks may lie nearly two frames apart.
        if (++frames > Rest / 2) lost += std::max(int(Milliseconds(now - before).count() / frame + 0.1) - 1, 0);
        before = now;
        if (frames > 3 * Rest) played.now.outcome = Outcome::Ends;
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

// Milliseconds until the game has shown what the key asks for.
double WaitForFirstKey(const char* sample) {
    bench::GameCopy game(sample);
    game.MakeAnswering();
    double time = 0;
    game.Play([&](Game& played) {
        InputDevices devices = {.active = true};
        devices.keys[Key::Enter] = true;
        if (!played.state.pictures->Find(1)) return devices;
        time = Milliseconds(lastPicture - firstPicture).count();
        played.now.outcome = Outcome::Ends;
        return devices;
    });
    return time;
}

// In processes of their own, since there is one first time in each. The least counts: whatever else the machine does
// only adds to it.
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

// These take the place of the system's own.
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
    } rows[] = {{"frames lost to the first movie", LoseToMovie},
                {"frames lost to ten `WriteSave`", LoseToSaves},
                {"ms from the first picture to the first answered key", WaitForFirstKey}};
    for (const auto& row : rows) bench::tellFigure(row.what, MeasureAnew(row.measure, arguments[1]));
}
