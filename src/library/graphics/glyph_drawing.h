// Low-level text drawing: the transform that positions text, and the glyph data that each renderer draws.
#pragma once
#include <array>
#include <cmath>
#include <cstdint>
#include <span>

#include "library/core/geometry.h"
#include "library/graphics/drawing.h"

namespace library {

// The transform from text pixels to screen pixels. `pivot` is the point of the unscaled text that is placed at `at`.
struct TextAxes {
    PointF origin, right, down;  // the text's origin, and the steps for one text pixel right and down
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
    bool AreAxisAligned() const { return right.y == 0 && down.x == 0; }
    bool ArePixelAligned() const {  // returns whether text pixels map exactly to screen pixels
        return right == PointF{1, 0} && down == PointF{0, 1} && origin.x == std::trunc(origin.x) &&
               origin.y == std::trunc(origin.y);
    }
};

// A glyph for the software renderer, with either one byte per pixel or full colour.
struct MemoryGlyph {
    Point position;  // offset of its top-left pixel from the text's origin
    Size size;
    const uint8_t* values = nullptr;   // row by row
    const uint32_t* pixels = nullptr;  // 0xAARRGGBB; takes precedence over `values`
};
struct MemoryGlyphs {
    std::span<const MemoryGlyph> glyphs;
    std::array<uint32_t, 256> colors;  // the colour for each value, as 0xAARRGGBB; 0 skips the pixel
};
void DrawMemoryGlyphs(const MemoryGlyphs& text, const Rotation& rotation, Ink ink);  // does nothing on the GPU

// A glyph for the GPU renderers, stored in a texture atlas. Used only for unrotated text without a second texture.
struct PageGlyph {
    RectF destination, part;  // areas on the screen and in the texture
    Color color, outline;     // multiplied by the ink's tint
    float toOutline = 0;      // x offset in the texture of the outline, which is drawn under the glyph; 0 means none
};
// Does nothing in the software renderer.
void DrawPageGlyphs(int texture, std::span<const PageGlyph> glyphs, Ink ink);

}  // namespace library
