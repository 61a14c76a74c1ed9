// One table of operations for each way to draw: software, Direct3D 11, Direct3D 9. The calls of drawing.h, graphs.h and
// masks.h check handles and cut areas; what arrives here is valid. An operation that a way doesn't need stays null and
// counts as done.
//
// The operation RenderGraph is the member `renderGraph`; its bodies are Soft_RenderGraph, D3D11_RenderGraph and
// D3D9_RenderGraph. They return 0, or -1 when they failed.
#pragma once
#include <array>
#include <cstdint>
#include <memory>

#include "core/geometry.h"
#include "core/handles.h"
#include "graphics/drawing.h"
#include "graphics/graphs.h"
#include "graphics/screens.h"
#include "image/filter.h"
#include "software/memory_image.h"

namespace library {

namespace hardware {
struct GraphTexture;
}

// The pixels behind one or more graphs.
struct GraphImage {
    Size size;
    GraphFormat format = GraphFormat::ARGB8;
    bool rewritten = false;   // GraphOptions
    bool target = false;      // can be drawn into
    bool blendImage = false;  // a rule image: its strength is the alpha; in software drawing one byte a pixel
    int movie = -1;           // whose frames feed the image

    std::shared_ptr<hardware::GraphTexture> texture;  // where the pixels are with a hardware back end
    MemoryImage memory;                               // and in software drawing

    bool HasAlpha() const { return format == GraphFormat::ARGB8; }
    GraphImage() = default;
    GraphImage(const GraphImage&) = delete;
    ~GraphImage();  // releases the pixels and the movie
};

struct Graph {
    static constexpr HandleType Type = HandleType::Graph;
    std::shared_ptr<GraphImage> image;
    Size size;
    PointF corner;       // where it begins in its image; between pixels only when it was made so
    bool stays = false;  // GraphOptions
    int* lost = nullptr;
    // The whole pixels of the image that belong to it.
    Rect Pixels() const { return AreaAt({int(corner.x), int(corner.y)}, size); }
    ~Graph();
};

// What a draw call draws.
struct ImageDraw {
    Graph& graph;
    RectF part;                   // of the graph, in its pixels; never more than it has
    const Graph* rule = nullptr;  // rule image of the settings; its top left lies on the graph's
    bool trans = true;
    Flip flip;  // mirrors within the part; only with the two rotated draws
};

struct BackEnd {
    int (*initializeGraphics)();  // makes the device and the draw screen; -1: this way doesn't work here
    int (*terminateGraphics)();   // no graph is left by then
    int (*resizeScreen)();        // QueryScreenSize has changed; graphs, masks and fonts stay
    int (*flipScreen)();          // shows the draw screen
    int (*refreshWindow)();       // the last picture again: the window has lost it, or has another size

    // Pixels.
    int (*createGraphTextures)(GraphImage& image);  // all 0
    int (*releaseGraphTextures)(GraphImage& image);
    int (*blitImageToGraphTexture)(const ImageView& image, Rect area, Graph& graph, Point position);
    // Null in place of a graph to read: the draw screen. The view serves until the next call.
    int (*readDrawScreenImage)(Rect area, ImageView& view, Graph* graph);
    int (*clearDrawScreen)(const Rect* area);  // to transparent black; null: all of it, whatever the draw area
    int (*copyGraphRect)(Graph* source, Rect area, Graph& target, Point position);

    // Valid sizes. `chroma`: the graph that YuvToRgb names. Null, or 1: filters.cpp has to do it on the processor.
    int (*filterGraph)(Graph& source, Graph& target, const GraphFilter& filter, Graph* chroma);

    // CurrentDrawSettings() has changed in this respect.
    int (*setDrawScreen)(Graph* screen);  // null: the draw screen
    int (*applyDrawArea)();
    int (*updateVertexColor)();  // blend mode, opacity, brightness
    int (*setDrawMode)();        // sampling
    int (*setBlendGraph)();      // rule image, border, range

    // Draws.
    int (*renderGraph)(PointF position, const ImageDraw& draw);
    int (*renderGraphStretched)(RectF place, const ImageDraw& draw);  // reversed sides mirror
    int (*renderGraphQuad)(const std::array<PointF, 4>& corners, const ImageDraw& draw);
    int (*renderGraphRotated)(PointF centre, double scale, double angle, const ImageDraw& draw);
    int (*renderGraphRotatedFast)(PointF centre, double scale, double angle, const ImageDraw& draw);
    int (*renderTexturedQuadList)(const TexturedQuadList& list, const ImageDraw& draw);
    int (*renderFilledBox)(int x1, int y1, int x2, int y2, int color);
    int (*renderBoxFrame)(int x1, int y1, int x2, int y2, int color);
    int (*renderLine)(int x1, int y1, int x2, int y2, int color);
    int (*renderQuad)(const std::array<PointF, 4>& corners, int color);  // filled
    int (*renderTriangle)(const std::array<Point, 3>& corners, int color, bool fill);
    int (*renderCircle)(int x, int y, int radius, int color, bool fill);
    int (*renderOval)(int x, int y, int rx, int ry, int color, bool fill);

    // The full-screen mask, one byte a pixel: nothing is drawn where it is not 0. Hardware tests it in its shaders. The
    // software bodies bracket each draw with BeginMaskedDraw and EndMaskedDraw (masks.h), which come back here, nested
    // ones once, with an area inside the draw area: the second puts the covered pixels back.
    int (*updateMask)(const ImageView* mask, Rect changed);  // null: no mask, or masking is off
    int (*beginMaskedDraw)(Rect area);
    int (*endMaskedDraw)(Rect area);
};

extern const BackEnd SoftwareBackEnd;  // software_back_end.cpp
extern const BackEnd D3D11BackEnd;     // d3d11/back_end.cpp

// What the operations read.
const DrawSettings& CurrentDrawSettings();

// How the draw screen appears in the window.
struct Appearance {
    Rect place;
    bool smooth = false;   // scaled with colours between the pixels'
    unsigned exposed = 0;  // another number when the window has lost what it showed
    bool hidden = false;   // minimised: frames are drawn, but not shown
    bool operator==(const Appearance&) const = default;
};
Appearance GetAppearance();

// Software drawing: the image that draws go into, and the two work images for text; null with a device. For fonts.
MemoryImage* SoftDrawTarget();
MemoryImage* SoftTextImage(bool alpha);
MemoryImage SoftRuleImage();  // that draws obey now, one byte a pixel; for one draw. Empty: none

}  // namespace library
