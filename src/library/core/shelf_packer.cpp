#include "library/core/shelf_packer.h"

#include <algorithm>

namespace library {

std::optional<int> FreeSpans::Allocate(int size) {
    auto best = spans.end();
    for (auto span = spans.begin(); span != spans.end(); ++span) {
        const int available = span->end - span->start;
        if (available >= size && (best == spans.end() || available < best->end - best->start)) best = span;
    }
    if (best == spans.end()) return {};
    const int start = best->start;
    best->start += size;
    if (best->start == best->end) spans.erase(best);
    return start;
}

void FreeSpans::Release(int start, int size) {
    auto next = std::ranges::find_if(spans, [start](const Span& span) { return span.start > start; });
    next = spans.insert(next, {start, start + size});
    if (next + 1 != spans.end() && next->end == (next + 1)->start) {
        next->end = (next + 1)->end;
        spans.erase(next + 1);
    }
    if (next != spans.begin() && (next - 1)->end == next->start) {
        (next - 1)->end = next->end;
        spans.erase(next);
    }
}

std::optional<Point> ShelfPacker::Allocate(Size wanted) {
    if (wanted.width > size.width || wanted.height > size.height) return {};
    // Round heights up so that similar images share shelves. Prefer a shelf that is at most a quarter taller than that.
    const int step = wanted.height <= 64 ? 8 : wanted.height <= 256 ? 32 : 64;
    const int height = std::min(size.height, (wanted.height + step - 1) / step * step);
    for (const bool acceptsTaller : {false, true}) {
        for (Shelf& shelf : shelves) {
            if (shelf.height < wanted.height || (!acceptsTaller && shelf.height > height + height / 4)) continue;
            if (const auto left = shelf.free.Allocate(wanted.width)) return Point{*left, shelf.top};
        }
        if (acceptsTaller) break;
        if (const auto top = free.Allocate(height)) {
            shelves.push_back({*top, height, FreeSpans(size.width)});
            return Point{*shelves.back().free.Allocate(wanted.width), *top};
        }
    }
    return {};
}

void ShelfPacker::Release(Point position, Size size) {
    const auto shelf = std::ranges::find(shelves, position.y, &Shelf::top);
    shelf->free.Release(position.x, size.width);
    if (!shelf->free.IsUnused()) return;
    free.Release(shelf->top, shelf->height);
    shelves.erase(shelf);
}

}  // namespace library
