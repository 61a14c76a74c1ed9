// How textures come back after the graphics card was reset: each image remembers where its pixels came from.
//
// Sources are kept only where the device can tell of a reset, and while SetSourcesKept (screens.h) allows it. What was
// drawn or written later can't come back: the image then has the pixels of its last whole source, or none.
#pragma once
#include <functional>

#include "library/graphics/back_end.h"

namespace library {

struct PixelSource {
    std::function<Image()> read;  // the picture once more; empty when it is gone
    Point corner;                 // where the image begins in it
};
bool AreSourcesKept();
void KeepSource(int texture, std::function<Image()> read, Point corner = {});  // of what has just filled its image

// Between two frames: opens a device anew, or goes on without one, and fills all textures.
void RestoreGraphics();

}  // namespace library
