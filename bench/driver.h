// For benchmarks that draw on the graphics device: what its driver does beside must not hide what they measure.
#pragma once
#define GL_GLEXT_PROTOTYPES
#include <SDL_opengl.h>
#include <malloc.h>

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
