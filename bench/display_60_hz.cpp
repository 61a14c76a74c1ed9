// An LD_PRELOAD library that simulates a 60 Hz display with vsync, for machines without one. Each buffer swap blocks
// until the next refresh, and the frame appears then.
#include <SDL.h>
#include <dlfcn.h>

#include <chrono>
#include <thread>

template <class Function>
static Function* FindOverridden(Function*, const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

extern "C" void SDL_GL_SwapWindow(SDL_Window* window) {
    using namespace std::chrono;
    using Refreshes = duration<int64_t, std::ratio<1, 60>>;
    static const auto swap = FindOverridden(SDL_GL_SwapWindow, "SDL_GL_SwapWindow");
    const auto finish = reinterpret_cast<void (*)()>(SDL_GL_GetProcAddress("glFinish"));
    finish();
    const auto refresh = floor<Refreshes>(steady_clock::now().time_since_epoch()) + Refreshes(1);
    std::this_thread::sleep_until(steady_clock::time_point(duration_cast<steady_clock::duration>(refresh)));
    swap(window);
    finish();
}

extern "C" int SDL_GetCurrentDisplayMode(int display, SDL_DisplayMode* mode) {
    static const auto getMode = FindOverridden(SDL_GetCurrentDisplayMode, "SDL_GetCurrentDisplayMode");
    const int result = getMode(display, mode);
    mode->refresh_rate = 60;
    return result;
}
