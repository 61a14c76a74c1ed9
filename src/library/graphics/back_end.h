// One table of operations for each way to draw: software, Direct3D 11, Direct3D 9. The calls of drawing.h, graphs.h,
// screens.h and masks.h check handles and cut areas; what arrives here is valid. What can fail says why; the public
// call logs it.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "core/geometry.h"
#include "core/handles.h"
#include "core/result.h"
#include "graphics/drawing.h"
#include "graphics/graphs.h"
#include "graphics/letters.h"
#include "graphics/screens.h"
#include "image/filter.h"
#include "software/memory_image.h"

namespace library {

namespace hardware {
struct GraphTexture;
}

struct PixelSource;  // restore.cpp

// Of formats that are no colours of 8 bits; 0 for those.
constexpr int CountChannels(GraphFormat format) {
    constexpr int counts[] = {0, 0, 1, 2, 1, 2, 4, 1, 2, 4, 1, 2, 4};
    return counts[size_t(format)];
}
constexpr bool HasColors(GraphFormat format) { return CountChannels(format) % 4 == 0; }
constexpr bool HasFloats(GraphFormat format) { return format >= GraphFormat::R16F; }

// The pixels behind one or more graphs.
struct GraphImage {
    Size size;
    GraphFormat format = GraphFormat::ARGB8;
    bool target = false, rewritten = false, grows = false;  // GraphOptions
    bool cube = false;                                      // no draw shows it, but shaders
    int levels = 1;         // the picture itself and its smaller copies, each half as large
    bool asInFile = false;  // the next pixels may stay compressed, and bring all levels and sides with them
    int samples = 1;        // GraphOptions
    bool rule = false;      // a rule image: its strength is the alpha; in software drawing one byte a pixel
    int movie = -1;         // whose frames feed the image
    std::shared_ptr<const PixelSource> source;  // restore.h; null: none is kept

    std::shared_ptr<hardware::GraphTexture> texture;  // where the pixels are with a hardware back end
    MemoryImage memory;                               // and in software drawing

    Size SizeOfLevel(int level) const { return {std::max(size.width >> level, 1), std::max(size.height >> level, 1)}; }
    bool HasAlpha() const { return format == GraphFormat::ARGB8 || CountChannels(format) == 4; }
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

struct MeshDraw;  // mesh.h
struct SceneView;
struct Shader;
struct Surface;  // space.h

// A filter that can be done: all areas lie inside their pictures, and one that reads a second picture has it.
struct FilterJob {
    const GraphFilter& filter;
    Graph *source = nullptr, *target = nullptr, *second = nullptr;  // source, target: null for the screen
    Rect area, secondArea;
    Point position;  // of the result in the target, which may cut it; negative only for Bicubic and Lanczos3
    bool multiplied = false;
};

struct BackEnd {
    // Makes the device and the draw screen; false: this way doesn't work here. cardOnly: see SelectGraphicsApi.
    bool (*open)(bool cardOnly);
    void (*close)();         // no graph is left by then
    bool (*resizeScreen)();  // QueryScreenSize has changed; graphs, masks and fonts stay
    void (*showScreen)();
    void (*showAgain)();  // the last picture: the window has lost it, or has another size
    // The graphics card may be reset by the system: everything on it is gone then. Null: this way has no card.
    bool (*tellsOfLoss)();  // whether the next call would ever tell it
    bool (*isLost)();

    // Pixels.
    Result<void> (*makePixels)(GraphImage& image);  // all 0
    // Pixels in plain memory: any thread can prepare those of a picture, and makePixels leaves them as they are.
    MemoryImage (*preparePixels)(const ImageView& picture) = nullptr;
    void (*releasePixels)(GraphImage& image);
    Result<void> (*writePixels)(Graph& graph, Point at, const ImageView& image, Rect area);
    // Null in place of a graph to read: the draw screen. The view serves until the next call.
    Result<ImageView> (*readPixels)(Graph* graph, Rect area);
    // Of a side of a cube and a smaller copy of the picture. Null in software drawing, which has neither.
    Result<ImageView> (*readSurface)(GraphImage& image, int face, int level);
    Result<void> (*copyPixels)(Graph* source, Rect area, Graph& target, Point at);
    void (*clear)(Rect area);  // of what is drawn on, to transparent black, whatever the draw area
    void (*fill)(Graph& graph, Rect area, Color color);  // pixels become the colour with its alpha
    bool (*filterGraph)(const FilterJob& job);           // false: not in this way; filters.cpp does it on the processor

    // GetDrawSettings() has changed in this respect.
    void (*setScreen)(Graph* screen, int face, int level);  // null: the draw screen
    void (*setArea)();
    void (*setRule)();  // or whether every draw is masked, or the depth

    // Draws. A part counts in the pixels of its graph, and is never more than it has. The rule image lies on the whole
    // graph.
    void (*drawPlain)(Graph& graph, Ink ink, Rect part, PointF at);       // at its own size
    void (*drawPicture)(Graph& graph, Ink ink, RectF part, RectF place);  // reversed sides mirror
    void (*drawQuad)(Graph& graph, Ink ink, const Corners& corners);
    void (*drawTurned)(Graph& graph, Ink ink, const Turn& turn);  // about its middle, with one scale for both axes
    void (*drawQuads)(Graph& graph, Ink ink, std::span<const GraphQuad> quads);
    void (*drawLetters)(const Letters& text, const Turn& turn, Ink ink);                  // null on the device
    void (*drawPageLetters)(Graph& graph, Ink ink, std::span<const PageLetter> letters);  // null in software drawing
    // Three corners for each. Without a graph only their colours. Null in software drawing.
    void (*drawTriangles)(Graph* graph, Ink ink, std::span<const ScreenVertex> corners);
    void (*fillAreas)(std::span<const Rect> areas, Color color, Ink ink);  // inside the draw area
    void (*fillQuad)(const Corners& corners, Color color, Ink ink);        // with soft edges; null in software drawing

    // Whatever waits of the draws above goes first. Null: nothing is seen in space.
    void (*renderMesh)(const MeshDraw& mesh, const Surface& surface, const SceneView& view) = nullptr;
    void (*clearDepth)(Rect area) = nullptr;  // of what is drawn on
    // With renderMesh there are also these.
    Result<void> (*checkShader)(const Shader& shader) = nullptr;
    int (*countTargets)() = nullptr;  // that a shader writes at once
    int (*countMatrices)() = nullptr;

    // The full-screen mask, one byte a pixel: masked draws leave alone what is not 0. It has changed in this area.
    // Null: there is none.
    void (*setMask)(const ImageView* mask, Rect changed);
};

extern const BackEnd SoftwareBackEnd;  // software_back_end.cpp
extern const BackEnd D3D11BackEnd;     // d3d11/back_end.cpp
extern const BackEnd D3D9BackEnd;      // d3d9/back_end.cpp

// The rule image that draws obey now; null when there is none.
inline Graph* FindRuleGraph() {
    const int graph = GetDrawSettings().rule.graph;
    return graph > 0 ? LookupHandle<Graph>(graph) : nullptr;
}

// How the draw screen appears in the window.
struct Appearance {
    Rect place;
    bool smooth = false;   // scaled with colours between the pixels'
    unsigned exposed = 0;  // another number when the window has lost what it showed
    bool hidden = false;   // minimised: frames are drawn, but not shown
    bool operator==(const Appearance&) const = default;
};
Appearance GetAppearance();

}  // namespace library
