// An LD_PRELOAD library that prints the time at which a program presents its first frame, then exits the program.
#include <SDL.h>
#include <dlfcn.h>
#include <time.h>
#include <unistd.h>

#include <cstdio>

static void PrintTimeAndExit() {
    timespec t;
    clock_gettime(CLOCK_MONOTONIC, &t);
    std::printf("startup-mark first-frame %lld\n", t.tv_sec * 1000000000LL + t.tv_nsec);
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
