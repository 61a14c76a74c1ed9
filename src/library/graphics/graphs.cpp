#include "graphics/graphs.h"

#include <algorithm>
#include <string>
#include <vector>

#include "core/limits.h"
#include "core/log.h"
#include "files/streams.h"
#include "graphics/state.h"
#include "image/convert.h"
#include "image/image_file.h"
#include "window/window.h"

namespace library {

static struct {
    bool keyColorEnabled = true;
    Color transColor = {255, 0, 255};
} loading;

void SetKeyColorTransferEnabled(bool enabled) { loading.keyColorEnabled = enabled; }
void SetTransColor(Color color) { loading.transColor = color; }
Color GetTransColor() { return loading.transColor; }

GraphImage::~GraphImage() {
    if (movie >= 0) DeleteHandle(movie);
    if (graphics.backEnd) Do(graphics.backEnd->releaseGraphTextures, *this);
}

Graph::~Graph() {
    if (graphics.screenGraph == this) SelectDrawScreen(FrontScreen);
    if (lost) *lost = 1;
}

int CreateGraph(std::shared_ptr<GraphImage> image, bool stays) {
    WaitWhileInactive();
    const auto [width, height] = image->size;
    if (!graphics.backEnd || width <= 0 || height <= 0 || std::max(width, height) > limits::ImageSide ||
        int64_t{width} * height > limits::ImagePixels)
        return -1;
    if (Do(graphics.backEnd->createGraphTextures, *image)) return -1;
    const int graph = AllocateHandle(HandleType::Graph);
    if (graph < 0) return -1;
    Graph& data = *LookupHandle<Graph>(graph);
    data.size = image->size;
    data.image = std::move(image);
    data.stays = stays;
    return graph;
}

int CreateGraphOfSize(int width, int height, const GraphOptions& options) {
    auto image = std::make_shared<GraphImage>();
    image->size = {width, height};
    image->format = options.format;
    image->rewritten = options.rewritten;
    return CreateGraph(std::move(image), options.stays);
}

int CreateScreenGraph(int width, int height, bool alpha) {
    if (alpha && graphics.api == GraphicsApiType::Software) return -1;
    auto image = std::make_shared<GraphImage>();
    image->size = {width, height};
    image->format = alpha ? GraphFormat::ARGB8 : GraphFormat::XRGB8;
    image->target = true;
    return CreateGraph(std::move(image), false);
}

// Pictures without alpha get the transparent colour as alpha 0; `keyed` then holds the pixels.
static const ImageView& ApplyKeyColor(const ImageView& image, BaseImage& keyed) {
    if (!loading.keyColorEnabled || image.format.HasAlpha()) return image;
    keyed = MakeBaseImage(image.width, image.height, ARGB32);
    const PixelConversion conversion = {.source = image,
                                        .target = keyed,
                                        .area = image.Bounds(),
                                        .position = {},
                                        .keyToAlpha = true,
                                        .keyColor = ToARGB(loading.transColor) & 0xFFFFFF};
    if (!keyed || ConvertPixelFormatBlt(conversion) < 0) return image;
    return keyed;
}

BaseImage TakeChannel(const ImageView& image, int channel) {
    BaseImage colors = MakeBaseImage(image.width, image.height, XRGB32);
    BaseImage values = MakeBaseImage(image.width, image.height, R8);
    if (!colors || !values || BltWholeBaseImage(image, colors)) return {};
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x) values.Row(y)[x] = colors.Row(y)[x * 4 + channel];
    return values;
}

static int CreateGraphFromPixels(const ImageView& pixels, GraphFormat format) {
    auto image = std::make_shared<GraphImage>();
    image->size = {pixels.width, pixels.height};
    image->format = format;
    image->blendImage = format == GraphFormat::R8;
    const int graph = CreateGraph(std::move(image), false);
    if (graph < 0 || !TransferBaseImageToGraph(pixels, pixels.Bounds(), graph, {})) return graph;
    DeleteHandle(graph);
    return -1;
}
int CreateGraphFromBaseImage(const ImageView& image) {
    BaseImage keyed;
    const ImageView& pixels = ApplyKeyColor(image, keyed);
    return CreateGraphFromPixels(pixels, pixels.format.HasAlpha() ? GraphFormat::ARGB8 : GraphFormat::XRGB8);
}

static std::optional<std::vector<std::byte>> LoadImageBytes(std::string_view path) {
    auto file = LoadWholeFile(path);
    if (!file) LogFormat("画像ファイル %s がありません", path);
    return file;
}
static std::optional<BaseImage> LoadImageFile(std::string_view path) {
    const auto file = LoadImageBytes(path);
    return file ? LoadBaseImage(*file) : std::nullopt;
}

