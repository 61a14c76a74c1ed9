// The images of pictures. All pictures that show a file in the same way share one, and images that nobody shows are
// kept for a while, so that showing them again reads no file.
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/geometry.h"
#include "image/filter.h"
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
    OwnedHandle graph;               // the whole image
    ImageLayout layout;              // as far as the image is large enough
    std::vector<OwnedHandle> cells;  // row by row
    DoRir::Size cell;                // pixels
    bool isMovie = false, loops = false;

    PictureImage(OwnedHandle whole, const ImageLayout& wanted);
    std::shared_ptr<const PictureImage> Filtered(const DoRir::GraphFilter& filter) const;  // a new image
};

class PictureImages {
public:
    // Null when there is no such image, which has been reported. "<SCREENSHOT>" and "<MAP_SCREENSHOT>" are the captures
    // of the screen.
    std::shared_ptr<const PictureImage> Load(Game& game, const std::string& name, const ImageLayout& layout);

    // The file has changed: it is read again when it is asked for.
    void Forget(std::string_view name);
    std::vector<std::string> Names() const;  // of all that are loaded

private:
    struct Entry {
        std::string name;
        ImageLayout layout;
        std::weak_ptr<const PictureImage> image;
        std::shared_ptr<const PictureImage> kept;  // not of movies: they end with their last picture
        int64_t modified = 0;                      // the file's time, seconds
    };
    std::vector<Entry> entries;  // the last one was asked for last
    void DropOldest();
};

}  // namespace varn
