// The images shown by maps, characters, text and windows. File names are those in the game's data, relative to the data
// folder. A file isn't checked for changes again until the next map or saved game is loaded.
#pragma once
#include <map>
#include <string>
#include <string_view>

#include "game/presentation/image_files.h"

namespace varn {

struct Game;

// Reset this with `game.images = {}` before shutting down the library, which destroys all textures.
struct Images {
    ImageFiles files;                                       // shared with pictures
    std::map<std::string, TexturePtr, std::less<>> images;  // by name; null if the image couldn't be loaded
    std::map<int, TexturePtr> icons;                        // text icons by number; also held in `images`
    int changes = 0;                                        // incremented whenever a map's appearance may change
};

// Returns null if the name is empty, or if the file is missing or isn't an image. A failure is reported only once.
TexturePtr LoadTexture(Game& game, std::string_view name);

// Returns a text icon, or null if there is none with that number. Icons are stored in BasicData, and are either named
// "icon001.png" to "icon9999.png" or listed in "EncodedIconList.xxxxx".
TexturePtr GetTextIcon(Game& game, int icon);

void ReleaseImages(Game& game);  // files that have changed are read again when next used
// Evicts the images of changed files and makes maps, text and windows load them again.
void EvictImages(Game& game, const IsChanged& isChanged);
void EvictTextIcons(Game& game);

}  // namespace varn
