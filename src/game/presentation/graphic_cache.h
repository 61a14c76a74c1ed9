// The images that maps, characters, texts and windows show, each read once. A file is named as the game's data name it,
// below the data folder.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "core/geometry.h"
#include "presentation/owned_handle.h"

namespace varn {

struct Game;

// An image on the graphics device. It lives as long as someone holds it, also when the cache has let it go. Its parts
// are drawn with RenderGraphRegion.
struct Graphic {
    OwnedHandle handle;
    DoRir::Size size;
};
using GraphicPtr = std::shared_ptr<const Graphic>;

using GraphicCache = std::map<std::string, GraphicPtr, std::less<>>;  // by name; null: there is no such image

// Null for an empty name and for a file that is missing or no image: the player is told once.
GraphicPtr LoadGraphic(Game& game, std::string_view name);

void ReleaseGraphicCache(Game& game);

}  // namespace varn
