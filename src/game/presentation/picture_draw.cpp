// Draws a picture. Its position is computed from the current change, the effects and the map. It is then drawn once,
// with a second, additive pass for colours above 100 percent.
#include <algorithm>
#include <cmath>
#include <utility>

#include "game/presentation/nine_slice.h"
#include "game/presentation/picture.h"
#include "game/state/game.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/image/color_format.h"

namespace varn {
namespace {

using library::Ink;
using library::Point;
using library::PointF;

// Scripts can pass any number, so coordinates are clamped to a range that is still far off screen.
constexpr double OffScreenLimit = 1e8;
double Within(double position) { return std::clamp(position, -OffScreenLimit, OffScreenLimit); }
int Floor(double position) { return int(std::floor(Within(position) + 1e-6)); }  // the epsilon absorbs rounding errors

// One axis of the picture in this frame. Positions and lengths are in base-size pixels.
struct Side {
    PictureAxis& axis;
    const MapAxis& map;
    int view;                                   // size of the screen
    double anchor, from, length;                // the picture's current position and extent
    double zoom;                                // percent
    double share;                               // fraction of the length that is before the anchor
    int shift = 0, focus = 0, focusZoom = 100;  // effects applied on top of the values above
    int orbit = 0;

    // Applies the effects' shift and their zoom about the focus point.
    int OnScreen(int at) const {
        return int(Within(double(int64_t{at - focus} * (focusZoom - 100) / 100 + at + shift)));
    }
    double OnScreen(double at) const { return Within((at - focus) * (focusZoom - 100) / 100 + at + shift); }
    float Scale() const { return float(zoom * focusZoom / 10000); }
};

class Drawing {
public:
    Drawing(Game& game, PictureRecord& picture);
    bool Place();  // returns false if the picture isn't visible
    void Paint() const;

private:
    Game& game;
    PictureRecord& picture;
    const PictureEffects::Sum effects;
    const Progress motion;
    const int scale;  // window pixels per base-size pixel
    Side x, y;
    double angle = 0;      // radians
    bool rotated = false;  // the picture is an image that isn't upright
    Point centre;          // centre of a rotated image
    int opacity = 0;
    int cell = -1;  // the texture to draw, for an image

    Side MakeSide(bool vertical);
    void AddOrbit(double sine, double cosine);
    int MapShift(const Side& side, double at) const;
    void PlaceBox(Side& side);
    int PlaceCentre(Side& side);
    void PlaceText(double sine, double cosine);
    void PlaceCorners(double sine, double cosine);

