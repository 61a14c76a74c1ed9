// Allocates rectangles in a texture atlas. The atlas is divided into shelves of fixed height, and rectangles are placed
// side by side on a shelf. Freed space is merged with adjacent free space.
#pragma once
#include <optional>
#include <vector>

#include "library/core/geometry.h"

namespace library {

class FreeSpans {  // tracks the free parts of the range 0 to `length`
public:
    explicit FreeSpans(int length) : length(length), spans{{0, length}} {}
    std::optional<int> Allocate(int size);  // allocates from the smallest span that fits and returns the start
    void Release(int start, int size);
    bool IsUnused() const { return spans.size() == 1 && spans[0].end - spans[0].start == length; }

private:
    struct Span {
        int start, end;
    };
    int length;
    std::vector<Span> spans;  // sorted; adjacent spans are always merged
};

class ShelfPacker {
public:
    explicit ShelfPacker(Size size) : size(size), free(size.height) {}
    std::optional<Point> Allocate(Size wanted);
    void Release(Point position, Size size);

private:
    struct Shelf {
        int top, height;
        FreeSpans free;
    };
    Size size;
    FreeSpans free;  // vertical space that no shelf occupies
    std::vector<Shelf> shelves;
};

}  // namespace library
