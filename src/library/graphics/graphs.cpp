#include "graphics/graphs.h"

#include <algorithm>
#include <string>
#include <utility>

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
    if (graphics.backEnd) graphics.backEnd->releasePixels(*this);
}

Graph::~Graph() {
    if (graphics.screenGraph == this) SetDrawScreen(FrontScreen);
    if (lost) *lost = 1;
}

static const Fault NoService = {"The graphics don't run"}, NoHandle = {"There are too many graphs"},
                   NoMemory = {"There is no memory for the picture"}, NoGraph = {"There is no such graph"};

static Rect WholeOf(Size size) { return AreaAt({}, size); }

// Making.

Result<int> AddGraph(std::shared_ptr<GraphImage> image, bool stays) {
    WaitWhileInactive();
    const auto [width, height] = image->size;
    if (!graphics.backEnd) return NoService;
    if (width <= 0 || height <= 0 || std::max(width, height) > limits::ImageSide ||
        int64_t{width} * height > limits::ImagePixels)
        return Fault{FormatText("A picture of %d x %d can't be", width, height)};
    if (const auto made = graphics.backEnd->makePixels(*image); !made) return made.Why();
    const int graph = AllocateHandle(HandleType::Graph);
    if (graph < 0) return NoHandle;
    Graph& data = *LookupHandle<Graph>(graph);
    data.size = image->size;
    data.image = std::move(image);
    data.stays = stays;
    return graph;
}

// Hands a result on, and a fault to the log, too, with what it concerns.
template <class T>
static Result<T> Logged(Result<T> result, std::string_view what = {}) {
    if (result) return result;
    return Report(what.empty() ? result.Why() : Fault{std::string(what) + ": " + result.Why().text});
}

