#include "library/graphics/textures.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <string>
#include <utility>

#include "library/core/limits.h"
#include "library/core/loads.h"
#include "library/core/log.h"
#include "library/files/streams.h"
#include "library/graphics/state.h"
#include "library/image/convert.h"
#include "library/image/image_file.h"
#include "library/window/window.h"

namespace library {

static struct {
    bool keyColorEnabled = true;
    Color keyColor = {255, 0, 255};
    std::optional<Color> Applied() const { return keyColorEnabled ? std::optional(keyColor) : std::nullopt; }
} loading;

void UseKeyColor(bool enabled) { loading.keyColorEnabled = enabled; }
void SetKeyColor(Color color) { loading.keyColor = color; }
Color GetKeyColor() { return loading.keyColor; }

TextureImage::~TextureImage() {
    if (movie >= 0) DeleteHandle(movie);
    if (graphics.backEnd) graphics.backEnd->releasePixels(*this);
}

Texture::~Texture() {
    if (graphics.target == this) SetDrawScreen(FrontScreen);
    if (lost) *lost = 1;
}

static const Fault NoService = {"The graphics don't run"}, NoHandle = {"There are too many textures"},
                   NoMemory = {"There is no memory for the picture"}, NoTexture = {"There is no such texture"};

static Rect WholeOf(Size size) { return AreaAt({}, size); }

// Making.

// Gives a texture its image, whose pixels are all 0.
static Result<void> SetImage(int texture, std::shared_ptr<TextureImage> image) {
    WaitWhileInactive();
    const auto [width, height] = image->size;
    if (!graphics.backEnd) return NoService;
    const int most = int(std::bit_width(unsigned(std::max({width, height, 1}))));
    image->levels = image->levels > 0 ? std::min(image->levels, most) : most;
    if (width <= 0 || height <= 0 || std::max(width, height) > limits::ImageSide ||
        int64_t{width} * height > limits::ImagePixels)
        return Fault{FormatText("A picture of %d x %d can't be", width, height)};
    if (auto made = graphics.backEnd->makePixels(*image); !made) return made;
    Texture* data = LookupHandle<Texture>(texture);
    if (!data) return NoTexture;
    data->size = image->size;
    data->image = std::move(image);
    return {};
}

Result<void> WriteWhole(const std::shared_ptr<TextureImage>& image, const Image& picture, Point corner) {
    const bool isTexture = picture.format.blockType || picture.mipMapCount > 1 || picture.cubeMap;
    image->asInFile = isTexture && std::max(picture.mipMapCount, 1) == image->levels && picture.cubeMap == image->cube;
    Texture whole = {.image = image, .size = image->size};
    return graphics.backEnd->writePixels(whole, {}, picture, AreaAt(corner, image->size));
}

// A new texture that `fill` gives its picture.
static Result<int> AddTexture(auto fill) {
    const int texture = AllocateHandle(HandleType::Texture);
    if (texture < 0) return NoHandle;
    const Result<void> filled = fill(texture);
    if (filled) return texture;
    DeleteHandle(texture);
    return filled.Why();
}
Result<int> AddTexture(std::shared_ptr<TextureImage> image, bool stays) {
    return AddTexture([&](int texture) {
        LookupHandle<Texture>(texture)->stays = stays;
        return SetImage(texture, std::move(image));
    });
}

// Hands a result on, and a fault to the log, too, with what it concerns.
template <class T>
static Result<T> Logged(Result<T> result, std::string_view what = {}) {
    if (result) return result;
    return Report(what.empty() ? result.Why() : Fault{std::string(what) + ": " + result.Why().text});
}

// An image with these options, of which the size and the format are still to come.
static std::shared_ptr<TextureImage> NewImage(const TextureOptions& options) {
    auto image = std::make_shared<TextureImage>();
    image->target = options.target || options.cube;
    image->cube = options.cube;
    image->rewritten = options.rewritten;
    image->grows = options.grows;
    image->samples = options.target && !options.cube ? options.samples : 1;
    image->levels = options.levels;
    return image;
}

Result<int> MakeTexture(Size size, const TextureOptions& options) {
    if (options.cube && (!graphics.backEnd || !graphics.backEnd->renderMesh || size.width != size.height))
        return Report({"A cube has square sides, and needs a graphics device"});
    auto image = NewImage(options);
    image->size = size;
    image->format = options.format;
    return Logged(AddTexture(std::move(image), options.stays));
}

// Pictures without alpha get the transparent colour as alpha 0; `keyed` then holds the pixels. Finer ones have none.
static const ImageView& ApplyKeyColor(const ImageView& image, Image& keyed, std::optional<Color> keyColor) {
    if (!keyColor || image.format.HasAlpha() || image.format.channelBits > 8) return image;
    keyed = MakeImage(image.width, image.height, ARGB32);
    const PixelConversion conversion = {.source = image,
                                        .target = keyed,
                                        .area = image.Bounds(),
                                        .position = {},
                                        .keyToAlpha = true,
                                        .keyColor = ToARGB(*keyColor) & 0xFFFFFF};
    if (!keyed || !ConvertPixels(conversion)) return image;
    return keyed;
}

Image TakeChannel(const ImageView& image, int channel) {
    const bool hasBytes = image.format.SameLayout(ARGB32) || image.format.SameLayout(XRGB32);
    Image values = MakeImage(image.width, image.height, R8), copy;
    if (!hasBytes) copy = MakeImage(image.width, image.height, XRGB32);
    if (!values || (!hasBytes && (!copy || !CopyImage(image, copy)))) return {};
    const ImageView& colors = hasBytes ? image : copy;
    for (int y = 0; y < image.height; ++y) {
        const uint8_t* read = colors.Row(y) + channel;
        uint8_t* write = values.Row(y);
        for (int x = 0; x < image.width; ++x) write[x] = read[x * 4];
    }
    return values;
}

// In which pixels lose nothing that a device could keep.
static TextureFormat FindFormat(const ColorFormat& format) {
    using enum TextureFormat;
    if (format.channelBits <= 8) return format.HasAlpha() ? ARGB8 : XRGB8;
    constexpr TextureFormat formats[][3] = {{R16, RG16, RGBA16}, {R16F, RG16F, RGBA16F}, {R32F, RG32F, RGBA32F}};
    return formats[!format.floatChannels ? 0 : format.channelBits / 16][std::min<int>(format.channelCount, 3) - 1];
}
// Gives a texture its image, of the size and format of these pixels.
static Result<void> SetImageFor(int texture, const ImageView& pixels, const std::shared_ptr<TextureImage>& image) {
    image->size = {pixels.width, pixels.height};
    image->format = image->wipe ? TextureFormat::R8 : FindFormat(pixels.format);
    const auto made = SetImage(texture, image);
    if (made || pixels.format.channelBits <= 8) return made;
    // Some cards have nothing finer.
    image->format = pixels.format.HasAlpha() ? TextureFormat::ARGB8 : TextureFormat::XRGB8;
    return SetImage(texture, image);
}
static Result<void> SetPicture(int texture, const ImageView& pixels, const std::shared_ptr<TextureImage>& image) {
    if (auto made = SetImageFor(texture, pixels, image); !made) return made;
    return graphics.backEnd->writePixels(*LookupHandle<Texture>(texture), {}, pixels, pixels.Bounds());
}
Result<int> MakePassingTexture(const ImageView& image) {
    Image keyed;
    const ImageView& pixels = ApplyKeyColor(image, keyed, loading.Applied());
    return Logged(AddTexture([&](int texture) { return SetPicture(texture, pixels, NewImage({})); }));
}

static Image WithAlpha(const ImageView& image, const ImageView& alpha) {
    Image both = MakeImage(image.width, image.height, ARGB32);
    const Image values = TakeChannel(alpha, 2);
    if (!both || !values || !CopyImage(image, both)) return {};
    for (int y = 0; y < both.height; ++y)
        for (int x = 0; x < both.width; ++x) both.Row(y)[x * 4 + 3] = values.Row(y)[x];
    return both;
}
// What comes from no file is kept itself.
static void KeepPixels(int texture, const ImageView& pixels, Point corner = {}) {
    if (LookupHandle<Texture>(texture)->image->rewritten || !AreSourcesKept()) return;
    KeepSource(
        texture, [copy = std::make_shared<const Image>(CloneImage(pixels))] { return CloneImage(*copy); }, corner);
}
Result<int> MakeTexture(const ImageView& image, const TextureOptions& options, const ImageView* alpha) {
    if (alpha && (alpha->width != image.width || alpha->height != image.height))
        return Report({"The picture and its alpha differ in size"});
    Image own;
    if (alpha && !(own = WithAlpha(image, *alpha))) return Report(NoMemory);
    const ImageView& pixels = alpha ? own : ApplyKeyColor(image, own, loading.Applied());
    return Logged(AddTexture([&](int texture) {
        LookupHandle<Texture>(texture)->stays = options.stays;
        auto filled = SetPicture(texture, pixels, NewImage(options));
        if (filled) KeepPixels(texture, pixels);
        return filled;
    }));
}
Result<int> MakeTexture(const ImageView& image) { return MakeTexture(image, {}, nullptr); }

// Lets one texture show a part of another one.
static Result<void> SetPart(int target, int texture, RectF part) {
    const Texture* from = LookupHandle<Texture>(texture);
    if (!from) return NoTexture;
    // Whole pixels that are left from the start on; none for what is no number.
    const auto cut = [](float start, float end, int room) {
        constexpr float Lost = 1 / 64.f;  // floats between pixels lie a little less than whole ones apart
        const float length = std::min(end, float(room)) - start + Lost;
        return start >= 0 && length >= 1 ? int(length) : 0;
    };
    const Size size = {cut(part.left, part.right, from->size.width), cut(part.top, part.bottom, from->size.height)};
    if (!size.width || !size.height) return Fault{"The texture has no such part"};
    Texture& data = *LookupHandle<Texture>(target);
    data.image = from->image;
    data.stays = from->stays;
    data.size = size;
    data.corner = {from->corner.x + part.left, from->corner.y + part.top};
    return {};
}
Result<int> MakePart(int texture, RectF part) {
    return AddTexture([&](int target) { return SetPart(target, texture, part); });
}

// Loading.

using Bytes = std::vector<std::byte>;

// Where a load finds its file, on whatever thread, and how it is loaded.
struct Origin {
    std::string path;
    std::shared_ptr<const Bytes> bytes;  // else these
    PictureLoad load;
    std::shared_ptr<const Bytes> alpha;  // which `load` names

