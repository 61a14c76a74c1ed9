// Restores textures after the GPU context is lost. Each image remembers the source of its pixels.
//
// Sources are kept only if the device can report context loss and SetSourcesKept (screens.h) is on. Later draws and
// writes can't be restored: the image gets the pixels of its last complete source, or is blank if it has none.
#pragma once
#include <functional>

#include "library/graphics/back_end.h"

namespace library {

struct PixelSource {
    std::function<Image()> read;  // reads the pixels again; returns an empty image if they are unavailable
    Point offset;                 // position of the texture's image within those pixels
};
bool AreSourcesKept();
// Records the source that the texture's image has just been filled from.
void KeepSource(int texture, std::function<Image()> read, Point offset = {});

// Reopens the device, or falls back to the software renderer, and refills all textures. Call it between frames.
void RestoreGraphics();

}  // namespace library
