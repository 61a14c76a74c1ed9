#include "library/graphics/textures.h"

#include <algorithm>
#include <bit>

#include "library/core/limits.h"
#include "library/graphics/texture_making.h"
#include "library/image/convert.h"
#include "library/window/window.h"

namespace library {

TextureImage::~TextureImage() {
    if (movie >= 0) DeleteHandle(movie);
    if (graphics.backEnd) graphics.backEnd->releasePixels(*this);
}

Texture::~Texture() {
    if (graphics.target == this) SetRenderTarget(FrontScreen);
    if (lostFlag) *lostFlag = 1;
}

Result<void> SetImage(int texture, std::shared_ptr<TextureImage> image) {
    WaitWhileInactive();
    const auto [width, height] = image->size;
    if (!graphics.backEnd) return NotRunning;
    const int maxLevels = int(std::bit_width(unsigned(std::max({width, height, 1}))));
    image->levels = image->levels > 0 ? std::min(image->levels, maxLevels) : maxLevels;
    if (width <= 0 || height <= 0 || std::max(width, height) > limits::ImageSide ||
        int64_t{width} * height > limits::ImagePixels)
        return Error{FormatText("Invalid texture size: %d x %d", width, height)};
    if (auto made = graphics.backEnd->makePixels(*image); !made) return made;
    Texture* data = LookupHandle<Texture>(texture);
    if (!data) return NoTexture;
    data->size = image->size;
    data->image = std::move(image);
    return {};
}

Result<void> WriteWhole(const std::shared_ptr<TextureImage>& image, const Image& source, Point offset) {
    const bool hasGpuData = source.format.blockType || source.mipMapCount > 1 || source.cubeMap;
    image->nextWriteHasAllLevels =
        hasGpuData && std::max(source.mipMapCount, 1) == image->levels && source.cubeMap == image->cube;
    Texture whole = {.image = image, .size = image->size};
    return graphics.backEnd->writePixels(whole, {}, source, AreaAt(offset, image->size));
}

Result<int> AddTexture(std::shared_ptr<TextureImage> image, bool persistent) {
    return AddTexture([&](int texture) {
        LookupHandle<Texture>(texture)->persistent = persistent;
        return SetImage(texture, std::move(image));
    });
}

std::shared_ptr<TextureImage> NewImage(const TextureOptions& options) {
    auto image = std::make_shared<TextureImage>();
    image->renderTarget = options.renderTarget || options.cube;
    image->cube = options.cube;
    image->dynamic = options.dynamic;
    image->writeOnce = options.writeOnce;
    image->samples = options.renderTarget && !options.cube ? options.samples : 1;
    image->levels = options.levels;
    return image;
}

Result<int> MakeTexture(Size size, const TextureOptions& options) {
    if (options.cube && (!graphics.backEnd || !graphics.backEnd->renderMesh || size.width != size.height))
        return Report({"A cube map requires square faces and an OpenGL renderer"});
    auto image = NewImage(options);
    image->size = size;
    image->format = options.format;
    return Logged(AddTexture(std::move(image), options.persistent));
}

const ImageView& ApplyKeyColor(const ImageView& image, Image& keyed, std::optional<Color> keyColor, int levels) {
    if (!keyColor || image.format.HasAlpha() || image.format.channelBits > 8) return image;
    const auto convert = [key = ToARGB(*keyColor) & 0xFFFFFF](const ImageView& from, ImageView to) {
        return ConvertPixels(
            {.source = from, .target = to, .area = from.Bounds(), .keyToAlpha = true, .keyColor = key});
    };
    // The mipmaps follow the image without padding, so they can be converted as one long row.
    const int mipmapPixels =
        levels > 1 ? int((GetDataSize(image, levels) - GetDataSize(image)) / image.format.bytesPerPixel) : 0;
    const auto mipmapsOf = [mipmapPixels](const ImageView& first) {
        return ImageView{first.format, mipmapPixels, 1, mipmapPixels * first.format.bytesPerPixel,
                         first.Row(first.height)};
    };
    keyed = MakeImage(image.width, image.height, ARGB32, size_t(mipmapPixels) * 4);
    if (!keyed || !convert(image, keyed)) return image;
    if (mipmapPixels && convert(mipmapsOf(image), mipmapsOf(keyed))) keyed.mipMapCount = levels;
    return keyed;
}

Image ExtractChannel(const ImageView& image, int channel) {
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

// Returns the texture format that preserves as much of the pixels' precision as a GPU can.
static TextureFormat FindFormat(const ColorFormat& format) {
    using enum TextureFormat;
    if (format.channelBits <= 8) return FindColorFormat(format.HasAlpha());
    constexpr TextureFormat formats[][3] = {{R16, RG16, RGBA16}, {R16F, RG16F, RGBA16F}, {R32F, RG32F, RGBA32F}};
    return formats[!format.floatChannels ? 0 : format.channelBits / 16][std::min<int>(format.channelCount, 3) - 1];
}
Result<void> SetImageFor(int texture, const ImageView& pixels, const std::shared_ptr<TextureImage>& image) {
    image->size = {pixels.width, pixels.height};
    image->format = image->wipe ? TextureFormat::R8 : FindFormat(pixels.format);
    const auto made = SetImage(texture, image);
    if (made || pixels.format.channelBits <= 8) return made;
    // Some GPUs have no high-precision formats.
    image->format = FindColorFormat(pixels.format.HasAlpha());
    return SetImage(texture, image);
}
Result<void> SetPixels(int texture, const ImageView& pixels, const std::shared_ptr<TextureImage>& image) {
    if (auto made = SetImageFor(texture, pixels, image); !made) return made;
    return graphics.backEnd->writePixels(*LookupHandle<Texture>(texture), {}, pixels, pixels.Bounds());
}
Result<int> MakeTemporaryTexture(const ImageView& image) {
    Image keyed;
    const ImageView& pixels = ApplyKeyColor(image, keyed, loadSettings.ActiveKeyColor());
    return Logged(AddTexture([&](int texture) { return SetPixels(texture, pixels, NewImage({})); }));
}

static Image WithAlpha(const ImageView& image, const ImageView& alpha) {
    Image both = MakeImage(image.width, image.height, ARGB32);
    const Image values = ExtractChannel(alpha, 2);
    if (!both || !values || !CopyImage(image, both)) return {};
    for (int y = 0; y < both.height; ++y)
        for (int x = 0; x < both.width; ++x) both.Row(y)[x * 4 + 3] = values.Row(y)[x];
    return both;
}
void KeepPixels(int texture, const ImageView& pixels, Point offset) {
    if (LookupHandle<Texture>(texture)->image->dynamic || !AreSourcesKept()) return;
    KeepSource(
        texture, [copy = std::make_shared<const Image>(CloneImage(pixels))] { return CloneImage(*copy); }, offset);
}
Result<int> MakeTexture(const ImageView& image, const TextureOptions& options, const ImageView* alpha) {
    if (alpha && (alpha->width != image.width || alpha->height != image.height))
        return Report({"The alpha image is not the same size as the image"});
    Image converted;
    if (alpha && !(converted = WithAlpha(image, *alpha))) return Report(NoMemory);
    const ImageView& pixels = alpha                  ? converted
                              : options.renderTarget ? image
                                                     : ApplyKeyColor(image, converted, loadSettings.ActiveKeyColor());
    return Logged(AddTexture([&](int texture) {
        LookupHandle<Texture>(texture)->persistent = options.persistent;
        auto filled = SetPixels(texture, pixels, NewImage(options));
        if (filled) KeepPixels(texture, pixels);
        return filled;
    }));
}

Result<void> SetPart(int target, int texture, RectF part) {
    const Texture* from = LookupHandle<Texture>(texture);
    if (!from) return NoTexture;
    // Returns the number of whole pixels available from `start`, or 0 for NaN.
    const auto clipLength = [](float start, float end, int available) {
        constexpr float Tolerance = 1 / 64.f;  // tolerance for rounding errors in fractional coordinates
        const float length = std::min(end, float(available)) - start + Tolerance;
        return start >= 0 && length >= 1 ? int(length) : 0;
    };
    const Size size = {clipLength(part.left, part.right, from->size.width),
                       clipLength(part.top, part.bottom, from->size.height)};
    if (!size.width || !size.height) return Error{"The area is empty or outside the texture"};
    Texture& data = *LookupHandle<Texture>(target);
    data.image = from->image;
    data.persistent = from->persistent;
    data.size = size;
    data.offset = {from->offset.x + part.left, from->offset.y + part.top};
    return {};
}
Result<int> MakePart(int texture, RectF part) {
    return AddTexture([&](int target) { return SetPart(target, texture, part); });
}

void ReleaseAllTextures() {
    DeleteHandlesOfType(HandleType::Texture, [](int texture) { return PeekHandle<Texture>(texture)->persistent; });
    DeleteHandlesOfType(HandleType::ShadowMap);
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
    data->lostFlag = lost;
    if (lost) *lost = 0;
}

}  // namespace library
