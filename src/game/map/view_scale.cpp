#include "map/view_scale.h"

#include "game.h"
#include "graphics/drawing.h"
#include "graphics/screens.h"
#include "map/map_view.h"

namespace varn {

using library::Point;
using library::Rect;

static int Bounded(int64_t value) { return int(std::clamp<int64_t>(value, -1'000'000, 1'000'000)); }

ViewScale::ViewScale(const Game& game) : screen(game.start.screenScale), percent(game.state.map.zoom.current[2]) {
    centre = {game.state.map.zoom.current[0], game.state.map.zoom.current[1]};
}

Point ViewScale::operator()(Point place) const {
    const auto move = [&](int64_t from, int64_t middle) {
        return Bounded(from * screen + (from - middle) * screen * (percent - 100) / 100);
    };
    return {move(place.x, centre.x), move(place.y, centre.y)};
}

void ViewScale::Draw(const Graphic& image, Point from, library::Size size, Rect place, bool trans) const {
    if (IsPlain() && size == library::Size{place.Width(), place.Height()}) {
        library::RenderGraphRegion(place.left, place.top, from, size, image.handle, trans);
        return;
    }
    const Point first = (*this)({place.left, place.top}), last = (*this)({place.right, place.bottom});
    if (!library::SaveDrawSettings().sampling || !library::IsGpuRenderingActive()) {
        library::RenderGraphRegionStretched({first.x, first.y, last.x, last.y}, from, size, image.handle, trans);
        return;
    }
    // Half a pixel less on each side, or what lies beside the part in its image would shine in.
    const float left = float(first.x), top = float(first.y), right = float(last.x), bottom = float(last.y);
    const float u = float(from.x) + 0.5f, v = float(from.y) + 0.5f;
    const float endU = u + float(size.width) - 1, endV = v + float(size.height) - 1;
    const library::TexturedQuad quad = {
        {{{left, top, u, v}, {right, top, endU, v}, {right, bottom, endU, endV}, {left, bottom, u, endV}}}};
    library::RenderTexturedQuadList({{&quad, 1}, image.handle, trans});
}

Rect VisibleArea(const Game& game) {
    const auto& [x, y, percent] = game.state.map.zoom.current;
    const int width = game.start.ViewWidth(), height = game.start.ViewHeight();
    if (percent >= 100 || !game.state.system.drawTopLimit) return {0, 0, width, height};
    const auto reach = [&](int64_t edge, int64_t middle) {
        return Bounded(middle + (edge - middle) * 100 / std::max(1, percent));
    };
    return {reach(0, x), reach(0, y), reach(width, x), reach(height, y)};
}

}  // namespace varn
