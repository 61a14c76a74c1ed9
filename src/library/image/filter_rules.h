// What each filter makes of one pixel, in whole numbers from 0 to 255. The processor and the shaders share these rules:
// a shader that turns its texels into such numbers and calculates as here gives the same picture.
//
// `>>` rounds down, `/` cuts toward zero.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>

#include "image/filter.h"

namespace library {

struct FilterPixel {
    int red = 0, green = 0, blue = 0, alpha = 0;
    bool operator==(const FilterPixel&) const = default;
};

// How often the second size halves the first, odd rests rounded up: what the colour planes of YuvToRgb may do up to
// twice. -1 when it doesn't.
int CountHalvings(int full, int part);

constexpr FilterPixel InvertPixel(FilterPixel p) { return {255 - p.red, 255 - p.green, 255 - p.blue, p.alpha}; }

// ---- Level ----

// What a channel's value becomes; the alpha stays. A shader looks it up in a texture of 256 pixels.
std::array<uint8_t, 256> MakeLevelTable(const Level& level);

// ---- Hsb ----

// A colour wheel of 1536 steps: red, yellow, green, cyan, blue and magenta are 256 apart.
struct HsbValues {
    int ownHue = 1;        // 0: all pixels take the same hue
    int hue = 0;           // added to it; -768 to 768, or 0 to 1535 without the own hue
    int saturation = 256;  // 0 grey, 256 unchanged, 1536 six times as strong
    int brightness = 0;    // -256 black, 256 white
};
HsbValues MakeHsbValues(const Hsb& hsb);

// Whole quotient of numbers up to 2^17 that is at most 256. Divided as floats, which processors do for many pixels at
// once.
constexpr int SmallQuotient(int a, int b) { return int(float(a) / float(b)); }

constexpr int Highest(FilterPixel p) { return std::max(std::max(p.red, p.green), p.blue); }
constexpr int Lowest(FilterPixel p) { return std::min(std::min(p.red, p.green), p.blue); }

constexpr FilterPixel HueColor(int hue) {
    const auto channel = [](int value) { return std::clamp(value, 0, 255); };
    return {channel(std::max(511 - hue, hue - 1024)), channel(std::min(hue, 1023 - hue)),
            channel(std::min(hue - 512, 1535 - hue))};
}

// Position on the wheel; 0 for grey.
constexpr int HueOf(FilterPixel p) {
    const int high = Highest(p), range = high - Lowest(p);
    const int divisor = std::max(range, 1);
    const int red = SmallQuotient((high - p.red) * 256, divisor),
              green = SmallQuotient((high - p.green) * 256, divisor),
              blue = SmallQuotient((high - p.blue) * 256, divisor);
    const int hue = p.red == high ? blue - green : p.green == high ? 512 + red - blue : 1024 + green - red;
    return hue < 0 ? hue + 1536 : hue;
}

// 0 to 256.
constexpr int SaturationOf(FilterPixel p) {
    const int high = Highest(p), low = Lowest(p), sum = high + low;
    return SmallQuotient((high - low) * 256, std::max(sum >> 1 <= 128 ? sum : 512 - sum, 1));
}

constexpr int LightnessOf(FilterPixel p) { return (Highest(p) + Lowest(p)) >> 1; }

// The colour of the wheel, greyed by 256 - saturation, then darkened or lightened around 128.
constexpr FilterPixel ColorFromHsl(FilterPixel hueColor, int saturation, int lightness, int alpha) {
    const auto channel = [=](int c) {
        c += ((128 - c) * (256 - saturation)) >> 8;
        return lightness <= 128 ? (2 * lightness * c) >> 8 : c + (((255 - c) * (lightness - 128) * 2) >> 8);
    };
    return {channel(hueColor.red), channel(hueColor.green), channel(hueColor.blue), alpha};
}

constexpr FilterPixel HsbPixel(const HsbValues& hsb, FilterPixel p) {
    const auto brighten = [&hsb](int c) {
        c = (c * (256 + std::min(hsb.brightness, 0))) >> 8;
        return c + (((255 - c) * std::max(hsb.brightness, 0)) >> 8);
    };
    p = {brighten(p.red), brighten(p.green), brighten(p.blue), p.alpha};
    int hue = hsb.hue + hsb.ownHue * HueOf(p);
    hue += hue < 0 ? 1536 : hue >= 1536 ? -1536 : 0;
    return ColorFromHsl(HueColor(hue), std::min(256, (hsb.saturation * SaturationOf(p)) >> 8), LightnessOf(p), p.alpha);
}

// ---- Gauss ----

// One pass along the rows, one along the columns. In each, with p(i) the pixel i places further, edge pixels repeated:
//   sum = weights[1] x (p(-1) + p(-2) + p(1) + p(2)) + weights[2] x (p(-3) + p(-4) + p(3) + p(4)) + ...
//   result = (weights[0] x p(0) + (sum >> 1)) >> 16, for all four channels
struct GaussWeights {
    int count = 0;                     // 4, 8 or 16
    std::array<int, 16> weights = {};  // 65536 is 1
};
GaussWeights MakeGaussWeights(const Gauss& gauss);  // without strength `count` is 0: nothing changes

// ---- YuvToRgb ----

struct YuvWeights {  // 1 is 1 << shift
    int shift, black, luma, vToRed, uToGreen, vToGreen, uToBlue;
};
inline constexpr YuvWeights StudioRange = {14, 16, 19070, 26148, -6406, -13320, 33062};
inline constexpr YuvWeights FullRange = {15, 0, 32768, 45940, -11272, -23396, 58064};

constexpr FilterPixel YuvPixel(const YuvWeights& w, int y, int u, int v) {
    const int light = w.luma * (y - w.black);
    const auto channel = [&](int color) { return std::clamp((light + color) >> w.shift, 0, 255); };
    return {channel(w.vToRed * (v - 128)), channel(w.uToGreen * (u - 128) + w.vToGreen * (v - 128)),
            channel(w.uToBlue * (u - 128)), 255};
}

}  // namespace library
