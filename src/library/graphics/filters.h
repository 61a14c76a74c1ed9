// Image filters for textures. The screen (BackScreen) can also be the source or the target. Filters run on the GPU, or
// on the CPU in the software renderer, with the same result. They ignore draw settings such as the mask and draw area.
#pragma once
#include <optional>

#include "library/core/geometry.h"
#include "library/core/result.h"
#include "library/image/filter.h"

namespace library {

struct FilterOptions {
    std::optional<Rect> area = {};        // area of the source; defaults to all of it
    Point position = {};                  // position of the result in the target
    int second = 0;                       // second texture; to use the screen, copy it first (CopyTexture)
    std::optional<Rect> secondArea = {};  // area of `second` that is mapped onto `area`; defaults to all of it
    bool premultiplied = false;           // all images except a gradient have premultiplied alpha
};

// Applies a filter. The area is clipped to both the source and the target, and it is not an error if nothing remains.
// On failure the target is unchanged. When DownScale is applied in place, it clears the rest of the area.
Result<void> FilterTexture(int texture, const ImageFilter& filter, const FilterOptions& options = {});  // in place
Result<void> FilterTexture(int source, int target, const ImageFilter& filter, const FilterOptions& options = {});

}  // namespace library
