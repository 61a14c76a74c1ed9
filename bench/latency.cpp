// Input latency: how soon a program shows a white square in its top left corner when Enter is pressed, and removes it
// on release. Each program is observed from outside, as a player sees it, and keys arrive at random times in a frame.
//   latency GAME_FOLDER
#include <SDL.h>
#include <SDL_opengl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "common.h"
#include "games.h"
#include "platform/system.h"

// Included last, because they define common words as macros.
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>

extern char** environ;

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::microseconds, std::chrono::milliseconds;
constexpr int Size = 100;  // side of the square, in pixels
constexpr microseconds Frame(16667);

// Runs a minimal 60 fps loop.
int RunBareLoop(bool onGpu) {
    SDL_Init(SDL_INIT_VIDEO);
    SDL_Window* window = SDL_CreateWindow("bare", 0, 0, 640, 480, onGpu ? SDL_WINDOW_OPENGL : 0);
    if (onGpu) SDL_GL_CreateContext(window);
    bool down = false;
    for (auto next = Clock::now();; std::this_thread::sleep_until(next += Frame)) {
        for (SDL_Event event; SDL_PollEvent(&event);) {
            if (event.type == SDL_QUIT) return 0;
            if (event.type == SDL_KEYDOWN || event.type == SDL_KEYUP) down = event.type == SDL_KEYDOWN;
        }
        if (onGpu) {
            glClearColor(down, down, down, 1);
            glClear(GL_COLOR_BUFFER_BIT);
            SDL_GL_SwapWindow(window);
        } else {
            SDL_FillRect(SDL_GetWindowSurface(window), nullptr, down ? 0xFFFFFF : 0);
            SDL_UpdateWindowSurface(window);
        }
    }
}

int RunGame(const char* sample, bool onGpu) {
    platform::UseHugePages();
    platform::AssumeGpu();
    bench::GameCopy game(sample, !onGpu);
    game.ReplaceWithKeyTest();
    return game.Play({});
}

class Program {
public:
    Program(std::vector<std::string> command, bool withVsync) {
        std::vector<char*> argv;
        for (std::string& word : command) argv.push_back(word.data());
        argv.push_back(nullptr);
        if (withVsync) setenv("LD_PRELOAD", DISPLAY_60_HZ, 1);
        if (posix_spawnp(&id, argv[0], nullptr, nullptr, argv.data(), environ)) id = 0;
        unsetenv("LD_PRELOAD");
    }
    ~Program() {
        if (id && !kill(id, SIGTERM)) waitpid(id, nullptr, 0);
    }
    Program(const Program&) = delete;

    pid_t id = 0;
};

Display* display;  // kept open, because a virtual X server resets when its last client disconnects

// Presses Enter and watches one pixel of a program's window.
class LatencyProbe {
public:
    // Waits for the window to appear and respond, then for a few more seconds, because the game's clock synchronises
    // with the display gradually.
    explicit LatencyProbe(pid_t program) : program(program) {
        XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });  // a window may close while being queried
        for (const auto end = Clock::now() + std::chrono::seconds(20); !responds && Clock::now() < end;) {
            window = FindWindow(DefaultRootWindow(display));
            if (window) XSetInputFocus(display, window, RevertToPointerRoot, CurrentTime);
            responds = window && MeasureResponse() > 0;
        }
        std::this_thread::sleep_for(std::chrono::seconds(3));
    }
    ~LatencyProbe() {
        if (down) XTestFakeKeyEvent(display, enter, False, CurrentTime);
        XFlush(display);
    }
    LatencyProbe(const LatencyProbe&) = delete;

    bool responds = false;

    // Presses or releases the key. Returns the seconds until the pixel changes, or 0 if it doesn't within 300 ms.
    double MeasureResponse() {
        std::this_thread::sleep_for(3 * Frame + Frame * (random() % 1000) / 1000);
        const unsigned long before = ReadPixel();
        const auto start = Clock::now();
        XTestFakeKeyEvent(display, enter, down = !down, CurrentTime);
        XFlush(display);
        while (Clock::now() < start + milliseconds(300)) {
            std::this_thread::sleep_for(microseconds(100));
            if (ReadPixel() != before) return std::chrono::duration<double>(Clock::now() - start).count();
        }
        return 0;
    }

