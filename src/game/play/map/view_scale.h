// Converts base-size pixels to draw screen pixels by applying the map's zoom and the screen scale.
#pragma once
#include <span>

#include "game/presentation/images.h"
#include "library/core/geometry.h"
#include "library/core/ink.h"
#include "library/graphics/drawing.h"

namespace varn {

struct Game;

struct ViewScale {
    int screen = 1;         // screen scale factor
    int percent = 100;      // map zoom
    library::Point centre;  // centre of the zoom

    explicit ViewScale(const Game& game);
    bool IsIdentity() const { return screen == 1 && percent == 100; }
    library::Point operator()(library::Point position) const;

    // Draws part of an image, stretched to fill `destination`.
    void Draw(const Texture& image, library::Point from, library::Size size, library::Rect destination,
              library::Ink ink) const;
    void Draw(const Texture& image, std::span<const library::TexturePart> parts, library::Ink ink) const;
};

}  // namespace varn
