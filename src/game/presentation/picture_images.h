// The images of pictures. All pictures that show the same file with the same layout share one PictureImage.
#pragma once
#include <array>
#include <compare>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "game/presentation/image_files.h"
#include "library/core/geometry.h"

namespace varn {

struct Game;

// How an image is divided into cells.
struct ImageLayout {
    int columns = 1, rows = 1;
    std::optional<library::Rect> crop;  // the visible part of each cell, possibly empty; if unset, the whole cell
};

struct PictureImage {
    // Set if this is a copy whose pixels were lost with the GPU context. Declared first because destroying `whole`
    // writes to it.
    int lost = 0;
    TexturePtr whole;
    int texture;  // handle of the whole image
    library::Size size;
    ImageLayout layout;
    std::vector<library::OwnedHandle> cells;  // row by row; empty if `crop` leaves nothing visible
    library::Size cellSize;                   // in pixels
    bool isMovie = false, loops = false;

    PictureImage(TexturePtr whole, const ImageLayout& layout);
    std::shared_ptr<const PictureImage> MakeEmptyCopy() const;
};

class PictureImages {
public:
    static constexpr std::string_view Screen = "<SCREENSHOT>", Map = "<MAP_SCREENSHOT>";  // screen capture names

    // Returns null and reports an error if the image can't be loaded. An unknown name in "<>" returns null silently.
    std::shared_ptr<const PictureImage> Load(Game& game, const std::string& name, const ImageLayout& layout);

    bool Shows(std::string_view name) const;        // returns whether any picture is using the image
    bool EvictChanged(const IsChanged& isChanged);  // evicts changed files; returns false if none was cached
    std::vector<std::string> Names() const;         // returns the names of all images in use

private:
    struct Key {
        std::string name;
        std::array<int, 6> layout;
        auto operator<=>(const Key&) const = default;
    };
    std::map<Key, std::weak_ptr<const PictureImage>> images;  // may include images that are no longer in use
};

}  // namespace varn
