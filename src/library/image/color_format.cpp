#include "library/image/color_format.h"

#include <algorithm>
#include <bit>
#include <climits>

namespace library {

namespace {

uint32_t NearestPaletteIndex(const Palette& palette, Color color) {
    uint32_t best = 0;
    for (int i = 0, smallest = INT_MAX; i < 256; ++i) {
        const Color entry = FromARGB(palette[i]);
        const int red = entry.red - color.red, green = entry.green - color.green, blue = entry.blue - color.blue;
        const int distance = red * red + green * green + blue * blue;
        if (distance < smallest) smallest = distance, best = uint32_t(i);
    }
    return best;
}

}  // namespace

float HalfToFloat(uint16_t half) {
    const uint32_t bits = half;
    return bits ? std::bit_cast<float>((bits & 0x8000) << 16 | ((bits >> 10 & 31) + 112) << 23 | (bits & 0x3FF) << 13)
                : 0;
}
uint16_t FloatToHalf(float value) {
    const auto bits = std::bit_cast<uint32_t>(value);
    const int exponent = int(bits >> 23 & 0xFF) - 112;
    if (exponent < 0 || !bits) return 0;
    return uint16_t((bits >> 16 & 0x8000) | uint32_t(std::min(exponent, 31)) << 10 | (bits >> 13 & 0x3FF));
}

uint32_t ToPixel(const ColorFormat& format, Color color) {
    if (format.palette) return NearestPaletteIndex(*format.palette, color);
    if (format.channelCount) {
        const uint32_t all = uint32_t(color.alpha) << 24 | color.blue << 16 | color.green << 8 | color.red;
        return format.channelBits == 8 ? all & ~0u >> (32 - 8 * format.channelCount) : 0;
    }
    const auto pack = [](ColorChannel channel, uint32_t value) {
        const uint32_t bits = channel.width > 8 ? value << (channel.width - 8) : value >> (8 - channel.width);
        return bits << channel.shift;
    };
    return pack(format.red, color.red) | pack(format.green, color.green) | pack(format.blue, color.blue) |
           pack(format.alpha, color.alpha) | format.unusedMask;
}

Color FromPixel(const ColorFormat& format, uint32_t pixel) {
    if (format.palette) {
        const Color entry = FromARGB((*format.palette)[pixel & 0xFF]);
        return {entry.red, entry.green, entry.blue, format.alpha.width ? entry.alpha : uint8_t(255)};
    }
    if (format.channelCount)
        return {uint8_t(pixel), uint8_t(pixel >> 8), uint8_t(pixel >> 16),
                format.channelCount == 4 ? uint8_t(pixel >> 24) : uint8_t(255)};
    const auto value = [pixel](ColorChannel channel, uint8_t fallback) {
        return channel.width ? uint8_t(uint64_t(channel.Of(pixel)) * 255 / channel.MaxValue()) : fallback;
    };
    return {value(format.red, 0), value(format.green, 0), value(format.blue, 0), value(format.alpha, 255)};
}

}  // namespace library
