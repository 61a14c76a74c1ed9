// How to draw, as a value that every draw takes along. Where is another matter: graphics/screens.h.
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

namespace library {

// How a draw meets the screen. Whole pictures are laid over each other by BlendOver (image/filter.h).
// Software drawing knows the first five, Inverted, Fade and Replace; with the others it draws nothing.
//
// To put a picture together, draw on an empty screen with alpha: with Over what covers, with AddColor what glows and
// has its colours multiplied by their alpha. The result has multiplied colours, too. Drawn with MixPremultiplied, it
// looks as if each part had been drawn straight onto the end screen.
enum class Blend : uint8_t {
    Copy,      // at full strength, whatever the ink says; what is transparent stays away
    Mix,       // over what is there
    Add,       // lighter
    Subtract,  // darker
    Multiply,
    Nothing = 8,
    Reverse = 9,    // white turns the screen into its negative
    Inverted = 10,  // Mix with the picture's inverse
    Fade = 11,      // Multiply, as far as the strength goes
    Mix4 = 12,
    Add4,          // the picture four times as bright
    Replace = 14,  // copies the pixels, also transparent ones: colours and alpha as they are
    // For pictures whose colours are multiplied by their alpha:
    Glow = 15,  // the strength only says how far it hides the screen
    MixPremultiplied = 17,
    AddPremultiplied,
    SubtractPremultiplied,
    InvertedPremultiplied,
    Mix4Premultiplied,
    Add4Premultiplied,
    Erase = 23,  // colours and alpha become 0
    AddColor = 25,
    MultiplyColor,  // the screen's alpha stays
    TakeAway = 27,  // what is bright in the picture, from colours and alpha
    Over = 28,      // Mix that leaves the right alpha
    AddOver,
    MultiplyOver,
    Lighten,
    // The inverse of what a picture becomes by the draw's colour. Letters and shapes on a device are white pictures:
    // for them these two stand in for Inverted and InvertedPremultiplied (ColoredFirst).
    InvertedColor,
    InvertedColorPremultiplied,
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

constexpr Ink ColoredFirst(Ink ink) {
    if (ink.blend == Blend::Inverted) ink.blend = Blend::InvertedColor;
    if (ink.blend == Blend::InvertedPremultiplied) ink.blend = Blend::InvertedColorPremultiplied;
    return ink;
}

// All of it as one number, to compare many inks: bytes read and changed one by one would go through memory.
constexpr uint64_t InkBits(Ink ink) { return std::bit_cast<uint64_t>(ink); }

}  // namespace library