Result<int> MakeGraph(Size size, const GraphOptions& options) {
    auto image = std::make_shared<GraphImage>();
    image->size = size;
    image->format = options.format;
    image->target = options.target;
    image->rewritten = options.rewritten;
    image->grows = options.grows;
    return Logged(AddGraph(std::move(image), options.stays));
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

static Result<int> AddGraphOf(const ImageView& pixels, GraphFormat format) {
    auto image = std::make_shared<GraphImage>();
    image->size = {pixels.width, pixels.height};
    image->format = format;
    image->rule = format == GraphFormat::R8;
    const auto graph = AddGraph(std::move(image), false);
    if (!graph) return graph;
    const auto written = graphics.backEnd->writePixels(*LookupHandle<Graph>(*graph), {}, pixels, pixels.Bounds());
    if (written) return graph;
    DeleteHandle(*graph);
    return written.Why();
}
static Result<int> AddKeyedGraphOf(const ImageView& image) {
    BaseImage keyed;
    const ImageView& pixels = ApplyKeyColor(image, keyed);
    return AddGraphOf(pixels, pixels.format.HasAlpha() ? GraphFormat::ARGB8 : GraphFormat::XRGB8);
}
Result<int> MakeGraph(const ImageView& image) { return Logged(AddKeyedGraphOf(image)); }

Result<int> MakePart(int graph, RectF part) {
    const Graph* from = LookupHandle<Graph>(graph);
    if (!from) return NoGraph;
    // Whole pixels that are left from the start on; none for what is no number.
    const auto cut = [](float start, float end, int room) {
        return start >= 0 && end - start >= 1 && start < float(room) ? int(std::min(end, float(room)) - start) : 0;
    };
    const Size size = {cut(part.left, part.right, from->size.width), cut(part.top, part.bottom, from->size.height)};
    if (!size.width || !size.height) return Fault{"The graph has no such part"};
    const int handle = AllocateHandle(HandleType::Graph);
    if (handle < 0) return NoHandle;
    from = LookupHandle<Graph>(graph);
    Graph& data = *LookupHandle<Graph>(handle);
    data.image = from->image;
    data.stays = from->stays;
    data.size = size;
    data.corner = {from->corner.x + part.left, from->corner.y + part.top};
    return handle;
}

// Loading.

using Bytes = std::vector<std::byte>;

static Result<Bytes> ReadFile(std::string_view path) {
    if (auto file = LoadWholeFile(path)) return *std::move(file);
    return Fault{"There is no such file"};
}
static Result<BaseImage> Decode(FileBytes file) {
    if (auto image = LoadBaseImage(file)) return *std::move(image);
    return Fault{"This is no picture, or it is damaged"};
}

static Result<int> AddMovieGraph(const MovieHooks::OpenFile& openFile) {
    if (!graphics.movies.open || !graphics.backEnd) return NoService;
    const int graph = AllocateHandle(HandleType::Graph);
    if (graph < 0) return NoHandle;
    auto image = std::make_shared<GraphImage>();
    const auto movie = graphics.movies.open(graph, openFile, image->size);
    if (movie) {
        image->movie = *movie;
        image->format = GraphFormat::XRGB8;
        // The frames are converted on the device, which draws them into the graph.
        image->rewritten = image->target = true;
        Graph& data = *LookupHandle<Graph>(graph);
        data.size = image->size;
        data.image = std::move(image);
    }
    const Result<void> made = movie ? graphics.backEnd->makePixels(*LookupHandle<Graph>(graph)->image) : movie.Why();
    if (made) return graph;
    DeleteHandle(graph);
    return made.Why();
}

// Of a damaged image the movie decoder would make something, too: mostly black.
static Result<int> AddFileGraph(FileBytes file, const MovieHooks::OpenFile& openFile) {
    const auto image = Decode(file);
    if (image) return AddKeyedGraphOf(*image);
    return BeginsLikeImage(file) ? image.Why() : AddMovieGraph(openFile);
}
static Result<int> AddFileGraph(FileBytes file) {
    return AddFileGraph(
        file, [bytes = std::make_shared<const Bytes>(file.begin(), file.end())] { return OpenMemoryStream(bytes); });
}
static Result<int> AddFileGraph(std::string_view path) {
    const auto file = ReadFile(path);
    if (!file) return file.Why();
    return AddFileGraph(*file, [name = std::string(path)] { return OpenFileStream(name); });
}

Result<int> LoadGraph(std::string_view path) { return Logged(AddFileGraph(path), path); }
Result<int> LoadGraph(FileBytes file) { return Logged(AddFileGraph(file)); }

static Result<void> Reload(int graph, FileBytes file) {
    const auto image = Decode(file);
    if (!image) return image.Why();
    Graph* data = LookupHandle<Graph>(graph);
    if (!data) return NoGraph;
    if (data->size != Size{image->width, image->height}) return Fault{"The picture has another size now"};
    BaseImage keyed;
    const ImageView& pixels = ApplyKeyColor(*image, keyed);
    return graphics.backEnd->writePixels(*data, {}, pixels, pixels.Bounds());
}
Result<void> ReloadGraph(int graph, std::string_view path) {
    const auto file = ReadFile(path);
    return Logged(file ? Reload(graph, *file) : file.Why(), path);
}
Result<void> ReloadGraph(int graph, FileBytes file) { return Logged(Reload(graph, file)); }

static Result<int> AddRule(FileBytes file) {
    const auto image = Decode(file);
    if (!image) return image.Why();
    const BaseImage values = TakeChannel(*image, 2);
    return values ? AddGraphOf(values, GraphFormat::R8) : NoMemory;
}
Result<int> LoadRule(std::string_view path) {
    const auto file = ReadFile(path);
    return Logged(file ? AddRule(*file) : file.Why(), path);
}
Result<int> LoadRule(FileBytes file) { return Logged(AddRule(file)); }

static Result<std::vector<int>> Divide(const Result<int>& sheet, const SheetLayout& layout) {
    if (!sheet) return sheet.Why();
    const Size size = LookupHandle<Graph>(*sheet)->size;
    const int64_t columns = std::max(layout.columns, 0), rows = std::max(layout.rows, 0), all = columns * rows;
    const int64_t count = layout.count > 0 ? std::min<int64_t>(layout.count, all) : all;
    Size cell = layout.cell;
    if (cell == Size{} && all) cell = {int(size.width / columns), int(size.height / rows)};
    std::vector<int> cells;
    for (int64_t i = 0; i < count; ++i) {
        const int64_t left = i % columns * cell.width, top = i / columns * cell.height;
        if (left + cell.width > size.width || top + cell.height > size.height) break;
        const auto part = MakePart(*sheet, {left, top, left + cell.width, top + cell.height});
        if (!part) break;
        cells.push_back(*part);
    }
    DeleteHandle(*sheet);  // its pixels live on in the cells
    if (count && int64_t(cells.size()) == count) return cells;
    for (const int part : cells) DeleteHandle(part);
    return Fault{
        "グラフィックの分割に失敗しました。分割後の総サイズが分割元の画像よりも大きい指定になってしまっています。"};
}
Result<std::vector<int>> LoadSheet(std::string_view path, const SheetLayout& layout) {
    return Logged(Divide(AddFileGraph(path), layout), path);
}
Result<std::vector<int>> LoadSheet(FileBytes file, const SheetLayout& layout) {
    return Logged(Divide(AddFileGraph(file), layout));
}

// Handles.

void ReleaseAllGraphs() {
    DeleteHandlesOfType(HandleType::Graph, [](int graph) { return LookupHandle<Graph>(graph)->stays; });
}

int GetGraphHandleCount() {
    int count = 0;
    ForEachHandle<Graph>([&count](int, Graph&) { ++count; });
    return count;
}

std::optional<Size> GetGraphSize(int graph) {
    if (graph == BackScreen || graph == FrontScreen) return graphics.screen;
    const Graph* data = LookupHandle<Graph>(graph);
    return data && data->image ? std::optional(data->size) : std::nullopt;
}
std::optional<Size> GetGraphImageSize(int graph) {
    const Graph* data = LookupHandle<Graph>(graph);
    return data && data->image ? std::optional(data->image->size) : std::nullopt;
}

void SetLostFlag(int graph, int* lost) {
    Graph* data = LookupHandle<Graph>(graph);
    if (!data) return;
    data->lost = lost;
    if (lost) *lost = 0;
}

// Pixels.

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

Result<void> WriteGraph(int graph, Point at, const ImageView& image, std::optional<Rect> area) {
    Graph* data = LookupHandle<Graph>(graph);
    if (!data) return NoGraph;
    Rect part = area.value_or(image.Bounds());
    if (!CutTransfer(part, {image.width, image.height}, at, data->size)) return {};
    return Logged(graphics.backEnd->writePixels(*data, at, image, part));
}

// What pixels are read from; the draw screen has no graph.
struct Source {
    Graph* graph;
    Rect area;
};
static Result<Source> FindSource(int graph, std::optional<Rect> area) {
    const auto size = GetGraphSize(graph);
    if (!size || !graphics.backEnd) return NoGraph;
    const Rect part = area.value_or(WholeOf(*size));
    if (!Contains(*size, part)) return Fault{"The graph has no such part"};
    return Source{LookupHandle<Graph>(graph), part};
}

Result<void> CopyGraph(int source, Rect area, int target, Point at) {
    const auto from = FindSource(source, area);
    if (!from) return from.Why();
    Graph* to = LookupHandle<Graph>(target);
    if (!to) return NoGraph;
    if (!CutTransfer(area, *GetGraphSize(source), at, to->size)) return {};
    return Logged(graphics.backEnd->copyPixels(from->graph, area, *to, at));
}

// The view serves until the next call.
static Result<ImageView> ViewPixels(int graph, std::optional<Rect> area) {
    const auto source = FindSource(graph, area);
    if (!source) return source.Why();
    return graphics.backEnd->readPixels(source->graph, source->area);
}

Result<BaseImage> ReadGraph(int graph, std::optional<Rect> area) {
    const auto pixels = ViewPixels(graph, area);
    if (!pixels) return pixels.Why();
    BaseImage image = CopyBaseImage(*pixels);
    if (!image) return Report(NoMemory);
    return image;
}

static Result<void> Save(const Result<ImageView>& pixels, std::string_view path, const PictureFile& file) {
    if (!pixels) return pixels.Why();
    const bool written = [&] {
        switch (file.kind) {
            case PictureFile::Bmp: return !WriteBaseImageAsBMP(path, *pixels);
            case PictureFile::Jpeg: return !WriteBaseImageAsJPEG(path, *pixels, file.quality);
            case PictureFile::Png: return !WriteBaseImageAsPNG(path, *pixels, file.compression);
            case PictureFile::Dds: return !WriteBaseImageAsDDS(path, CopyBaseImage(*pixels));
        }
        return false;
    }();
    return written ? Result<void>() : Fault{"The file can't be written"};
}
Result<void> SaveGraph(int graph, std::string_view path, const PictureFile& file, std::optional<Rect> area) {
    return Logged(Save(ViewPixels(graph, area), path, file), path);
}

// Soft images.

struct SoftImage {
    static constexpr HandleType Type = HandleType::SoftImage;
    BaseImage image;
};

void InitSoftImages() { InitHandleType<SoftImage>(HandleType::SoftImage, 8192, "SoftImage"); }

Result<int> MakeSoftImage(Size size) {
    BaseImage image = MakeBaseImage(size.width, size.height, XRGB32);
    if (!image) return Report(NoMemory);
    const int handle = AllocateHandle(HandleType::SoftImage);
    if (handle < 0) return Fault{"There are too many soft images"};
    LookupHandle<SoftImage>(handle)->image = std::move(image);
    return handle;
}
Result<void> CaptureToSoftImage(int softImage, Rect area) {
    SoftImage* data = LookupHandle<SoftImage>(softImage);
    const auto pixels = ViewPixels(graphics.settings.screen, area);
    if (!data || !pixels) return data ? pixels.Why() : NoGraph;
    BltWholeBaseImage(*pixels, data->image);
    return {};
}
Result<int> MakeGraphOfSoftImage(int softImage) {
    const SoftImage* data = LookupHandle<SoftImage>(softImage);
    return data ? MakeGraph(data->image) : NoGraph;
}
void ReleaseAllSoftImages() { DeleteHandlesOfType(HandleType::SoftImage); }

}  // namespace library
