#include "library/graphics/hardware/device_images.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>
#include <vector>

#include "library/core/log.h"
#include "library/core/shelf_packer.h"
#include "library/graphics/hardware/command_queue.h"

namespace library::hardware {

constexpr int AtlasSide = 2048;
// Limits for placing an image in an atlas: its longer side is at most MaxLongSide and its shorter side is less than
// ShortSideLimit. Tilesets are long and narrow, and should be in the same atlas as the autotiles drawn with them.
constexpr int MaxLongSide = 1982, ShortSideLimit = 513;
// The side length of a piece. It is a multiple of every tile size, and small enough for the piece to fit in an atlas
// together with its neighbours' edge pixels.
constexpr int PieceSide = 1920;
// The first slot of every atlas holds a white pixel and its border.
constexpr Size WhiteSlotSize = {3, 3};

struct Atlas {
    std::shared_ptr<gpu::Texture> texture;
    ShelfPacker packer{{AtlasSide, AtlasSide}};
};
static std::vector<std::shared_ptr<Atlas>> atlases;

// Returns the first format that the GPU supports from a list of fallbacks, which are wider formats where possible.
static gpu::Format GetTextureFormat(const TextureImage& image) {
    using enum gpu::Format;
    static constexpr std::array<gpu::Format, 4> formats[] = {
        {BGRA8},
        {BGRX8},
        {B5G6R5, BGRX8},
        {gpu::Format::R8, BGRX8},
        {gpu::Format::RG8},
        {R16, RG16, RGBA16},
        {RG16, RGBA16},
        {RGBA16},
        {R16F, RG16F, RGBA16F, RGBA32F},
        {RG16F, RGBA16F, RGBA32F},
        {RGBA16F, RGBA32F},
        {R32F, RG32F, RGBA32F, RGBA16F},
        {RG32F, RGBA32F, RGBA16F},
        {RGBA32F, RGBA16F},
    };
    const unsigned wanted = image.renderTarget ? gpu::Sampled | gpu::Target : gpu::Sampled;
    const auto& choice = formats[size_t(image.format)];
    const auto found = std::ranges::find_if(choice, [wanted](gpu::Format format) {
        return format != None && (GetDevice()->FormatSupport(format) & wanted) == wanted;
    });
    return found == choice.end() ? choice[0] : *found;
}
const ColorFormat& GetPixelFormat(const TextureImage& image) { return GetPixelFormat(GetTextureFormat(image)); }
const ColorFormat& GetPixelFormat(gpu::Format format) {
    struct Row {
        gpu::Format texture;
        ColorFormat pixels;
    };
    using enum gpu::Format;
    static constexpr Row rows[] = {
        {BGRA8, ARGB32},
        {BGRX8, XRGB32},
        {B5G6R5, R5G6B5},
        {gpu::Format::R8, library::R8},
        {gpu::Format::RG8, library::RG8},
        {R16, SetupChannelFormat(1, 16)},
        {RG16, SetupChannelFormat(2, 16)},
        {RGBA16, SetupChannelFormat(4, 16)},
        {R16F, SetupChannelFormat(1, 16, true)},
        {RG16F, SetupChannelFormat(2, 16, true)},
        {RGBA16F, SetupChannelFormat(4, 16, true)},
        {R32F, SetupChannelFormat(1, 32, true)},
        {RG32F, SetupChannelFormat(2, 32, true)},
        {RGBA32F, SetupChannelFormat(4, 32, true)},
    };
    return std::ranges::find(rows, format, &Row::texture)->pixels;
}

// Creates a texture with undefined contents.
static std::shared_ptr<gpu::Texture> MakeUnfilledTexture(Size size, gpu::Format format, bool cube, int levels) {
    gpu::Device& device = *GetDevice();
    const unsigned usage = gpu::Sampled | (device.FormatSupport(format) & gpu::Target);
    auto texture = device.CreateTexture(
        {.width = size.width, .height = size.height, .levels = levels, .cube = cube, .format = format, .usage = usage});
    if (!texture) {
        LogFormat("Cannot create a texture of %d x %d pixels: %s", size.width, size.height, device.messages);
        return nullptr;
    }
    BeforeTextureChange();
    InvalidateMipmaps(texture.get());
    return texture;
}

std::shared_ptr<gpu::Texture> MakeDeviceTexture(Size size, gpu::Format format, bool cube, int levels) {
    gpu::Device& device = *GetDevice();
    auto texture = MakeUnfilledTexture(size, format, cube, levels);
    if (!texture) return nullptr;
    if (CanBeDrawnOn(*texture)) {
        for (int face = 0; face < (cube ? 6 : 1); ++face) device.Clear({texture.get(), face}, {});
    } else {
        const int pitch = size.width * gpu::BytesPerPixel(format);
        const std::vector<std::byte> zeros(size_t(pitch) * size_t(size.height));
        device.Upload({texture.get()}, {0, 0, size.width, size.height}, zeros.data(), pitch);
    }
    return texture;
}

static std::shared_ptr<Atlas> MakeAtlas() {
    auto atlas = std::make_shared<Atlas>();
    atlas->texture = MakeDeviceTexture({AtlasSide, AtlasSide}, gpu::Format::BGRA8);
    if (!atlas->texture) return nullptr;
    atlas->packer.Allocate(WhiteSlotSize);
    std::array<uint32_t, WhiteSlotSize.width * WhiteSlotSize.height> pixels;
    pixels.fill(0xFFFFFFFF);
    GetDevice()->Upload({atlas->texture.get()}, {0, 0, WhiteSlotSize.width, WhiteSlotSize.height}, pixels.data(),
                        WhiteSlotSize.width * 4);
    return atlas;
}

FlatTexture GetFlatTexture(const gpu::Texture* wanted) {
    if (atlases.empty()) {
        auto atlas = MakeAtlas();
        if (!atlas) return {};
        atlases.push_back(std::move(atlas));
    }
    const auto found = std::ranges::find(atlases, wanted, [](const auto& atlas) { return atlas->texture.get(); });
    const auto& atlas = found == atlases.end() ? atlases.front() : *found;
    return {atlas->texture.get(), {1.5f / AtlasSide, 1.5f / AtlasSide}};
}

void ReleaseAtlases() { atlases.clear(); }

static void SetLocation(DeviceImage& onDevice, std::shared_ptr<gpu::Texture> texture, Point position) {
    onDevice.texture = std::move(texture);
    onDevice.left = float(position.x), onDevice.top = float(position.y);
    onDevice.texelWidth = 1.f / onDevice.texture->desc.width,
    onDevice.texelHeight = 1.f / onDevice.texture->desc.height;
}

static Size WithBorder(Size size) { return {size.width + 2, size.height + 2}; }

static bool MoveIntoAtlas(DeviceImage& onDevice) {
    const auto placeIn = [&](const std::shared_ptr<Atlas>& atlas) {
        const auto position = atlas->packer.Allocate(WithBorder(onDevice.size));
        if (!position) return false;
        SetLocation(onDevice, atlas->texture, {position->x + 1, position->y + 1});
        onDevice.atlas = atlas;
        return true;
    };
    if (std::ranges::any_of(atlases, placeIn)) return true;
    auto atlas = MakeAtlas();
    if (!atlas) return false;
    atlases.push_back(std::move(atlas));
    return placeIn(atlases.back());
}

static void LeaveAtlas(DeviceImage& onDevice) {
    if (onDevice.atlas)
        onDevice.atlas->packer.Release({int(onDevice.left) - 1, int(onDevice.top) - 1}, WithBorder(onDevice.size));
    onDevice.atlas = nullptr;
}

DeviceImage::~DeviceImage() { LeaveAtlas(*this); }

static int sideLimit = std::numeric_limits<int>::max();
void LimitTextures(int side) { sideLimit = side; }

static Result<void> MakePieces(TextureImage& image, int side) {
    const auto [width, height] = image.size;
    for (int top = 0; top < height; top += side)
        for (int left = 0; left < width; left += side) {
            const Rect area = {left, top, std::min(left + side, width), std::min(top + side, height)};
            const Rect stored = {std::max(left - 1, 0), std::max(top - 1, 0), std::min(area.right + 1, width),
                                 std::min(area.bottom + 1, height)};
            auto piece = std::make_shared<TextureImage>();
            piece->size = SizeOf(stored);
            piece->format = image.format;
            piece->dynamic = image.dynamic;
            piece->wipe = image.wipe;
            if (const auto made = MakePixels(*piece); !made) return made;
            image.onDevice->pieces.push_back({area, stored, std::move(piece)});
        }
    return {};
}

static const Error NoMemory = {"Not enough GPU memory for the image"};

Result<void> MakePixels(TextureImage& image) {
    if (!(GetDevice()->FormatSupport(GetTextureFormat(image)) & gpu::Sampled))
        return Error{"The GPU does not support this texture format"};
    const int largest = GetDevice()->MaxTextureSize(), side = std::max(image.size.width, image.size.height);
    image.onDevice = std::make_shared<DeviceImage>();
    image.onDevice->size = image.size;
    if (image.renderTarget) {
        if (side > largest) return Error{FormatText("A render target can be at most %d pixels wide or high", largest)};
        gpu::Texture* texture = GetDedicatedTexture(image);
        if (!texture) return NoMemory;
        if (!CanBeDrawnOn(*texture)) return Error{"The GPU can't render to this texture format"};
        for (int face = 0; face < (image.cube ? 6 : 1); ++face)  // the caller may render to part of any level
            for (int level = 1; level < image.levels; ++level) GetDevice()->Clear({texture, face, level}, {});
        gpu::TextureDesc desc = texture->desc;
        desc.samples = std::min(image.samples, GetDevice()->MaxSamples(desc.format));
        desc.usage = gpu::Target;
        if (desc.samples > 1) image.onDevice->multisampled = GetDevice()->CreateTexture(desc);
        return {};
    }
    const int limit = std::min(largest, sideLimit);
    return side > limit ? MakePieces(image, std::min(PieceSide, limit - 2)) : Result<void>();
}

void ReleasePixels(TextureImage& image) {
    if (!image.onDevice) return;
    image.onDevice->pieces.clear();  // calls ReleasePixels for each piece
    KeepUntilDrawn(std::move(image.onDevice), image.size);
    image.onDevice = nullptr;
}

static gpu::Format FindBlockFormat(const ColorFormat& format) {
    using enum gpu::Format;
    // Formats with premultiplied alpha have to be decompressed.
    constexpr gpu::Format formats[] = {None, BC1, None, BC2, None, BC3, BC7, BC7};
    const gpu::Format found = formats[format.blockType];
    return found != None && GetDevice()->FormatSupport(found) & gpu::Sampled ? found : None;
}
static bool Decompress(TextureImage& image) {
    DeviceImage& onDevice = *image.onDevice;
    const auto pixels = MakeDeviceTexture(image.size, GetTextureFormat(image), false, image.levels);
    gpu::Program* program = pixels ? FindProgram("draw") : nullptr;
    if (!program) return false;
    for (int level = 0; level < image.levels; ++level) {  // a smooth draw samples the mipmap level of the same size
        BeginQuads({pixels.get(), 0, level},
                   {.program = program, .texture = onDevice.texture.get(), .smooth = level > 0}, true);
        AddAxisAligned(AreaAt({}, image.SizeOfLevel(level)), {0, 0, 1, 1}, 0xFFFFFFFF);
    }
    Flush();
    SetLocation(onDevice, pixels, {});
    return true;
}

gpu::Texture* GetDedicatedTexture(TextureImage& image) {
    if (IsInPieces(image)) return nullptr;
    DeviceImage& onDevice = *image.onDevice;
    if (IsCompressed(onDevice) && !Decompress(image)) return nullptr;
    if (onDevice.texture && !onDevice.atlas) return onDevice.texture.get();
    auto dedicated = MakeDeviceTexture(image.size, GetTextureFormat(image), image.cube, image.levels);
    if (!dedicated) return nullptr;
    if (onDevice.atlas) {
        BeforeTextureChange(onDevice.texture.get());
        const int left = int(onDevice.left), top = int(onDevice.top), width = image.size.width,
                  height = image.size.height;
        GetDevice()->Copy({onDevice.texture.get()}, {left, top, left + width, top + height}, {dedicated.get()},
                          {0, 0, width, height});
        LeaveAtlas(onDevice);
    }
    SetLocation(onDevice, std::move(dedicated), {});
    return onDevice.texture.get();
}

// Returns a copy of the area with a one-pixel border that repeats the edge pixels.
static Image CopyWithBorder(const ImageView& image, Rect area, const ColorFormat& format) {
    const Size size = WithBorder({area.Width(), area.Height()});
    Image result = MakeImage(size.width, size.height, format);
    if (!result || !CopyArea(image, area, result, {1, 1})) return {};
    const uint32_t opaque = format.HasAlpha() ? 0 : 0xFF000000;  // atlases have an alpha channel
    for (int y = 1; y <= area.Height(); ++y) {
        uint32_t* row = result.Row<uint32_t>(y);
        for (int x = 1; x <= area.Width(); ++x) row[x] |= opaque;
        row[0] = row[1], row[size.width - 1] = row[size.width - 2];
    }
    std::memcpy(result.Row(0), result.Row(1), size.width * 4);
    std::memcpy(result.Row(size.height - 1), result.Row(size.height - 2), size.width * 4);
    return result;
}

// Writes to `destination` in an image that is in an atlas, and to the border where `destination` touches the image's
// edge.
static Result<void> WriteToAtlas(const ImageView& image, Rect area, const TextureImage& target, Rect destination,
                                 bool fresh) {
    const DeviceImage& onDevice = *target.onDevice;
    const Image pixels = CopyWithBorder(image, area, GetPixelFormat(target));
    if (!pixels) return NoMemory;
    // A `writeOnce` image is written only in areas that no draw has used yet, so there is no need to flush.
    BeforeTextureChange(fresh || target.writeOnce ? nullptr : onDevice.texture.get());
    const Size size = target.size;
    const int left = int(onDevice.left), top = int(onDevice.top);
    if (fresh && SizeOf(destination) != size) {
        const Rect all = {left - 1, top - 1, left + size.width + 1, top + size.height + 1};
        GetDevice()->Clear({onDevice.texture.get()}, {}, &all);
    }
    const Rect part = {destination.left ? 1 : 0, destination.top ? 1 : 0,
                       pixels.width - (destination.right < size.width),
                       pixels.height - (destination.bottom < size.height)};
    GetDevice()->Upload({onDevice.texture.get()}, Moved(part, left + destination.left - 1, top + destination.top - 1),
                        pixels.At(part.left, part.top), pixels.pitch);
    return {};
}

// Returns whether the image may be stored in an atlas, given that `destination` is the area being written.
static bool MayUseAtlas(const TextureImage& image, const Rect& destination) {
    const auto [width, height] = image.size;
    const bool whole = destination == AreaAt({}, image.size), small = std::min(width, height) < ShortSideLimit;
    const bool color = image.format <= TextureFormat::XRGB8;
    return (image.writeOnce || (whole && small)) && color && !image.dynamic && !image.renderTarget && !image.wipe &&
           image.levels == 1 && std::max(width, height) <= MaxLongSide;
}

// Uploads a whole image with the mipmaps and cube map faces from its file, keeping any block compression. Returns false
// if the GPU can't accept the image in this form.
static bool WriteLevels(const ImageView& image, TextureImage& target) {
    const bool blocks = image.format.blockType && !target.cube;
    const gpu::Format format = blocks ? FindBlockFormat(image.format) : GetTextureFormat(target);
    if (format == gpu::Format::None) return false;
    auto texture =
        GetDevice()->CreateTexture({.width = image.width,
                                    .height = image.height,
                                    .levels = target.levels,
                                    .cube = target.cube,
                                    .format = format,
                                    .usage = gpu::Sampled | (GetDevice()->FormatSupport(format) & gpu::Target)});
    if (!texture) return false;
    BeforeTextureChange();
    ImageView level = image;
    for (int face = 0; face < (target.cube ? 6 : 1); ++face) {
        level.width = image.width, level.height = image.height, level.pitch = image.pitch;
        for (int i = 0; i < target.levels; ++i) {
            Image converted;
            if (!blocks) {
                converted = MakeImage(level.width, level.height, GetPixelFormat(target));
                if (!converted || !CopyImage(level, converted)) return false;
            }
            const int blockRow = (level.width + 3) / 4 * (image.format.blockType == 1 ? 8 : 16);
            GetDevice()->Upload({texture.get(), face, i}, level.Bounds(), blocks ? level.pixels : converted.pixels,
                                blocks ? blockRow : converted.pitch);
            level.pixels += GetDataSize(level);
            level.width = std::max(level.width / 2, 1), level.height = std::max(level.height / 2, 1);
            level.pitch = blocks ? 0 : level.width * level.format.bytesPerPixel;
        }
    }
    MarkMipmapsValid(texture.get());  // a destroyed texture may have had the same address
    SetLocation(*target.onDevice, std::move(texture), {});
    return true;
}

static Result<void> Write(const ImageView& image, Rect area, TextureImage& target, Point position) {
    DeviceImage& onDevice = *target.onDevice;
    const Rect destination = AreaAt(position, SizeOf(area));
    for (const Piece& piece : onDevice.pieces) {
        Rect part = destination;
        ClipRectToRect(part, piece.stored);
        if (part.IsEmpty()) continue;
        const int x = area.left - destination.left, y = area.top - destination.top;
        const auto written = Write(image, {part.left + x, part.top + y, part.right + x, part.bottom + y}, *piece.image,
                                   {part.left - piece.stored.left, part.top - piece.stored.top});
        if (!written) return written;
    }
    if (!onDevice.pieces.empty()) return {};

    const bool fresh = !onDevice.texture;  // if so, no queued draw can refer to it yet
    if (fresh && std::exchange(target.nextWriteHasAllLevels, false) && destination == AreaAt({}, target.size) &&
        area == image.Bounds() && WriteLevels(image, target))
        return {};
    if (MayUseAtlas(target, destination) && (onDevice.atlas || (fresh && MoveIntoAtlas(onDevice))))
        return WriteToAtlas(image, area, target, destination, fresh);

    const ColorFormat& format = GetPixelFormat(target);
    Image converted;
    ImageView pixels = image.Part(area);
    if (!image.format.SameLayout(format) || image.pitch <= 0) {  // the GPU needs top-down rows
        converted = MakeImage(area.Width(), area.Height(), format);
        if (!converted || !CopyArea(image, area, converted, {})) return NoMemory;
        pixels = converted;
    }
    if (fresh && destination == AreaAt({}, target.size) && !target.cube) {
        auto dedicated = MakeUnfilledTexture(target.size, GetTextureFormat(target), false, target.levels);
        if (!dedicated) return NoMemory;
        SetLocation(onDevice, std::move(dedicated), {});
    } else if (!GetDedicatedTexture(target)) {
        return NoMemory;
    }
    BeforeTextureChange(onDevice.texture.get());
    GetDevice()->Upload({onDevice.texture.get()}, destination, pixels.pixels, pixels.pitch);
    InvalidateMipmaps(onDevice.texture.get());
    return {};
}

Result<void> WritePixels(Texture& texture, Point at, const ImageView& image, Rect area) {
    const Rect imageArea = texture.AreaInImage();
    return Write(image, area, *texture.image, {at.x + imageArea.left, at.y + imageArea.top});
}

void FillImage(TextureImage& image, Rect area, Color color) {
    DeviceImage& onDevice = *image.onDevice;
    for (const Piece& piece : onDevice.pieces) {
        Rect part = area;
        ClipRectToRect(part, piece.stored);
        if (!part.IsEmpty()) FillImage(*piece.image, Moved(part, -piece.stored.left, -piece.stored.top), color);
    }
    if (!onDevice.pieces.empty()) return;
    const bool whole = area == AreaAt({}, image.size);
    if (IsCompressed(onDevice) && !GetDedicatedTexture(image)) return;
    if (!onDevice.texture && !(whole && MayUseAtlas(image, area) && MoveIntoAtlas(onDevice)) &&
        !GetDedicatedTexture(image))
        return;
    if (!CanBeDrawnOn(*onDevice.texture)) {  // it can't be cleared either, so upload the colour
        Image pixels = MakeImage(area.Width(), area.Height(), ARGB32);
        if (!pixels) return;
        library::FillImage(pixels, color);
        return (void)Write(pixels, pixels.Bounds(), image, {area.left, area.top});
    }
    if (onDevice.atlas) {
        // Include the border where the area touches the image's edge. Atlases have an alpha channel.
        area = {area.left - !area.left, area.top - !area.top, area.right + (area.right == image.size.width),
                area.bottom + (area.bottom == image.size.height)};
        if (!image.HasAlpha()) color.alpha = 255;
    }
    const auto normalized = [](uint8_t value) { return float(value) / 255; };
    area = Moved(area, int(onDevice.left), int(onDevice.top));
    ClearTarget({onDevice.texture.get()},
                {normalized(color.red), normalized(color.green), normalized(color.blue), normalized(color.alpha)},
                whole && !onDevice.atlas ? nullptr : &area);
}

}  // namespace library::hardware
