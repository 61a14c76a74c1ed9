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
    const auto move = [&](int64_t from, int64_t middle) {
        return Bounded(from * screen + (from - middle) * screen * (percent - 100) / 100);
    };
    return {move(position.x, centre.x), move(position.y, centre.y)};
}

void ViewScale::Draw(const Texture& image, Point from, library::Size size, Rect destination, library::Ink ink) const {
    const Rect part = library::AreaAt(from, size);
    if (IsPlain() && part.Width() == destination.Width() && part.Height() == destination.Height()) {
        library::DrawPart(image.handle, part, {destination.left, destination.top}, ink);
        return;
    }
    const Point first = (*this)({destination.left, destination.top}),
                last = (*this)({destination.right, destination.bottom});
    if (!ink.smooth || !library::UsesGpu()) {
        library::DrawPartStretched(image.handle, part, {first.x, first.y, last.x, last.y}, ink);
        return;
    }
    // Inset the source by half a pixel on each side, so that neighbouring pixels of the image don't bleed in.
    const float left = float(part.left) + .5f, top = float(part.top) + .5f;
    const float right = float(part.right) - .5f, bottom = float(part.bottom) - .5f;
    const library::TextureQuad quad = {{{{first.x, first.y}, {last.x, first.y}, {last.x, last.y}, {first.x, last.y}}},
                                       {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}}};
    library::DrawQuads(image.handle, {&quad, 1}, ink);
}

void ViewScale::Draw(const Texture& image, std::span<const library::TexturePart> parts, library::Ink ink) const {
    if (IsPlain()) return library::DrawParts(image.handle, parts, ink);
    for (const auto& [part, at] : parts) {
        const library::Size size = {part.Width(), part.Height()};
        Draw(image, {part.left, part.top}, size, library::AreaAt({int(at.x), int(at.y)}, size), ink);
    }
}

Rect VisibleArea(const Game& game) {
    const auto& [x, y, percent] = game.state.map.zoom.current;
    const int width = game.run.start.ViewWidth(), height = game.run.start.ViewHeight();
    if (percent == 100 || !game.state.system.drawTopLimit) return {0, 0, width, height};
    const auto reach = [&](int64_t edge, int64_t middle) {
        return Bounded(middle + (edge - middle) * 100 / std::max(1, percent));
    };
    const Rect seen = {reach(0, x), reach(0, y), reach(width, x), reach(height, y)};
    if (percent < 100) return seen;
    // When zoomed in, a screen-sized area covers everything visible. Move it only as far as necessary.
    const auto begin = [](int first, int last, int length) { return std::min(first, std::max(0, last + 1 - length)); };
    return library::AreaAt({begin(seen.left, seen.right, width), begin(seen.top, seen.bottom, height)},
                           {width, height});
}

}  // namespace varn
