// Texts: how they lie on the screen, and what they are where no graphics device draws.
#pragma once
#include <array>
#include <cmath>
#include <cstdint>
#include <span>

#include "library/core/geometry.h"
#include "library/graphics/drawing.h"

namespace library {

// The way from a text's pixels to the screen's. The pivot is the place in the unscaled text that comes to lie at `at`.
struct TextAxes {
    PointF origin, right, down;  // where the text begins, and one pixel of it to the right and down
    TextAxes(PointF at, double angle, const PointF& scale, const PointF& pivot)
        : origin(at), right(scale.x, 0), down(0, scale.y) {
        if (angle != 0) {
            const auto cosine = float(std::cos(angle)), sine = float(std::sin(angle));
            right = {scale.x * cosine, scale.x * sine};
            down = {-scale.y * sine, scale.y * cosine};
        }
        origin = Place(-pivot.x, -pivot.y);
    }
    explicit TextAxes(const Rotation& rotation)
        : TextAxes(rotation.at, rotation.angle, rotation.scale, rotation.pivot.value_or(PointF())) {}
    PointF Place(float x, float y) const {
        return {origin.x + x * right.x + y * down.x, origin.y + x * right.y + y * down.y};
    }
    bool AreUpright() const { return right.y == 0 && down.x == 0; }
    bool AreWhole() const {  // every pixel of the text is one of the screen
        return right == PointF{1, 0} && down == PointF{0, 1} && origin.x == std::trunc(origin.x) &&
               origin.y == std::trunc(origin.y);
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
void DrawLetters(const Letters& text, const Rotation& rotation, Ink ink);  // nothing with a graphics device

// With one, the letters of a text are parts of a texture that has many. These lie upright, and no second picture lies
// over them.
struct PageLetter {
    RectF place, part;  // on the screen, and in the texture
    Color color, edge;  // times the ink's brightness
    float toEdge = 0;   // how far to the right the letter's edge lies, which is drawn below it; 0: it has none
};
void DrawPageLetters(int texture, std::span<const PageLetter> letters, Ink ink);  // nothing in software drawing

}  // namespace library
