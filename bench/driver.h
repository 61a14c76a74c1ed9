// For benchmarks that draw on the graphics device: what its driver does beside must not hide what they measure.
#pragma once
#define GL_GLEXT_PROTOTYPES
#include <SDL.h>
#include <SDL_opengl.h>
#include <malloc.h>

#include <cstdlib>

#include "library/graphics/screens.h"
#include "library/window/window.h"

// Clips away everything but one pixel, so that the driver fills nothing and a draw costs what it takes to ask for it.
// Not by the library: it doesn't even send what lies outside its draw area, and gives each draw a scissor of its own.
inline void ClipToOnePixel(bool on = true) {
    on ? glEnable(GL_SCISSOR_TEST) : glDisable(GL_SCISSOR_TEST);
    glScissor(0, 0, 1, 1);
}

// The software driver allocates for every draw call: without this, page faults would count most. The program itself
// keeps its memory, too.
inline void KeepMemory() {
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_TOP_PAD, 100 << 20);
}

// The library's window and its device as long as it lives, with the back screen to draw on; no frame waits for the
// display.
struct DrawnWindow {
    explicit DrawnWindow(library::Size size) {
        if (!library::ChangeScreenMode(size)) std::abort();
        SDL_InitSubSystem(SDL_INIT_VIDEO);  // the window ends one when it closes
        if (!library::StartWindow() || !library::StartGraphics()) std::abort();
        library::SetWaitForVSync(false);
        library::SetDrawScreen(library::BackScreen);
    }
    ~DrawnWindow() { library::EndGraphics(), library::EndWindow(); }
    DrawnWindow(const DrawnWindow&) = delete;
};
