// Drawing. Every call says what, where and, by its ink, how; nothing has to be set before it and put back behind it.
//
// Places are pixels of the screen that is drawn on, corners run clockwise from the top left, angles are radians,
// clockwise. What can't be seen, and a texture that is gone, is drawn as nothing. The alpha of a colour counts only in
// lists of corners: all else is as strong as its ink.
//
// Turned and mirrored pictures may end a pixel further in one way to draw than in another.
#pragma once
#include <array>
#include <optional>
#include <span>

#include "library/core/geometry.h"
#include "library/core/ink.h"
#include "library/image/image.h"

namespace library {

void DrawTexture(int texture, PointF at, Ink ink = {}, Flip flip = {});
void DrawStretched(int texture, RectF place, Ink ink = {});  // reversed sides mirror

// A part of the texture, as if the whole were drawn and only this seen.
void DrawPart(int texture, Rect part, PointF at, Ink ink = {}, Flip flip = {});
void DrawPartStretched(int texture, Rect part, RectF place, Ink ink = {});

struct TexturePart {  // for many at once: tiles
    Rect part = {};
    PointF at = {};
};
void DrawParts(int texture, std::span<const TexturePart> parts, Ink ink = {});

// Where the corners make no parallelogram, devices bend the picture evenly; software drawing shows a fold.
using Corners = std::array<PointF, 4>;
void DrawQuad(int texture, const Corners& corners, Ink ink = {});

struct Rotation {
    PointF at = {};  // where the pivot comes to lie
    double angle = 0;
    PointF scale = {1, 1};
    std::optional<PointF> pivot = {};  // of the texture; empty: its middle
    Flip flip = {};
    bool fast = false;  // sine from a table; pixels needn't fall on the screen's
};
void DrawRotated(int texture, const Rotation& rotation, Ink ink = {});

struct Tiling {  // one copy lies in the middle of the area, moved by the offset; the others join it
    Point offset = {};
    double scale = 1, angle = 0;
};
void DrawTiled(int texture, Rect area, const Tiling& tiling = {}, Ink ink = {});

struct TextureQuad {                  // for many at once: text
    Corners places = {}, parts = {};  // on the screen; the same corners in the texture, in pixels
    Color color = {255, 255, 255};    // times the ink's brightness
    PointF toSecond = {};             // on a device: from a pixel of the texture to that of the second picture on it
};
// Quads are clipped to the texture: coordinates outside it draw nothing.
void DrawQuads(int texture, std::span<const TextureQuad> quads, Ink ink = {});

// Lists of corners, for shapes of any kind. The texture's pixels times the colours; texture 0: only these. Nothing in
// software drawing.
struct ScreenVertex {
    PointF at = {}, part = {};      // on the screen; in the texture, in pixels
    Color color = {255, 255, 255};  // runs from corner to corner, also its alpha
};
enum class PrimitiveType : uint8_t { Points = 1, Lines, LineStrip, Triangles, TriangleStrip, TriangleFan };
void DrawVertices(int texture, std::span<const ScreenVertex> vertices, PrimitiveType type = PrimitiveType::Triangles,
                  Ink ink = {});

void DrawImage(const ImageView& image, PointF at, Ink ink = {});

// Shapes of one colour. A frame is one pixel wide, inside its area; a line is drawn without its second end.
void DrawBox(Rect area, Color color, Ink ink = {});  // sides in any order
void DrawBoxOutline(Rect area, Color color, Ink ink = {});
void DrawLine(Point from, Point to, Color color, Ink ink = {}, int thickness = 1);
void DrawTriangle(const std::array<Point, 3>& corners, Color color, Ink ink = {});
void DrawTriangleOutline(const std::array<Point, 3>& corners, Color color, Ink ink = {});
struct Ellipse {
    Point centre = {};
    Size radii = {};                             // both 0: one pixel; one of them: nothing
    bool evenWidth = false, evenHeight = false;  // one column less on the right, one row less below
};
void DrawDisc(const Ellipse& ellipse, Color color, Ink ink = {});
void DrawRing(const Ellipse& ellipse, Color color, Ink ink = {},
              int thickness = 1);  // half of it on each side of the radius

}  // namespace library
