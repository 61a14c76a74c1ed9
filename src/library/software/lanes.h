// Some pixels, worked on together: as words, or as 16-bit halves when products of two bytes are enough.
#pragma once
#include <cstdint>

namespace library {

template <int count>
struct Lanes;
template <>
struct Lanes<4> {
    using Words [[gnu::vector_size(16)]] = uint32_t;
    using Halves [[gnu::vector_size(16)]] = uint16_t;
};
template <>
struct Lanes<8> {
    using Words [[gnu::vector_size(32)]] = uint32_t;
    using Halves [[gnu::vector_size(32)]] = uint16_t;
};
template <>
struct Lanes<16> {
    using Words [[gnu::vector_size(64)]] = uint32_t;
    using Halves [[gnu::vector_size(64)]] = uint16_t;
};

}  // namespace library
