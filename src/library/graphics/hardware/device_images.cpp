#include "library/graphics/hardware/device_images.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>
#include <vector>

#include "library/core/log.h"
#include "library/core/shelf_packer.h"
#include "library/graphics/hardware/frame.h"

namespace library::hardware {

constexpr int SheetSide = 2048;
// Limits for placing an image in an atlas: its longer side is at most LongestShared and its shorter side is less than
// NarrowestOwn. Tilesets are long and narrow, and should be in the same atlas as the autotiles drawn with them.
constexpr int LongestShared = 1982, NarrowestOwn = 513;
// The side length of a piece. It is a multiple of every tile size, and small enough for the piece to fit in an atlas
// together with its neighbours' edge pixels.
constexpr int PieceSide = 1920;
// The first slot of every atlas holds a white pixel and its border.
constexpr Size FlatPlace = {3, 3};

struct Sheet {
    std::shared_ptr<gpu::Texture> texture;
    ShelfPacker packer{{SheetSide, SheetSide}};
};
static std::vector<std::shared_ptr<Sheet>> sheets;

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
    const unsigned wanted = image.target ? gpu::Sampled | gpu::Target : gpu::Sampled;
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
    OutdateLevels(texture.get());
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
        device.Update({texture.get()}, {0, 0, size.width, size.height}, zeros.data(), pitch);
    }
    return texture;
}

static std::shared_ptr<Sheet> MakeSheet() {
    auto sheet = std::make_shared<Sheet>();
    sheet->texture = MakeDeviceTexture({SheetSide, SheetSide}, gpu::Format::BGRA8);
    if (!sheet->texture) return nullptr;
    sheet->packer.Take(FlatPlace);
    std::array<uint32_t, FlatPlace.width * FlatPlace.height> pixels;
    pixels.fill(0xFFFFFFFF);
    GetDevice()->Update({sheet->texture.get()}, {0, 0, FlatPlace.width, FlatPlace.height}, pixels.data(),
                        FlatPlace.width * 4);
    return sheet;
}

FlatTexture GetFlatTexture(const gpu::Texture* wanted) {
    if (sheets.empty()) {
        auto sheet = MakeSheet();
        if (!sheet) return {};
        sheets.push_back(std::move(sheet));
    }
    const auto found = std::ranges::find(sheets, wanted, [](const auto& sheet) { return sheet->texture.get(); });
    const auto& sheet = found == sheets.end() ? sheets.front() : *found;
    return {sheet->texture.get(), {1.5f / SheetSide, 1.5f / SheetSide}};
}

void ReleaseSheets() { sheets.clear(); }

static void SetPlace(DeviceImage& onDevice, std::shared_ptr<gpu::Texture> where, Point place) {
    onDevice.texture = std::move(where);
    onDevice.left = float(place.x), onDevice.top = float(place.y);
    onDevice.pixelWidth = 1.f / onDevice.texture->desc.width,
    onDevice.pixelHeight = 1.f / onDevice.texture->desc.height;
}

static Size WithBorder(Size size) { return {size.width + 2, size.height + 2}; }

static bool MoveIntoSheet(DeviceImage& onDevice) {
    const auto take = [&](const std::shared_ptr<Sheet>& sheet) {
        const auto place = sheet->packer.Take(WithBorder(onDevice.size));
        if (!place) return false;
        SetPlace(onDevice, sheet->texture, {place->x + 1, place->y + 1});
        onDevice.sheet = sheet;
        return true;
    };
    if (std::ranges::any_of(sheets, take)) return true;
    auto sheet = MakeSheet();
    if (!sheet) return false;
    sheets.push_back(std::move(sheet));
    return take(sheets.back());
}

static void LeaveSheet(DeviceImage& onDevice) {
    if (onDevice.sheet)
        onDevice.sheet->packer.GiveBack({int(onDevice.left) - 1, int(onDevice.top) - 1}, WithBorder(onDevice.size));
    onDevice.sheet = nullptr;
}

DeviceImage::~DeviceImage() { LeaveSheet(*this); }

static int sideLimit = std::numeric_limits<int>::max();
void LimitTextures(int side) { sideLimit = side; }

static Result<void> MakePieces(TextureImage& image, int side) {
    const auto [width, height] = image.size;
    for (int top = 0; top < height; top += side)
        for (int left = 0; left < width; left += side) {
            const Rect area = {left, top, std::min(left + side, width), std::min(top + side, height)};
            const Rect held = {std::max(left - 1, 0), std::max(top - 1, 0), std::min(area.right + 1, width),
                               std::min(area.bottom + 1, height)};
            auto piece = std::make_shared<TextureImage>();
            piece->size = SizeOf(held);
            piece->format = image.format;
            piece->rewritten = image.rewritten;
            piece->wipe = image.wipe;
            if (const auto made = MakePixels(*piece); !made) return made;
            image.onDevice->pieces.push_back({area, held, std::move(piece)});
        }
    return {};
}

static const Fault NoMemory = {"Not enough GPU memory for the image"};

