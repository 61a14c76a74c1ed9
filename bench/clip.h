// Clips away everything but one pixel, so that the driver fills nothing and a draw costs what it takes to ask for it.
// Not by the library: it doesn't even send what lies outside its draw area, and gives each draw a scissor of its own.
#pragma once
#define GL_GLEXT_PROTOTYPES
#include <SDL_opengl.h>

inline void ClipToOnePixel(bool on = true) {
    on ? glEnable(GL_SCISSOR_TEST) : glDisable(GL_SCISSOR_TEST);
    glScissor(0, 0, 1, 1);
}
