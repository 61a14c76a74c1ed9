#include "game/play/map/view_scale.h"

#include "game/play/map/map_view.h"
#include "game/presentation/images.h"
#include "game/state/game.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"

namespace varn {

using library::Point;
using library::Rect;

static int Bounded(int64_t value) { return int(std::clamp<int64_t>(value, -1'000'000, 1'000'000)); }

ViewScale::ViewScale(const Game& game) : screen(game.run.start.screenScale), percent(game.state.map.zoom.current[2]) {
    centre = {game.state.map.zoom.current[0], game.state.map.zoom.current[1]};
}

Point ViewScale::operator()(Point position) const {
    const auto scale = [&](int64_t from, int64_t middle) {
        return Bounded(from * screen + (from - middle) * screen * (percent - 100) / 100);
    };
    return {scale(position.x, centre.x), scale(position.y, centre.y)};
}

void ViewScale::Draw(const Texture& image, Point from, library::Size size, Rect destination, library::Ink ink) const {
    const Rect part = library::AreaAt(from, size);
    if (IsIdentity() && part.Width() == destination.Width() && part.Height() == destination.Height()) {
        library::DrawPart(image.handle, part, {destination.left, destination.top}, ink);
        return;
    }
    const Point topLeft = (*this)({destination.left, destination.top}),
                bottomRight = (*this)({destination.right, destination.bottom});
    if (!ink.smooth || !library::UsesGpu()) {
        library::DrawPartStretched(image.handle, part, {topLeft.x, topLeft.y, bottomRight.x, bottomRight.y}, ink);
        return;
    }
    // Inset the source by half a pixel on each side, so that neighbouring pixels of the image don't bleed in.
    const float left = float(part.left) + .5f, top = float(part.top) + .5f;
    const float right = float(part.right) - .5f, bottom = float(part.bottom) - .5f;
    const library::TextureQuad quad = {{{{topLeft.x, topLeft.y},
                                         {bottomRight.x, topLeft.y},
                                         {bottomRight.x, bottomRight.y},
                                         {topLeft.x, bottomRight.y}}},
                                       {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}}};
    library::DrawQuads(image.handle, {&quad, 1}, ink);
}

void ViewScale::Draw(const Texture& image, std::span<const library::TexturePart> parts, library::Ink ink) const {
    if (IsIdentity()) return library::DrawParts(image.handle, parts, ink);
    for (const auto& [part, at] : parts) {
        const library::Size size = {part.Width(), part.Height()};
        Draw(image, {part.left, part.top}, size, library::AreaAt({int(at.x), int(at.y)}, size), ink);
    }
}

Rect VisibleArea(const Game& game) {
    const auto& [x, y, percent] = game.state.map.zoom.current;
    const int width = game.run.start.ViewWidth(), height = game.run.start.ViewHeight();
    if (percent == 100 || !game.state.system.drawsWiderWhenZoomedOut) return {0, 0, width, height};
    const auto unzoomed = [&](int64_t edge, int64_t middle) {
        return Bounded(middle + (edge - middle) * 100 / std::max(1, percent));
    };
    const Rect visible = {unzoomed(0, x), unzoomed(0, y), unzoomed(width, x), unzoomed(height, y)};
    if (percent < 100) return visible;
    // When zoomed in, a screen-sized area covers everything visible. Move it only as far as necessary.
    const auto begin = [](int first, int last, int length) { return std::min(first, std::max(0, last + 1 - length)); };
    return library::AreaAt({begin(visible.left, visible.right, width), begin(visible.top, visible.bottom, height)},
                           {width, height});
}

}  // namespace varn
