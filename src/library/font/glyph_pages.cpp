#include "library/font/glyph_pages.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "library/core/handles.h"
#include "library/core/shelf_packer.h"
#include "library/graphics/textures.h"
#include "library/image/image.h"

namespace library {
namespace {

constexpr Size PageSize = {1022, 958};  // four pages, each with a border, fit in one atlas
// Limits on the pages that hold one large glyph each. The newest page is always kept, even if it exceeds them.
constexpr int DedicatedPages = 8;
constexpr int64_t MaxDedicatedPixels = 32 << 20;

struct Page {
    int texture = -1;
    Size size;
    int lost = 0;             // set when the texture's pixels are lost
    unsigned generation = 0;  // incremented each time the page is cleared
    uint64_t lastUse = 0;
    ShelfPacker packer{PageSize};
};

std::array<Page, SharedPages + DedicatedPages> pages;
int current = 0;  // the shared page that receives new glyphs
uint64_t uses = 0;

void ClearPage(Page& page) {
    if (page.texture != -1) DeleteHandle(page.texture);  // pending draws keep the pixels alive
    page.packer = ShelfPacker(PageSize);
    page.lost = 0;
    ++page.generation;
}

bool MakePage(Page& page, Size size, bool writeOnce) {
    page.texture = MakeTexture(size, {.persistent = true, .writeOnce = writeOnce}).ValueOr(-1);
    if (page.texture == -1) return false;
    page.size = size;
    SetHandleDeleteNotify(page.texture, &page.texture);
    SetLostFlag(page.texture, &page.lost);
    return true;
}

void Delete(Page& page) {
    ClearPage(page);
    page.lastUse = 0;
}

// Allocates space on a shared page and returns the page's index, or -1 if out of memory.
int FindSharedPage(Size size, Point& position) {
    const auto allocate = [&](Page& page) {
        const auto location = page.texture == -1 || page.lost ? std::nullopt : page.packer.Allocate(size);
        if (location) position = *location;
        return location.has_value();
    };
    if (allocate(pages[current])) return current;
    // Evict the least recently used page. Unused pages are chosen first.
    current = int(std::min_element(pages.begin(), pages.begin() + SharedPages,
                                   [](const Page& a, const Page& b) { return a.lastUse < b.lastUse; }) -
                  pages.begin());
    ClearPage(pages[current]);
    return MakePage(pages[current], PageSize, true) && allocate(pages[current]) ? current : -1;
}

int MakeDedicatedPage(Size size) {
    const auto pixels = [](Size s) { return int64_t{s.width} * s.height; };
    for (;;) {
        Page *free = nullptr, *oldest = nullptr;
        int64_t sum = pixels(size);
        for (Page& page : std::span(pages).subspan(SharedPages)) {
            if (page.texture == -1) {
                free = &page;
                continue;
            }
            sum += pixels(page.size);
            if (!oldest || page.lastUse < oldest->lastUse) oldest = &page;
        }
        if (free && (sum <= MaxDedicatedPixels || !oldest)) {
            ClearPage(*free);
            return MakePage(*free, size, false) ? int(free - pages.data()) : -1;
        }
        Delete(*oldest);
    }
}

}  // namespace

bool GlyphFitsPage(Size size) { return size.width <= PageSize.width && size.height <= PageSize.height; }

GlyphLocation PlaceGlyph(const ImageView& image) {
    const Size size = {image.width, image.height};
    Point position;
    const int index = GlyphFitsPage(size) ? FindSharedPage(size, position) : MakeDedicatedPage(size);
    if (index < 0) return {};
    Page& page = pages[index];
    page.lastUse = ++uses;
    if (!WriteTexture(page.texture, position, image)) return {};
    return {index, page.generation, position};
}

int GetGlyphTexture(const GlyphLocation& location) {
    Page& page = pages[location.page];
    if (location.generation != page.generation || !location.generation || page.lost) return -1;
    page.lastUse = ++uses;
    return page.texture;
}

void ClearGlyphPages() {
    for (Page& page : pages) ClearPage(page);
}

void DeleteGlyphPages() {
    for (Page& page : pages) Delete(page);
}

}  // namespace library
