#include "library/image/bc7.h"

#include <bit>
#include <utility>

#include "library/image/color_format.h"
#include "platform/byte_reader.h"

namespace library {

namespace {

using platform::ReadLittleEndian;

// A block is partitioned into one to three subsets of pixels. Each subset has two endpoint colours, and each pixel has
// an index that interpolates between them. The block's mode determines how its bits are allocated.
struct Mode {
    int subsets, partitionBits, rotationBits, indexSelectionBits;
    int colorBits, alphaBits;        // per channel
    int endpointsPerPBit;            // a P-bit is an extra low bit for all channels; 0 means no P-bits
    int indexBits, secondIndexBits;  // bits per index; the second set of indices is normally for alpha
};
constexpr Mode Modes[] = {
    {3, 4, 0, 0, 4, 0, 1, 3, 0}, {2, 6, 0, 0, 6, 0, 2, 3, 0}, {3, 6, 0, 0, 5, 0, 0, 2, 0}, {2, 6, 0, 0, 7, 0, 1, 2, 0},
    {1, 0, 2, 1, 5, 6, 0, 2, 3}, {1, 0, 2, 0, 7, 8, 0, 2, 2}, {1, 0, 0, 0, 7, 7, 1, 4, 0}, {2, 6, 0, 0, 5, 5, 1, 2, 0},
};

// Partition tables: the subset of each pixel, in one bit per pixel for two subsets and two bits for three.
constexpr uint16_t TwoSubsets[] = {
    0xCCCC, 0x8888, 0xEEEE, 0xECC8, 0xC880, 0xFEEC, 0xFEC8, 0xEC80, 0xC800, 0xFFEC, 0xFE80, 0xE800, 0xFFE8,
    0xFF00, 0xFFF0, 0xF000, 0xF710, 0x008E, 0x7100, 0x08CE, 0x008C, 0x7310, 0x3100, 0x8CCE, 0x088C, 0x3110,
    0x6666, 0x366C, 0x17E8, 0x0FF0, 0x718E, 0x399C, 0xAAAA, 0xF0F0, 0x5A5A, 0x33CC, 0x3C3C, 0x55AA, 0x9696,
    0xA55A, 0x73CE, 0x13C8, 0x324C, 0x3BDC, 0x6996, 0xC33C, 0x9966, 0x0660, 0x0272, 0x04E4, 0x4E40, 0x2720,
    0xC936, 0x936C, 0x39C6, 0x639C, 0x9336, 0x9CC6, 0x817E, 0xE718, 0xCCF0, 0x0FCC, 0x7744, 0xEE22,
};
constexpr uint32_t ThreeSubsets[] = {
    0xAA685050, 0x6A5A5040, 0x5A5A4200, 0x5450A0A8, 0xA5A50000, 0xA0A05050, 0x5555A0A0, 0x5A5A5050,
    0xAA550000, 0xAA555500, 0xAAAA5500, 0x90909090, 0x94949494, 0xA4A4A4A4, 0xA9A59450, 0x2A0A4250,
    0xA5945040, 0x0A425054, 0xA5A5A500, 0x55A0A0A0, 0xA8A85454, 0x6A6A4040, 0xA4A45000, 0x1A1A0500,
    0x0050A4A4, 0xAAA59090, 0x14696914, 0x69691400, 0xA08585A0, 0xAA821414, 0x50A4A450, 0x6A5A0200,
    0xA9A58000, 0x5090A0A8, 0xA8A09050, 0x24242424, 0x00AA5500, 0x24924924, 0x24499224, 0x50A50A50,
    0x500AA550, 0xAAAA4444, 0x66660000, 0xA5A0A5A0, 0x50A050A0, 0x69286928, 0x44AAAA44, 0x66666600,
    0xAA444444, 0x54A854A8, 0x95809580, 0x96969600, 0xA85454A8, 0x80959580, 0xAA141414, 0x96960000,
    0xAAAA1414, 0xA05050A0, 0xA0A5A5A0, 0x96000000, 0x40804080, 0xA9A8A9A8, 0xAAAAAA44, 0x2A4A5254,
};

// Anchor pixels. One index in each subset omits its highest bit, which is always 0. The anchor is pixel 0 in the first
// subset and is given by these tables in the others.
constexpr uint8_t SecondAnchorOfTwo[] = {
    15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 2,  8, 2,  2, 8,
    8,  15, 2,  8,  2,  2,  8,  8,  2,  2,  15, 15, 6,  8,  2,  8,  15, 15, 2, 8,  2, 2,
    2,  15, 15, 6,  6,  2,  6,  8,  15, 15, 2,  2,  15, 15, 15, 15, 15, 2,  2, 15,
};
constexpr uint8_t SecondAnchorOfThree[] = {
    3, 3,  15, 15, 8, 3,  15, 15, 8,  8, 6,  6, 6,  5,  3,  3,  3, 3,  8, 15, 3, 3, 6, 10, 5, 8,  8, 6,  8,  5,  15, 15,
    8, 15, 3,  5,  6, 10, 8,  15, 15, 3, 15, 5, 15, 15, 15, 15, 3, 15, 5, 5,  5, 8, 5, 10, 5, 10, 8, 13, 15, 12, 3,  3,
};
constexpr uint8_t ThirdAnchorOfThree[] = {
    15, 8, 8, 3,  15, 15, 3,  8,  15, 15, 15, 15, 15, 15, 15, 8,  15, 8,  15, 3,  15, 8,
    15, 8, 3, 15, 6,  10, 15, 15, 10, 8,  15, 3,  15, 10, 10, 8,  9,  10, 6,  15, 8,  15,
    3,  6, 6, 8,  15, 3,  15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 3,  15, 15, 8,
};

class BitReader {
public:
    explicit BitReader(const uint8_t* bytes)
        : low(ReadLittleEndian<uint64_t>(bytes, 8)), high(ReadLittleEndian<uint64_t>(bytes + 8, 8)) {}
    int Take(int count) {
        if (!count) return 0;
        const int bits = int(low & ((1u << count) - 1));
        low = low >> count | high << (64 - count);
        high >>= count;
        return bits;
    }

private:
    uint64_t low, high;
};

// Reads the indices and returns each pixel's interpolation weight, 0 to 64.
std::array<int, 16> ReadWeights(BitReader& bits, int width, const std::array<int, 3>& anchors) {
    std::array<int, 16> weights;
    for (int i = 0; i < 16; ++i) {
        const int last = (1 << width) - 1;
        weights[i] =
            (64 * bits.Take(width - (i == anchors[0] || i == anchors[1] || i == anchors[2])) + last / 2) / last;
    }
    return weights;
}

}  // namespace

std::array<uint32_t, 16> DecodeBC7Block(const uint8_t* bytes) {
    const int modeNumber = std::countr_zero(bytes[0]);
    if (modeNumber == 8) return {};
    const Mode& mode = Modes[modeNumber];
    BitReader bits(bytes);
    bits.Take(modeNumber + 1);
    const int partition = bits.Take(mode.partitionBits), rotation = bits.Take(mode.rotationBits),
              indexSelection = bits.Take(mode.indexSelectionBits);

    std::array<std::array<int, 4>, 6> endpoints;  // red, green, blue, alpha
    endpoints.fill({0, 0, 0, 255});
    const int count = 2 * mode.subsets, channels = mode.alphaBits ? 4 : 3;
    const auto widthOf = [&mode](int channel) { return channel < 3 ? mode.colorBits : mode.alphaBits; };
    for (int channel = 0; channel < channels; ++channel)
        for (int i = 0; i < count; ++i) endpoints[i][channel] = bits.Take(widthOf(channel));
    for (int i = 0, pBit = 0; i < count; ++i) {
        if (mode.endpointsPerPBit && i % mode.endpointsPerPBit == 0) pBit = bits.Take(1);
        for (int channel = 0; channel < channels; ++channel) {
            int value = endpoints[i][channel], width = widthOf(channel);
            if (mode.endpointsPerPBit) value = value << 1 | pBit, ++width;
            endpoints[i][channel] = value << (8 - width) | value >> (2 * width - 8);
        }
    }

    const std::array<int, 3> anchors = {0,
                                        mode.subsets == 2   ? SecondAnchorOfTwo[partition]
                                        : mode.subsets == 3 ? SecondAnchorOfThree[partition]
                                                            : 0,
                                        mode.subsets == 3 ? ThirdAnchorOfThree[partition] : 0};
    auto weights = ReadWeights(bits, mode.indexBits, anchors), alphaWeights = weights;
    if (mode.secondIndexBits) alphaWeights = ReadWeights(bits, mode.secondIndexBits, anchors);
    if (indexSelection) std::swap(weights, alphaWeights);

    std::array<uint32_t, 16> pixels;
    for (int i = 0; i < 16; ++i) {
        const int subset = mode.subsets == 2   ? TwoSubsets[partition] >> i & 1
                           : mode.subsets == 3 ? ThreeSubsets[partition] >> 2 * i & 3
                                               : 0;
        const auto &from = endpoints[2 * subset], &to = endpoints[2 * subset + 1];
        const auto mix = [&](int channel, int weight) {
            return uint8_t((from[channel] * (64 - weight) + to[channel] * weight + 32) >> 6);
        };
        std::array<uint8_t, 4> color = {mix(0, weights[i]), mix(1, weights[i]), mix(2, weights[i]),
                                        mix(3, alphaWeights[i])};
        if (rotation) std::swap(color[3], color[rotation - 1]);
        pixels[i] = ToARGB({color[0], color[1], color[2], color[3]});
    }
    return pixels;
}

}  // namespace library
