#include "game/presentation/picture_images.h"

#include <algorithm>
#include <cmath>

#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/presentation/images.h"
#include "game/presentation/screen_effects.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/log.h"
#include "library/files/streams.h"
#include "library/graphics/textures.h"
#include "library/movie/movie.h"

namespace varn {

using library::Rect;
using library::Size;

PictureImage::PictureImage(TexturePtr image, const ImageLayout& wanted)
    : whole(std::move(image)), texture(whole->handle), size(whole->size), layout(wanted) {
    if (size.width < layout.columns || size.height < layout.rows) layout.columns = layout.rows = 1;
    const Size full = {size.width / layout.columns, size.height / layout.rows};
    Rect visible = {0, 0, full.width, full.height};
    if (const auto& crop = layout.crop) {
        const int left = std::clamp(crop->left, 0, std::max(full.width - 1, 0));
        const int top = std::clamp(crop->top, 0, std::max(full.height - 1, 0));
        visible = {left, top, std::clamp(left + crop->Width(), left, full.width),
                   std::clamp(top + crop->Height(), top, full.height)};
    }
    cellSize = {visible.Width(), visible.Height()};
    if (visible.IsEmpty()) return;
    cells.reserve(size_t(layout.columns) * size_t(layout.rows));
    for (int row = 0; row < layout.rows; ++row)
        for (int column = 0; column < layout.columns; ++column)
            cells.emplace_back(library::MakePart(texture, library::AreaAt({column * full.width + visible.left,
                                                                           row * full.height + visible.top},
                                                                          cellSize))
                                   .ValueOr(-1));
}

std::shared_ptr<const PictureImage> PictureImage::MakeEmptyCopy() const {
    auto copy = std::make_shared<PictureImage>(
        std::make_shared<const Texture>(library::MakeTexture(size).ValueOr(-1), size), layout);
    library::SetLostFlag(copy->texture, &copy->lost);
    return copy;
}

static void ReportLoadError(Game& game, const std::string& name) {
    const std::string path = game.run.start.dataFolder + name;
    const bool missing = library::GetFileSize(DataPath(game.run.start.dataFolder, name)) < 0;
    ReportLines(
        game, Localize("[Show Picture] File Read Error"),
        missing ? Localize("Cannot find  %s", path)
                : Localize("%s was read but could not be loaded as an image. There may not be enough memory.", path));
}

static TexturePtr ShareCapture(const library::OwnedHandle& capture) {
    const auto size = library::GetTextureSize(capture);
    return size ? ShareTexture(library::MakePart(capture, library::AreaAt({}, *size)).ValueOr(-1)) : nullptr;
}

std::shared_ptr<const PictureImage> PictureImages::Load(Game& game, const std::string& name,
                                                        const ImageLayout& layout) {
    const bool isCapture = name == Screen || name == Map;
    if (name.empty() || (name.starts_with('<') && !isCapture)) return nullptr;
    if (isCapture) CaptureScreen(game, name == Map);

    const int columns = layout.columns, rows = layout.rows;
    const Rect crop = layout.crop.value_or(Rect{0, 0, INT32_MAX, INT32_MAX});
    const Key key = {name, {columns, rows, crop.left, crop.top, crop.right, crop.bottom}};
    if (const auto known = images.find(key); known != images.end())
        if (auto image = known->second.lock()) return image;

    const std::string& folder = game.run.start.dataFolder;
    TexturePtr whole = isCapture ? ShareCapture(name == Map ? game.now.screen.mapCapture : game.now.screen.capture)
                                 : game.images->files.Load(folder, name);
    if (!whole) {
        if (!isCapture) ReportLoadError(game, name);
        return nullptr;
    }
    auto image = std::make_shared<PictureImage>(std::move(whole), layout);
    if (image->layout.columns != columns || image->layout.rows != rows)
        Report(game, "The image has more divisions than pixels! Columns %d Rows %d  Size X=%d Y=%d", columns, rows,
               image->size.width, image->size.height);
    if (std::ranges::any_of(image->cells, [](const library::OwnedHandle& cell) { return cell < 0; }))
        Report(game, "[ERROR] Number of sprites is greater than 32000!");
    image->isMovie = IsMovie(name, *image->whole);
    image->loops = name.find("_loop.") != name.npos || name.find("_LOOP.") != name.npos;
    std::erase_if(images, [](const auto& item) { return item.second.expired(); });
    images[key] = image;
    return image;
}

bool PictureImages::Shows(std::string_view name) const {
    return std::ranges::any_of(images,
                               [name](const auto& item) { return item.first.name == name && !item.second.expired(); });
}

bool PictureImages::EvictChanged(const IsChanged& isChanged) {
    return std::erase_if(images, [&](const auto& item) { return isChanged(item.first.name); });
}

std::vector<std::string> PictureImages::Names() const {
    std::vector<std::string> names;
    for (const auto& [key, image] : images)
        if (!image.expired()) names.push_back(key.name);
    return names;
}

}  // namespace varn
