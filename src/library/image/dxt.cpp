// Decodes block-compressed textures. A block stores 4 x 4 pixels as two colours and an interpolation index per pixel.
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "library/image/bc7.h"
#include "library/image/image.h"
#include "platform/byte_reader.h"

namespace library {

namespace {

using platform::ReadLittleEndian;

using Block = std::array<uint32_t, 16>;  // ARGB, row by row

Color WidenR5G6B5(uint32_t pixel) {
    return {uint8_t((pixel >> 11) * 255 / 31), uint8_t((pixel >> 5 & 63) * 255 / 63), uint8_t((pixel & 31) * 255 / 31)};
}

Color Mix(Color a, int partsOfA, Color b, int partsOfB) {
    const auto mix = [=](int x, int y) { return uint8_t((x * partsOfA + y * partsOfB) / (partsOfA + partsOfB)); };
    return {mix(a.red, b.red), mix(a.green, b.green), mix(a.blue, b.blue)};
}

void DecodeColors(const uint8_t* bytes, bool canBeTransparent, Block& block) {
    const uint32_t first = ReadLittleEndian(bytes, 2), second = ReadLittleEndian(bytes + 2, 2);
    const Color a = WidenR5G6B5(first), b = WidenR5G6B5(second);
    std::array<uint32_t, 4> colors = {ToARGB(a), ToARGB(b)};
    if (first > second || !canBeTransparent) {
        colors[2] = ToARGB(Mix(a, 2, b, 1));
        colors[3] = ToARGB(Mix(a, 1, b, 2));
    } else {
        colors[2] = ToARGB(Mix(a, 1, b, 1));
        colors[3] = colors[2] & 0xFFFFFF;
    }
    const uint32_t indices = ReadLittleEndian(bytes + 4, 4);
    for (int i = 0; i < 16; ++i) block[i] = colors[indices >> 2 * i & 3];
}

void SetAlpha(uint32_t& pixel, uint32_t alpha) { pixel = (pixel & 0xFFFFFF) | alpha << 24; }

void DecodeExplicitAlpha(const uint8_t* bytes, Block& block) {
    const auto alphas = ReadLittleEndian<uint64_t>(bytes, 8);
    for (int i = 0; i < 16; ++i) SetAlpha(block[i], (alphas >> 4 * i & 15) * 17);
}

void DecodeInterpolatedAlpha(const uint8_t* bytes, Block& block) {
    const uint32_t a = bytes[0], b = bytes[1], steps = a > b ? 7 : 5;
    std::array<uint32_t, 8> values = {a, b, 0, 0, 0, 0, 0, 255};
    for (uint32_t i = 1; i < steps; ++i) values[i + 1] = ((steps - i) * a + i * b) / steps;
    const auto indices = ReadLittleEndian<uint64_t>(bytes + 2, 6);
    for (int i = 0; i < 16; ++i) SetAlpha(block[i], values[indices >> 3 * i & 7]);
}

// Converts premultiplied alpha back to straight alpha.
void Unpremultiply(Block& block, bool clearTransparent) {
    for (uint32_t& pixel : block) {
        const Color c = FromARGB(pixel);
        const auto restore = [&c](int channel) { return uint8_t(std::min(channel * 255 / c.alpha, 255)); };
        if (c.alpha) {
            pixel = ToARGB({restore(c.red), restore(c.green), restore(c.blue), c.alpha});
        } else if (clearTransparent) {
            pixel = 0;
        }
    }
}

Block DecodeBlock(const uint8_t* bytes, int blockType) {
    if (blockType > 5) return DecodeBC7Block(bytes);
    Block block;
    DecodeColors(blockType == 1 ? bytes : bytes + 8, blockType == 1, block);
    if (blockType == 2 || blockType == 3) DecodeExplicitAlpha(bytes, block);
    if (blockType == 4 || blockType == 5) DecodeInterpolatedAlpha(bytes, block);
    if (blockType == 2 || blockType == 4) Unpremultiply(block, blockType == 2);
    return block;
}

}  // namespace

bool DecompressBlocks(Image& image) {
    const int blockType = image.format.blockType, faces = image.cubeMap ? 6 : 1;
    if (!blockType) return true;
    if (blockType > 7) return false;
    // The faces are stacked vertically, and the image's height covers only the first.
    Image decoded = MakeImage(image.width, image.height <= INT32_MAX / faces ? image.height * faces : -1, ARGB32);
    if (!decoded) return false;
    for (int face = 0; face < faces; ++face) {
        const uint8_t* bytes = image.pixels + face * GetDataSize(image, image.mipMapCount);
        for (int top = 0; top < image.height; top += 4)
            for (int left = 0; left < image.width; left += 4, bytes += blockType == 1 ? 8 : 16) {
                const Block block = DecodeBlock(bytes, blockType);
                const int columns = std::min(4, image.width - left), rows = std::min(4, image.height - top);
                for (int y = 0; y < rows; ++y)
                    std::copy_n(&block[4 * y], columns, decoded.Row<uint32_t>(face * image.height + top + y) + left);
            }
    }
    decoded.height = image.height;
    decoded.cubeMap = image.cubeMap;
    image = std::move(decoded);
    return true;
}

}  // namespace library
