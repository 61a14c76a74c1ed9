// A spatial index of the positions that map events occupy, or have occupied during this frame. Steps to other positions
// need no collision checks against events, so a thousand walking events cost little more than their own steps.
#pragma once
#include <cstdint>
#include <vector>

#include "game/state/grid.h"

namespace varn {

class EventGrid {
public:
    void BeginFrame(int columns, int rows) {  // map size in half tiles
        width = columns;
        height = rows;
        marks.resize(Side * Side);
        ++frame;  // invalidates the old marks
    }
    void Add(int event, int x, int y) {  // negative ids are not map events and are ignored
        if (marks.empty() || event < 0) return;
        Mark& mark = marks[Index(x, y)];
        const bool others = mark.frame == frame && mark.event != event;
        mark = {frame, uint16_t(others ? Several : event)};
    }
    static constexpr int None = -1, Several = 0xFFFF;
    // Returns the only other event that `event` could collide with at (x, y), or None if there is none. Returns
    // Several if all events must be checked, which is also the case before the first frame.
    int FindNear(int event, int x, int y) const {
        if (marks.empty()) return Several;
        int near = None;
        for (const int column : {x - 1, x, x + 1})
            for (const int row : {y, y + 1}) {  // a tall event also occupies the row above
                const Mark& mark = marks[Index(column, row)];
                if (mark.frame != frame || mark.event == event || mark.event == near) continue;
                if (near != None) return Several;
                near = mark.event;
            }
        return near;
    }

private:
    static constexpr int Side = 256;  // positions this far apart share a mark, which only costs an extra check
    struct Mark {
        uint16_t frame = 0;  // the last frame in which an event was at this position
        uint16_t event = 0;
    };
    std::vector<Mark> marks;
    uint16_t frame = 0;
    int width = 0, height = 0;

    size_t Index(int x, int y) const { return size_t(Wrap(x, width) % Side * Side + Wrap(y, height) % Side); }
};

}  // namespace varn
