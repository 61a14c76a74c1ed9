#include "font/glyph_pages.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "core/handles.h"
#include "graphics/graphs.h"
#include "image/base_image.h"

namespace DoRir {
namespace {

constexpr int Side = 1024;  // pixels
constexpr int MaximumPages = 8;

// Glyphs stand on shelves, each on one about as high as itself.
struct Shelf {
    int top = 0, height = 0;
    int used = 0;  // from the left
};

struct Page {
    int graph = -1;
    int lost = 0;          // set when the graph's pixels are gone
    unsigned filling = 0;  // counts up with every new start
    uint64_t lastUse = 0;
    std::vector<Shelf> shelves;
};

std::array<Page, MaximumPages> pages;
int current = 0;  // the page that new glyphs go to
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

}  // namespace

bool GlyphFitsPage(Size size) { return size.width <= Side && size.height <= Side; }

GlyphPlace PlaceGlyph(const ImageView& image) {
    const Size size = {image.width, image.height};
    if (!GlyphFitsPage(size)) return {};
    Point position;
    if (pages[current].graph == -1 || pages[current].lost || !FindRoom(pages[current], size, position)) {
        // Pages that were never used come first.
        current = int(std::ranges::min_element(pages, {}, &Page::lastUse) - pages.begin());
        Page& page = pages[current];
        StartAnew(page);
        if (page.graph == -1) {
            page.graph = CreateGraphOfSize(Side, Side, {.stays = true, .rewritten = true});
            if (page.graph == -1) return {};
            SetHandleDeleteNotify(page.graph, &page.graph);
            SetGraphLostFlagPointer(page.graph, &page.lost);
        }
        FindRoom(page, size, position);
    }
    Page& page = pages[current];
    page.lastUse = ++uses;
    TransferBaseImageToGraph(image, image.Bounds(), page.graph, position);
    return {current, page.filling, position};
}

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
    for (Page& page : pages) {
        StartAnew(page);
        if (page.graph != -1) DeleteHandle(page.graph);
    }
}

}  // namespace DoRir
