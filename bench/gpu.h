// Helpers for GPU benchmarks, which keep the driver's overhead from masking what is being measured.
#pragma once
#define GL_GLEXT_PROTOTYPES
#include <SDL.h>
#include <SDL_opengl.h>
#include <malloc.h>

#include <cstdlib>

#include "library/graphics/screens.h"
#include "library/window/window.h"

// Scissors drawing to one pixel, so that the driver fills nothing and a draw costs only its submission. Calls OpenGL
// directly, because the library culls draws outside its draw area and sets a separate scissor for each draw.
inline void ClipToOnePixel(bool on = true) {
    on ? glEnable(GL_SCISSOR_TEST) : glDisable(GL_SCISSOR_TEST);
    glScissor(0, 0, 1, 1);
}

// Stops malloc from returning memory to the system, as the game runtime also does. A software OpenGL driver allocates
// on every draw call, so page faults would otherwise dominate the results.
inline void KeepFreedMemory() {
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_TOP_PAD, 100 << 20);
}

// Keeps the library's window and renderer open for its lifetime, with the back screen as the render target and vsync
// disabled.
struct RenderWindow {
    explicit RenderWindow(library::Size size) {
        if (!library::ChangeScreenMode(size)) std::abort();
        SDL_InitSubSystem(SDL_INIT_VIDEO);  // balances the SDL_QuitSubSystem call made when the window closes
        if (!library::StartWindow() || !library::StartGraphics()) std::abort();
        library::SetWaitForVSync(false);
        library::SetRenderTarget(library::BackScreen);
    }
    ~RenderWindow() { library::EndGraphics(), library::EndWindow(); }
    RenderWindow(const RenderWindow&) = delete;
};