private:
    const KeyCode enter = XKeysymToKeycode(display, XStringToKeysym("Return"));
    const pid_t program;
    Window window = 0;
    bool down = false;
    bench::Random random{uint32_t(program)};

    unsigned long ReadPixel() {
        XImage* const image = XGetImage(display, window, Size / 2, Size / 2, 1, 1, AllPlanes, ZPixmap);
        if (!image) return 0;
        const unsigned long pixel = XGetPixel(image, 0, 0);
        XDestroyImage(image);
        return pixel;
    }

    bool IsShownByProgram(Window candidate) {
        XWindowAttributes attributes;
        if (!XGetWindowAttributes(display, candidate, &attributes) || attributes.map_state != IsViewable) return false;
        Atom type;
        int bits;
        unsigned long count = 0, left;
        unsigned char* value = nullptr;
        XGetWindowProperty(display, candidate, XInternAtom(display, "_NET_WM_PID", False), 0, 1, False, XA_CARDINAL,
                           &type, &bits, &count, &left, &value);
        const bool same = count == 1 && *reinterpret_cast<long*>(value) == program;
        if (value) XFree(value);
        return same;
    }

    Window FindWindow(Window within) {
        if (IsShownByProgram(within)) return within;
        Window root, parent, *children = nullptr, found = 0;
        unsigned count = 0;
        if (!XQueryTree(display, within, &root, &parent, &children, &count)) return 0;
        for (unsigned i = 0; i < count && !found; ++i) found = FindWindow(children[i]);
        if (children) XFree(children);
        return found;
    }
};

void MeasureLatency(benchmark::State& state, const std::vector<std::string>& command, bool withVsync) {
    const Program program(command, withVsync);
    LatencyProbe probe(program.id);
    double total = 0;
    for (auto _ : state) {
        const double time = probe.responds ? probe.MeasureResponse() : 0;
        if (!time) return state.SkipWithError("no response to the key");
        state.SetIterationTime(time);
        total += time;
    }
    bench::SetRate(state, "responses/s", 1);
    state.counters["ms"] = total * 1000 / double(state.iterations());
}

void AddLatencyBenchmark(const char* name, const std::vector<std::string>& command, bool withVsync = false) {
    benchmark::RegisterBenchmark(name, MeasureLatency, command, withVsync)->Iterations(30)->UseManualTime();
}

}  // namespace

int main(int count, char** arguments) {
    const std::string self = "/proc/self/exe", mode = count > 2 ? arguments[1] : "";
    const bool onGpu = count > 3;
    if (mode == "--bare") return RunBareLoop(onGpu);
    if (mode == "--game") return RunGame(arguments[2], onGpu);
    if (count < 2) return std::fprintf(stderr, "Usage: %s GAME_FOLDER\n", *arguments), 2;
    if (!(display = XOpenDisplay(nullptr))) return std::fputs("Cannot connect to an X server.\n", stderr), 1;
    const std::string sample = arguments[1];
    AddLatencyBenchmark("input latency, software/own", {self, "--game", sample});
    AddLatencyBenchmark("input latency, software/bare SDL2 loop", {self, "--bare", sample});
    AddLatencyBenchmark("input latency, GPU/own", {self, "--game", sample, "gpu"});
    AddLatencyBenchmark("input latency, GPU/bare SDL2 loop", {self, "--bare", sample, "gpu"});
    AddLatencyBenchmark("input latency, vsync/own", {self, "--game", sample, "gpu"}, true);
    AddLatencyBenchmark("input latency, vsync/LÖVE", {"love", LOVE_PROGRAM}, true);
    char repetitions[] = "--benchmark_repetitions=5";
    arguments[1] = repetitions;
    return bench::RunBenchmarks(count, arguments);
}
