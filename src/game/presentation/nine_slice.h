// Nine-slice layout for frames and cursors: the corners of a 3 x 3 image keep their size, and the rest fills the area.
#pragma once
#include "library/core/geometry.h"

namespace varn {

// Calls draw(destination, column, row) for each slice that isn't empty. `area` is in base-size pixels, and
// `destination` is in screen pixels.
template <class Draw>
void ForEachSlice(const library::Rect& area, library::Size sliceSize, int zoom, Draw draw) {
    const int x[] = {area.left, area.left + sliceSize.width, area.right - sliceSize.width, area.right};
    const int y[] = {area.top, area.top + sliceSize.height, area.bottom - sliceSize.height, area.bottom};
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) {
            const library::Rect destination = {x[column] * zoom, y[row] * zoom, x[column + 1] * zoom,
                                               y[row + 1] * zoom};
            if (!destination.IsEmpty()) draw(destination, column, row);
        }
}

}  // namespace varn
