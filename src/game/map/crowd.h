// Where events stand, or have stood in this frame. Elsewhere nobody is in the way, and nobody needs to be asked: so a
// thousand walkers cost little more than their own steps.
#pragma once
#include <cstdint>
#include <vector>

#include "map/grid.h"

namespace varn {

class Crowd {
public:
    void BeginFrame(int columns, int rows) {  // half tiles
        ++frame;                              // old marks are forgotten; one that returns after 256 frames does no harm
        if (columns == width && rows == height) return;
        marks.assign(size_t(columns) * size_t(rows), frame);
        width = columns;
        height = rows;
    }
    void Add(int x, int y) {
        if (width) marks[Index(x, y)] = frame;
    }
    // False: no event touches a character there. Before the first frame all may.
    bool MayTouch(int x, int y) const {
        if (!width) return true;
        for (const int column : {x - 1, x, x + 1})
            for (const int row : {y, y + 1})  // a tall one reaches up
                if (marks[Index(column, row)] == frame) return true;
        return false;
    }

private:
    std::vector<uint8_t> marks;  // the last frame in which someone stood there
    uint8_t frame = 0;
    int width = 0, height = 0;

    size_t Index(int x, int y) const { return size_t(Wrap(x, width)) * size_t(height) + size_t(Wrap(y, height)); }
};

}  // namespace varn
