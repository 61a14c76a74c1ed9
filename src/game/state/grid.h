// Places and directions on the map, and the two axes it has.
//
// Characters stand on half tiles: one at (x, y) covers the columns x and x + 1, its feet are on row y + 1. Drawn places
// are quarter pixels. A map may go on at its other side, on each axis for itself.
#pragma once
#include <initializer_list>

namespace varn {

struct Direction {
    int dx, dy;
    int clockwise;  // the next one of eight

    bool IsDiagonal() const { return dx && dy; }
};
constexpr Direction Directions[10] = {
    // by keypad digit; 0 and 5 are none
    {}, {-1, 1, 4}, {0, 1, 1}, {1, 1, 2}, {-1, 0, 7}, {}, {1, 0, 3}, {-1, -1, 8}, {0, -1, 9}, {1, -1, 6},
};
constexpr int BeyondAnyMap = 100000;  // half tiles or pixels: farther than anybody can go

constexpr int Down = 2, Left = 4, Right = 6, Up = 8;
constexpr int Opposite(int direction) { return direction ? 10 - direction : 0; }

// The direction of a vector, by its signs alone: 1 to 9, 5 for none.
constexpr int DirectionOf(int dx, int dy) { return 5 + (dx > 0) - (dx < 0) - 3 * ((dy > 0) - (dy < 0)); }

constexpr int Magnitude(int value) { return value < 0 ? -value : value; }

constexpr int Wrap(int value, int size) {  // into 0 to size - 1
    if (unsigned(value) < unsigned(size)) return value;
    const int rest = value % size;
    return rest < 0 ? rest + size : rest;
}

// The shortest way between two places on an axis that goes round after `size`.
constexpr int WrapDifference(int difference, int size) {
    int shortest = difference;
    for (const int other : {difference - size, difference + size})
        if (Magnitude(other) < Magnitude(shortest)) shortest = other;
    return shortest;
}

// What the map has twice: sideways and up and down. Places are quarter pixels where nothing else is said.
struct MapAxis {
    int cells = 0;
    bool loops = false;
    int display = 0;     // what the screen's first pixel shows
    int scrollLeft = 0;  // still to scroll, its sign is the direction
    int scrollStep = 4;  // a frame

    int shakePower = 0, shakeSpeed = 0;  // powers of two
    int shakeLeft = 0;                   // frames; from 100000 on without end
    int shakeOffset = 0;                 // 1/2048 tile
    int shakeDirection = 1;              // or -1
    int shakePixels = 0;                 // by which everything is drawn off its place

    // Places in any unit of which a cell has so many; half tiles, if nothing is said.
    constexpr int Way(int from, int to, int perCell = 2) const {  // the shortest, also over the edge
        return loops ? WrapDifference(to - from, cells * perCell) : to - from;
    }
    constexpr int Inside(int place, int perCell = 2) const {  // the same place, counted within such a map
        return loops ? Wrap(place, cells * perCell) : place;
    }
};

}  // namespace varn
