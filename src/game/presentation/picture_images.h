// The images of pictures. All pictures that show a file in the same way share one.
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
    std::optional<library::Rect> cut;  // the part of every cell that is shown, which may be nothing; none: all
};

struct PictureImage {
    int lost = 0;  // of a copy: the graphics card was reset. It stands first, since `whole` writes it as it goes
    TexturePtr whole;
    int texture;  // of the whole image
    library::Size size;
    ImageLayout layout;
    std::vector<library::OwnedHandle> cells;  // row by row; none when nothing is left of them
    library::Size cell;                       // pixels
    bool isMovie = false, loops = false;

    PictureImage(TexturePtr whole, const ImageLayout& layout);
    std::shared_ptr<const PictureImage> MakeEmptyCopy() const;
};

class PictureImages {
public:
    static constexpr std::string_view Screen = "<SCREENSHOT>", Map = "<MAP_SCREENSHOT>";  // the captures of the screen

    // Null when there is no such image, which has been reported. Names in "<>" that stand for nothing are no error.
    std::shared_ptr<const PictureImage> Load(Game& game, const std::string& name, const ImageLayout& layout);

    bool Shows(std::string_view name) const;  // a picture has it now
    bool Forget(const IsChanged& isChanged);  // those files are read again when they are asked for; false: none is here
    std::vector<std::string> Names() const;   // of all that pictures have

private:
    struct Key {
        std::string name;
        std::array<int, 6> layout;
        auto operator<=>(const Key&) const = default;
    };
    std::map<Key, std::weak_ptr<const PictureImage>> images;  // that pictures have, or had
};

}  // namespace varn
