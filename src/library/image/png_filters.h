// PNG stores each row as its difference to what is left of it and above: this brings the bytes back.
#pragma once
#include <cstdint>

namespace library {

// `rows` holds for each row the number of its filter, then its bytes; they are restored in place. False for a filter
// that does not exist. Pixels have 1, 3 or 4 bytes.
bool UnfilterPNG(uint8_t* rows, int height, int rowBytes, int pixelBytes);

}  // namespace library
