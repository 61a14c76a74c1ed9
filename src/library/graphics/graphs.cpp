#include "graphics/graphs.h"

#include <algorithm>
#include <string>
#include <utility>

#include "core/limits.h"
#include "core/loads.h"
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
    std::optional<Color> Applied() const { return keyColorEnabled ? std::optional(transColor) : std::nullopt; }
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

// Gives a graph its image, whose pixels are all 0.
static Result<void> SetImage(int graph, std::shared_ptr<GraphImage> image) {
    WaitWhileInactive();
    const auto [width, height] = image->size;
    if (!graphics.backEnd) return NoService;
    if (width <= 0 || height <= 0 || std::max(width, height) > limits::ImageSide ||
        int64_t{width} * height > limits::ImagePixels)
        return Fault{FormatText("A picture of %d x %d can't be", width, height)};
    if (auto made = graphics.backEnd->makePixels(*image); !made) return made;
    Graph* data = LookupHandle<Graph>(graph);
    if (!data) return NoGraph;
    data->size = image->size;
    data->image = std::move(image);
    return {};
}

// A new graph that `fill` gives its picture.
static Result<int> AddGraph(auto fill) {
    const int graph = AllocateHandle(HandleType::Graph);
    if (graph < 0) return NoHandle;
    const Result<void> filled = fill(graph);
    if (filled) return graph;
    DeleteHandle(graph);
    return filled.Why();
}
Result<int> AddGraph(std::shared_ptr<GraphImage> image, bool stays) {
    return AddGraph([&](int graph) {
        LookupHandle<Graph>(graph)->stays = stays;
        return SetImage(graph, std::move(image));
    });
}

// Hands a result on, and a fault to the log, too, with what it concerns.
template <class T>
static Result<T> Logged(Result<T> result, std::string_view what = {}) {
    if (result) return result;
    return Report(what.empty() ? result.Why() : Fault{std::string(what) + ": " + result.Why().text});
}

Result<int> MakeGraph(Size size, const GraphOptions& options) {
    if (options.cube && (!graphics.backEnd || !graphics.backEnd->renderMesh || size.width != size.height))
        return Report({"A cube has square sides, and needs a graphics device"});
    auto image = std::make_shared<GraphImage>();
    image->size = size;
    image->format = options.format;
    image->target = options.target || options.cube;
    image->cube = options.cube;
    image->rewritten = options.rewritten;
    image->grows = options.grows;
    return Logged(AddGraph(std::move(image), options.stays));
}

