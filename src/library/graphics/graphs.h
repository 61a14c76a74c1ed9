// Graphs: pictures that can be drawn, named by handles. Several graphs may show parts of one image; its pixels live
// until the last of them is deleted. DeleteHandle deletes a graph.
//
// A load takes a path or the bytes of a file. What fails is in the log, and says why.
#pragma once
#include <cstddef>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "core/geometry.h"
#include "core/result.h"
#include "image/image_file.h"

namespace library {

using FileBytes = std::span<const std::byte>;

enum class GraphFormat : unsigned char {
    ARGB8,  // colour and alpha
    XRGB8,  // colour, opaque
    R8,     // one and two values for a pixel: the planes of a movie's frame
    RG8,
    // One, two and four channels of 16 bits, half and single floats; floats may lie beyond 0 and 1. A format that the
    // device lacks becomes a wider one; in software drawing all have 8 bits a channel.
    R16,
    RG16,
    RGBA16,
    R16F,
    RG16F,
    RGBA16F,
    R32F,
    RG32F,
    RGBA32F,
};

struct GraphOptions {
    GraphFormat format = GraphFormat::ARGB8;
    // Can be drawn on, also in a part of it: not onto itself with a graphics device, not with alpha without one. It is
    // no larger than the device's textures; other graphs may be.
    bool target = false;
    bool cube = false;       // six square sides, for shaders of the program, which draw on them, too (shaders.h)
    bool stays = false;      // survives ReleaseAllGraphs: glyph caches
    bool rewritten = false;  // its pixels change often: captures, movie frames
    bool grows = false;      // each place is written once, before it is drawn: glyph caches
    // Of a target: values for each pixel. With more than one, turned pictures and triangles on it have soft edges. The
    // device takes as many as it can, software drawing one.
    int samples = 1;
    // The picture and smaller copies behind it, each half as large; 0: down to 1 x 1. Smooth draws that shrink it take
    // them. They follow its changes by themselves, unless somebody draws on them.
    int levels = 1;
};

struct SheetLayout {
    int columns = 1, rows = 1;
    Size cell;      // 0 x 0: the image divided evenly
    int count = 0;  // so many cells from the first are wanted; 0: all
    Size step;      // from one cell to the next; 0: as far as a cell is wide or high
};

// A movie gives a movie graph. Textures keep their floats, smaller copies and, on a graphics device, sides of a cube.
Result<int> LoadGraph(std::string_view path, const PictureLoad& load = {});
Result<int> LoadGraph(FileBytes file, const PictureLoad& load = {});
// New pixels of the same size under the same handle; a cube gets them on its first side.
Result<void> ReloadGraph(int graph, std::string_view path, const PictureLoad& load = {});
Result<void> ReloadGraph(int graph, FileBytes file, const PictureLoad& load = {});
// Cells, row by row; in a mirrored sheet they count from the right.
Result<std::vector<int>> LoadSheet(std::string_view path, const SheetLayout& layout, const PictureLoad& load = {});
Result<std::vector<int>> LoadSheet(FileBytes file, const SheetLayout& layout, const PictureLoad& load = {});
// New pixels under the handles that a load of this layout has given. A sheet whose cells have another size is refused
// and changes nothing.
Result<void> ReloadSheet(std::span<const int> graphs, std::string_view path, const SheetLayout& layout,
                         const PictureLoad& load = {});
Result<void> ReloadSheet(std::span<const int> graphs, FileBytes file, const SheetLayout& layout,
                         const PictureLoad& load = {});
Result<int> LoadRule(std::string_view path, const PictureLoad& load = {});  // rule image (screens.h)
Result<int> LoadRule(FileBytes file, const PictureLoad& load = {});

Result<int> MakeGraph(Size size, const GraphOptions& options = {});  // transparent black
Result<int> MakeGraph(const ImageView& image);
// The image decides the format. The red of the second one, as large, is its alpha; null: it keeps its own.
Result<int> MakeGraph(const ImageView& image, const GraphOptions& options, const ImageView* alpha);
Result<int> MakePart(int graph, RectF part);  // shows a part of the graph, cut at its edges

void ReleaseAllGraphs();  // all but those marked to stay
int GetGraphHandleCount();

std::optional<Size> GetGraphSize(int graph);       // also of the screens
std::optional<Size> GetGraphImageSize(int graph);  // of the image that the graph shows a part of
void SetLostFlag(int graph, int* lost);            // the int becomes 1 when the graph's pixels are gone

// Loaded images without alpha get this colour transparent, as long as the switch is on.
void SetKeyColorTransferEnabled(bool enabled);
void SetTransColor(Color color);
Color GetTransColor();

// Pixels. A screen may stand wherever these read a graph; without an area they take all of it. What is written is cut
// at the target's edges; what is read or filled has to lie in the graph.
Result<void> WriteGraph(int graph, Point at, const ImageView& image, std::optional<Rect> area = {});
void FillGraph(int graph, Color color, std::optional<Rect> area = {});  // with the colour's alpha
std::optional<Color> GetPixel(int graph, Point at);
// The pixels as they lie, without a copy where they are in memory. The view serves until the next call of the library.
std::optional<ImageView> ViewPixels(int graph, std::optional<Rect> area = {});
Result<void> CopyGraph(int source, Rect area, int target, Point at = {});
Result<BaseImage> ReadGraph(int graph, std::optional<Rect> area = {});
struct PictureFile {
    enum Kind : uint8_t { Bmp, Jpeg, Png, Dds } kind = Png;
    int quality = 80, compression = -1;  // of a JPEG, 0 to 100; of a PNG, 0 to 9, -1: as its writer thinks best
};
// A whole graph as DDS has its smaller copies, and all sides of a cube.
Result<void> SaveGraph(int graph, std::string_view path, const PictureFile& file = {}, std::optional<Rect> area = {});

// Images on the processor's side behind a handle.
Result<int> MakeSoftImage(Size size);
Result<void> CaptureToSoftImage(int softImage, Rect area);  // of what is drawn on; the image has room for all of it
Result<int> MakeGraphOfSoftImage(int softImage);
void ReleaseAllSoftImages();

}  // namespace library
