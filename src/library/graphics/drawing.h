// 2D drawing. Each call takes its blend mode, opacity and tint as an `Ink`, so there is no global state to set and
// restore.
//
// Coordinates are in pixels of the current render target. Corners are listed clockwise from the top left, and angles
// are in radians, clockwise. Drawing outside the visible area, or with a deleted texture, does nothing. A colour's
// alpha is used only in vertex lists; everywhere else the ink determines the opacity.
//
// The edges of rotated and flipped images may differ by one pixel between renderers.
#pragma once
#include <array>
#include <optional>
#include <span>

#include "library/core/geometry.h"
#include "library/core/ink.h"
#include "library/image/image.h"

namespace library {

void DrawTexture(int texture, PointF at, Ink ink = {}, Flip flip = {});
void DrawStretched(int texture, RectF destination, Ink ink = {});  // swap opposite sides to flip the image

// Draws an area of a texture. The area looks as it would if the whole texture were drawn: for example,
// SecondTexture::at (screens.h) is relative to the whole texture, not to the area.
void DrawPart(int texture, Rect part, PointF at, Ink ink = {}, Flip flip = {});
void DrawPartStretched(int texture, Rect part, RectF destination, Ink ink = {});

struct TexturePart {  // for drawing many areas in one call, e.g. tiles
    Rect part = {};
    PointF at = {};
};
void DrawParts(int texture, std::span<const TexturePart> parts, Ink ink = {});

// Draws a texture on an arbitrary quadrilateral. If that is not a parallelogram, the GPU warps the image evenly, while
// the software renderer shows a crease.
using Corners = std::array<PointF, 4>;
void DrawQuad(int texture, const Corners& corners, Ink ink = {});

struct Rotation {
    PointF at = {};  // position of the pivot on the render target
    double angle = 0;
    PointF scale = {1, 1};
    std::optional<PointF> pivot = {};  // in texture pixels; defaults to the centre
    Flip flip = {};
    bool fast = false;  // uses a sine lookup table and may not align the image to the pixel grid
};
void DrawRotated(int texture, const Rotation& rotation, Ink ink = {});

// One copy of the texture is centred in the area and moved by `offset`. The other copies repeat around it.
struct Tiling {
    Point offset = {};
    double scale = 1, angle = 0;
};
void DrawTiled(int texture, Rect area, const Tiling& tiling = {}, Ink ink = {});

struct TextureQuad {                      // for drawing many quads in one call, e.g. text
    Corners positions = {}, texels = {};  // the corners on the render target and in the texture, in pixels
    Color color = {255, 255, 255};        // multiplied by the ink's tint
    PointF toSecond = {};                 // GPU only: offset from a texel to the matching texel of the second texture
};
// Quads are clipped to the texture: coordinates outside it draw nothing.
void DrawQuads(int texture, std::span<const TextureQuad> quads, Ink ink = {});

// Vertex lists, for arbitrary shapes. The texture is multiplied by the vertex colours; with texture 0, only the colours
// are drawn. The software renderer draws nothing.
struct ScreenVertex {
    PointF at = {}, texel = {};     // position on the render target and in the texture, in pixels
    Color color = {255, 255, 255};  // interpolated between vertices, including alpha
};
enum class PrimitiveType : uint8_t { Points = 1, Lines, LineStrip, Triangles, TriangleStrip, TriangleFan };
void DrawVertices(int texture, std::span<const ScreenVertex> vertices, PrimitiveType type = PrimitiveType::Triangles,
                  Ink ink = {});

void DrawImage(const ImageView& image, PointF at, Ink ink = {});

// Solid-colour shapes. Outlines are one pixel wide, and a box's outline is inside its area. Lines exclude their end
// point.
void DrawBox(Rect area, Color color, Ink ink = {});  // opposite sides may be in either order
void DrawBoxOutline(Rect area, Color color, Ink ink = {});
void DrawLine(Point from, Point to, Color color, Ink ink = {}, int thickness = 1);
void DrawTriangle(const std::array<Point, 3>& corners, Color color, Ink ink = {});
void DrawTriangleOutline(const std::array<Point, 3>& corners, Color color, Ink ink = {});
struct Ellipse {
    Point centre = {};
    Size radii = {};                             // if both are 0, one pixel is drawn; if only one is, nothing
    bool evenWidth = false, evenHeight = false;  // omit one column on the right, or one row at the bottom
};
void DrawDisc(const Ellipse& ellipse, Color color, Ink ink = {});
// Draws the outline of an ellipse. The thickness is centred on the radius.
void DrawRing(const Ellipse& ellipse, Color color, Ink ink = {}, int thickness = 1);

}  // namespace library