    Origin(std::string_view path, const PictureLoad& load) : path(path) { Keep(load); }
    Origin(FileBytes file, const PictureLoad& load) : bytes(std::make_shared<const Bytes>(file.begin(), file.end())) {
        Keep(load);
    }
    void Keep(const PictureLoad& how) {
        load = how;
        alpha = std::make_shared<const Bytes>(how.alphaImage.begin(), how.alphaImage.end());
        load.alphaImage = *alpha;
    }
    Result<std::unique_ptr<StreamSource>> Open() const {
        return bytes ? OpenMemoryStream(bytes) : OpenFileStream(path);
    }
};

struct Picture {
    Image image;
    MemoryImage prepared;     // or this, where a new texture takes its pixels so
    bool mayBeMovie = false;  // of a damaged image the movie decoder would make something, too: mostly black
};
// MP4, AVI, Ogg, Matroska, MPEG, FLV and ASF.
static bool BeginsLikeMovie(std::span<const char> start) {
    using namespace std::string_view_literals;
    const std::string_view text(start.data(), start.size());
    return text.substr(4, 4) == "ftyp" || text.substr(8) == "AVI " ||
           std::ranges::any_of(
               std::array{"OggS"sv, "\x1A\x45\xDF\xA3"sv, "\0\0\1\xBA"sv, "FLV"sv, "\x30\x26\xB2\x75"sv},
               [&](std::string_view mark) { return text.starts_with(mark); });
}

static Result<Picture> ReadPicture(const Origin& origin, std::optional<Color> keyColor,
                                   decltype(BackEnd::preparePixels) prepare = nullptr) {
    const auto opened = origin.Open();  // once: a packed file is unpacked by that
    if (!opened) return opened.Why();
    StreamSource& stream = **opened;
    std::array<char, 12> start = {};
    stream.Read(std::as_writable_bytes(std::span(start)));
    stream.Seek(0, 0);
    Picture picture;
    // Films are long, and read while they play.
    const bool isLarge = stream.Size() > limits::WholeFile;
    if (isLarge && BeginsLikeImage(std::as_bytes(std::span(start))))
        return Fault{"A picture can't have more than 1 GiB"};
    picture.mayBeMovie = isLarge || BeginsLikeMovie(start);
    if (picture.mayBeMovie) return picture;
    Bytes read;
    if (!origin.bytes) {
        read.resize(size_t(stream.Size()));
        if (stream.Read(read) < read.size()) return Fault{"It can't be read to its end"};
    }
    const FileBytes file = origin.bytes ? *origin.bytes : read;
    if (auto image = LoadImage(file, origin.load, origin.path)) {
        Image keyed;
        if (!image->cubeMap) ApplyKeyColor(*image, keyed, keyColor);
        picture.image = keyed ? std::move(keyed) : *std::move(image);
        if (prepare) picture.prepared = prepare(picture.image);
        if (picture.prepared.data) picture.image = {};
    } else if (BeginsLikeImage(file)) {
        return image.Why();
    } else {
        picture.mayBeMovie = true;
    }
    return picture;
}
static void KeepSource(int texture, const Origin& origin, std::optional<Color> keyColor, Point corner = {}) {
    if (!AreSourcesKept()) return;
    KeepSource(
        texture,
        [=] {
            auto picture = ReadPicture(origin, keyColor);
            if (!picture) Report({origin.path + ": " + picture.Why().text});
            return picture ? std::move(picture->image) : Image();
        },
        corner);
}

static Result<void> SetMovie(int texture, const Origin& origin) {
    if (!graphics.movies.open || !graphics.backEnd) return NoService;
    auto image = std::make_shared<TextureImage>();
    const auto movie = graphics.movies.open(
        texture, [origin] { return origin.Open(); }, image->size);
    if (!movie) return movie.Why();
    image->movie = *movie;
    image->format = TextureFormat::XRGB8;
    // The frames are converted on the device, which draws them into the texture.
    image->rewritten = image->target = true;
    Texture& data = *LookupHandle<Texture>(texture);
    data.size = image->size;
    data.image = std::move(image);
    return graphics.backEnd->makePixels(*data.image);
}

static constexpr std::string_view NoPicture = "This is no picture, or it is damaged";

// Reads the picture, now or in the background, and hands it on.
static Result<void> LoadPicture(LoadTarget target, const Origin& origin, std::optional<Color> keyColor, auto use,
                                decltype(BackEnd::preparePixels) prepare = nullptr) {
    target.name = origin.path;
    return Load(
        std::move(target), [=] { return ReadPicture(origin, keyColor, prepare); },
        [=](const Result<Picture>& picture) { return picture ? Result<void>(use(*picture)) : picture.Why(); });
}
// For pictures only.
static auto WithImage(auto use) {
    return [=](const Picture& picture) {
        return picture.image ? Result<void>(use(picture.image)) : Fault{std::string(NoPicture)};
    };
}
static Result<void> SetPrepared(int texture, const MemoryImage& pixels) {
    auto image = std::make_shared<TextureImage>();
    image->size = {pixels.width, pixels.height};
    image->format = pixels.data->hasAlpha ? TextureFormat::ARGB8 : TextureFormat::XRGB8;
    image->memory = pixels;
    return SetImage(texture, std::move(image));
}
// Textures have the smaller copies and sides that their file brings.
static Result<void> SetTexture(int texture, const Image& picture, int levels) {
    const bool cube = picture.cubeMap && graphics.backEnd->readSurface;
    auto image = NewImage({.levels = cube || picture.mipMapCount > 1 ? std::max(picture.mipMapCount, 1) : levels});
    image->cube = cube;
    if (auto made = SetImageFor(texture, picture, image); !made) return made;
    return WriteWhole(image, picture);
}
static Result<void> SetFile(int texture, const Picture& picture, const Origin& origin, std::optional<Color> keyColor) {
    if (!picture.image && !picture.prepared.data)
        return picture.mayBeMovie ? SetMovie(texture, origin) : Fault{std::string(NoPicture)};
    auto filled =
        picture.image ? SetTexture(texture, picture.image, origin.load.levels) : SetPrepared(texture, picture.prepared);
    if (filled) KeepSource(texture, origin, keyColor);
    return filled;
}

static auto PrepareForTextures() { return graphics.backEnd ? graphics.backEnd->preparePixels : nullptr; }

static Result<int> LoadNew(const Origin& origin) {
    return AddTexture([&, keyColor = loading.Applied()](int texture) {
        return LoadPicture(
            {{texture}}, origin, keyColor,
            [=](const Picture& picture) { return SetFile(texture, picture, origin, keyColor); }, PrepareForTextures());
    });
}
Result<int> LoadTexture(std::string_view path, const PictureLoad& load) { return LoadNew({path, load}); }
Result<int> LoadTexture(FileBytes file, const PictureLoad& load) { return LoadNew({file, load}); }

static Result<int> LoadNewWipe(const Origin& origin) {
    const auto set = [origin](int texture, const Image& image) -> Result<void> {
        const Image values = TakeChannel(image, 2);
        const auto wipe = NewImage({});
        wipe->wipe = true;
        auto filled = values ? SetPicture(texture, values, wipe) : NoMemory;
        if (filled) KeepSource(texture, origin, {});
        return filled;
    };
    return AddTexture([&](int texture) {
        return LoadPicture({{texture}}, origin, {}, WithImage([=](const Image& image) { return set(texture, image); }));
    });
}
Result<int> LoadWipe(std::string_view path, const PictureLoad& load) { return LoadNewWipe({path, load}); }
Result<int> LoadWipe(FileBytes file, const PictureLoad& load) { return LoadNewWipe({file, load}); }

static int64_t CountCells(const SheetLayout& layout) {
    const int64_t all = int64_t{std::max(layout.columns, 0)} * std::max(layout.rows, 0);
    return layout.count > 0 ? std::min<int64_t>(layout.count, all) : all;
}
// Where the cells lie in a sheet of this size, row by row. None when it has not enough. In a mirrored sheet each row
// begins on the right.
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
static const Fault NoCells = {"The cells reach beyond the picture"};

// The sheet's pixels live on in the cells.
static Result<void> Divide(std::span<const int> textures, const SheetLayout& layout, bool mirrored, int sheet) {
    const std::vector<Rect> cells = FindCells(LookupHandle<Texture>(sheet)->size, layout, mirrored);
    if (cells.empty()) return NoCells;
    for (size_t i = 0; i < cells.size(); ++i) {
        if (!LookupHandle<Texture>(textures[i])) continue;  // deleted while it was loading
        if (auto set = SetPart(textures[i], sheet, cells[i]); !set) return set;
    }
    return {};
}
static Result<std::vector<int>> LoadCells(const Origin& origin, const SheetLayout& layout) {
    const int64_t count = CountCells(layout);
    if (!count) return Fault{"A sheet without cells"};
    std::vector<int> cells;
    while (int64_t(cells.size()) < count) {
        cells.push_back(AllocateHandle(HandleType::Texture));
        if (cells.back() >= 0) continue;
        for (const int cell : cells) DeleteHandle(cell);
        return NoHandle;
    }
    const auto divide = [=, keyColor = loading.Applied()](const Picture& picture) -> Result<void> {
        const auto sheet = AddTexture([&](int texture) { return SetFile(texture, picture, origin, keyColor); });
        if (!sheet) return sheet.Why();
        const auto divided = Divide(cells, layout, origin.load.mirrored, *sheet);
        DeleteHandle(*sheet);
        return divided;
    };
    const auto loaded = LoadPicture({cells}, origin, loading.Applied(), divide, PrepareForTextures());
    if (!loaded) return loaded.Why();
    return cells;
}
Result<std::vector<int>> LoadSheet(std::string_view path, const SheetLayout& layout, const PictureLoad& load) {
    return LoadCells({path, load}, layout);
}
Result<std::vector<int>> LoadSheet(FileBytes file, const SheetLayout& layout, const PictureLoad& load) {
    return LoadCells({file, load}, layout);
}

static Result<void> Reload(std::span<const int> textures, const Origin& origin, const SheetLayout& layout = {}) {
    const std::vector<int> handles(textures.begin(), textures.end());
    const auto keyColor = loading.Applied();
    const auto write = [=](const ImageView& image) -> Result<void> {
        const Size size = {image.width, image.height};
        const std::vector<Rect> cells = FindCells(size, layout, origin.load.mirrored);
        if (cells.empty() || cells.size() != handles.size()) return NoCells;
        for (size_t i = 0; i < cells.size(); ++i) {
            const Texture* texture = LookupHandle<Texture>(handles[i]);
            if (!texture) return NoTexture;
            if (texture->size != SizeOf(cells[i])) return Fault{"The picture has another size now"};
        }
        const TextureImage* kept = nullptr;  // cells of one image share its source
        for (size_t i = 0; i < cells.size(); ++i) {
            Texture& texture = *LookupHandle<Texture>(handles[i]);
            if (auto written = graphics.backEnd->writePixels(texture, {}, image, cells[i]); !written) return written;
            // The whole image has its pixels from this picture when it lies in it.
            const Rect whole = AreaAt({cells[i].left - int(texture.corner.x), cells[i].top - int(texture.corner.y)},
                                      texture.image->size);
            if (std::exchange(kept, texture.image.get()) != texture.image.get() && Contains(size, whole))
                KeepSource(handles[i], origin, keyColor, {whole.left, whole.top});
        }
        return {};
    };
    return LoadPicture({.handles = handles, .isNew = false}, origin, keyColor, WithImage(write));
}
Result<void> ReloadSheet(std::span<const int> textures, std::string_view path, const SheetLayout& layout,
                         const PictureLoad& load) {
    return Reload(textures, {path, load}, layout);
}
Result<void> ReloadSheet(std::span<const int> textures, FileBytes file, const SheetLayout& layout,
                         const PictureLoad& load) {
    return Reload(textures, {file, load}, layout);
}
Result<void> ReloadTexture(int texture, std::string_view path, const PictureLoad& load) {
    return Reload({&texture, 1}, {path, load});
}
Result<void> ReloadTexture(int texture, FileBytes file, const PictureLoad& load) {
    return Reload({&texture, 1}, {file, load});
}

// Handles.

void ReleaseAllTextures() {
    DeleteHandlesOfType(HandleType::Texture, [](int texture) { return PeekHandle<Texture>(texture)->stays; });
}

int CountTextures() {
    int count = 0;
    ForEachHandle<Texture>([&count](int, Texture&) { ++count; });
    return count;
}

std::optional<Size> GetTextureSize(int texture) {
    if (texture == BackScreen || texture == FrontScreen) return graphics.screen;
    const Texture* data = LookupHandle<Texture>(texture);
    return data && data->image ? std::optional(data->size) : std::nullopt;
}
std::optional<Size> GetTextureImageSize(int texture) {
    const Texture* data = LookupHandle<Texture>(texture);
    return data && data->image ? std::optional(data->image->size) : std::nullopt;
}

void SetLostFlag(int texture, int* lost) {
    Texture* data = LookupHandle<Texture>(texture);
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

Result<void> WriteTexture(int texture, Point at, const ImageView& image, std::optional<Rect> area) {
    Texture* data = LookupHandle<Texture>(texture);
    if (!data) return NoTexture;
    Rect part = area.value_or(image.Bounds());
    if (!CutTransfer(part, {image.width, image.height}, at, data->size)) return {};
    const Settled settled(data);
    auto written = graphics.backEnd->writePixels(*data, at, image, part);
    if (written && SizeOf(part) == data->image->size) KeepPixels(texture, image, {part.left, part.top});
    return Logged(std::move(written));
}

// What pixels are read from; the draw screen has no texture.
struct Source {
    Texture* texture;
    Rect area;
};
static Result<Source> FindSource(int texture, std::optional<Rect> area) {
    const auto size = GetTextureSize(texture);
    if (!size || !graphics.backEnd) return NoTexture;
    const Rect part = area.value_or(WholeOf(*size));
    if (!Contains(*size, part)) return Fault{"The texture has no such part"};
    return Source{LookupHandle<Texture>(texture), part};
}

Result<void> CopyTexture(int source, Rect area, int target, Point at) {
    const auto from = FindSource(source, area);
    if (!from) return from.Why();
    Texture* to = LookupHandle<Texture>(target);
    if (!to) return NoTexture;
    if (!CutTransfer(area, *GetTextureSize(source), at, to->size)) return {};
    const Settled first(from->texture), second(to);
    return Logged(graphics.backEnd->copyPixels(from->texture, area, *to, at));
}

void FillTexture(int texture, Color color, std::optional<Rect> area) {
    Texture* data = LookupHandle<Texture>(texture);
    if (!data) return;
    const Rect part = area.value_or(WholeOf(data->size));
    if (!Contains(data->size, part)) return;
    const Settled settled(data);
    graphics.backEnd->fill(*data, part, color);
}

// The view serves until the next call.
static Result<ImageView> TakePixels(int texture, std::optional<Rect> area) {
    const auto source = FindSource(texture, area);
    if (!source) return source.Why();
    const Settled settled(source->texture);
    return graphics.backEnd->readPixels(source->texture, source->area);
}
std::optional<ImageView> ViewPixels(int texture, std::optional<Rect> area) {
    const auto pixels = TakePixels(texture, area);
    return pixels ? std::optional(*pixels) : std::nullopt;
}
std::optional<Color> GetPixel(int texture, Point at) {
    const auto pixels = TakePixels(texture, AreaAt(at, {1, 1}));
    return pixels ? GetPixel(*pixels, {}) : std::nullopt;
}

Result<Image> ReadTexture(int texture, std::optional<Rect> area) {
    const auto pixels = TakePixels(texture, area);
    if (!pixels) return pixels.Why();
    Image image = CloneImage(*pixels);
    if (!image) return Report(NoMemory);
    return image;
}

static Result<void> Save(const Result<ImageView>& pixels, std::string_view path, const PictureFile& file) {
    if (!pixels) return pixels.Why();
    switch (file.kind) {
        case PictureFile::Bmp: return WriteBMP(path, *pixels);
        case PictureFile::Jpeg: return WriteJPEG(path, *pixels, file.quality);
        case PictureFile::Png: return WritePNG(path, *pixels, file.compression);
        case PictureFile::Dds: return WriteDDS(path, CloneImage(*pixels));
    }
    return {};
}
// With its smaller copies, and all sides of a cube.
static Result<Image> ReadSurfaces(TextureImage& image) {
    const int faces = image.cube ? 6 : 1;
    Image all;
    uint8_t* next = nullptr;
    for (int face = 0; face < faces; ++face)
        for (int level = 0; level < image.levels; ++level) {
            const auto surface = graphics.backEnd->readSurface(image, face, level);
            if (!surface) return surface.Why();
            if (!all) {
                all = MakeImage(surface->width, surface->height, surface->format,
                                GetDataSize(*surface, image.levels) * size_t(faces));
                if (!all) return NoMemory;
                all.mipMapCount = image.levels;
                all.cubeMap = image.cube;
                next = all.pixels;
            }
            const size_t rowBytes = size_t(surface->width) * surface->format.bytesPerPixel;
            for (int y = 0; y < surface->height; ++y, next += level ? rowBytes : size_t(all.pitch))
                std::copy_n(surface->Row(y), rowBytes, next);
        }
    return all;
}

Result<void> SaveTexture(int texture, std::string_view path, const PictureFile& file, std::optional<Rect> area) {
    if (Texture* data = LookupHandle<Texture>(texture); file.kind == PictureFile::Dds && data && data->image) {
        TextureImage& image = *data->image;
        const bool whole = data->size == image.size && area.value_or(WholeOf(image.size)) == WholeOf(image.size);
        if (whole && (image.levels > 1 || image.cube) && graphics.backEnd->readSurface) {
            const Settled settled(data);
            const auto all = ReadSurfaces(image);
            return Logged(all ? WriteDDS(path, *all) : all.Why(), path);
        }
    }
    return Logged(Save(TakePixels(texture, area), path, file), path);
}

// Images behind handles.

struct ImageRecord {
    static constexpr HandleType Type = HandleType::Image;
    Image image;
};

void StartImages() { StartHandles<ImageRecord>(8192, "Image"); }

Result<int> MakeImageHandle(Size size) {
    Image image = MakeImage(size.width, size.height, XRGB32);
    if (!image) return Report(NoMemory);
    const int handle = AllocateHandle(HandleType::Image);
    if (handle < 0) return Fault{"There are too many images in memory"};
    LookupHandle<ImageRecord>(handle)->image = std::move(image);
    return handle;
}
Result<void> CaptureToImage(int image, Rect area) {
    ImageRecord* data = LookupHandle<ImageRecord>(image);
    if (!data) return NoTexture;
    const auto pixels = TakePixels(graphics.settings.screen, area);
    if (!pixels) return pixels.Why();
    if (!Contains({data->image.width, data->image.height}, pixels->Bounds()))
        return Fault{"The image in memory is smaller than the area"};
    CopyImage(*pixels, data->image);
    return {};
}
Result<int> MakeTextureOfImage(int image) {
    const ImageRecord* data = LookupHandle<ImageRecord>(image);
    return data ? MakeTexture(data->image) : NoTexture;
}
void ReleaseAllImages() { DeleteHandlesOfType(HandleType::Image); }

}  // namespace library