// Pictures without alpha get the transparent colour as alpha 0; `keyed` then holds the pixels.
static const ImageView& ApplyKeyColor(const ImageView& image, BaseImage& keyed, std::optional<Color> transColor) {
    if (!transColor || image.format.HasAlpha()) return image;
    keyed = MakeBaseImage(image.width, image.height, ARGB32);
    const PixelConversion conversion = {.source = image,
                                        .target = keyed,
                                        .area = image.Bounds(),
                                        .position = {},
                                        .keyToAlpha = true,
                                        .keyColor = ToARGB(*transColor) & 0xFFFFFF};
    if (!keyed || !ConvertPixelFormatBlt(conversion)) return image;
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

static Result<void> SetPicture(int graph, const ImageView& pixels, GraphFormat format) {
    auto image = std::make_shared<GraphImage>();
    image->size = {pixels.width, pixels.height};
    image->format = format;
    image->rule = format == GraphFormat::R8;
    if (auto made = SetImage(graph, std::move(image)); !made) return made;
    return graphics.backEnd->writePixels(*LookupHandle<Graph>(graph), {}, pixels, pixels.Bounds());
}
static Result<void> SetPicture(int graph, const ImageView& pixels) {
    return SetPicture(graph, pixels, pixels.format.HasAlpha() ? GraphFormat::ARGB8 : GraphFormat::XRGB8);
}
Result<int> MakeGraph(const ImageView& image) {
    BaseImage keyed;
    const ImageView& pixels = ApplyKeyColor(image, keyed, loading.Applied());
    return Logged(AddGraph([&](int graph) { return SetPicture(graph, pixels); }));
}

// Lets one graph show a part of another one.
static Result<void> SetPart(int target, int graph, RectF part) {
    const Graph* from = LookupHandle<Graph>(graph);
    if (!from) return NoGraph;
    // Whole pixels that are left from the start on; none for what is no number.
    const auto cut = [](float start, float end, int room) {
        return start >= 0 && end - start >= 1 && start < float(room) ? int(std::min(end, float(room)) - start) : 0;
    };
    const Size size = {cut(part.left, part.right, from->size.width), cut(part.top, part.bottom, from->size.height)};
    if (!size.width || !size.height) return Fault{"The graph has no such part"};
    Graph& data = *LookupHandle<Graph>(target);
    data.image = from->image;
    data.stays = from->stays;
    data.size = size;
    data.corner = {from->corner.x + part.left, from->corner.y + part.top};
    return {};
}
Result<int> MakePart(int graph, RectF part) {
    return AddGraph([&](int target) { return SetPart(target, graph, part); });
}

// Loading.

using Bytes = std::vector<std::byte>;

// Where a load finds its file, on whatever thread.
struct Origin {
    std::string path;
    std::shared_ptr<const Bytes> bytes;  // else these

    Origin(std::string_view path) : path(path) {}
    Origin(FileBytes file) : bytes(std::make_shared<const Bytes>(file.begin(), file.end())) {}
    std::unique_ptr<StreamSource> Open() const { return bytes ? OpenMemoryStream(bytes) : OpenFileStream(path); }
};

struct Picture {
    BaseImage image;
    bool mayBeMovie = false;  // of a damaged image the movie decoder would make something, too: mostly black
};
static Result<Picture> ReadPicture(const Origin& origin, std::optional<Color> transColor) {
    std::shared_ptr<const Bytes> file = origin.bytes;
    if (!file)
        if (auto read = LoadWholeFile(origin.path)) file = std::make_shared<const Bytes>(*std::move(read));
    if (!file) return Fault{"There is no such file"};
    Picture picture;
    if (auto image = LoadBaseImage(*file)) {
        BaseImage keyed;
        ApplyKeyColor(*image, keyed, transColor);
        picture.image = keyed ? std::move(keyed) : *std::move(image);
    } else {
        picture.mayBeMovie = !BeginsLikeImage(*file);
    }
    return picture;
}

static Result<void> SetMovie(int graph, const Origin& origin) {
    if (!graphics.movies.open || !graphics.backEnd) return NoService;
    auto image = std::make_shared<GraphImage>();
    const auto movie = graphics.movies.open(
        graph, [origin] { return origin.Open(); }, image->size);
    if (!movie) return movie.Why();
    image->movie = *movie;
    image->format = GraphFormat::XRGB8;
    // The frames are converted on the device, which draws them into the graph.
    image->rewritten = image->target = true;
    Graph& data = *LookupHandle<Graph>(graph);
    data.size = image->size;
    data.image = std::move(image);
    return graphics.backEnd->makePixels(*data.image);
}

static constexpr std::string_view NoPicture = "This is no picture, or it is damaged";

// Reads the picture, now or in the background, and hands it on.
static Result<void> LoadPicture(LoadTarget target, const Origin& origin, std::optional<Color> transColor, auto use) {
    target.name = origin.path;
    return Load(
        std::move(target), [=] { return ReadPicture(origin, transColor); },
        [=](const Result<Picture>& picture) { return picture ? Result<void>(use(*picture)) : picture.Why(); });
}
// For pictures only.
static auto WithImage(auto use) {
    return [=](const Picture& picture) {
        return picture.image ? Result<void>(use(picture.image)) : Fault{std::string(NoPicture)};
    };
}
static Result<void> SetFile(int graph, const Picture& picture, const Origin& origin) {
    if (picture.image) return SetPicture(graph, picture.image);
    return picture.mayBeMovie ? SetMovie(graph, origin) : Fault{std::string(NoPicture)};
}

static Result<int> LoadNew(const Origin& origin) {
    return AddGraph([&](int graph) {
        return LoadPicture({{graph}}, origin, loading.Applied(),
                           [=](const Picture& picture) { return SetFile(graph, picture, origin); });
    });
}
Result<int> LoadGraph(std::string_view path) { return LoadNew(path); }
Result<int> LoadGraph(FileBytes file) { return LoadNew(file); }

static Result<void> Reload(int graph, const Origin& origin) {
    const auto write = [=](const ImageView& image) -> Result<void> {
        Graph* data = LookupHandle<Graph>(graph);
        if (!data) return NoGraph;
        if (data->size != Size{image.width, image.height}) return Fault{"The picture has another size now"};
        return graphics.backEnd->writePixels(*data, {}, image, image.Bounds());
    };
    return LoadPicture({.handles = {graph}, .isNew = false}, origin, loading.Applied(), WithImage(write));
}
Result<void> ReloadGraph(int graph, std::string_view path) { return Reload(graph, path); }
Result<void> ReloadGraph(int graph, FileBytes file) { return Reload(graph, file); }

static Result<int> LoadNewRule(const Origin& origin) {
    const auto set = [](int graph, const BaseImage& image) {
        const BaseImage values = TakeChannel(image, 2);
        return values ? SetPicture(graph, values, GraphFormat::R8) : NoMemory;
    };
    return AddGraph([&](int graph) {
        return LoadPicture({{graph}}, origin, {}, WithImage([=](const BaseImage& image) { return set(graph, image); }));
    });
}
Result<int> LoadRule(std::string_view path) { return LoadNewRule(path); }
Result<int> LoadRule(FileBytes file) { return LoadNewRule(file); }

// The sheet's pixels live on in the cells.
static Result<void> Divide(std::span<const int> cells, const SheetLayout& layout, int sheet) {
    const Size size = LookupHandle<Graph>(sheet)->size;
    const Size cell =
        layout.cell == Size{} ? Size{size.width / layout.columns, size.height / layout.rows} : layout.cell;
    for (size_t i = 0; i < cells.size(); ++i) {
        const int64_t left = int64_t(i) % layout.columns * cell.width, top = int64_t(i) / layout.columns * cell.height;
        const bool fits = left + cell.width <= size.width && top + cell.height <= size.height;
        if (fits && !LookupHandle<Graph>(cells[i])) continue;  // deleted while it was loading
        if (!fits || !SetPart(cells[i], sheet, {left, top, left + cell.width, top + cell.height}))
            return Fault{
                "グラフィックの分割に失敗しました。分割後の総サイズが分割元の画像よりも大きい指定になってしまっています"
                "。"};
    }
    return {};
}
static Result<std::vector<int>> LoadCells(const Origin& origin, const SheetLayout& layout) {
    const int64_t all = int64_t{std::max(layout.columns, 0)} * std::max(layout.rows, 0);
    const int64_t count = layout.count > 0 ? std::min<int64_t>(layout.count, all) : all;
    if (!count) return Fault{"A sheet without cells"};
    std::vector<int> cells;
    while (int64_t(cells.size()) < count) {
        cells.push_back(AllocateHandle(HandleType::Graph));
        if (cells.back() >= 0) continue;
        for (const int cell : cells) DeleteHandle(cell);
        return NoHandle;
    }
    const auto divide = [=](const Picture& picture) -> Result<void> {
        const auto sheet = AddGraph([&](int graph) { return SetFile(graph, picture, origin); });
        if (!sheet) return sheet.Why();
        const auto divided = Divide(cells, layout, *sheet);
        DeleteHandle(*sheet);
        return divided;
    };
    const auto loaded = LoadPicture({cells}, origin, loading.Applied(), divide);
    if (!loaded) return loaded.Why();
    return cells;
}
Result<std::vector<int>> LoadSheet(std::string_view path, const SheetLayout& layout) { return LoadCells(path, layout); }
Result<std::vector<int>> LoadSheet(FileBytes file, const SheetLayout& layout) { return LoadCells(file, layout); }

// Handles.

void ReleaseAllGraphs() {
    DeleteHandlesOfType(HandleType::Graph, [](int graph) { return PeekHandle<Graph>(graph)->stays; });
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
