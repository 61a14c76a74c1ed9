// BC7, the latest of the block-compressed formats.
#pragma once
#include <array>
#include <cstdint>

namespace library {

std::array<uint32_t, 16> DecodeBC7Block(const uint8_t* bytes);  // 16 bytes to 4 x 4 pixels, ARGB, by rows

}  // namespace library
