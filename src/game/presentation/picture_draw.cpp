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
double ClampPosition(double position) { return std::clamp(position, -OffScreenLimit, OffScreenLimit); }
int Floor(double position) {
    return int(std::floor(ClampPosition(position) + 1e-6));  // the epsilon absorbs rounding errors
}

// One axis of the picture in this frame. Positions and lengths are in base-size pixels.
struct AxisLayout {
    PictureAxis& axis;
    const MapAxis& map;
    int screenSize;
    double anchor, from, length;                // the picture's current position and extent
    double zoom;                                // percent
    double anchorFraction;                      // fraction of the length that is before the anchor
    int shift = 0, focus = 0, focusZoom = 100;  // effects applied on top of the values above
    int orbit = 0;

    // Applies the effects' shift and their zoom about the focus point.
    int OnScreen(int at) const {
        return int(ClampPosition(double(int64_t{at - focus} * (focusZoom - 100) / 100 + at + shift)));
    }
    double OnScreen(double at) const { return ClampPosition((at - focus) * (focusZoom - 100) / 100 + at + shift); }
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
    const int scale;  // screen pixels per base-size pixel
    AxisLayout x, y;
    double angle = 0;      // radians
    bool rotated = false;  // the picture is an image that isn't upright
    Point centre;          // centre of a rotated image
    int opacity = 0;
    int cell = -1;  // the texture to draw, for an image

    AxisLayout MakeAxisLayout(bool vertical);
    void AddOrbit(double sine, double cosine);
    int MapShift(const AxisLayout& layout, double at) const;
    void PlaceBox(AxisLayout& layout);
    int PlaceCentre(AxisLayout& layout);
    void PlaceText(double sine, double cosine);
    void PlaceCorners(double sine, double cosine);

    library::Rect DrawnArea() const {  // for an unrotated picture; swapped edges mirror it
        return {int(x.axis.drawnFrom) * scale, int(y.axis.drawnFrom) * scale, int(x.axis.drawnTo) * scale,
                int(y.axis.drawnTo) * scale};
    }
    void PaintOnce(Ink ink) const;
    void PaintRotated(Ink ink) const;
    void PaintCorners(Ink ink) const;
    void PaintWindow(Ink ink) const;
    void PaintShape(Ink ink) const;
};

