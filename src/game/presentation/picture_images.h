// The images of pictures. All pictures that show a file in the same way share one, and images that nobody shows are
// kept for a while, so that showing them again reads no file.
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/geometry.h"
#include "presentation/owned_handle.h"

namespace varn {

struct Game;

// How an image is divided into cells.
struct ImageLayout {
    int columns = 1, rows = 1;
    DoRir::Rect cut;  // the part of every cell that is shown; empty: all
    bool operator==(const ImageLayout&) const = default;
};

struct PictureImage {
    OwnedHandle graph;  // the whole image
    DoRir::Size size;
    ImageLayout layout;
    std::vector<OwnedHandle> cells;  // row by row
    DoRir::Size cell;                // pixels
    bool isMovie = false, loops = false;

    PictureImage(OwnedHandle whole, const ImageLayout& layout);
    std::shared_ptr<const PictureImage> MakeEmptyCopy() const;
};

class PictureImages {
public:
    static constexpr std::string_view Screen = "<SCREENSHOT>", Map = "<MAP_SCREENSHOT>";  // the captures of the screen

    // Null when there is no such image, which has been reported. Names in "<>" that stand for nothing are no error.
    std::shared_ptr<const PictureImage> Load(Game& game, const std::string& name, const ImageLayout& layout);

    bool Shows(std::string_view name) const;  // a picture has it now
    void Forget(std::string_view name);       // the file has changed: it is read again when it is asked for
    std::vector<std::string> Names() const;   // of all that are loaded

private:
    struct Entry {
        std::string name;
        ImageLayout layout;
        std::weak_ptr<const PictureImage> image;
        std::shared_ptr<const PictureImage> kept;  // not of movies and captures: they end with their last picture
        int64_t modified = 0;                      // the file's time
    };
    std::vector<Entry> entries;  // the one that was asked for last is the last
    void DropOldest();
};

}  // namespace varn
