// The face of last resort, for a machine without any font: hard ASCII characters in cells of 8 x 16 pixels, at every
// size.
#pragma once
#include <memory>

namespace platform {
class FontFace;
}

namespace library {

std::shared_ptr<platform::FontFace> MakeBuiltInFace();

}  // namespace library
