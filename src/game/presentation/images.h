// The images that maps, characters, texts and windows show, each read once. A file is named as the game's data name it,
// below the data folder.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "core/geometry.h"
#include "core/owned_handle.h"

namespace varn {

struct Game;

// An image on the graphics device. It lives as long as someone holds it, also when the cache has let it go. Its parts
// are drawn with DrawPart.
struct Graphic {
    library::OwnedHandle handle;
    library::Size size;
};
using GraphicPtr = std::shared_ptr<const Graphic>;

struct Images {
    std::map<std::string, GraphicPtr, std::less<>> images;  // by name; null: there is no such image
    std::map<int, GraphicPtr> icons;                        // of texts, by number; the same images
};

// Null for an empty name and for a file that is missing or no image: the player is told once.
GraphicPtr LoadGraphic(Game& game, std::string_view name);

// The icon of a text; null when there is none of that number. The images lie beside the basic data: "icon001.png" to
// "icon9999.png", or as "EncodedIconList.xxxxx" lists them.
GraphicPtr GetTextIcon(Game& game, int icon);

void ReleaseImages(Game& game);
// A file has changed, or is there now: whoever shows it asks for it anew.
void ReloadGraphicFile(Game& game, std::string_view name);

}  // namespace varn
