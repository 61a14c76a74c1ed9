// The images of pictures. All pictures that show a file in the same way share one, and images that nobody shows are
// kept for a while, so that showing them again reads no file.
#pragma once
#include <array>
#include <compare>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/geometry.h"
#include "core/owned_handle.h"

namespace varn {

struct Game;

// How an image is divided into cells.
struct ImageLayout {
    int columns = 1, rows = 1;
    library::Rect cut;  // the part of every cell that is shown; empty: all
};

struct PictureImage {
    library::OwnedHandle graph;  // the whole image
    library::Size size;
    ImageLayout layout;
    std::vector<library::OwnedHandle> cells;  // row by row
    library::Size cell;                       // pixels
    bool isMovie = false, loops = false;

    PictureImage(library::OwnedHandle whole, const ImageLayout& layout);
    std::shared_ptr<const PictureImage> MakeEmptyCopy() const;
};

bool IsSameFile(std::string_view a, std::string_view b);  // however the names are spelled

class PictureImages {
public:
    static constexpr std::string_view Screen = "<SCREENSHOT>", Map = "<MAP_SCREENSHOT>";  // the captures of the screen

    // Null when there is no such image, which has been reported. Names in "<>" that stand for nothing are no error.
    std::shared_ptr<const PictureImage> Load(Game& game, const std::string& name, const ImageLayout& layout);

    bool Shows(std::string_view name) const;  // a picture has it now
    void Forget(std::string_view name);       // the file has changed: it is read again when it is asked for
    std::vector<std::string> Names() const;   // of all that are loaded

private:
    struct Key {
        std::string name;
        std::array<int, 6> layout;
        auto operator<=>(const Key&) const = default;
    };
    struct Entry {
        std::weak_ptr<const PictureImage> image;
        std::shared_ptr<const PictureImage> kept;  // not of movies and captures: they end with their last picture
        int64_t modified = 0;                      // the file's time
        int64_t lastUse = 0;                       // counts

        bool InUse() const { return image.use_count() > (kept ? 1 : 0); }
    };
    std::map<Key, Entry> entries;
    int64_t uses = 0;
    void DropOldest();
};

}  // namespace varn
