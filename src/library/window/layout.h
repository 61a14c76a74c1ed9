// Where the game's picture lies in the window, and where the window lies on the desktop. Plain arithmetic.
#pragma once
#include <optional>

#include "library/core/geometry.h"

namespace library {

struct Desktop {          // in real pixels
    Rect area, workArea;  // of the display; the work area is what panels leave free
    Rect frame;           // widths on each side, 0 until the desktop has made them
};
struct WindowWish {
    Size screen;
    double scaleX = 1, scaleY = 1;
    std::optional<Point> place;  // of the frame's corner; none: the middle of the work area
    bool framed = true;
};
// The window's inside. With its frame it lies on the work area: a picture that is too large for that gets smaller and
// keeps its shape.
Rect PlanWindow(const WindowWish& wish, const Desktop& desktop);

// The largest place for a picture of this shape in the middle of an area that begins at 0, 0.
Rect FitPicture(Size picture, Size area);
Rect CentrePicture(Size picture, Size area);  // at its own size; it may reach beyond the area

// The player has drawn the frame to a new size: the picture keeps its shape. A side that did not move follows the one
// that did; from a corner, the longer way counts. Whether there is room for it is PlanWindow's.
Size KeepShape(Size picture, Size before, Size dragged);

Point ToPicture(Point inWindow, const Rect& place, Size picture);
Point FromPicture(Point inPicture, const Rect& place, Size picture);  // clamped to the picture

}  // namespace library
