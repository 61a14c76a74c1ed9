// The images that maps, characters and texts show, each read once. A file is named as the game's data name it, below
// the data folder.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "core/geometry.h"

namespace varn {

struct Game;

// An image on the graphics device. It lives as long as someone holds it, also when the cache has let it go. Parts of it
// are drawn with RenderGraphRegion.
struct Graphic {
    explicit Graphic(int handle);
    ~Graphic();
    Graphic(const Graphic&) = delete;
    Graphic& operator=(const Graphic&) = delete;

    const int handle;
    DoRir::Size size;
};
using GraphicPtr = std::shared_ptr<const Graphic>;

using GraphicCache = std::map<std::string, GraphicPtr, std::less<>>;  // null: a missing file, which has been reported

// Null for an empty name and for a file that is missing or no image; the player is told once.
GraphicPtr LoadGraphic(Game& game, std::string_view name);

// The same past the cache, for images that are loaded at rare moments. Quiet: a missing file is no error.
GraphicPtr LoadOwnGraphic(const Game& game, std::string_view name, bool quiet = false);

void ReleaseGraphicCache(Game& game);

}  // namespace varn