Result<void> MakePixels(TextureImage& image) {
    if (!(GetDevice()->FormatSupport(GetTextureFormat(image)) & gpu::Sampled))
        return Fault{"The GPU does not support this texture format"};
    const int largest = GetDevice()->MaxTextureSize(), side = std::max(image.size.width, image.size.height);
    image.onDevice = std::make_shared<DeviceImage>();
    image.onDevice->size = image.size;
    if (image.target) {
        if (side > largest) return Fault{FormatText("A render target can be at most %d pixels wide or high", largest)};
        const gpu::Texture* texture = TakeOwnTexture(image);
        if (!texture) return NoMemory;
        if (!CanBeDrawnOn(*texture)) return Fault{"The GPU can't render to this texture format"};
        gpu::TextureDesc desc = texture->desc;
        desc.samples = std::min(image.samples, GetDevice()->MaxSamples(desc.format));
        desc.usage = gpu::Target;
        if (desc.samples > 1) image.onDevice->samples = GetDevice()->CreateTexture(desc);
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
        AddUpright(AreaAt({}, image.SizeOfLevel(level)), {0, 0, 1, 1}, 0xFFFFFFFF);
    }
    Flush();
    SetPlace(onDevice, pixels, {});
    return true;
}

gpu::Texture* TakeOwnTexture(TextureImage& image) {
    if (IsInPieces(image)) return nullptr;
    DeviceImage& onDevice = *image.onDevice;
    if (IsCompressed(onDevice) && !Decompress(image)) return nullptr;
    if (onDevice.texture && !onDevice.sheet) return onDevice.texture.get();
    auto own = MakeDeviceTexture(image.size, GetTextureFormat(image), image.cube, image.levels);
    if (!own) return nullptr;
    if (onDevice.sheet) {
        BeforeTextureChange(onDevice.texture.get());
        const int left = int(onDevice.left), top = int(onDevice.top), width = image.size.width,
                  height = image.size.height;
        GetDevice()->Copy({onDevice.texture.get()}, {left, top, left + width, top + height}, {own.get()},
                          {0, 0, width, height});
        LeaveSheet(onDevice);
    }
    SetPlace(onDevice, std::move(own), {});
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

// Writes to `place` in an image that is in an atlas, and to the border where `place` touches the image's edge.
static Result<void> WriteToSheet(const ImageView& image, Rect area, const TextureImage& original, Rect place,
                                 bool fresh) {
    const DeviceImage& onDevice = *original.onDevice;
    const Image pixels = CopyWithBorder(image, area, GetPixelFormat(original));
    if (!pixels) return NoMemory;
    // A `grows` image is written only in areas that no draw has used yet, so there is no need to flush.
    BeforeTextureChange(fresh || original.grows ? nullptr : onDevice.texture.get());
    const Size size = original.size;
    const int left = int(onDevice.left), top = int(onDevice.top);
    if (fresh && SizeOf(place) != size) {
        const Rect all = {left - 1, top - 1, left + size.width + 1, top + size.height + 1};
        GetDevice()->Clear({onDevice.texture.get()}, {}, &all);
    }
    const Rect part = {place.left ? 1 : 0, place.top ? 1 : 0, pixels.width - (place.right < size.width),
                       pixels.height - (place.bottom < size.height)};
    GetDevice()->Update({onDevice.texture.get()}, Moved(part, left + place.left - 1, top + place.top - 1),
                        pixels.At(part.left, part.top), pixels.pitch);
    return {};
}

// Returns whether the image may be stored in an atlas, given that `place` is the area being written.
static bool MayShare(const TextureImage& image, const Rect& place) {
    const auto [width, height] = image.size;
    const bool whole = place == AreaAt({}, image.size), small = std::min(width, height) < NarrowestOwn;
    const bool color = image.format <= TextureFormat::XRGB8;
    return (image.grows || (whole && small)) && color && !image.rewritten && !image.target && !image.wipe &&
           image.levels == 1 && std::max(width, height) <= LongestShared;
}

// Uploads a whole image with the mipmaps and cube map faces from its file, keeping any block compression. Returns false
// if the GPU can't accept the image in this form.
static bool WriteLevels(const ImageView& image, TextureImage& original) {
    const bool blocks = image.format.blockType && !original.cube;
    const gpu::Format format = blocks ? FindBlockFormat(image.format) : GetTextureFormat(original);
    if (format == gpu::Format::None) return false;
    auto texture =
        GetDevice()->CreateTexture({.width = image.width,
                                    .height = image.height,
                                    .levels = original.levels,
                                    .cube = original.cube,
                                    .format = format,
                                    .usage = gpu::Sampled | (GetDevice()->FormatSupport(format) & gpu::Target)});
    if (!texture) return false;
    BeforeTextureChange();
    ImageView level = image;
    for (int face = 0; face < (original.cube ? 6 : 1); ++face) {
        level.width = image.width, level.height = image.height, level.pitch = image.pitch;
        for (int i = 0; i < original.levels; ++i) {
            Image own;
            if (!blocks) {
                own = MakeImage(level.width, level.height, GetPixelFormat(original));
                if (!own || !CopyImage(level, own)) return false;
            }
            const int blockRow = (level.width + 3) / 4 * (image.format.blockType == 1 ? 8 : 16);
            GetDevice()->Update({texture.get(), face, i}, level.Bounds(), blocks ? level.pixels : own.pixels,
                                blocks ? blockRow : own.pitch);
            level.pixels += GetDataSize(level);
            level.width = std::max(level.width / 2, 1), level.height = std::max(level.height / 2, 1);
            level.pitch = blocks ? 0 : level.width * level.format.bytesPerPixel;
        }
    }
    KeepLevels(texture.get());  // a destroyed texture may have had the same address
    SetPlace(*original.onDevice, std::move(texture), {});
    return true;
}

static Result<void> Write(const ImageView& image, Rect area, TextureImage& original, Point position) {
    DeviceImage& onDevice = *original.onDevice;
    const Rect place = AreaAt(position, SizeOf(area));
    for (const Piece& piece : onDevice.pieces) {
        Rect part = place;
        ClipRectToRect(part, piece.held);
        if (part.IsEmpty()) continue;
        const int x = area.left - place.left, y = area.top - place.top;
        const auto written = Write(image, {part.left + x, part.top + y, part.right + x, part.bottom + y}, *piece.image,
                                   {part.left - piece.held.left, part.top - piece.held.top});
        if (!written) return written;
    }
    if (!onDevice.pieces.empty()) return {};

    const bool fresh = !onDevice.texture;  // if so, no queued draw can refer to it yet
    if (fresh && std::exchange(original.asInFile, false) && place == AreaAt({}, original.size) &&
        area == image.Bounds() && WriteLevels(image, original))
        return {};
    if (MayShare(original, place) && (onDevice.sheet || (fresh && MoveIntoSheet(onDevice))))
        return WriteToSheet(image, area, original, place, fresh);

    const ColorFormat& format = GetPixelFormat(original);
    Image converted;
    ImageView pixels = image.Part(area);
    if (!image.format.SameLayout(format) || image.pitch <= 0) {  // the GPU needs top-down rows
        converted = MakeImage(area.Width(), area.Height(), format);
        if (!converted || !CopyArea(image, area, converted, {})) return NoMemory;
        pixels = converted;
    }
    if (fresh && place == AreaAt({}, original.size) && !original.cube) {
        auto own = MakeUnfilledTexture(original.size, GetTextureFormat(original), false, original.levels);
        if (!own) return NoMemory;
        SetPlace(onDevice, std::move(own), {});
    } else if (!TakeOwnTexture(original)) {
        return NoMemory;
    }
    BeforeTextureChange(onDevice.texture.get());
    GetDevice()->Update({onDevice.texture.get()}, place, pixels.pixels, pixels.pitch);
    OutdateLevels(onDevice.texture.get());
    return {};
}

Result<void> WritePixels(Texture& texture, Point at, const ImageView& image, Rect area) {
    const Rect pixels = texture.Pixels();
    return Write(image, area, *texture.image, {at.x + pixels.left, at.y + pixels.top});
}

void FillImage(TextureImage& image, Rect area, Color color) {
    DeviceImage& onDevice = *image.onDevice;
    for (const Piece& piece : onDevice.pieces) {
        Rect part = area;
        ClipRectToRect(part, piece.held);
        if (!part.IsEmpty()) FillImage(*piece.image, Moved(part, -piece.held.left, -piece.held.top), color);
    }
    if (!onDevice.pieces.empty()) return;
    const bool whole = area == AreaAt({}, image.size);
    if (IsCompressed(onDevice) && !TakeOwnTexture(image)) return;
    if (!onDevice.texture && !(whole && MayShare(image, area) && MoveIntoSheet(onDevice)) && !TakeOwnTexture(image))
        return;
    if (!CanBeDrawnOn(*onDevice.texture)) {  // it can't be cleared either, so upload the colour
        Image pixels = MakeImage(area.Width(), area.Height(), ARGB32);
        if (!pixels) return;
        library::FillImage(pixels, color);
        return (void)Write(pixels, pixels.Bounds(), image, {area.left, area.top});
    }
    if (onDevice.sheet) {
        // Include the border where the area touches the image's edge. Atlases have an alpha channel.
        area = {area.left - !area.left, area.top - !area.top, area.right + (area.right == image.size.width),
                area.bottom + (area.bottom == image.size.height)};
        if (!image.HasAlpha()) color.alpha = 255;
    }
    const auto part = [](uint8_t value) { return float(value) / 255; };
    area = Moved(area, int(onDevice.left), int(onDevice.top));
    ClearTarget({onDevice.texture.get()}, {part(color.red), part(color.green), part(color.blue), part(color.alpha)},
                whole && !onDevice.sheet ? nullptr : &area);
}

}  // namespace library::hardware
