// Where events stand, or have stood in this frame. Elsewhere nobody is in the way, and nobody needs to be asked: so a
// thousand walkers cost little more than their own steps.
#pragma once
#include <cstdint>
#include <vector>

#include "game/state/grid.h"

namespace varn {

class Crowd {
public:
    void BeginFrame(int columns, int rows) {  // half tiles
        width = columns;
        height = rows;
        marks.resize(Side * Side);
        ++frame;  // the old marks are forgotten
    }
    void Add(int event, int x, int y) {  // below 0: not an event
        if (marks.empty() || event < 0) return;
        Mark& mark = marks[Index(x, y)];
        const bool others = mark.frame == frame && mark.event != event;
        mark = {frame, uint16_t(others ? Several : event)};
    }
    // The only other event that can touch this one there; Nobody, or Several when all have to be asked, as before the
    // first frame.
    static constexpr int Nobody = -1, Several = 0xFFFF;
    int FindNear(int event, int x, int y) const {
        if (marks.empty()) return Several;
        int near = Nobody;
        for (const int column : {x - 1, x, x + 1})
            for (const int row : {y, y + 1}) {  // a tall one reaches up
                const Mark& mark = marks[Index(column, row)];
                if (mark.frame != frame || mark.event == event || mark.event == near) continue;
                if (near != Nobody) return Several;
                near = mark.event;
            }
        return near;
    }

private:
    static constexpr int Side = 256;  // what lies further away shares marks: that costs a question, no more
    struct Mark {
        uint16_t frame = 0;  // the last one in which someone stood there
        uint16_t event = 0;
    };
    std::vector<Mark> marks;
    uint16_t frame = 0;
    int width = 0, height = 0;

    size_t Index(int x, int y) const { return size_t(Wrap(x, width) % Side * Side + Wrap(y, height) % Side); }
};

}  // namespace varn
