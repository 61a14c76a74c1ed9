// Divides a sheet into places for pictures: in shelves of one height each, side by side on the shelf. Places given
// back join with their free neighbours.
#pragma once
#include <optional>
#include <vector>

#include "library/core/geometry.h"

namespace library {

class FreeSpans {  // of a line from 0 to its length
public:
    explicit FreeSpans(int length) : length(length), spans{{0, length}} {}
    std::optional<int> Take(int size);  // the start of the shortest span that has room
    void GiveBack(int start, int size);
    bool IsWhole() const { return spans.size() == 1 && spans[0].end - spans[0].start == length; }

private:
    struct Span {
        int start, end;
    };
    int length;
    std::vector<Span> spans;  // from left to right, never touching
};

class ShelfPacker {
public:
    explicit ShelfPacker(Size size) : size(size), free(size.height) {}
    std::optional<Point> Take(Size wanted);
    void GiveBack(Point place, Size size);

private:
    struct Shelf {
        int top, height;
        FreeSpans free;
    };
    Size size;
    FreeSpans free;  // from the top down
    std::vector<Shelf> shelves;
};

}  // namespace library
