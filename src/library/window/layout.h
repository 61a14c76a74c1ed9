// Where the game's picture lies in the window, and how large the window is for it. Plain arithmetic.
#pragma once
#include "core/geometry.h"

namespace DoRir {

// The largest place for a picture of this shape in the middle of an area that begins at 0, 0.
Rect FitPicture(Size picture, Size area);

// The player has drawn the frame to a new size: the picture keeps its shape. A side that did not move follows the one
// that did; from a corner, the longer way counts.
Size KeepShape(Size picture, Size before, Size dragged, Size largest);

Point ToPicture(Point inWindow, const Rect& place, Size picture);
Point FromPicture(Point inPicture, const Rect& place, Size picture);  // clamped to the picture

}  // namespace DoRir
