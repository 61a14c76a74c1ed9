// TGA reader: true-colour or paletted, raw or run-length encoded, in any of the four orientations.
#include <array>

#include "library/image/readers.h"

namespace library {

namespace {

constexpr int FromRight = 0x10, FromTop = 0x20;  // flags: where the first pixel is

// Strips the optional footer from a run-length encoded file. A footer that refers to an extension area is left in.
void StripFooter(ByteReader& file) {
    constexpr size_t footerBytes = 26;
    ByteReader footer = file;
    if (file.Remaining() < footerBytes) return;
    footer.Seek(file.Position() + file.Remaining() - footerBytes);
    const uint32_t extensionAt = footer.Read<uint32_t>();
    footer.Skip(4);
    const auto name = footer.TakeRest();
    if (!extensionAt && std::equal(name.begin(), name.end(), "TRUEVISION-XFILE."))
        file = ByteReader(file.Take(file.Remaining() - footerBytes));
}

}  // namespace

std::optional<Image> ReadTGA(ByteReader file) {
    const int idLength = file.Read<uint8_t>();
    const bool hasColorMap = file.Read<uint8_t>() == 1;
    const int type = file.Read<uint8_t>();
    const int firstColor = file.Read<uint16_t>(), colorCount = file.Read<uint16_t>(), colorBits = file.Read<uint8_t>();
    const uint32_t origin = file.Read<uint32_t>();
    const int width = file.Read<uint16_t>(), height = file.Read<uint16_t>();
    const int pixelBits = file.Read<uint8_t>(), descriptor = file.Read<uint8_t>();
    const bool indexed = type == 1 || type == 9, isRle = type == 9 || type == 10;
    if (!file.Ok() || (!indexed && type != 2 && type != 10) || origin || !width || !height) return {};
    if (width > int(MaxSide) || height > int(MaxSide)) return {};

    const int bits = indexed ? colorBits : pixelBits, bytes = bits / 8;
    if (bits != 16 && bits != 24 && bits != 32) return {};
    file.Skip(idLength);
    std::array<uint8_t, 256 * 4> colors = {};
    const auto table = file.Take(hasColorMap || indexed ? size_t(colorCount) * ((colorBits + 7) / 8) : 0);
    if (!file.Ok()) return {};
    if (indexed) {
        if (firstColor + colorCount > 256) return {};
        std::ranges::copy(table, colors.begin() + firstColor * bytes);
    }
    if (isRle) StripFooter(file);

    // A packet holds up to 128 pixels in two bytes or more.
    if (size_t(width) * height / (isRle ? 128 : 1) > file.Remaining()) return {};
    Image image = MakeImage(width, height, bits == 32 ? ARGB32 : bits == 24 ? RGB24 : X1R5G5B5);
    if (!image) return {};
    const ImageView rows = descriptor & FromTop ? image : image.UpsideDown();
    const auto readPixel = [&] {
        return indexed ? std::span<const uint8_t>(colors).subspan(file.Read<uint8_t>() * bytes, bytes)
                       : file.Take(bytes);
    };
    std::span<const uint8_t> pixel;
    int remaining = 0;
    bool repeats = false;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            if (!isRle) {
                pixel = readPixel();
            } else if (remaining == 0) {
                const int packet = file.Read<uint8_t>();
                repeats = packet & 0x80;
                remaining = packet & 0x7F;
                pixel = readPixel();
            } else {
                --remaining;
                if (!repeats) pixel = readPixel();
            }
            if (!file.Ok()) return {};
            std::copy_n(pixel.begin(), bytes, rows.At(x, y));
        }
    if (descriptor & FromRight) MirrorImage(image);
    return image;
}

}  // namespace library
