// Filters over textures, and over the screen that is drawn on (BackScreen), as source or target: on the graphics device
// where there is one, else on the processor, with the same result. What is said of draws, like masks and the draw area,
// doesn't touch them.
#pragma once
#include <optional>

#include "library/core/geometry.h"
#include "library/core/result.h"
#include "library/image/filter.h"

namespace library {

struct FilterPlace {
    std::optional<Rect> area = {};        // of the source; empty: all of it
    Point position = {};                  // of the result in the target
    int second = 0;                       // a texture, never a screen: copy that first (CopyTexture)
    std::optional<Rect> secondArea = {};  // the part of it that covers the area; empty: all of it
    bool premultiplied = false;           // in all pictures but a gradient the colours stand multiplied by their alpha
};

// Areas are cut at the edges of both pictures; one of which nothing is left is no failure. What fails leaves the target
// as it is. DownScale within one picture leaves nothing of the area beside the smaller one.
Result<void> FilterTexture(int texture, const ImageFilter& filter, const FilterPlace& place = {});  // in place
Result<void> FilterTexture(int source, int target, const ImageFilter& filter, const FilterPlace& place = {});

}  // namespace library