    library::Rect DrawnArea() const {  // for an unrotated picture; swapped edges mirror it
        return {int(x.axis.from) * scale, int(y.axis.from) * scale, int(x.axis.to) * scale, int(y.axis.to) * scale};
    }
    void PaintOnce(Ink ink) const;
    void PaintRotated(Ink ink) const;
    void PaintCorners(Ink ink) const;
    void PaintWindow(Ink ink) const;
    void PaintShape(Ink ink) const;
};

Side Drawing::MakeSide(bool vertical) {
    const auto of = [vertical](Point point) { return vertical ? point.y : point.x; };
    PictureSpan span(picture, vertical);
    if (effects.zoom != Point{100, 100} || effects.moreZoom != Point{})
        for (double* zoom : {&span.zoom.target, &span.zoom.start})
            *zoom = *zoom * of(effects.zoom) / 100 + of(effects.moreZoom);
    span.position = {std::trunc(span.position.target), std::trunc(span.position.start)};
    return {.axis = vertical ? picture.y : picture.x,
            .map = vertical ? game.state.map.y : game.state.map.x,
            .view = vertical ? game.run.start.ViewHeight() : game.run.start.ViewWidth(),
            .anchor = span.position.At(motion),
            .from = span.From(motion),
            .length = span.Length(motion),
            .zoom = span.zoom.At(motion),
            .share = span.share,
            .shift = of(effects.shift),
            .focus = of(effects.focus),
            .focusZoom = effects.focusZoom};
}

Drawing::Drawing(Game& game, PictureRecord& picture)
    : game(game),
      picture(picture),
      effects(picture.effects ? picture.effects->Now() : PictureEffects::Sum()),
      motion(picture.Motion()),
      scale(game.run.start.screenScale),
      x(MakeSide(false)),
      y(MakeSide(true)) {}

void Drawing::AddOrbit(double sine, double cosine) {
    const double across = effects.orbit.x * x.zoom, down = effects.orbit.y * y.zoom;
    x.orbit = int(Within((cosine * across - sine * down) / 100));
    y.orbit = int(Within((sine * across + cosine * down) / 100));
    for (Side* side : {&x, &y}) {
        side->anchor += side->orbit;
        side->from += side->orbit;
    }
}

// Returns the offset from map to screen coordinates. On a looping map, the picture wraps around towards the screen.
int Drawing::MapShift(const Side& side, double at) const {
    if (!picture.mapLinked) return 0;
    const int around = side.map.cells * game.run.start.tileSize, first = -std::max(0, (side.view - around) / 2);
    const int shift = -(side.map.display / 4);
    int& loop = side.axis.loopShift = 0;
    for (int times = 0; times < 2 && side.map.loops; ++times) {
        if (at + shift + loop < first) loop += around;
        if (at + shift + loop > side.view) loop -= around;  // the picture may extend past the map's edge
    }
    return shift + loop;
}

// An unrotated picture is snapped to whole pixels, with the anchored edge exactly at the anchor.
void Drawing::PlaceBox(Side& side) {
    const int from = Floor(side.from);
    const int to = Floor(picture.kind == PictureKind::Image ? from + side.length
                         : side.share == 1                  ? side.anchor
                                                            : side.from + side.length + (side.share == 0 ? .5 : 0));
    const int shift = MapShift(side, from);
    side.axis.from = side.OnScreen(from + shift);
    side.axis.to = side.OnScreen(to + shift);
    if (picture.kind == PictureKind::Window && side.axis.from > side.axis.to) std::swap(side.axis.from, side.axis.to);
}

// An image rotates about its centre.
int Drawing::PlaceCentre(Side& side) {
    const int middle = Floor(side.from + side.length / 2);
    const int at = side.OnScreen(middle + MapShift(side, middle));
    const double half = side.length * side.focusZoom / 200;
    side.axis.from = at - half;
    side.axis.to = at + half;
    return at;
}

// Text rotates about its anchor.
void Drawing::PlaceText(double sine, double cosine) {
    const double across = x.anchor - x.from, down = y.anchor - y.from;
    const auto place = [this](Side& side, double before, double rotated) {
        const int shift = MapShift(side, side.anchor - rotated);
        side.axis.from = side.OnScreen(side.anchor - before + shift);
        side.axis.to = side.axis.from + side.length * side.focusZoom / 100;
        return float(side.OnScreen(side.anchor - rotated + shift) * scale);
    };
    picture.text->position = {place(x, across, cosine * across - sine * down),
                              place(y, down, sine * across + cosine * down)};
}

void Drawing::PlaceCorners(double sine, double cosine) {
    std::array<int, 4> cornersX, cornersY;
    int centreX = 0, centreY = 0;
    const auto corner = [this](const Side& side, size_t i) {
        return int(Within(side.axis.corners[i].At(motion) + side.orbit));
    };
    for (size_t i = 0; i < 4; ++i) {
        centreX += cornersX[i] = corner(x, i);
        centreY += cornersY[i] = corner(y, i);
    }
    centreX /= 4;
    centreY /= 4;
    const double zoomX = x.zoom / 100, zoomY = y.zoom / 100;
    const int shiftX = MapShift(x, centreX), shiftY = MapShift(y, centreY);
    for (size_t i = 0; i < 4; ++i) {
        const int across = cornersX[i] - centreX, down = cornersY[i] - centreY;
        const double turnedX = std::trunc(cosine * across - sine * down + centreX) - centreX;
        const double turnedY = std::trunc(sine * across + cosine * down + centreY) - centreY;
        x.axis.drawnCorners[i] = float(x.OnScreen(int(Within(turnedX * zoomX + centreX)) + shiftX));
        y.axis.drawnCorners[i] = float(y.OnScreen(int(Within(turnedY * zoomY + centreY)) + shiftY));
    }
}

bool Drawing::Place() {
    const int64_t tenths = int64_t{picture.angle.At(motion)} + effects.angle;
    angle = double(tenths) * (3.1415926535 / 1800);
    const bool isImage = picture.kind == PictureKind::Image;  // an image is rotated only when it is drawn
    const bool bends = tenths && (!isImage || effects.orbit != Point{});
    const double sine = bends ? std::sin(angle) : 0, cosine = bends ? std::cos(angle) : 1;
    if (effects.orbit != Point{}) AddOrbit(sine, cosine);
    rotated = isImage && tenths % 3600;
    if (picture.kind == PictureKind::Text) {
        PlaceText(sine, cosine);
    } else if (picture.kind == PictureKind::Quad) {
        PlaceCorners(sine, cosine);
    } else if (rotated) {
        centre = {PlaceCentre(x), PlaceCentre(y)};
    } else {
        PlaceBox(x);
        PlaceBox(y);
    }

    opacity = picture.OpacityNow(effects.opacity);
    if (opacity <= 0) return false;
    if (!isImage && picture.kind != PictureKind::Quad) return true;

    const PictureImage* image = picture.filtered ? picture.filtered.get() : picture.image.get();
    if (!image) return false;
    const int count = int(image->cells.size());
    const auto* animation = picture.effects ? &picture.effects->animation : nullptr;
    const int pattern = animation && animation->interval > 0 ? std::min(animation->pattern, count) : picture.pattern;
    if (pattern < 1 || pattern > count) return false;
    cell = image->cells[size_t(pattern - 1)];
    const auto isOutside = [](const Side& side) {
        return std::min(side.axis.from, side.axis.to) > side.view || std::max(side.axis.from, side.axis.to) < 0;
    };
    return rotated || picture.kind == PictureKind::Quad || !(isOutside(x) || isOutside(y));
}

void Drawing::PaintRotated(Ink ink) const {
    const Point at = {centre.x * scale, centre.y * scale};
    const float zoomX = x.Scale() * float(scale), zoomY = y.Scale() * float(scale);
    library::Rotation rotation = {.at = at, .angle = angle, .scale = {zoomX, zoomY}};
    if (game.data.rules.oneZoom)
        rotation.scale.x = rotation.scale.y = x.zoom == 100 ? zoomY : zoomX;
    else
        rotation.pivot = PointF(x.axis.size / 2, y.axis.size / 2), rotation.fast = true;
    library::DrawRotated(cell, rotation, ink);
}

void Drawing::PaintCorners(Ink ink) const {
    std::array<PointF, 4> corners;
    for (size_t i = 0; i < 4; ++i) {
        const size_t corner = i < 2 ? i : 5 - i;  // clockwise
        corners[i] = {x.axis.drawnCorners[corner] * float(scale), y.axis.drawnCorners[corner] * float(scale)};
    }
    library::DrawQuad(cell, corners, ink);
}

void Drawing::PaintWindow(Ink ink) const {
    if (!picture.image || picture.image->cells.size() < 9) return;
    const PictureImage& skin = picture.filtered ? *picture.filtered : *picture.image;
    const library::Rect area = {int(x.axis.from), int(y.axis.from), int(x.axis.to), int(y.axis.to)};
    const library::Size part = {x.axis.size, y.axis.size};
    const auto offset = [](int length, int size) {  // tiles are centred
        return (length - size) % (2 * std::max(size, 1)) / 2;
    };
    const Point offsets = {offset(area.Width(), part.width), offset(area.Height(), part.height)};
    ForEachSlice(area, part, scale, [&](const library::Rect& destination, int column, int row) {
        const int texture = skin.cells[size_t(row * 3 + column)];
        const bool across = column == 1, down = row == 1;
        if (picture.tiledWindow && (across || down))
            library::DrawTiled(texture, destination,
                               {.offset = {across ? offsets.x : 0, down ? offsets.y : 0},
                                .scale = double(scale),
                                .angle = across && down ? angle : 0},
                               ink);
        else
            library::DrawStretched(texture, destination, ink);
    });
}

// Draws single-colour strips from the shape's starting edge, then fills the remainder with the end colour.
static void PaintGradient(int digits, int scale, Point from, Point to, bool vertical, Ink ink) {
    std::array<int, 6> colors;
    for (size_t i = 6; i-- > 0; digits /= 10) colors[i] = std::min(digits % 10 * 29, 255);
    const int start = vertical ? from.y : from.x, end = vertical ? to.y : to.x;
    const int length = std::abs(end - start) / scale, strip = end < start ? -scale : scale;
    const auto paint = [&](int first, int last, int step) {
        const auto channel = [&](size_t i) {
            const int64_t way = colors[i] - colors[i + 3];
            return length ? colors[i] - int(step * way / length) : colors[i + 3];
        };
        const library::Color color = {uint8_t(channel(0)), uint8_t(channel(1)), uint8_t(channel(2))};
        library::DrawBox(vertical ? library::Rect{from.x, first, to.x, last} : library::Rect{first, from.y, last, to.y},
                         color, ink);
    };
    // There can be a huge number of strips, so draw only the visible ones.
    const library::Rect seen = library::GetDrawSettings().area;
    const int near = vertical ? seen.top : seen.left, far = vertical ? seen.bottom : seen.right;
    const int first = std::clamp((strip > 0 ? near - start : start - far) / scale - 1, 0, length);
    const int last = std::clamp((strip > 0 ? far - start : start - near) / scale + 1, 0, length);
    for (int i = first; i < last; ++i) paint(start + i * strip, start + (i + 1) * strip, i);
    paint(start + length * strip, end, length);
}

void Drawing::PaintShape(Ink ink) const {
    using enum PictureShape::Kind;
    const PictureShape& shape = picture.shape;
    const library::Rect area = DrawnArea();
    const Point from = {area.left, area.top}, to = {area.right, area.bottom};
    const Point middle = {(from.x + to.x) / 2, (from.y + to.y) / 2};
    constexpr library::Color white = {255, 255, 255};
    switch (shape.kind) {
        case Square:
            shape.filled ? library::DrawBox(area, white, ink) : library::DrawBoxOutline(area, white, ink);
            break;
        case Line: library::DrawLine(from, to, white, ink); break;
        case Circle: {
            const library::Ellipse ellipse = {middle, {std::abs(to.x - from.x) / 2, std::abs(to.y - from.y) / 2}};
            if (ellipse.radii.width && ellipse.radii.height)
                shape.filled ? library::DrawDisc(ellipse, white, ink) : library::DrawRing(ellipse, white, ink);
            break;
        }
        case Triangle: {
            const std::array<std::array<Point, 3>, 4> triangles = {{
                {from, {to.x, from.y}, {middle.x, to.y}},
                {{{to.x, from.y}, to, {from.x, middle.y}}},
                {from, {from.x, to.y}, {to.x, middle.y}},
                {{{from.x, to.y}, to, {middle.x, from.y}}},
            }};
            if (shape.parameter < PictureShape::Down || shape.parameter > PictureShape::Up) break;
            const auto& corners = triangles[size_t(shape.parameter - 1)];
            shape.filled ? library::DrawTriangle(corners, white, ink)
                         : library::DrawTriangleOutline(corners, white, ink);
            break;
        }
        case GradientX:
        case GradientY: PaintGradient(shape.parameter, scale, from, to, shape.kind == GradientY, ink); break;
    }
}

void Drawing::PaintOnce(Ink ink) const {
    switch (picture.kind) {
        case PictureKind::Image:
            if (rotated) return PaintRotated(ink);
            library::DrawStretched(cell, DrawnArea(), ink);
            break;
        case PictureKind::Quad: PaintCorners(ink); break;
        case PictureKind::Window: PaintWindow(ink); break;
        case PictureKind::Shape: PaintShape(ink); break;
        case PictureKind::Text: picture.text->DrawText(game, ink, angle, {x.Scale(), y.Scale()}); break;
    }
}

void Drawing::Paint() const {
    using enum library::Blend;
    constexpr library::Blend blends[] = {Mix, Add, Subtract, Fade, Inverted};
    const size_t blend = size_t(picture.blend);
    Ink ink = {.blend = blends[blend < std::size(blends) ? blend : 0],
               .opacity = opacity,
               .smooth = !picture.sharp && game.run.start.smooth,
               .masked = game.now.screen.masksObjects && picture.maskMode == 1};
    std::array<library::Byte, 3> above;  // the brightness added by colours above 100 percent
    const ScreenTone& tone = game.state.system.tone;
    const bool isToned = picture.number < 0 && !game.data.rules.untonedPictures;  // it is among the map's layers
    for (size_t i = 0; i < 3; ++i) {
        const auto& channel = picture.color[i];
        const int added = channel.At(picture.Fade()) + effects.color[i];
        const int toned = isToned ? 255 + std::min<int>(tone.current[i], 0) : 255;
        ink.tint[i] = std::min(added + 255, 255) * toned / 255;
        above[i] = added;
    }
    PaintOnce(ink);
    if (above == std::array<library::Byte, 3>{}) {
        if (picture.IsStatic() && !rotated) picture.lastDraw = {cell, DrawnArea(), ink};
        return;
    }
    ink.blend = Add;
    ink.tint = above;
    PaintOnce(ink);
}

}  // namespace

void PictureRecord::Draw(Game& game) {
    if (erased || notShown) return;
    if (filtered && filtered->lost) {
        filtered = nullptr;
        RunFilters();
    }
    if (lastDraw.cell >= 0 && IsStatic()) return library::DrawStretched(lastDraw.cell, lastDraw.area, lastDraw.ink);
    lastDraw = {};
    Drawing drawing(game, *this);
    if (drawing.Place()) drawing.Paint();
}

void PictureRecord::Place(Game& game) {
    if (erased || notShown || (lastDraw.cell >= 0 && IsStatic())) return;
    lastDraw = {};
    Drawing(game, *this).Place();
}

}  // namespace varn
