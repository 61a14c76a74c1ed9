// How to draw, as a value that every draw takes along. Where is another matter: graphics/screens.h.
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

namespace library {

enum class Blend : uint8_t {
    Copy,      // at full strength, whatever the ink says
    Mix,       // over what is there
    Add,       // lighter
    Subtract,  // darker
    Multiply,
    Inverted = 10,  // Mix with the picture's inverse
    Fade = 11,      // Multiply, as far as the strength goes
    Replace = 14,   // colours and alpha as they are
};

struct Byte {  // 0 to 255; what lies beyond counts as the nearest
    uint8_t value = 0;
    constexpr Byte() = default;
    constexpr Byte(int number) : value(uint8_t(std::clamp(number, 0, 255))) {}
    constexpr operator int() const { return value; }
};

struct Ink {
    Blend blend = Blend::Mix;
    Byte strength = 255;
    std::array<Byte, 3> bright = {255, 255, 255};  // factors of red, green, blue
    bool smooth = false;                           // colours between the pixels' when scaled or turned
    bool masked = false;                           // the full-screen mask hides what it covers
    bool opaque = false;                           // as if the picture had no transparent pixels
    bool operator==(const Ink&) const = default;
};
static_assert(sizeof(Ink) == 8);  // one register: draws are many

// All of it as one number, to compare many inks: bytes read and changed one by one would go through memory.
constexpr uint64_t InkBits(Ink ink) { return std::bit_cast<uint64_t>(ink); }

}  // namespace library
