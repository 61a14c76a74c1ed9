// `Ink`: the blend mode, opacity and tint passed to every draw. To choose where to draw, see graphics/screens.h.
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

namespace library {

// How a draw is combined with the pixels of the render target ("the screen" in these comments). To blend whole images,
// use BlendOver (image/filter.h). The software renderer supports Copy, Mix, Add, Subtract, Multiply, Inverted, Fade and
// Replace. With any other mode it draws nothing.
//
// To composite an image from several layers, draw them onto an empty render target with alpha. Use Over for normal
// layers, and AddColor for additive layers, which must have premultiplied alpha. The result has premultiplied alpha
// too. Drawing it with MixPremultiplied looks the same as drawing each layer directly onto the final screen.
enum class Blend : uint8_t {
    Copy,      // ignores the ink's opacity; transparent pixels are skipped
    Mix,       // normal alpha blending
    Add,       // brightens
    Subtract,  // darkens
    Multiply,
    Nothing = 8,
    Reverse = 9,    // drawing white inverts the screen's colours
    Inverted = 10,  // like Mix, with the image's colours inverted
    Fade = 11,      // like Multiply, weighted by the opacity
    Mix4 = 12,      // like Mix, with the image four times as bright
    Add4,           // like Add, with the image four times as bright
    Replace = 14,   // copies colour and alpha unchanged, including transparent pixels
    // Glow and the six modes after it are for images with premultiplied alpha.
    Glow = 15,  // the opacity only controls how much of the screen is hidden; the colour is added in full
    MixPremultiplied = 17,
    AddPremultiplied,
    SubtractPremultiplied,
    InvertedPremultiplied,
    Mix4Premultiplied,
    Add4Premultiplied,
    Erase = 23,  // sets colour and alpha to 0
    AddColor = 25,
    MultiplyColor,         // leaves the screen's alpha unchanged
    MultiplyInverse = 27,  // multiplies each channel of the screen, including alpha, by 1 minus the image's
    Over = 28,             // like Mix, but also composites the screen's alpha correctly
    AddOver,
    MultiplyOver,
    Screen,  // multiplies the inverted colours and inverts the result, so it never darkens
    // Like Inverted and InvertedPremultiplied, but the draw's colour is applied before inverting. The GPU draws text
    // and shapes as tinted white images, so it uses these two modes to invert them (TintBeforeInverting).
    InvertedColor,
    InvertedColorPremultiplied,
};

struct Byte {  // an integer from 0 to 255; values outside that range are clamped
    uint8_t value = 0;
    constexpr Byte() = default;
    constexpr Byte(int number) : value(uint8_t(std::clamp(number, 0, 255))) {}
    constexpr operator int() const { return value; }
};

struct Ink {
    Blend blend = Blend::Mix;
    Byte opacity = 255;
    std::array<Byte, 3> tint = {255, 255, 255};  // factors for red, green and blue, where 255 means 1
    bool smooth = false;                         // interpolates between pixels when scaling or rotating
    bool masked = false;                         // hides the pixels that the full-screen mask covers
    bool opaque = false;                         // ignores the image's transparency
    bool operator==(const Ink&) const = default;
};
static_assert(sizeof(Ink) == 8);  // fits in one register, which keeps draw calls cheap

constexpr Ink TintBeforeInverting(Ink ink) {
    if (ink.blend == Blend::Inverted) ink.blend = Blend::InvertedColor;
    if (ink.blend == Blend::InvertedPremultiplied) ink.blend = Blend::InvertedColorPremultiplied;
    return ink;
}

// Returns the ink as one integer, for fast comparisons. Accessing its bytes individually would go through memory.
constexpr uint64_t InkBits(Ink ink) { return std::bit_cast<uint64_t>(ink); }

}  // namespace library
