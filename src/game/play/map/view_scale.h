// From pixels of the game's base size to those of the draw screen: the map's zoom and the screen's magnification.
#pragma once
#include <span>

#include "core/geometry.h"
#include "core/ink.h"
#include "graphics/drawing.h"
#include "presentation/images.h"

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
    void Draw(const Graphic& image, library::Point from, library::Size size, library::Rect place,
              library::Ink ink) const;
    void Draw(const Graphic& image, std::span<const library::GraphPart> parts, library::Ink ink) const;
};

}  // namespace varn
