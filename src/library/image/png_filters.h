// Reverses PNG's row filters, which store each byte as a difference from its left and upper neighbours.
#pragma once
#include <cstdint>

namespace library {

// Unfilters `rows` in place. Each row consists of a filter type byte followed by the row's data. `pixelBytes` must be
// 1, 3 or 4. Returns false if a filter type is invalid.
bool UnfilterPNG(uint8_t* rows, int height, int rowBytes, int pixelBytes);

}  // namespace library
