// One table of operations for each way to draw: software, Direct3D 11, Direct3D 9. The calls of drawing.h and graphs.h
// check and clip; what arrives here is valid. An operation that a way doesn't need stays null and counts as done.
//
// The operation RenderGraph is the member `renderGraph`; its bodies are Soft_RenderGraph, D3D11_RenderGraph and
// D3D9_RenderGraph. They return 0, or -1 when they failed.
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "core/geometry.h"
#include "core/handles.h"
#include "graphics/drawing.h"
#include "graphics/graphs.h"
#include "graphics/screens.h"

namespace DoRir {

struct MEMIMG;
namespace hardware {
struct GraphTexture;
}

// The pixels behind one or more graphs.
struct GraphOriginalImage {
    Size size;
    GraphFormat format = GraphFormat::ARGB8;
    bool rewritten = false;
    bool target = false;      // can be drawn into
    bool blendImage = false;  // a rule image
    bool keyColor = false;    // software drawing: `transColor` is transparent
    uint32_t transColor = 0;  // 0x00RRGGBB
    int movie = -1;           // whose frames feed the image

    std::shared_ptr<hardware::GraphTexture> texture;  // pixels of the hardware back ends
    std::shared_ptr<MEMIMG> memory;                   // pixels of software drawing

    bool HasAlpha() const { return format == GraphFormat::ARGB8; }
    ~GraphOriginalImage();
};

struct GraphHandleData {
    static constexpr HandleType Type = HandleType::Graph;
    std::shared_ptr<GraphOriginalImage> image;
    RectF part;  // what the graph shows of its image, in pixels
    bool stays = false;
    int* lost = nullptr;
    ~GraphHandleData();
};

// A graph in a draw call.
struct ImageDraw {
    GraphOriginalImage& image;
    RectF part;                             // of the image, in pixels; at most all of it
    GraphHandleData* blendGraph = nullptr;  // rule image of the settings
    bool trans = true;
    bool wholePixels = false;  // the positions were whole numbers
    Flip flip;                 // only the rotated draws
};

struct ScreenVertex {
    float x, y, z, rhw;
    uint8_t blue, green, red, alpha;
    float u, v;  // 0 to 1 over the graph
};

struct BackEnd {
    // Start and end. `finishGraphicsSetup` runs after fonts and masks exist.
    int (*initializeGraphics)();
    int (*finishGraphicsSetup)();
    int (*terminateGraphics)();
    int (*resetDeviceState)();
    int (*reapplyDeviceState)();
    int (*resizeScreen)(Size size);  // new draw screen; graphs, masks and fonts stay
    int (*flipScreen)();             // presents

    // Pixels of graphs and of the draw screen.
    int (*createGraphTextures)(GraphOriginalImage& image);  // transparent black
    int (*releaseGraphTextures)(GraphOriginalImage& image);
    int (*blitImageToGraphTexture)(const ImageView& image, Rect area, GraphHandleData& graph, Point position);
    bool (*checkDxtFormatMismatch)(GraphOriginalImage& image, int compressedKind);
    int (*readDrawScreenImage)(Rect area, ImageView& view, GraphHandleData* graph);  // valid until the next call
    int (*endDrawScreenLock)();
    int (*fillGraph)(GraphHandleData& graph, uint32_t color);  // 0xAARRGGBB
    int (*clearDrawScreen)(const Rect* area);                  // null: all of it
    int (*copyGraphRect)(GraphHandleData* source, Rect area, GraphHandleData* target, Point position);  // null: screen
    uint32_t (*getDrawScreenPixel)(int x, int y);

    // The settings of drawing.h have changed: CurrentDrawSettings() holds the new ones.
    int (*flushVertexBatch)();                      // draws what has been collected; comes before every change of state
    int (*setDrawScreen)(GraphHandleData* screen);  // null: the draw screen
    int (*afterSetDrawScreen)(int screen);
    int (*updateDrawTargetFlag)();
    int (*applyDrawArea)();
    int (*applyProjection)();
    int (*updateVertexColor)();  // brightness and opacity
    int (*setDrawMode)();        // sampling
    int (*setBlendGraph)(GraphHandleData* rule);

    // Draws.
    int (*renderGraph)(PointF position, const ImageDraw& draw);
    int (*renderGraphStretched)(RectF place, const ImageDraw& draw);  // reversed sides mirror
    int (*renderGraphQuad)(const std::array<PointF, 4>& corners, const ImageDraw& draw);
    int (*renderGraphRotated)(PointF centre, double scale, double angle, const ImageDraw& draw);
    int (*renderGraphRotatedFast)(PointF centre, double scale, double angle, const ImageDraw& draw);
    int (*renderTexturedQuadList)(const TexturedQuadList& list, const ImageDraw& draw);
    int (*renderVertexList2D)(std::span<const ScreenVertex> vertices, int primitive, GraphHandleData* graph);
    int (*renderFilledBox)(int x1, int y1, int x2, int y2, int color);
    int (*renderBoxFrame)(int x1, int y1, int x2, int y2, int color);
    int (*renderLine)(int x1, int y1, int x2, int y2, int color);
    int (*renderQuad)(const std::array<PointF, 4>& corners, int color, bool fill);
    int (*renderTriangle)(const std::array<PointF, 3>& corners, int color, bool fill);
    int (*renderCircle)(int x, int y, int radius, int color, bool fill);
    int (*renderOval)(int x, int y, int rx, int ry, int color, bool fill);

    // The mask. Hardware discards where it is not 0; software drawing puts the covered pixels back after each draw.
    int (*updateMask)(const ImageView* mask, Rect changed);  // null: no mask
    int (*beginMaskedDraw)(Rect area);
    int (*endMaskedDraw)(Rect area);
};

extern const BackEnd SoftwareBackEnd;  // software_back_end.cpp
extern const BackEnd D3D11BackEnd;     // d3d11/

// What the operations read.
const DrawSettings& CurrentDrawSettings();
uint32_t GetBackgroundColor();  // 0xAARRGGBB

// Software drawing: the image that draws go into, and the two work images for text; null with a device. For fonts.
MEMIMG* SoftDrawTarget();
MEMIMG* SoftTextImage(bool alpha);

}  // namespace DoRir
