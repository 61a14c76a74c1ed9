#include "font/glyph_pages.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "core/handles.h"
#include "graphics/graphs.h"
#include "image/base_image.h"

namespace library {
namespace {

constexpr int Side = 1024;  // pixels
constexpr int SharedPages = 8;
// A letter too large for them has a page of its own. One is always kept, others as long as they are few and small.
constexpr int OwnPages = 8;
constexpr int64_t MostOwnPixels = 32 << 20;

// Glyphs stand on shelves, each on one about as high as itself.
struct Shelf {
    int top = 0, height = 0;
    int used = 0;  // from the left
};

struct Page {
    int graph = -1;
    Size size;
    int lost = 0;          // set when the graph's pixels are gone
    unsigned filling = 0;  // counts up with every new start
    uint64_t lastUse = 0;
    std::vector<Shelf> shelves;
};

std::array<Page, SharedPages + OwnPages> pages;
int current = 0;  // the shared page that new glyphs go to
uint64_t uses = 0;

void StartAnew(Page& page) {
    page.shelves.clear();
    page.lost = 0;
    ++page.filling;
}

bool FindRoom(Page& page, Size size, Point& position) {
    Shelf* best = nullptr;
    for (Shelf& shelf : page.shelves)
        if (shelf.height >= size.height && shelf.height <= size.height * 5 / 4 + 2 && Side - shelf.used >= size.width &&
            (!best || shelf.height < best->height))
            best = &shelf;
    if (!best) {
        const int top = page.shelves.empty() ? 0 : page.shelves.back().top + page.shelves.back().height;
        if (Side - top < size.height) return false;
        best = &page.shelves.emplace_back(Shelf{top, size.height});
    }
    position = {best->used, best->top};
    best->used += size.width;
    return true;
}

bool MakeGraphOf(Page& page, Size size, bool rewritten) {
    page.graph = MakeGraph(size, {.stays = true, .rewritten = rewritten}).Or(-1);
    if (page.graph == -1) return false;
    page.size = size;
    SetHandleDeleteNotify(page.graph, &page.graph);
    SetLostFlag(page.graph, &page.lost);
    return true;
}

void Delete(Page& page) {
    StartAnew(page);
    if (page.graph != -1) DeleteHandle(page.graph);
    page.lastUse = 0;
}

// The page that has room for the picture now; -1 when there is no memory.
int FindSharedPage(Size size, Point& position) {
    if (pages[current].graph != -1 && !pages[current].lost && FindRoom(pages[current], size, position)) return current;
    // Pages that were never used come first.
    current = int(std::min_element(pages.begin(), pages.begin() + SharedPages,
                                   [](const Page& a, const Page& b) { return a.lastUse < b.lastUse; }) -
                  pages.begin());
    StartAnew(pages[current]);
    if (pages[current].graph == -1 && !MakeGraphOf(pages[current], {Side, Side}, true)) return -1;
    FindRoom(pages[current], size, position);
    return current;
}

int MakeOwnPage(Size size) {
    const auto pixels = [](Size s) { return int64_t{s.width} * s.height; };
    for (;;) {
        Page *free = nullptr, *oldest = nullptr;
        int64_t sum = pixels(size);
        for (Page& page : std::span(pages).subspan(SharedPages)) {
            if (page.graph == -1) {
                free = &page;
                continue;
            }
            sum += pixels(page.size);
            if (!oldest || page.lastUse < oldest->lastUse) oldest = &page;
        }
        if (free && (sum <= MostOwnPixels || !oldest)) {
            StartAnew(*free);
            return MakeGraphOf(*free, size, false) ? int(free - pages.data()) : -1;
        }
        Delete(*oldest);
    }
}

}  // namespace

bool GlyphFitsPage(Size size) { return size.width <= Side && size.height <= Side; }

GlyphPlace PlaceGlyph(const ImageView& image) {
    const Size size = {image.width, image.height};
    Point position;
    const int number = GlyphFitsPage(size) ? FindSharedPage(size, position) : MakeOwnPage(size);
    if (number < 0) return {};
    Page& page = pages[number];
    page.lastUse = ++uses;
    (void)WriteGraph(page.graph, position, image);
    return {number, page.filling, position};
}

bool IsAlone(const GlyphPlace& place) { return place.page >= SharedPages; }

int GetGlyphGraph(const GlyphPlace& place) {
    Page& page = pages[place.page];
    if (place.filling != page.filling || !place.filling || page.lost) return -1;
    page.lastUse = ++uses;
    return page.graph;
}

void ClearGlyphPages() {
    for (Page& page : pages) StartAnew(page);
}

void DeleteGlyphPages() {
    for (Page& page : pages) Delete(page);
}

}  // namespace library
