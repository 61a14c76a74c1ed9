#include "game/presentation/images.h"

#include <algorithm>
#include <array>

#include "game/data/error_report.h"
#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/data/tokens.h"
#include "game/messages/messages.h"
#include "game/presentation/fonts.h"
#include "game/presentation/window_images.h"
#include "game/state/game.h"
#include "library/core/text.h"
#include "library/files/streams.h"
#include "library/graphics/textures.h"
#include "library/movie/movie.h"

namespace varn {

static TexturePtr ReadTexture(Game& game, std::string_view name) {
    const std::string &folder = game.run.start.dataFolder, file(name);
    if (TexturePtr image = game.images->files.Load(folder, file)) {
        // A movie can be used in place of any image. It loops and is muted.
        library::SetMovieVolume(image->handle, 0);
        library::PlayMovie(image->handle, true);
        return image;
    }
    if (library::GetFileSize(DataPath(folder, name)) < 0)
        ShowErrorBox(Localize("LoadGraphic ERROR: Cannot find the following files"),
                     Localize("*ERROR: Cannot find [%s]\n", folder + file),
                     Localize("File Read Error  * The game may crash if you continue"));
    else if (IsMovieFileName(name))
        ShowErrorBox(Localize("LoadGraphic ERROR: Video files cannot be read."), name);
    else
        ShowErrorBox(Localize("[ERROR] The file [ %s ] could not be read correctly.", name), {},
                     GetErrorLocationText());
    return {};
}

TexturePtr LoadTexture(Game& game, std::string_view name) {
    if (name.empty()) return {};
    std::string plain;
    if (name.find(TokenMark) != name.npos) name = plain = RestoreEscapeCodes(name);  // from an expanded string
    auto& images = game.images->images;
    if (const auto known = images.find(name); known != images.end()) return known->second;
    return images[std::string(name)] = ReadTexture(game, name);
}

static std::string FindTextIcon(const Game& game, int icon) {
    const std::string &data = game.run.start.dataFolder, folder = "BasicData/";
    if (const auto list = library::LoadOptionalFile(DataPath(data, folder + "EncodedIconList.xxxxx"))) {
        const std::string_view text(reinterpret_cast<const char*>(list->data()), list->size());
        std::string file;
        for (const std::string_view line : Lines(text))  // e.g. "icon012.png"; the last match wins
            if (line.size() > 4 && ReadNumber(line.substr(4, 4)) == icon) file = folder + std::string(line);
        return library::GetFileSize(DataPath(data, file)) > 0 ? file : "";
    }
    for (const char* digits : {"%03d", "%02d", "%d", "%04d"}) {
        const std::string file = folder + "icon" + library::FormatText(digits, icon) + ".png";
        if (library::GetFileSize(DataPath(data, file)) >= 0) return file;
    }
    return {};
}

TexturePtr GetTextIcon(Game& game, int icon) {
    auto& icons = game.images->icons;
    if (const auto known = icons.find(icon); known != icons.end()) return known->second;
    return icons[icon] = LoadTexture(game, FindTextIcon(game, icon));
}

void ReleaseImages(Game& game) {
    game.images->images.clear();
    game.images->icons.clear();
    ++game.fonts->changes;  // makes text reload its icons and images
}

void EvictImages(Game& game, const IsChanged& isChanged) {
    const bool any = std::erase_if(game.images->images, [&](const auto& image) { return isChanged(image.first); });
    // Window images persist across maps, so they may no longer be in `images`.
    const auto windowImageChanged = [&](int entry) {
        return isChanged(TextOr(game.now.system, sys::WindowImage.Of(entry)));
    };
    if (!any && std::ranges::none_of(std::array{0, 1, 2}, windowImageChanged)) return;
    ++game.fonts->changes;  // makes text lay itself out again
    ++game.images->changes;
    LoadWindowImages(game);
}

void EvictTextIcons(Game& game) {
    game.images->icons.clear();
    ++game.fonts->changes;
}

}  // namespace varn
