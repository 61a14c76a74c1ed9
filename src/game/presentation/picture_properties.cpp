// The picture properties that scripts can query.
#include <algorithm>
#include <cmath>

#include "game/presentation/picture.h"
#include "game/state/game.h"

namespace varn {

// Returns whether the point is inside the triangle or on an edge. A degenerate triangle covers nothing.
static bool Covers(const std::array<library::PointF, 3>& triangle, library::PointF point) {
    int signs = 0;
    for (size_t i = 0; i < 3; ++i) {
        const auto a = triangle[i], b = triangle[(i + 1) % 3];
        const float side = (b.x - a.x) * (point.y - a.y) - (b.y - a.y) * (point.x - a.x);
        signs |= side > 0 ? 1 : side < 0 ? 2 : 0;
    }
    return signs == 1 || signs == 2;
}

static bool IsUnderMouse(const Game& game, const PictureRecord& picture) {
    if (picture.erased) return false;
    const library::PointF mouse = {float(game.input.mouseX), float(game.input.mouseY)};
    const PictureAxis &x = picture.x, &y = picture.y;
    const bool exact = !game.data.rules.hitByUnrotatedBox;
    if (picture.kind == PictureKind::Quad) {
        if (!exact) {
            const auto [left, right] = std::ranges::minmax(x.drawnCorners);
            const auto [top, bottom] = std::ranges::minmax(y.drawnCorners);
            return mouse.x >= left && mouse.x <= right && mouse.y >= top && mouse.y <= bottom;
        }
        const auto corner = [&](size_t i) { return library::PointF{x.drawnCorners[i], y.drawnCorners[i]}; };
        for (size_t i = 0; i < 4; ++i)  // test every triangle of corners, since the quad may be folded
            if (Covers({corner(i), corner((i + 1) % 4), corner((i + 2) % 4)}, mouse)) return true;
        return false;
    }
    double mouseX = mouse.x, mouseY = mouse.y;
    const int64_t rotation =
        int64_t{picture.angle.At(picture.Motion())} + (picture.effects ? picture.effects->Now().angle : 0);
    if (rotation && exact && (picture.kind == PictureKind::Image || picture.kind == PictureKind::Text)) {
        // Rotate the mouse position back instead of rotating the box: about the centre or, for text, the anchor.
        const auto pivot = [&](const PictureAxis& axis, bool vertical) {
            const double pivotFraction =
                picture.kind == PictureKind::Text ? PictureSpan(picture, vertical).anchorFraction : .5;
            return axis.drawnFrom + (axis.drawnTo - axis.drawnFrom) * pivotFraction;
        };
        const double angle = double(-rotation) * 3.1415926535 / 1800, sine = std::sin(angle), cosine = std::cos(angle);
        const double pivotX = pivot(x, false), pivotY = pivot(y, true);
        const double dx = mouse.x - pivotX, dy = mouse.y - pivotY;
        mouseX = pivotX + dx * cosine - dy * sine;
        mouseY = pivotY + dx * sine + dy * cosine;
    }
    return mouseX >= std::min(x.drawnFrom, x.drawnTo) && mouseX <= std::max(x.drawnFrom, x.drawnTo) &&
           mouseY >= std::min(y.drawnFrom, y.drawnTo) && mouseY <= std::max(y.drawnFrom, y.drawnTo);
}

static int ToInt(double value) { return int(std::clamp<double>(value, INT32_MIN, INT32_MAX)); }

int PictureRecord::GetProperty(Game& game, PropertyCode property) const {
    const bool isQuad = kind == PictureKind::Quad, isFrame = kind == PictureKind::Window || kind == PictureKind::Shape;
    const auto position = [&](const PictureAxis& axis, const MapAxis& map) {
        double at = axis.position.At(Motion());
        if (isQuad) {
            at = 0;
            for (const auto& corner : axis.corners) at += corner.At(Motion()) / 4;
        }
        return ToInt(at - (mapLinked ? map.viewPosition / 4 : 0) + axis.loopShift);
    };
    const auto length = [&](const PictureAxis& axis, int size) {
        return isFrame ? ToInt(size * axis.zoom.target / 100) : axis.size;
    };
    const auto movieLength = [](const library::MovieState& state) {
        return int(state.frames * std::max<int64_t>(state.framePeriod, 1) / 1000);
    };
    const auto movieNow = [this] {  // the time is -1 for a picture without an image
        return GetMovieState().value_or(library::MovieState{.time = image ? 0 : -1});
    };
    const auto& map = game.state.map;
    switch (property) {
        case PropertyCode::X: return position(x, map.x);
        case PropertyCode::Y: return position(y, map.y);
        case PropertyCode::Width: return length(x, columns);
        case PropertyCode::Height: return length(y, rows);
        case PropertyCode::Pattern: return pattern;
        case PropertyCode::Opacity: return OpacityNow();
        case PropertyCode::Angle: return angle.At(Motion());
        case PropertyCode::Zoom: {
            const double zoom = x.zoom.At(Motion());
            return ToInt(zoom == 100 ? y.zoom.At(Motion()) : zoom);
        }
        case PropertyCode::UnderMouse: return IsUnderMouse(game, *this);
        case PropertyCode::Shown: return !erased && (!erasing || remainingFrames > 0);
        case PropertyCode::Typed: return kind == PictureKind::Text ? int(text->IsTyped()) : -1;
        case PropertyCode::ZoomX: return ToInt(x.zoom.At(Motion()));
        case PropertyCode::ZoomY: return ToInt(y.zoom.At(Motion()));
        case PropertyCode::MoviePosition: {
            const library::MovieState state = movieNow();
            const int end = movieLength(state);  // the last frame is treated as the end
            return movie.playing == 0 && end > 0 && end - state.time <= 24 ? end : state.time;
        }
        case PropertyCode::MovieLength: return movieLength(movieNow());
        default: break;
    }
    if (property < PropertyCode::CornerX || property >= PropertyCode::MoviePosition || !isQuad) return -1;
    const int corner = int(property) - int(PropertyCode::CornerX);
    const bool vertical = corner % 2;
    const PictureAxis& axis = vertical ? y : x;
    const int shift = mapLinked ? (vertical ? map.y : map.x).viewPosition / 4 : 0;
    return ToInt(axis.corners[size_t(corner) / 2].At(Motion()) - shift);
}

}  // namespace varn