static int LoadMovieGraph(const MovieHooks::OpenFile& openFile) {
    if (!graphics.movies.open || !graphics.backEnd) return -1;
    const int graph = AllocateHandle(HandleType::Graph);
    if (graph < 0) return -1;
    auto image = std::make_shared<GraphImage>();
    const auto movie = graphics.movies.open(graph, openFile, image->size);
    if (!movie) {
        LogWriteError(-1, movie.Why().text);
        DeleteHandle(graph);
        return -1;
    }
    image->movie = *movie;
    image->format = GraphFormat::XRGB8;
    // The frames are converted on the device, which draws them into the graph.
    image->rewritten = image->target = true;
    Graph& data = *LookupHandle<Graph>(graph);
    data.size = image->size;
    data.image = std::move(image);
    if (!Do(graphics.backEnd->createGraphTextures, *data.image)) return graph;
    DeleteHandle(graph);
    return -1;
}

// Nothing when the file is no image. Of a damaged one the movie decoder would make something, too: mostly black.
static std::optional<int> LoadImageGraph(std::span<const std::byte> file) {
    if (const auto image = LoadBaseImage(file)) return CreateGraphFromBaseImage(*image);
    return BeginsLikeImage(file) ? std::optional(-1) : std::nullopt;
}

int CreateGraphFromMemoryFile(std::span<const std::byte> file) {
    if (const auto graph = LoadImageGraph(file)) return *graph;
    const auto bytes = std::make_shared<const std::vector<std::byte>>(file.begin(), file.end());
    return LoadMovieGraph([bytes] { return OpenMemoryStream(bytes); });
}
int LoadGraphFromFile(std::string_view path) {
    const auto file = LoadImageBytes(path);
    if (!file) return -1;
    const auto image = LoadImageGraph(*file);
    const int graph = image ? *image : LoadMovieGraph([name = std::string(path)] { return OpenFileStream(name); });
    if (graph < 0) LogFormat("Image File Load Error : %s ", path);
    return graph;
}
int LoadBlendImageGraph(std::string_view path) {
    const auto image = LoadImageFile(path);
    return image ? CreateGraphFromPixels(TakeChannel(*image, 2), GraphFormat::R8) : -1;
}

static int Reload(const std::optional<BaseImage>& image, int graph) {
    Size size;
    if (!image || GetGraphDimensions(graph, size) || size != Size{image->width, image->height}) return -1;
    BaseImage keyed;
    const ImageView& pixels = ApplyKeyColor(*image, keyed);
    return TransferBaseImageToGraph(pixels, pixels.Bounds(), graph, {});
}
int ReloadGraphFromFile(std::string_view path, int graph) { return Reload(LoadImageFile(path), graph); }
int ReloadGraphFromMemoryFile(std::span<const std::byte> file, int graph) { return Reload(LoadBaseImage(file), graph); }

int CreateSheetFromMemoryFile(std::span<const std::byte> file, const SheetLayout& layout, std::span<int> graphs) {
    std::ranges::fill(graphs, -1);
    const int sheet = CreateGraphFromMemoryFile(file);
    Size size;
    if (GetGraphDimensions(sheet, size) || layout.columns <= 0 || layout.rows <= 0) {
        DeleteHandle(sheet);
        return -1;
    }
    Size cell = layout.cell;
    if (cell == Size{}) cell = {size.width / layout.columns, size.height / layout.rows};
    const size_t count = std::min(graphs.size(), size_t(layout.columns) * layout.rows);
    size_t made = 0;
    for (; made < count; ++made) {
        const int64_t column = int64_t(made) % layout.columns, row = int64_t(made) / layout.columns;
        const int64_t left = column * cell.width, top = row * cell.height;
        if (left + cell.width > size.width || top + cell.height > size.height) break;
        graphs[made] = DeriveSubGraph(int(left), int(top), cell.width, cell.height, sheet);
        if (graphs[made] < 0) break;
    }
    DeleteHandle(sheet);  // its pixels live on in the cells
    if (made == count && count) return 0;
    LogWrite(
        "グラフィックの分割に失敗しました。分割後の総サイズが分割元の画像よりも大きい指定になってしまっています。\n");
    for (size_t i = 0; i < made; ++i) DeleteHandle(graphs[i]);
    std::ranges::fill(graphs, -1);
    return -1;
}

