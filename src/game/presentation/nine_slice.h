// Frames and cursors are images of 3 x 3 parts: the corners keep their size, the others fill what lies between them.
#pragma once
#include "library/core/geometry.h"

namespace varn {

// Calls draw(place, column, row) for every part that there is room for. The area is in pixels of the base size, the
// places are in window pixels.
template <class Draw>
void ForEachSlice(const library::Rect& area, library::Size part, int zoom, Draw draw) {
    const int x[] = {area.left, area.left + part.width, area.right - part.width, area.right};
    const int y[] = {area.top, area.top + part.height, area.bottom - part.height, area.bottom};
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) {
            const library::Rect place = {x[column] * zoom, y[row] * zoom, x[column + 1] * zoom, y[row + 1] * zoom};
            if (!place.IsEmpty()) draw(place, column, row);
        }
}

}  // namespace varn
