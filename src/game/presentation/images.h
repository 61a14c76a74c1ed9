// The images that maps, characters, texts and windows show. A file is named as the game's data name it, below the data
// folder, and is not looked at again before the next map or load.
#pragma once
#include <map>
#include <string>
#include <string_view>

#include "game/presentation/image_files.h"

namespace varn {

struct Game;

// Who ends the library writes `game.images = {}` before: the images end with it.
struct Images {
    ImageFiles files;                                       // these and those of pictures
    std::map<std::string, TexturePtr, std::less<>> images;  // by name; null: there is no such image
    std::map<int, TexturePtr> icons;                        // of texts, by number; the same images
    int changes = 0;                                        // grows whenever a map may look different
};

// Null for an empty name and for a file that is missing or no image: the player is told once.
TexturePtr LoadTexture(Game& game, std::string_view name);

// The icon of a text; null when there is none of that number. The images lie beside the basic data: "icon001.png" to
// "icon9999.png", or as "EncodedIconList.xxxxx" lists them.
TexturePtr GetTextIcon(Game& game, int icon);

void ReleaseImages(Game& game);  // files that have changed are read again
// Whoever shows them asks for them anew.
void ForgetImages(Game& game, const IsChanged& isChanged);
void ForgetTextIcons(Game& game);

}  // namespace varn
