// Loading textures from files: images, sprite sheets, wipe images and movies.
#include <algorithm>
#include <array>
#include <utility>

#include "library/core/limits.h"
#include "library/core/loads.h"
#include "library/files/streams.h"
#include "library/graphics/texture_making.h"
#include "library/image/image_file.h"

namespace library {

LoadSettings loadSettings;

void UseKeyColor(bool enabled) { loadSettings.keyColorEnabled = enabled; }
void SetKeyColor(Color color) { loadSettings.keyColor = color; }
Color GetKeyColor() { return loadSettings.keyColor; }

using Bytes = std::vector<std::byte>;

// The file to load and the options for loading it. Owns copies of both, so that any thread can use it.
struct LoadRequest {
    std::string path;
    std::shared_ptr<const Bytes> bytes;  // if set, used instead of `path`
    ImageOptions options;
    std::shared_ptr<const Bytes> alpha;  // storage for `options.alphaImage`

    LoadRequest(std::string_view path, const ImageOptions& options) : path(path) { SetOptions(options); }
    LoadRequest(FileBytes file, const ImageOptions& options)
        : bytes(std::make_shared<const Bytes>(file.begin(), file.end())) {
        SetOptions(options);
    }
    void SetOptions(const ImageOptions& newOptions) {
        options = newOptions;
        alpha = std::make_shared<const Bytes>(newOptions.alphaImage.begin(), newOptions.alphaImage.end());
        options.alphaImage = *alpha;
    }
    Result<std::unique_ptr<StreamSource>> Open() const {
        return bytes ? OpenMemoryStream(bytes) : OpenFileStream(path);
    }
};

// Optional callbacks for ReadContent. Without them, it returns only images.
struct TextureCallbacks {
    decltype(BackEnd::preparePixels) prepare = nullptr;  // converts pixels to the renderer's storage format
    decltype(MovieHooks::open) openMovie = nullptr;
};
static TextureCallbacks GetTextureCallbacks() {
    return {graphics.backEnd ? graphics.backEnd->preparePixels : nullptr, graphics.movies.open};
}

// The result of reading a file. Only one of the members is set.
struct Content {
    Image image;
    MemoryImage prepared;
    MovieHooks::Show movie;
};
// Recognises the signatures of MP4, AVI, Ogg, Matroska, MPEG, FLV and ASF.
static bool HasMovieSignature(std::span<const char> start) {
    using namespace std::string_view_literals;
    const std::string_view text(start.data(), start.size());
    return text.substr(4, 4) == "ftyp" || text.substr(8) == "AVI " ||
           std::ranges::any_of(
               std::array{"OggS"sv, "\x1A\x45\xDF\xA3"sv, "\0\0\1\xBA"sv, "FLV"sv, "\x30\x26\xB2\x75"sv},
               [&](std::string_view mark) { return text.starts_with(mark); });
}

static constexpr std::string_view NotAnImage = "The file is not an image, or is corrupt";

static Result<Content> ReadMovie(const LoadRequest& request, decltype(MovieHooks::open) open) {
    if (!open) return Error{std::string(NotAnImage)};
    auto movie = open([request] { return request.Open(); });
    if (!movie) return movie.GetError();
    return Content{.movie = *std::move(movie)};
}

static Result<Content> ReadContent(const LoadRequest& request, std::optional<Color> keyColor,
                                   const TextureCallbacks& callbacks = {}) {
    const auto opened = request.Open();  // open only once, because opening a packed file unpacks it
    if (!opened) return opened.GetError();
    StreamSource& stream = **opened;
    std::array<char, 12> start = {};
    stream.Read(std::as_writable_bytes(std::span(start)));
    stream.Seek(0, 0);
    // Movies can be large, and are streamed during playback.
    const bool isLarge = stream.Size() > limits::WholeFile;
    if (isLarge && HasImageSignature(std::as_bytes(std::span(start))))
        return Error{"The image file is larger than 1 GiB"};
    if (isLarge || HasMovieSignature(start)) return ReadMovie(request, callbacks.openMovie);
    Bytes read;
    if (!request.bytes) {
        read.resize(size_t(stream.Size()));
        if (stream.Read(read) < read.size()) return Error{"Cannot read the whole file"};
    }
    const FileBytes file = request.bytes ? *request.bytes : read;
    auto image = LoadImage(file, request.options, request.path);
    if (!image) {
        // The movie decoder would accept a corrupt image and produce a mostly black frame.
        if (HasImageSignature(file)) return image.GetError();
        return ReadMovie(request, callbacks.openMovie);
    }
    Image keyed;
    if (!image->cubeMap) ApplyKeyColor(*image, keyed, keyColor, image->mipMapCount);
    if (keyed && request.options.premultiplied)
        (void)PremultiplyAlpha(keyed);  // can't fail: ARGB32 is converted in place
    Content content = {.image = keyed ? std::move(keyed) : *std::move(image)};
    if (callbacks.prepare) content.prepared = callbacks.prepare(content.image);
    if (content.prepared.data) content.image = {};
    return content;
}
static void KeepSource(int texture, const LoadRequest& request, std::optional<Color> keyColor, Point offset = {}) {
    if (!AreSourcesKept()) return;
    KeepSource(
        texture,
        [=] {
            auto content = ReadContent(request, keyColor);
            if (!content) Report({request.path + ": " + content.GetError().text});
            return content ? std::move(content->image) : Image();
        },
        offset);
}

static Result<void> SetMovie(int texture, const MovieHooks::Show& show) {
    if (!graphics.backEnd) return NotRunning;
    auto image = std::make_shared<TextureImage>();
    const auto movie = show(texture, image->size);
    if (!movie) return movie.GetError();
    image->movie = *movie;
    image->format = FindColorFormat(false);
    // Frames are converted on the GPU, which renders them into the texture.
    image->dynamic = image->renderTarget = true;
    Texture& data = *LookupHandle<Texture>(texture);
    data.size = image->size;
    data.image = std::move(image);
    return graphics.backEnd->makePixels(*data.image);
}

// Reads the file, immediately or in the background, and passes the result to `use`.
static Result<void> LoadContent(LoadTarget target, const LoadRequest& request, std::optional<Color> keyColor, auto use,
                                const TextureCallbacks& callbacks = {}) {
    target.name = request.path;
    return Load(
        std::move(target), [=] { return ReadContent(request, keyColor, callbacks); },
        [=](const Result<Content>& content) { return content ? Result<void>(use(*content)) : content.GetError(); });
}
// Adapts a callback that accepts only images.
static auto WithImage(auto use) {
    return [=](const Content& content) { return use(content.image); };
}
static Result<void> SetPrepared(int texture, const MemoryImage& pixels) {
    auto image = std::make_shared<TextureImage>();
    image->size = {pixels.width, pixels.height};
    image->format = FindColorFormat(pixels.data->hasAlpha);
    image->memory = pixels;
    return SetImage(texture, std::move(image));
}
// Creates the texture with the mipmaps and cube map faces that its file contains.
static Result<void> SetTexture(int texture, const Image& content, int levels) {
    const bool cube = content.cubeMap && graphics.backEnd->readSurface;
    auto image = NewImage({.levels = cube || content.mipMapCount > 1 ? std::max(content.mipMapCount, 1) : levels});
    image->cube = cube;
    if (auto made = SetImageFor(texture, content, image); !made) return made;
    if (UsesGpu()) CountUploadedBytes(GetDataSize(content));
    return WriteWhole(image, content);
}
static Result<void> SetContent(int texture, const Content& content, const LoadRequest& request,
                               std::optional<Color> keyColor) {
    if (content.movie) return SetMovie(texture, content.movie);
    auto filled = content.prepared.data ? SetPrepared(texture, content.prepared)
                                        : SetTexture(texture, content.image, request.options.levels);
    if (filled) KeepSource(texture, request, keyColor);
    return filled;
}

static Result<int> LoadNew(const LoadRequest& request) {
    return AddTexture([&, keyColor = loadSettings.ActiveKeyColor()](int texture) {
        return LoadContent(
            {{texture}}, request, keyColor,
            [=](const Content& content) { return SetContent(texture, content, request, keyColor); },
            GetTextureCallbacks());
    });
}
Result<int> LoadTexture(std::string_view path, const ImageOptions& options) { return LoadNew({path, options}); }
Result<int> LoadTexture(FileBytes file, const ImageOptions& options) { return LoadNew({file, options}); }

static Result<int> LoadNewWipe(const LoadRequest& request) {
    const auto set = [request](int texture, const Image& image) -> Result<void> {
        const Image values = ExtractChannel(image, 2);
        const auto wipe = NewImage({});
        wipe->wipe = true;
        auto filled = values ? SetPixels(texture, values, wipe) : NoMemory;
        if (filled) KeepSource(texture, request, {});
        return filled;
    };
    return AddTexture([&](int texture) {
        return LoadContent({{texture}}, request, {},
                           WithImage([=](const Image& image) { return set(texture, image); }));
    });
}
Result<int> LoadWipe(std::string_view path, const ImageOptions& options) { return LoadNewWipe({path, options}); }
Result<int> LoadWipe(FileBytes file, const ImageOptions& options) { return LoadNewWipe({file, options}); }

static int64_t CountCells(const SheetLayout& layout) {
    const int64_t all = int64_t{std::max(layout.columns, 0)} * std::max(layout.rows, 0);
    return layout.count > 0 ? std::min<int64_t>(layout.count, all) : all;
}
// Returns the areas of the cells in a sheet of this size, row by row, or an empty list if they don't fit. In a mirrored
// sheet each row starts on the right.
static std::vector<Rect> FindCells(Size sheet, const SheetLayout& layout, bool mirrored) {
    const int64_t count = CountCells(layout);
    Size cell = layout.cell;
    if (cell == Size{} && count) cell = {sheet.width / layout.columns, sheet.height / layout.rows};
    const Size step = {layout.step.width ? layout.step.width : cell.width,
                       layout.step.height ? layout.step.height : cell.height};
    std::vector<Rect> cells;
    for (int64_t i = 0; i < count; ++i) {
        const int64_t left = i % layout.columns * step.width, top = i / layout.columns * step.height;
        if (left < 0 || top < 0 || left + cell.width > sheet.width || top + cell.height > sheet.height) return {};
        cells.push_back(AreaAt({int(mirrored ? sheet.width - left - cell.width : left), int(top)}, cell));
        if (cells.back().IsEmpty()) return {};
    }
    return cells;
}
static const Error NoCells = {"The cells of the layout don't fit in the image"};

// Makes each cell a part of the sheet. The cells keep the sheet's pixels alive.
static Result<void> Divide(std::span<const int> textures, const SheetLayout& layout, bool mirrored, int sheet) {
    const std::vector<Rect> cells = FindCells(LookupHandle<Texture>(sheet)->size, layout, mirrored);
    if (cells.empty()) return NoCells;
    for (size_t i = 0; i < cells.size(); ++i) {
        if (!LookupHandle<Texture>(textures[i])) continue;  // deleted while it was loading
        if (auto set = SetPart(textures[i], sheet, cells[i]); !set) return set;
    }
    return {};
}
static Result<std::vector<int>> LoadCells(const LoadRequest& request, const SheetLayout& layout) {
    const int64_t count = CountCells(layout);
    if (!count) return Error{"The sprite sheet layout has no cells"};
    std::vector<int> cells;
    while (int64_t(cells.size()) < count) {
        cells.push_back(AllocateHandle(HandleType::Texture));
        if (cells.back() >= 0) continue;
        for (const int cell : cells) DeleteHandle(cell);
        return GetHandleError(HandleType::Texture);
    }
    const auto divide = [=, keyColor = loadSettings.ActiveKeyColor()](const Content& content) -> Result<void> {
        const auto sheet = AddTexture([&](int texture) { return SetContent(texture, content, request, keyColor); });
        if (!sheet) return sheet.GetError();
        const auto divided = Divide(cells, layout, request.options.mirrored, *sheet);
        DeleteHandle(*sheet);
        return divided;
    };
    const auto loaded = LoadContent({cells}, request, loadSettings.ActiveKeyColor(), divide, GetTextureCallbacks());
    if (!loaded) return loaded.GetError();
    return cells;
}
Result<std::vector<int>> LoadSheet(std::string_view path, const SheetLayout& layout, const ImageOptions& options) {
    return LoadCells({path, options}, layout);
}
Result<std::vector<int>> LoadSheet(FileBytes file, const SheetLayout& layout, const ImageOptions& options) {
    return LoadCells({file, options}, layout);
}

// Returns whether the file can replace the texture's whole image, with all its faces and mipmaps.
static bool CanReplaceImage(const Texture& texture, const Image& content) {
    const TextureImage& image = *texture.image;
    return UsesGpu() && !image.renderTarget && (image.cube || image.levels > 1) && content.cubeMap == image.cube &&
           std::max(content.mipMapCount, 1) == image.levels && image.size == texture.size &&
           image.size == Size{content.width, content.height};
}
static Result<void> ReplaceImage(const std::shared_ptr<TextureImage>& image, const Image& content) {
    graphics.backEnd->releasePixels(*image);
    if (auto made = graphics.backEnd->makePixels(*image); !made) return made;
    return WriteWhole(image, content);
}

static Result<void> Reload(std::span<const int> textures, const LoadRequest& request, const SheetLayout& layout = {}) {
    const std::vector<int> handles(textures.begin(), textures.end());
    const auto keyColor = loadSettings.ActiveKeyColor();
    const auto write = [=](const Image& image) -> Result<void> {
        const Size size = {image.width, image.height};
        const std::vector<Rect> cells = FindCells(size, layout, request.options.mirrored);
        if (cells.empty() || cells.size() != handles.size()) return NoCells;
        for (size_t i = 0; i < cells.size(); ++i) {
            const Texture* texture = LookupHandle<Texture>(handles[i]);
            if (!texture) return NoTexture;
            if (texture->size != SizeOf(cells[i])) return Error{"The new image is not the same size as the texture"};
        }
        for (size_t i = 0; i < cells.size(); ++i) {
            Texture& texture = *LookupForWriting(handles[i]);
            const ScopedResolve resolved(&texture);
            const auto written = CanReplaceImage(texture, image)
                                     ? ReplaceImage(texture.image, image)
                                     : graphics.backEnd->writePixels(texture, {}, image, cells[i]);
            if (!written) return written;
            // The file can serve as the source for restoring the image only if it covers the whole image.
            const Rect whole = AreaAt({cells[i].left - int(texture.offset.x), cells[i].top - int(texture.offset.y)},
                                      texture.image->size);
            const bool isLast =  // cells of one image share its source
                i + 1 == cells.size() || LookupHandle<Texture>(handles[i + 1])->image != texture.image;
            if (isLast && Contains(size, whole)) KeepSource(handles[i], request, keyColor, {whole.left, whole.top});
        }
        return {};
    };
    return LoadContent({.handles = handles, .isNew = false}, request, keyColor, WithImage(write));
}
Result<void> ReloadSheet(std::span<const int> textures, std::string_view path, const SheetLayout& layout,
                         const ImageOptions& options) {
    return Reload(textures, {path, options}, layout);
}
Result<void> ReloadSheet(std::span<const int> textures, FileBytes file, const SheetLayout& layout,
                         const ImageOptions& options) {
    return Reload(textures, {file, options}, layout);
}
Result<void> ReloadTexture(int texture, std::string_view path, const ImageOptions& options) {
    return Reload({&texture, 1}, {path, options});
}
Result<void> ReloadTexture(int texture, FileBytes file, const ImageOptions& options) {
    return Reload({&texture, 1}, {file, options});
}

}  // namespace library
