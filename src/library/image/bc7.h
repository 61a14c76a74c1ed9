// Decoder for BC7, the newest of the block-compressed formats.
#pragma once
#include <array>
#include <cstdint>

namespace library {

std::array<uint32_t, 16> DecodeBC7Block(const uint8_t* bytes);  // decodes 16 bytes to 4 x 4 ARGB pixels, row by row

}  // namespace library
