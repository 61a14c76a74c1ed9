// Texts: how they lie on the screen, and what they are where no graphics device draws.
#pragma once
#include <array>
#include <cmath>
#include <cstdint>
#include <span>

#include "core/geometry.h"
#include "graphics/drawing.h"

namespace library {

// The way from a text's pixels to the screen's. The pivot of the turn is a place in the unscaled text; empty: its top
// left.
struct TextAxes {
    PointF origin, right, down;  // where the text begins, and one pixel of it to the right and down
    explicit TextAxes(const Turn& turn) : origin(turn.at) {
        const float cosine = float(std::cos(turn.angle)), sine = float(std::sin(turn.angle));
        right = {turn.scale.x * cosine, turn.scale.x * sine};
        down = {-turn.scale.y * sine, turn.scale.y * cosine};
        if (turn.pivot) origin = Place(-turn.pivot->x, -turn.pivot->y);
    }
    PointF Place(float x, float y) const {
        return {origin.x + x * right.x + y * down.x, origin.y + x * right.y + y * down.y};
    }
    bool AreWhole() const {  // every pixel of the text is one of the screen
        return right == PointF{1, 0} && down == PointF{0, 1} && origin.x == std::floor(origin.x) &&
               origin.y == std::floor(origin.y);
    }
};

// A letter is a picture of one byte a pixel, or one with colours of its own.
struct Letter {
    Point place;  // of its first pixel, from the text's place
    Size size;
    const uint8_t* values = nullptr;   // row by row
    const uint32_t* pixels = nullptr;  // 0xAARRGGBB; they win over the values
};
struct Letters {
    std::span<const Letter> letters;
    std::array<uint32_t, 256> colors;  // of each value, 0xAARRGGBB; 0: nothing is written there
};
void DrawLetters(const Letters& text, const Turn& turn, Ink ink);  // nothing with a graphics device

}  // namespace library
