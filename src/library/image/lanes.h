// SIMD vectors of pixels, viewed as 32-bit words or, where products of two bytes are enough, as 16-bit halves.
#pragma once
#include <cstdint>

namespace library {

template <int count>
struct Lanes {
    using Words [[gnu::vector_size(4 * count)]] = uint32_t;
    using Halves [[gnu::vector_size(4 * count)]] = uint16_t;
};

// Computes old + (color - old) x weight / 256 for the three colour channels, and keeps the fourth byte. `weights` holds
// the weight in both halves of each pixel, and `greenWeights` only in the lower half. combine(old, color) can modify
// the colour first, two channels at a time.
template <class Words, class Halves, class Combine>
void Mix(Words& old, const Words& color, const Halves& weights, const Halves& greenWeights, const Combine& combine) {
    const Halves oldRedBlue = Halves(old) & 0xFF, oldGreenAlpha = Halves(old) >> 8;
    Halves redBlue = Halves(color) & 0xFF, greenAlpha = Halves(color) >> 8;
    combine(oldRedBlue, redBlue), combine(oldGreenAlpha, greenAlpha);
    redBlue = (oldRedBlue << 8) + (redBlue - oldRedBlue) * weights;
    greenAlpha = (oldGreenAlpha << 8) + (greenAlpha - oldGreenAlpha) * greenWeights;
    old = Words((redBlue >> 8) | (greenAlpha & 0xFF00));
}
template <class Words, class Halves>
void Mix(Words& old, const Words& color, const Halves& weights, const Halves& greenWeights) {
    Mix(old, color, weights, greenWeights, [](const Halves&, const Halves&) {});
}

}  // namespace library
