// Positions and directions on the map, and the state of its two axes.
//
// Characters are positioned in half tiles: a character at (x, y) covers columns x and x + 1, and its feet are on row
// y + 1. Drawing positions are in quarter pixels. A map can loop (wrap around) on each axis independently.
#pragma once
#include <initializer_list>

namespace varn {

struct Direction {
    int dx, dy;
    int clockwise;  // the next of the eight directions, clockwise

    bool IsDiagonal() const { return dx && dy; }
};
constexpr Direction Directions[10] = {
    // indexed by numeric keypad digit; 0 and 5 mean no direction
    {}, {-1, 1, 4}, {0, 1, 1}, {1, 1, 2}, {-1, 0, 7}, {}, {1, 0, 3}, {-1, -1, 8}, {0, -1, 9}, {1, -1, 6},
};
constexpr int BeyondAnyMap = 100000;  // in half tiles or pixels; further than any character can go

constexpr int Down = 2, Left = 4, Right = 6, Up = 8;
constexpr int Opposite(int direction) { return direction ? 10 - direction : 0; }

// Returns the direction of a vector, using only its signs: 1 to 9, where 5 means the zero vector.
constexpr int DirectionOf(int dx, int dy) { return 5 + (dx > 0) - (dx < 0) - 3 * ((dy > 0) - (dy < 0)); }

constexpr int Magnitude(int value) { return value < 0 ? -value : value; }

constexpr int Wrap(int value, int size) {  // wraps into the range 0 to size - 1
    if (unsigned(value) < unsigned(size)) return value;
    const int rest = value % size;
    return rest < 0 ? rest + size : rest;
}

// Returns the shortest equivalent of a difference between two positions on an axis that loops after `size`.
constexpr int WrapDifference(int difference, int size) {
    int shortest = difference;
    for (const int other : {difference - size, difference + size})
        if (Magnitude(other) < Magnitude(shortest)) shortest = other;
    return shortest;
}

// The map's state along one axis, horizontal or vertical. Positions are in quarter pixels unless stated otherwise.
struct MapAxis {
    int cells = 0;
    bool loops = false;
    int viewPosition = 0;     // the map coordinate of the screen's first pixel
    int scrollRemaining = 0;  // distance; the sign gives the direction
    int scrollStep = 4;       // distance per frame

    int shakePower = 0, shakeSpeed = 0;  // powers of two
    int shakeRemaining = 0;              // frames; 100000 or more means forever
    int shakeOffset = 0;                 // in units of 1/2048 tile
    int shakeDirection = 1;              // 1 or -1
    int shakePixels = 0;                 // the resulting drawing offset, in pixels

    // These accept positions in any unit, given the number of units per cell. The default is half tiles.
    constexpr int Distance(int from, int to, int perCell = 2) const {  // returns the shortest signed distance
        return loops ? WrapDifference(to - from, cells * perCell) : to - from;
    }
    constexpr int Wrapped(int position, int perCell = 2) const {  // wraps a position onto a looping map
        return loops ? Wrap(position, cells * perCell) : position;
    }
};

}  // namespace varn
