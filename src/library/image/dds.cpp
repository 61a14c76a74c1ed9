// DDS reader and writer: GPU textures, compressed or uncompressed, with optional mipmaps and cube map faces. Also reads
// two raw memory dump formats, "BGRA" and "DBIM".
#include <algorithm>

#include "library/image/readers.h"

namespace library {

namespace {

// Formats that a file identifies by number.
struct NumberedFormat {
    uint32_t number;
    ColorFormat format;
};
constexpr NumberedFormat NumberedFormats[] = {
    {20, RGB24},                                                         // D3DFMT_R8G8B8
    {21, ARGB32},                                                        // D3DFMT_A8R8G8B8
    {22, XRGB32},                                                        // D3DFMT_X8R8G8B8
    {23, R5G6B5},                                                        // D3DFMT_R5G6B5
    {24, X1R5G5B5},                                                      // D3DFMT_X1R5G5B5
    {25, SetupColorFormat(16, 0x7C00, 0x03E0, 0x001F, 0x8000)},          // D3DFMT_A1R5G5B5
    {26, SetupColorFormat(16, 0x0F00, 0x00F0, 0x000F, 0xF000)},          // D3DFMT_A4R4G4B4
    {27, SetupColorFormat(8, 0xE0, 0x1C, 0x03, 0)},                      // D3DFMT_R3G3B2
    {29, SetupColorFormat(16, 0xE0, 0x1C, 0x03, 0xFF00)},                // D3DFMT_A8R3G3B2
    {30, SetupColorFormat(16, 0x0F00, 0x00F0, 0x000F, 0)},               // D3DFMT_X4R4G4B4
    {31, SetupColorFormat(32, 0x3FF, 0xFFC00, 0x3FF00000, 0xC0000000)},  // D3DFMT_A2B10G10R10
    {32, ABGR32},                                                        // D3DFMT_A8B8G8R8
    {33, SetupColorFormat(32, 0xFF, 0xFF00, 0xFF0000, 0)},               // D3DFMT_X8B8G8R8
    {34, SetupChannelFormat(2, 16)},                                     // D3DFMT_G16R16
    {35, SetupColorFormat(32, 0x3FF00000, 0xFFC00, 0x3FF, 0xC0000000)},  // D3DFMT_A2R10G10B10
    {36, SetupChannelFormat(4, 16)},                                     // D3DFMT_A16B16G16R16
    {81, SetupChannelFormat(1, 16)},                                     // D3DFMT_L16
    {111, SetupChannelFormat(1, 16, true)},                              // D3DFMT_R16F
    {112, SetupChannelFormat(2, 16, true)},                              // D3DFMT_G16R16F
    {113, SetupChannelFormat(4, 16, true)},                              // D3DFMT_A16B16G16R16F
    {114, SetupChannelFormat(1, 32, true)},                              // D3DFMT_R32F
    {115, SetupChannelFormat(2, 32, true)},                              // D3DFMT_G32R32F
    {116, SetupChannelFormat(4, 32, true)},                              // D3DFMT_A32B32G32R32F
};

constexpr uint32_t Required = 0x1007, HasPitch = 0x8, HasLevelCount = 0x20000;             // DDSD_ flags
constexpr uint32_t HasAlpha = 0x1, HasFourCC = 0x4, HasMasks = 0x40;                       // DDPF_ pixel flags
constexpr uint32_t Complex = 0x8, Texture = 0x1000, Levels = 0x400000, AllFaces = 0xFE00;  // DDSCAPS_ and DDSCAPS2_
constexpr uint32_t BC7 = 98, BC7sRGB = 99;  // DXGI_FORMAT_BC7_UNORM and DXGI_FORMAT_BC7_UNORM_SRGB

struct PixelFormat {
    uint32_t size = 32, flags = 0, fourCC = 0, bits = 0, red = 0, green = 0, blue = 0, alpha = 0;
};
struct Header {
    char name[4] = {'D', 'D', 'S', ' '};
    uint32_t size = 124, flags = Required | HasPitch;
    uint32_t height = 0, width = 0, pitch = 0, depth = 0, levelCount = 0, reserved[11] = {};
    PixelFormat pixels;
    uint32_t capabilities = Texture, faces = 0, reserved2[3] = {};
};
static_assert(sizeof(Header) == 128);

constexpr uint32_t MakeFourCC(const char (&name)[5]) {
    return uint32_t(name[0]) | uint32_t(name[1]) << 8 | uint32_t(name[2]) << 16 | uint32_t(name[3]) << 24;
}

ColorFormat BlockFormat(int blockType) {
    ColorFormat format = ARGB32;
    format.blockType = uint8_t(blockType);
    format.bitsPerPixel = blockType == 1 ? 4 : 8;
    return format;
}

std::optional<ColorFormat> FindFormat(const PixelFormat& pixels, ByteReader& file) {
    if (pixels.flags == HasFourCC)
        for (const auto& [number, format] : NumberedFormats)
            if (number == pixels.fourCC) return format;
    if (pixels.flags & HasFourCC) {
        constexpr uint32_t names[] = {MakeFourCC("DXT1"), MakeFourCC("DXT2"), MakeFourCC("DXT3"), MakeFourCC("DXT4"),
                                      MakeFourCC("DXT5")};
        if (const auto found = std::ranges::find(names, pixels.fourCC); found != std::end(names))
            return BlockFormat(int(found - names) + 1);
        if (pixels.fourCC == MakeFourCC("DX10")) {
            const uint32_t number = file.Read<uint32_t>();
            file.Skip(16);
            if (number == BC7 || number == BC7sRGB) return BlockFormat(number == BC7 ? 6 : 7);
        }
    }
    if (!(pixels.flags & HasMasks)) return {};
    if (pixels.bits == 8 && pixels.red == 0xFF) return R8;
    if (pixels.bits == 16 && pixels.red == 0xFF00 && pixels.green == 0xFF) return RG8;
    return FormatOfMasks(int(pixels.bits), pixels.red, pixels.green, pixels.blue, pixels.alpha);
}

// Reads every face with its mipmaps. If the mipmaps are truncated, keeps the complete levels, except in a cube map.
std::optional<Image> ReadLevels(ByteReader& file, const ColorFormat& format, uint32_t width, uint32_t height,
                                size_t rowBytes, int levelCount, bool cubeMap) {
    if (width > MaxSide || height > MaxSide || levelCount > 16 || levelCount < 0) return {};
    Image image;
    image.format = format;
    image.width = int(width);
    image.height = int(height);
    image.pitch = format.blockType ? 0 : int(width * format.bytesPerPixel + 3) / 4 * 4;
    const size_t firstLevelBytes = GetDataSize(image), faceBytes = GetDataSize(image, levelCount);
    const size_t needed = format.blockType ? firstLevelBytes : size_t(width) * format.bytesPerPixel * height;
    if (!needed || needed > file.Remaining()) return {};
    image = MakeImage(image.width, image.height, format, faceBytes * (cubeMap ? 6 : 1) - firstLevelBytes);
    if (!image) return {};
    image.mipMapCount = levelCount;
    image.cubeMap = cubeMap;

    ImageView first = image;
    for (int i = 0; i < (cubeMap ? 6 : 1); ++i, first.pixels += faceBytes) {
        if (format.blockType) {
            std::ranges::copy(file.Take(firstLevelBytes), first.pixels);
        } else if (!ReadRows(file, first, rowBytes)) {
            return {};
        }
        uint8_t* to = first.pixels + firstLevelBytes;
        for (int level = 1; level < levelCount; ++level) {
            const size_t bytes = GetDataSize(image, level + 1) - GetDataSize(image, level);
            if (bytes > file.Remaining() && !cubeMap) {
                image.mipMapCount = level;
                break;
            }
            to = std::ranges::copy(file.Take(bytes), to).out;
        }
    }
    return file.Ok() ? std::optional(std::move(image)) : std::nullopt;
}

}  // namespace

std::optional<Image> ReadDDS(ByteReader file) {
    if (!file.StartsWith("DDS")) return {};
    const Header header = file.Read<Header>();
    const auto format = FindFormat(header.pixels, file);
    if (!file.Ok() || header.size != Header().size || !format) return {};
    const bool hasLevels =
        header.flags & HasLevelCount && header.capabilities & Complex && header.capabilities & Levels;
    const size_t rowBytes = header.flags & HasPitch ? header.pitch : size_t(header.width) * format->bytesPerPixel;
    return ReadLevels(file, *format, header.width, header.height, rowBytes, hasLevels ? int(header.levelCount) : 0,
                      (header.faces & AllFaces) == AllFaces);
}

std::vector<uint8_t> EncodeDDS(const Image& image) {
    if (!image.width || !image.height) return {};
    const bool hasByteChannels = image.format.channelBits == 8 && image.format.channelCount > 2;
    const ColorFormat& format = !hasByteChannels ? image.format : image.format.channelCount == 3 ? BGR24 : ABGR32;
    Header header;
    const auto numbered =
        std::ranges::find_if(NumberedFormats, [&](const auto& f) { return f.format.SameLayout(format); });
    if (format.SameLayout(R8)) {
        header.pixels = {.flags = HasMasks, .bits = 8, .red = 0xFF};
    } else if (format.SameLayout(RG8)) {
        header.pixels = {.flags = HasMasks, .bits = 16, .red = 0xFF00, .green = 0xFF};
    } else if (!format.channelCount && !format.blockType && !format.palette) {
        header.pixels = {.flags = HasMasks | (format.alpha.width ? HasAlpha : 0),
                         .bits = format.bitsPerPixel,
                         .red = format.red.mask,
                         .green = format.green.mask,
                         .blue = format.blue.mask,
                         .alpha = format.alpha.mask};
    } else if (numbered != std::end(NumberedFormats)) {
        header.pixels = {.flags = HasFourCC, .fourCC = numbered->number};
    } else {
        return {};
    }
    const size_t rowBytes = size_t(image.width) * format.bytesPerPixel;
    header.width = uint32_t(image.width);
    header.height = uint32_t(image.height);
    header.pitch = uint32_t(rowBytes);
    if (image.mipMapCount > 1) {
        header.flags |= HasLevelCount;
        header.levelCount = uint32_t(image.mipMapCount);
        header.capabilities |= Complex | Levels;
    }
    if (image.cubeMap) header.faces = AllFaces;

    const auto* start = reinterpret_cast<const uint8_t*>(&header);
    std::vector<uint8_t> file(start, start + sizeof header);
    const size_t faceBytes = GetDataSize(image, image.mipMapCount);
    ImageView first = image;
    for (int i = 0; i < (image.cubeMap ? 6 : 1); ++i, first.pixels += faceBytes) {
        for (int y = 0; y < first.height; ++y) file.insert(file.end(), first.Row(y), first.Row(y) + rowBytes);
        file.insert(file.end(), first.pixels + GetDataSize(first), first.pixels + faceBytes);
    }
    return file;
}

std::optional<Image> ReadBGRA(ByteReader file) {
    if (!file.StartsWith("BGRA")) return {};
    file.Skip(4);
    const uint32_t depth = file.Read<uint32_t>(), width = file.Read<uint32_t>(), height = file.Read<uint32_t>();
    const int bytes = depth == 0x08080808 ? 1 : depth == 0x10101010 ? 2 : 0;
    if (!bytes || width > MaxSide || height > MaxSide || size_t(width) * height * 4 * bytes > file.Remaining())
        return {};
    Image image = MakeImage(int(width), int(height), ARGB32);
    if (!image) return {};
    for (int y = 0; y < image.height; ++y) {
        const auto row = file.Take(size_t(width) * 4 * bytes);
        for (size_t i = 0; i < size_t(width) * 4; ++i) image.Row(y)[i] = row[i * bytes + bytes - 1];
    }
    return image;
}

std::optional<Image> ReadDBIM(ByteReader file) {
    if (!file.StartsWith("DBIM")) return {};
    file.Skip(4);
    const uint32_t width = file.Read<uint32_t>(), height = file.Read<uint32_t>(), pitch = file.Read<uint32_t>();
    const int levelCount = file.Read<int32_t>(), faceCount = file.Read<int32_t>();
    const uint32_t pixelsAt = file.Read<uint32_t>();
    file.Skip(8);
    const int blockType = file.Read<uint8_t>(), channelCount = file.Read<uint8_t>(), channelBits = file.Read<uint8_t>();
    const bool floats = file.Read<uint8_t>();
    file.Skip(1);

    ColorFormat format;
    Palette palette = {};
    if (blockType) {
        if (blockType > 7) return {};
        format = BlockFormat(blockType);
    } else if (channelCount && channelBits) {
        if (channelCount > 4 || (channelBits != 8 && channelBits != 16 && channelBits != 32)) return {};
        format = SetupChannelFormat(channelCount, channelBits, floats);
    } else {
        const int bits = file.Read<uint8_t>();
        file.Skip(10);
        const uint32_t red = file.Read<uint32_t>(), green = file.Read<uint32_t>(), blue = file.Read<uint32_t>();
        const uint32_t alpha = file.Read<uint32_t>();
        file.Skip(4);
        if (bits == 8) {
            file.Skip(4);
            palette = file.Read<Palette>();
            format = SetupPaletteFormat(palette, alpha);
        } else if (const auto masks = FormatOfMasks(bits, red, green, blue, alpha)) {
            format = *masks;
        } else {
            return {};
        }
    }
    file.Seek(pixelsAt);
    if (!file.Ok()) return {};
    return ReadLevels(file, format, width, height, pitch, levelCount, faceCount);
}

}  // namespace library
