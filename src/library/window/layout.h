// Computes where the game's image goes in the window and where the window goes on the desktop. Has no side effects.
#pragma once
#include <optional>

#include "library/core/geometry.h"

namespace library {

struct Desktop {          // in physical pixels
    Rect area, workArea;  // the display's bounds, and the part not covered by panels
    Rect frame;           // window frame width on each side; 0 until the desktop has created the frame
};
struct WindowPlacement {
    Size screen;
    double scaleX = 1, scaleY = 1;
    std::optional<Point> position;  // the frame's top-left corner; if empty, the window is centred in the work area
    bool framed = true;
};
// Returns the window's client area, chosen so that the window and its frame fit in the work area. An image that is too
// large is scaled down, keeping its aspect ratio.
Rect PlanWindow(const WindowPlacement& placement, const Desktop& desktop);

// Returns the largest rectangle with the aspect ratio of `image`, centred in an area whose origin is 0, 0.
Rect FitImage(Size image, Size area);
Rect CentreImage(Size image, Size area);  // doesn't scale, so the result may extend beyond the area

// Restores the image's aspect ratio after the player has resized the window. If only one dimension changed, the other
// is adjusted to match; if both did, the larger result is used. PlanWindow then makes sure that the size fits.
Size KeepAspectRatio(Size image, Size previous, Size dragged);

Point ToImage(Point inWindow, const Rect& destination, Size image);
Point FromImage(Point inImage, const Rect& destination, Size image);  // the result is clamped to `destination`

}  // namespace library
