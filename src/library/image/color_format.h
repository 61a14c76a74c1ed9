// Colours and pixel formats.
//
// A pixel format is described by a ColorFormat value, which all pixel-handling code reads. There are three kinds of
// format. Test for them in this order:
// - Block-compressed: `blockType` is not 0. Each block stores 4 x 4 pixels, which `DecompressBlocks` decodes.
// - Channels: `channelCount` is not 0. A pixel is a sequence of integers or floats, red first.
// - Masks: a pixel is a little-endian integer, and each channel is a bit field in it. With a palette, the integer is
//   an index and the masks describe the palette entries.
#pragma once
#include <array>
#include <bit>
#include <cstdint>

namespace library {

struct Color {
    uint8_t red = 0, green = 0, blue = 0, alpha = 255;
    bool operator==(const Color&) const = default;
};

struct ColorF {  // 1 is full intensity; larger values are brighter than white
    float red = 0, green = 0, blue = 0, alpha = 0;
    bool operator==(const ColorF&) const = default;
};

constexpr uint32_t ToARGB(Color c) { return uint32_t(c.alpha) << 24 | c.red << 16 | c.green << 8 | c.blue; }
constexpr Color FromARGB(uint32_t argb) {
    return {uint8_t(argb >> 16), uint8_t(argb >> 8), uint8_t(argb), uint8_t(argb >> 24)};
}

using Palette = std::array<uint32_t, 256>;  // 0xAARRGGBB

struct ColorChannel {
    uint32_t mask = 0;
    uint8_t shift = 0, width = 0;  // lowest bit and number of bits; width 0 means the format lacks this channel
    bool operator==(const ColorChannel&) const = default;

    static constexpr ColorChannel FromMask(uint32_t mask) {
        if (!mask) return {};
        const int shift = std::countr_zero(mask);
        return {mask, uint8_t(shift), uint8_t(std::countr_one(mask >> shift))};
    }
    constexpr uint32_t MaxValue() const { return mask >> shift; }
    constexpr uint32_t Of(uint32_t pixel) const { return (pixel & mask) >> shift; }
};

struct ColorFormat {
    uint8_t blockType = 0;       // 1 to 5 = DXT1 to DXT5, 6 = BC7, 7 = BC7 sRGB
    uint8_t channelCount = 0;    // 1 to 4
    uint8_t channelBits = 0;     // 8, 16 or 32
    bool floatChannels = false;  // half or single-precision floats
    uint8_t bitsPerPixel = 0;    // 0 for channel formats
    uint8_t bytesPerPixel = 0;
    ColorChannel red, green, blue, alpha;
    uint32_t unusedMask = 0;           // bits that belong to no channel; set to 1 when writing pixels
    const Palette* palette = nullptr;  // not owned: an image owns its palette

    constexpr bool HasAlpha() const { return alpha.width != 0 || channelCount == 4; }
    // Compares the layouts, ignoring the colours in the palettes.
    constexpr bool SameLayout(const ColorFormat& other) const {
        return blockType == other.blockType && channelCount == other.channelCount && channelBits == other.channelBits &&
               floatChannels == other.floatChannels && bitsPerPixel == other.bitsPerPixel && red == other.red &&
               green == other.green && blue == other.blue && alpha == other.alpha && !palette == !other.palette;
    }
};

constexpr ColorFormat SetupColorFormat(int bits, uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha) {
    ColorFormat format;
    format.bitsPerPixel = uint8_t(bits);
    format.bytesPerPixel = uint8_t(bits / 8);
    format.red = ColorChannel::FromMask(red);
    format.green = ColorChannel::FromMask(green);
    format.blue = ColorChannel::FromMask(blue);
    format.alpha = ColorChannel::FromMask(alpha);
    format.unusedMask = (bits == 32 ? ~0u : (1u << bits) - 1) & ~(red | green | blue | alpha);
    return format;
}

constexpr ColorFormat SetupChannelFormat(int count, int bits, bool floats = false) {
    ColorFormat format;
    format.channelCount = uint8_t(count);
    format.channelBits = uint8_t(bits);
    format.floatChannels = floats;
    format.bytesPerPixel = uint8_t(count * bits / 8);
    return format;
}

// Returns a format of 8-bit palette indices. The entries' alpha is used only if `alpha` is true.
constexpr ColorFormat SetupPaletteFormat(const Palette& palette, bool alpha = false) {
    ColorFormat format = SetupColorFormat(32, 0xFF0000, 0xFF00, 0xFF, alpha ? 0xFF000000 : 0);
    format.bitsPerPixel = 8;
    format.bytesPerPixel = 1;
    format.palette = &palette;
    return format;
}

inline constexpr Palette GrayRamp = [] {
    Palette palette{};
    for (uint32_t i = 0; i < 256; ++i) palette[i] = i * 0x010101;
    return palette;
}();
inline constexpr Palette RGB332Ramp = [] {  // red in the low bits
    Palette palette{};
    for (uint32_t i = 0; i < 256; ++i)
        palette[i] = (i & 7) * 255 / 7 << 16 | (i >> 3 & 7) * 255 / 7 << 8 | (i >> 6) * 85;
    return palette;
}();

inline constexpr ColorFormat ARGB32 = SetupColorFormat(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000);
inline constexpr ColorFormat XRGB32 = SetupColorFormat(32, 0xFF0000, 0xFF00, 0xFF, 0);
inline constexpr ColorFormat ABGR32 = SetupColorFormat(32, 0xFF, 0xFF00, 0xFF0000, 0xFF000000);  // red first in memory
inline constexpr ColorFormat RGB24 = SetupColorFormat(24, 0xFF0000, 0xFF00, 0xFF, 0);
inline constexpr ColorFormat R5G6B5 = SetupColorFormat(16, 0xF800, 0x07E0, 0x001F, 0);
inline constexpr ColorFormat X1R5G5B5 = SetupColorFormat(16, 0x7C00, 0x03E0, 0x001F, 0);
inline constexpr ColorFormat R8 = SetupChannelFormat(1, 8);
inline constexpr ColorFormat RG8 = SetupChannelFormat(2, 8);
inline constexpr ColorFormat GrayPalette = SetupPaletteFormat(GrayRamp);
inline constexpr ColorFormat RGB332Palette = SetupPaletteFormat(RGB332Ramp);

// Half-float conversion for pixels, without infinities or subnormals. FloatToHalf turns magnitudes below 2^-15 into 0.
float HalfToFloat(uint16_t half);
uint16_t FloatToHalf(float value);

// Packs a colour into an int, as 0xFFRRGGBB.
constexpr int MakeColorCode(int red, int green, int blue) {
    return int(0xFF000000 | (red & 0xFF) << 16 | (green & 0xFF) << 8 | (blue & 0xFF));
}
constexpr Color SplitColorCode(int code) { return FromARGB(uint32_t(code) | 0xFF000000); }

// Converts between a colour and a pixel value. ToPixel drops the low bits that a narrow channel can't hold, and
// FromPixel scales channels back to the full range. For a paletted format, ToPixel returns the index of the nearest
// colour, ignoring alpha. A missing alpha channel reads as 255.
uint32_t ToPixel(const ColorFormat& format, Color color);
Color FromPixel(const ColorFormat& format, uint32_t pixel);

}  // namespace library