int DeriveSubGraphF(float x, float y, float width, float height, int source) {
    const Graph* from = LookupHandle<Graph>(source);
    if (!from) return -1;
    // Whole pixels that are left from the start on; none for what is no number.
    const auto cut = [](float start, float length, int room) {
        return start >= 0 && length >= 1 && start < float(room) ? int(std::min(length, float(room) - start)) : 0;
    };
    const Size size = {cut(x, width, from->size.width), cut(y, height, from->size.height)};
    if (!size.width || !size.height) return -1;
    const int graph = AllocateHandle(HandleType::Graph);
    if (graph < 0) return -1;
    from = LookupHandle<Graph>(source);
    Graph& data = *LookupHandle<Graph>(graph);
    data.image = from->image;
    data.stays = from->stays;
    data.size = size;
    data.corner = {from->corner.x + x, from->corner.y + y};
    return graph;
}
int DeriveSubGraph(int x, int y, int width, int height, int source) {
    return DeriveSubGraphF(float(x), float(y), float(width), float(height), source);
}

void ReleaseAllGraphs() {
    DeleteHandlesOfType(HandleType::Graph, [](int graph) { return LookupHandle<Graph>(graph)->stays; });
}

int GetGraphHandleCount() {
    int count = 0;
    ForEachHandle<Graph>([&count](int, Graph&) { ++count; });
    return count;
}

int GetGraphDimensions(int graph, Size& size) {
    if (graph == BackScreen || graph == FrontScreen) return size = graphics.screen, 0;
    const Graph* data = LookupHandle<Graph>(graph);
    if (!data || !data->image) return -1;
    size = data->size;
    return 0;
}
int GetGraphTextureDimensions(int graph, Size& size) {
    const Graph* data = LookupHandle<Graph>(graph);
    if (!data) return -1;
    size = data->image->size;
    return 0;
}

int SetGraphLostFlagPointer(int graph, int* lost) {
    Graph* data = LookupHandle<Graph>(graph);
    if (!data) return -1;
    data->lost = lost;
    if (lost) *lost = 0;
    return 0;
}

// Cuts a transfer at the edges of its source and its target; false when nothing is left.
static bool CutTransfer(Rect& area, Size source, Point& position, Size target) {
    const int64_t x = int64_t{area.left} - position.x, y = int64_t{area.top} - position.y;  // of the target's corner
    area = {CutToInt(std::max<int64_t>({area.left, 0, x})), CutToInt(std::max<int64_t>({area.top, 0, y})),
            CutToInt(std::min<int64_t>({area.right, source.width, x + target.width})),
            CutToInt(std::min<int64_t>({area.bottom, source.height, y + target.height}))};
    if (area.IsEmpty()) return false;
    position = {int(area.left - x), int(area.top - y)};
    return true;
}

int TransferBaseImageToGraph(const ImageView& image, Rect area, int graph, Point position) {
    Graph* data = LookupHandle<Graph>(graph);
    if (!data) return -1;
    if (!CutTransfer(area, {image.width, image.height}, position, data->size)) return 0;
    return Do(graphics.backEnd->blitImageToGraphTexture, image, area, *data, position);
}

int CaptureDrawScreenToGraph(Rect area, int graph) {
    Graph* data = LookupHandle<Graph>(graph);
    if (!data || SizeOf(area) != data->size || !Contains(graphics.targetSize, area)) return -1;
    return Do(graphics.backEnd->copyGraphRect, graphics.screenGraph, area, *data, Point{});
}

int CopyGraphRect(int source, Rect area, int target, Point position) {
    Graph *from = LookupHandle<Graph>(source), *to = LookupHandle<Graph>(target);
    if (!from || !to) return -1;
    if (!Contains(from->size, area) || !Contains(to->size, AreaAt(position, SizeOf(area)))) return -1;
    return Do(graphics.backEnd->copyGraphRect, from, area, *to, position);
}

// Soft images.

struct SoftImage {
    static constexpr HandleType Type = HandleType::SoftImage;
    BaseImage image;
};

void InitSoftImages() { InitHandleType<SoftImage>(HandleType::SoftImage, 8192, "SoftImage"); }

int CreateSoftImage(int width, int height) {
    BaseImage image = MakeBaseImage(width, height, XRGB32);
    const int handle = image ? AllocateHandle(HandleType::SoftImage) : -1;
    if (handle >= 0) LookupHandle<SoftImage>(handle)->image = std::move(image);
    return handle;
}
int CaptureScreenToSoftImage(Rect area, int softImage) {
    SoftImage* data = LookupHandle<SoftImage>(softImage);
    return data ? ReadDrawScreenToBaseImage(area, data->image) : -1;
}
int ConvertSoftImageToGraph(int softImage) {
    const SoftImage* data = LookupHandle<SoftImage>(softImage);
    return data ? CreateGraphFromBaseImage(data->image) : -1;
}
void ReleaseAllSoftImages() { DeleteHandlesOfType(HandleType::SoftImage); }

}  // namespace library
