// The fallback typeface for a machine with no fonts installed: ASCII only, without anti-aliasing, in cells of 8 x 16
// pixels regardless of the requested size.
#pragma once
#include <memory>

namespace platform {
class FontFace;
}

namespace library {

std::shared_ptr<platform::FontFace> MakeBuiltInFace();

}  // namespace library
