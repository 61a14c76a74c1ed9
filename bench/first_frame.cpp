// An LD_PRELOAD library that prints the time at which a program presents its first frame, then exits the program.
#include <SDL.h>
#include <dlfcn.h>
#include <unistd.h>

#include <cstdio>

#include "clock.h"

static void PrintTimeAndExit() {
    std::printf("startup-mark first-frame %.0f\n", bench::WallTime() * 1e9);
    std::fflush(stdout);
    _exit(0);  // skips driver shutdown, which is not part of start-up
}

extern "C" void SDL_GL_SwapWindow(SDL_Window* window) {
    reinterpret_cast<void (*)(SDL_Window*)>(dlsym(RTLD_NEXT, "SDL_GL_SwapWindow"))(window);
    reinterpret_cast<void (*)()>(SDL_GL_GetProcAddress("glFinish"))();
    PrintTimeAndExit();
}

// The software renderer presents through this function instead.
extern "C" int SDL_UpdateWindowSurface(SDL_Window* window) {
    reinterpret_cast<int (*)(SDL_Window*)>(dlsym(RTLD_NEXT, "SDL_UpdateWindowSurface"))(window);
    PrintTimeAndExit();
    return 0;
}
