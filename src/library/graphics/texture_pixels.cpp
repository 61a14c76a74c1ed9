// Reading, writing and saving the pixels of textures. Also implements image handles.
#include <algorithm>

#include "library/graphics/texture_making.h"
#include "library/image/image_file.h"

namespace library {

static Rect WholeOf(Size size) { return AreaAt({}, size); }

// Clips a copy to both its source and its target. Returns false if nothing remains.
static bool ClipTransfer(Rect& area, Size source, Point& position, Size target) {
    const int64_t x = int64_t{area.left} - position.x, y = int64_t{area.top} - position.y;  // target origin in source
    area = {ClampToInt(std::max<int64_t>({area.left, 0, x})), ClampToInt(std::max<int64_t>({area.top, 0, y})),
            ClampToInt(std::min<int64_t>({area.right, source.width, x + target.width})),
            ClampToInt(std::min<int64_t>({area.bottom, source.height, y + target.height}))};
    if (area.IsEmpty()) return false;
    position = {int(area.left - x), int(area.top - y)};
    return true;
}

Result<void> WriteTexture(int texture, Point at, const ImageView& image, std::optional<Rect> area) {
    Texture* data = LookupForWriting(texture);
    if (!data) return NoTexture;
    Rect part = area.value_or(image.Bounds());
    if (!ClipTransfer(part, {image.width, image.height}, at, data->size)) return {};
    const ScopedResolve resolved(data);
    auto written = graphics.backEnd->writePixels(*data, at, image, part);
    if (written && SizeOf(part) == data->image->size) KeepPixels(texture, image, {part.left, part.top});
    return Logged(std::move(written));
}

// An area to read pixels from. `texture` is null for the screen.
struct Source {
    Texture* texture;
    Rect area;
    int face = 0, level = 0;
};
static Result<Source> FindSource(int texture, std::optional<Rect> area) {
    auto size = GetTextureSize(texture);
    if (!size || !graphics.backEnd) return NoTexture;
    Source source = {LookupForReading(texture), {}};
    if (source.texture && source.texture == graphics.target && graphics.backEnd->readSurface)
        source.face = graphics.settings.face, source.level = graphics.settings.level, size = graphics.targetSize;
    source.area = area.value_or(WholeOf(*size));
    if (!Contains(*size, source.area)) return Error{"The area is empty or outside the texture"};
    return source;
}
// The returned view is valid until the next call.
static Result<ImageView> Read(const Source& source) {
    if (!source.face && !source.level) return graphics.backEnd->readPixels(source.texture, source.area);
    const auto surface = graphics.backEnd->readSurface(*source.texture->image, source.face, source.level);
    if (!surface) return surface;
    return (source.level ? *surface : surface->Part(source.texture->AreaInImage())).Part(source.area);
}

Result<void> CopyTexture(int source, Rect area, int target, Point at) {
    const auto from = FindSource(source, area);
    if (!from) return from.GetError();
    Texture* to = LookupForWriting(target);
    if (!to) return NoTexture;
    if (!ClipTransfer(area, *GetTextureSize(source), at, to->size)) return {};
    const ScopedResolve first(from->texture), second(to);
    // Conversions to or from one- and two-channel formats run on the CPU, so that they match image conversions.
    const TextureFormat format = from->texture ? from->texture->image->format : TextureFormat::XRGB8;
    const bool alike = format == to->image->format || (HasColors(format) && HasColors(to->image->format));
    if (alike && !from->face && !from->level) return Logged(graphics.backEnd->copyPixels(from->texture, area, *to, at));
    const auto pixels = Read({from->texture, area, from->face, from->level});
    return Logged(pixels ? graphics.backEnd->writePixels(*to, at, *pixels, pixels->Bounds()) : pixels.GetError());
}

void FillTexture(int texture, Color color, std::optional<Rect> area) {
    Texture* data = LookupForWriting(texture);
    if (!data) return;
    const Rect part = area.value_or(WholeOf(data->size));
    if (!Contains(data->size, part)) return;
    const ScopedResolve resolved(data);
    graphics.backEnd->fill(*data, part, color);
}

static Result<ImageView> GetPixels(int texture, std::optional<Rect> area) {
    const auto source = FindSource(texture, area);
    if (!source) return source.GetError();
    const ScopedResolve resolved(source->texture);
    return Read(*source);
}
std::optional<ImageView> ViewPixels(int texture, std::optional<Rect> area) {
    const auto pixels = GetPixels(texture, area);
    return pixels ? std::optional(*pixels) : std::nullopt;
}
std::optional<Color> GetPixel(int texture, Point at) {
    const auto pixels = GetPixels(texture, AreaAt(at, {1, 1}));
    return pixels ? GetPixel(*pixels, {}) : std::nullopt;
}

Result<Image> ReadTexture(int texture, std::optional<Rect> area) {
    const auto pixels = GetPixels(texture, area);
    if (!pixels) return pixels.GetError();
    Image image = CloneImage(*pixels);
    if (!image) return Report(NoMemory);
    return image;
}

static Result<void> Save(const Result<ImageView>& pixels, std::string_view path, const ImageEncoding& file) {
    if (!pixels) return pixels.GetError();
    switch (file.kind) {
        case ImageEncoding::Bmp: return WriteBMP(path, *pixels);
        case ImageEncoding::Jpeg: return WriteJPEG(path, *pixels, file.quality);
        case ImageEncoding::Png: return WritePNG(path, *pixels, file.compression);
        case ImageEncoding::Dds: return WriteDDS(path, CloneImage(*pixels));
    }
    return {};
}
// Reads all mipmap levels and cube map faces.
static Result<Image> ReadSurfaces(TextureImage& image) {
    const int faces = image.cube ? 6 : 1;
    Image all;
    uint8_t* next = nullptr;
    for (int face = 0; face < faces; ++face)
        for (int level = 0; level < image.levels; ++level) {
            const auto surface = graphics.backEnd->readSurface(image, face, level);
            if (!surface) return surface.GetError();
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

Result<void> SaveTexture(int texture, std::string_view path, const ImageEncoding& file, std::optional<Rect> area) {
    if (Texture* data = LookupHandle<Texture>(texture); file.kind == ImageEncoding::Dds && data && data->image) {
        TextureImage& image = *data->image;
        const bool whole = data->size == image.size && area.value_or(WholeOf(image.size)) == WholeOf(image.size);
        if (whole && (image.levels > 1 || image.cube) && graphics.backEnd->readSurface) {
            const ScopedResolve resolved(data);
            const auto all = ReadSurfaces(image);
            return Logged(all ? WriteDDS(path, *all) : all.GetError(), path);
        }
    }
    return Logged(Save(GetPixels(texture, area), path, file), path);
}

// ---- Image handles ----

struct ImageRecord {
    static constexpr HandleType Type = HandleType::Image;
    Image image;
};

static const Error NoImage = {"The image does not exist"};

void StartImages() { StartHandles<ImageRecord>(8192, "Image"); }

Result<int> MakeImageHandle(Size size) {
    Image image = MakeImage(size.width, size.height, XRGB32);
    if (!image) return Report(NoMemory);
    const int handle = AllocateHandle(HandleType::Image);
    if (handle < 0) return GetHandleError(HandleType::Image);
    LookupHandle<ImageRecord>(handle)->image = std::move(image);
    return handle;
}
Result<void> CaptureToImage(int image, Rect area) {
    ImageRecord* data = LookupHandle<ImageRecord>(image);
    if (!data) return NoImage;
    const auto pixels = GetPixels(graphics.settings.screen, area);
    if (!pixels) return pixels.GetError();
    if (!Contains({data->image.width, data->image.height}, pixels->Bounds()))
        return Error{"The image is smaller than the area to capture"};
    CopyImage(*pixels, data->image);
    return {};
}
Result<int> MakeTextureOfImage(int image) {
    const ImageRecord* data = LookupHandle<ImageRecord>(image);
    return data ? MakeTexture(data->image) : NoImage;
}
void ReleaseAllImages() { DeleteHandlesOfType(HandleType::Image); }

}  // namespace library