AxisLayout Drawing::MakeAxisLayout(bool vertical) {
    const auto of = [vertical](Point point) { return vertical ? point.y : point.x; };
    PictureSpan span(picture, vertical);
    if (effects.zoom != Point{100, 100} || effects.addedZoom != Point{})
        for (double* zoom : {&span.zoom.target, &span.zoom.start})
            *zoom = *zoom * of(effects.zoom) / 100 + of(effects.addedZoom);
    span.position = {std::trunc(span.position.target), std::trunc(span.position.start)};
    return {.axis = vertical ? picture.y : picture.x,
            .map = vertical ? game.state.map.y : game.state.map.x,
            .screenSize = vertical ? game.run.start.ViewHeight() : game.run.start.ViewWidth(),
            .anchor = span.position.At(motion),
            .from = span.From(motion),
            .length = span.Length(motion),
            .zoom = span.zoom.At(motion),
            .anchorFraction = span.anchorFraction,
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
      x(MakeAxisLayout(false)),
      y(MakeAxisLayout(true)) {}

void Drawing::AddOrbit(double sine, double cosine) {
    const double offsetX = effects.orbit.x * x.zoom, offsetY = effects.orbit.y * y.zoom;
    x.orbit = int(ClampPosition((cosine * offsetX - sine * offsetY) / 100));
    y.orbit = int(ClampPosition((sine * offsetX + cosine * offsetY) / 100));
    for (AxisLayout* layout : {&x, &y}) {
        layout->anchor += layout->orbit;
        layout->from += layout->orbit;
    }
}

// Returns the offset from map to screen coordinates. On a looping map, the picture wraps around towards the screen.
int Drawing::MapShift(const AxisLayout& layout, double at) const {
    if (!picture.mapLinked) return 0;
    const int mapSize = layout.map.cells * game.run.start.tileSize,
              minPosition = -std::max(0, (layout.screenSize - mapSize) / 2);
    const int shift = -(layout.map.viewPosition / 4);
    int& loopShift = layout.axis.loopShift = 0;
    for (int times = 0; times < 2 && layout.map.loops; ++times) {
        if (at + shift + loopShift < minPosition) loopShift += mapSize;
        if (at + shift + loopShift > layout.screenSize)
            loopShift -= mapSize;  // the picture may extend past the map's edge
    }
    return shift + loopShift;
}

// An unrotated picture is snapped to whole pixels, with the anchored edge exactly at the anchor.
void Drawing::PlaceBox(AxisLayout& layout) {
    const int from = Floor(layout.from);
    const int to =
        Floor(picture.kind == PictureKind::Image ? from + layout.length
              : layout.anchorFraction == 1       ? layout.anchor
                                                 : layout.from + layout.length + (layout.anchorFraction == 0 ? .5 : 0));
    const int shift = MapShift(layout, from);
    layout.axis.drawnFrom = layout.OnScreen(from + shift);
    layout.axis.drawnTo = layout.OnScreen(to + shift);
    if (picture.kind == PictureKind::Window && layout.axis.drawnFrom > layout.axis.drawnTo)
        std::swap(layout.axis.drawnFrom, layout.axis.drawnTo);
}

// An image rotates about its centre.
int Drawing::PlaceCentre(AxisLayout& layout) {
    const int middle = Floor(layout.from + layout.length / 2);
    const int at = layout.OnScreen(middle + MapShift(layout, middle));
    const double half = layout.length * layout.focusZoom / 200;
    layout.axis.drawnFrom = at - half;
    layout.axis.drawnTo = at + half;
    return at;
}

// Text rotates about its anchor.
void Drawing::PlaceText(double sine, double cosine) {
    const double offsetX = x.anchor - x.from, offsetY = y.anchor - y.from;
    const auto placeAxis = [this](AxisLayout& layout, double offset, double rotatedOffset) {
        const int shift = MapShift(layout, layout.anchor - rotatedOffset);
        layout.axis.drawnFrom = layout.OnScreen(layout.anchor - offset + shift);
        layout.axis.drawnTo = layout.axis.drawnFrom + layout.length * layout.focusZoom / 100;
        return float(layout.OnScreen(layout.anchor - rotatedOffset + shift) * scale);
    };
    picture.text->position = {placeAxis(x, offsetX, cosine * offsetX - sine * offsetY),
                              placeAxis(y, offsetY, sine * offsetX + cosine * offsetY)};
}

void Drawing::PlaceCorners(double sine, double cosine) {
    std::array<int, 4> cornersX, cornersY;
    int centreX = 0, centreY = 0;
    const auto corner = [this](const AxisLayout& layout, size_t i) {
        return int(ClampPosition(layout.axis.corners[i].At(motion) + layout.orbit));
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
        const int offsetX = cornersX[i] - centreX, offsetY = cornersY[i] - centreY;
        const double rotatedX = std::trunc(cosine * offsetX - sine * offsetY + centreX) - centreX;
        const double rotatedY = std::trunc(sine * offsetX + cosine * offsetY + centreY) - centreY;
        x.axis.drawnCorners[i] = float(x.OnScreen(int(ClampPosition(rotatedX * zoomX + centreX)) + shiftX));
        y.axis.drawnCorners[i] = float(y.OnScreen(int(ClampPosition(rotatedY * zoomY + centreY)) + shiftY));
    }
}

bool Drawing::Place() {
    const int64_t tenths = int64_t{picture.angle.At(motion)} + effects.angle;
    angle = double(tenths) * (3.1415926535 / 1800);
    const bool isImage = picture.kind == PictureKind::Image;  // an image is rotated only when it is drawn
    const bool needsRotation = tenths && (!isImage || effects.orbit != Point{});
    const double sine = needsRotation ? std::sin(angle) : 0, cosine = needsRotation ? std::cos(angle) : 1;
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
    const auto isOutside = [](const AxisLayout& layout) {
        return std::min(layout.axis.drawnFrom, layout.axis.drawnTo) > layout.screenSize ||
               std::max(layout.axis.drawnFrom, layout.axis.drawnTo) < 0;
    };
    return rotated || picture.kind == PictureKind::Quad || !(isOutside(x) || isOutside(y));
}

void Drawing::PaintRotated(Ink ink) const {
    const Point at = {centre.x * scale, centre.y * scale};
    const float zoomX = x.Scale() * float(scale), zoomY = y.Scale() * float(scale);
    library::Rotation rotation = {.at = at, .angle = angle, .scale = {zoomX, zoomY}};
    if (game.data.rules.uniformZoom)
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
    const library::Rect area = {int(x.axis.drawnFrom), int(y.axis.drawnFrom), int(x.axis.drawnTo), int(y.axis.drawnTo)};
    const library::Size sliceSize = {x.axis.size, y.axis.size};
    const auto offset = [](int length, int size) {  // tiles are centred
        return (length - size) % (2 * std::max(size, 1)) / 2;
    };
    const Point offsets = {offset(area.Width(), sliceSize.width), offset(area.Height(), sliceSize.height)};
    ForEachSlice(area, sliceSize, scale, [&](const library::Rect& destination, int column, int row) {
        const int texture = skin.cells[size_t(row * 3 + column)];
        const bool isMiddleColumn = column == 1, isMiddleRow = row == 1;
        if (picture.tiledWindow && (isMiddleColumn || isMiddleRow))
            library::DrawTiled(texture, destination,
                               {.offset = {isMiddleColumn ? offsets.x : 0, isMiddleRow ? offsets.y : 0},
                                .scale = double(scale),
                                .angle = isMiddleColumn && isMiddleRow ? angle : 0},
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
            const int64_t difference = colors[i] - colors[i + 3];
            return length ? colors[i] - int(step * difference / length) : colors[i + 3];
        };
        const library::Color color = {uint8_t(channel(0)), uint8_t(channel(1)), uint8_t(channel(2))};
        library::DrawBox(vertical ? library::Rect{from.x, first, to.x, last} : library::Rect{first, from.y, last, to.y},
                         color, ink);
    };
    // There can be a huge number of strips, so draw only the visible ones.
    const library::Rect visible = library::GetDrawSettings().area;
    const int near = vertical ? visible.top : visible.left, far = vertical ? visible.bottom : visible.right;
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
    std::array<library::Byte, 3> addedTint;  // the brightness added by colours above 100 percent
    const ScreenTone& tone = game.state.system.tone;
    const bool isToned = picture.number < 0 && !game.data.rules.untonedPictures;  // it is among the map's layers
    for (size_t i = 0; i < 3; ++i) {
        const auto& channel = picture.color[i];
        const int added = channel.At(picture.Fade()) + effects.color[i];
        const int toned = isToned ? 255 + std::min<int>(tone.current[i], 0) : 255;
        ink.tint[i] = std::min(added + 255, 255) * toned / 255;
        addedTint[i] = added;
    }
    PaintOnce(ink);
    if (addedTint == std::array<library::Byte, 3>{}) {
        if (picture.IsStatic() && !rotated) picture.lastDraw = {cell, DrawnArea(), ink};
        return;
    }
    ink.blend = Add;
    ink.tint = addedTint;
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

void PictureRecord::UpdateDrawnPosition(Game& game) {
    if (erased || notShown || (lastDraw.cell >= 0 && IsStatic())) return;
    lastDraw = {};
    Drawing(game, *this).Place();
}

}  // namespace varn
