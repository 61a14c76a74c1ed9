// From pixels of the game's base size to those of the draw screen: the map's zoom and the screen's magnification.
#pragma once
#include <span>

#include "game/presentation/images.h"
#include "library/core/geometry.h"
#include "library/core/ink.h"
#include "library/graphics/drawing.h"

namespace varn {

struct Game;

struct ViewScale {
    int screen = 1;         // magnification
    int percent = 100;      // zoom ...
    library::Point centre;  // ... about this point

    explicit ViewScale(const Game& game);
    bool IsPlain() const { return screen == 1 && percent == 100; }
    library::Point operator()(library::Point place) const;

    // A part of an image, stretched into the place.
    void Draw(const Texture& image, library::Point from, library::Size size, library::Rect place,
              library::Ink ink) const;
    void Draw(const Texture& image, std::span<const library::TexturePart> parts, library::Ink ink) const;
};

}  // namespace varn
