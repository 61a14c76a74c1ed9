// Graphs: pictures that can be drawn, named by handles. Several graphs may show parts of one image; its pixels live
// until the last of them is deleted. DeleteHandle deletes a graph.
#pragma once
#include <cstddef>
#include <span>
#include <string_view>

#include "core/geometry.h"
#include "image/base_image.h"

namespace library {

enum class GraphFormat : unsigned char {
    ARGB8,  // colour and alpha
    XRGB8,  // colour, opaque
    R8,     // one and two values for a pixel: the planes of a movie's frame
    RG8,
};

struct GraphOptions {
    GraphFormat format = GraphFormat::ARGB8;
    bool stays = false;      // survives ReleaseAllGraphs: glyph caches
    bool rewritten = false;  // its pixels change often: glyph caches, movie frames
};

struct SheetLayout {
    int columns = 1, rows = 1;
    Size cell;  // 0 x 0: the image divided evenly
};

int LoadGraphFromFile(std::string_view path);  // a movie file gives a movie graph
int CreateGraphFromMemoryFile(std::span<const std::byte> file);
int ReloadGraphFromFile(std::string_view path, int graph);  // new pixels under the same handle
int ReloadGraphFromMemoryFile(std::span<const std::byte> file, int graph);
int LoadBlendImageGraph(std::string_view path);  // rule image for SetBlendGraph

// Cuts an image into equal cells, row by row; takes as many as `graphs` has room for.
int CreateSheetFromMemoryFile(std::span<const std::byte> file, const SheetLayout& layout, std::span<int> graphs);

int CreateGraphOfSize(int width, int height, const GraphOptions& options = {});  // transparent black
// Can be drawn into, also in a part of it. With a graphics device it can't be drawn onto itself, and is no larger than
// the device's textures; other graphs may be.
int CreateScreenGraph(int width, int height, bool alpha);
int CreateGraphFromBaseImage(const ImageView& image);
// Shows a part of the source, cut at its edges; -1 when nothing is left.
int DeriveSubGraph(int x, int y, int width, int height, int source);
int DeriveSubGraphF(float x, float y, float width, float height, int source);

void ReleaseAllGraphs();  // all but those marked to stay
int GetGraphHandleCount();

// Also of the screens -4 and -2. -1 leaves the size alone.
int GetGraphDimensions(int graph, Size& size);
int GetGraphTextureDimensions(int graph, Size& size);  // of the image that the graph shows a part of
int SetGraphLostFlagPointer(int graph, int* lost);     // the int becomes 1 when the graph's pixels are gone

// Loaded images without alpha get this colour transparent, as long as the switch is on.
void SetKeyColorTransferEnabled(bool enabled);
void SetTransColor(Color color);
Color GetTransColor();

// Writes pixels into a graph, cut at its edges. The whole image: its own size as area.
int TransferBaseImageToGraph(const ImageView& image, Rect area, int graph, Point position);
int CaptureDrawScreenToGraph(Rect area, int graph);
int CopyGraphRect(int source, Rect area, int target, Point position);
int SaveGraphRegionAsPng(int graph, Rect area, std::string_view path, int level);

// Images on the processor's side behind a handle.
int CreateSoftImage(int width, int height);
int CaptureScreenToSoftImage(Rect area, int softImage);
int ConvertSoftImageToGraph(int softImage);  // new graph
void ReleaseAllSoftImages();

}  // namespace library
