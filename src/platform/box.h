// An area in whole pixels, without its right and bottom side.
#pragma once

namespace platform {

struct Box {
    int left = 0, top = 0, right = 0, bottom = 0;
    int Width() const { return right - left; }
    int Height() const { return bottom - top; }
    bool operator==(const Box&) const = default;
};

}  // namespace platform
