#include "image/convert.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <optional>
#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "platform/byte_reader.h"

namespace library {

namespace {

using platform::ReadLittleEndian;

constexpr ColorFormat A1R5G5B5 = SetupColorFormat(16, 0x7C00, 0x03E0, 0x001F, 0x8000);
constexpr ColorFormat A4R4G4B4 = SetupColorFormat(16, 0x0F00, 0x00F0, 0x000F, 0xF000);
constexpr ColorFormat R5G5B5X1 = SetupColorFormat(16, 0xF800, 0x07C0, 0x003E, 0);

// ---- the rule for one pixel ----

// Half floats as the image formats count them: without infinities and tiny values.
float HalfToFloat(uint32_t half) {
    return half ? std::bit_cast<float>((half & 0x8000) << 16 | ((half >> 10 & 31) + 112) << 23 | (half & 0x3FF) << 13)
                : 0;
}

// Channels of 16 bits or floats as a byte. One or two channels of 8 bits repeat over all four.
uint32_t ReadChannelsAsARGB(const ColorFormat& format, const uint8_t* bytes) {
    if (format.channelBits == 8) {
        const uint32_t pixel = ReadLittleEndian(bytes, format.bytesPerPixel);
        if (format.channelCount <= 2) return pixel * (format.channelCount == 1 ? 0x01010101 : 0x00010001);
        return ToARGB(SplitColorCodeForFormat(format, pixel));
    }
    std::array<uint8_t, 4> channels = {255, 255, 255, 255};
    for (int i = 0; i < format.channelCount; ++i) {
        if (!format.floatChannels) {
            channels[i] = bytes[2 * i + 1];
            continue;
        }
        float value;
        if (format.channelBits == 16) {
            value = HalfToFloat(ReadLittleEndian(bytes + 2 * i, 2));
        } else {
            std::memcpy(&value, bytes + 4 * i, 4);
        }
        channels[i] = value > 1 ? 255 : value > 0 ? uint8_t(value * 255) : 0;
    }
    return ToARGB({channels[0], channels[1], channels[2], channels[3]});
}

// Old 16-bit pictures look as they always did only if these pairs widen colours with zero bits: white is F8FCF8.
struct ShiftedPair {
    const ColorFormat &source, &target;
    bool keepsLowGreen = false;  // green's lowest bit stays the lowest
};
constexpr ShiftedPair ShiftedPairs[] = {
    {R5G6B5, RGB24},    {R5G6B5, XRGB32},   {R5G6B5, ABGR32},         {X1R5G5B5, ARGB32},
    {X1R5G5B5, ABGR32}, {A1R5G5B5, ABGR32}, {X1R5G5B5, R5G6B5, true}, {X1R5G5B5, A4R4G4B4, true},
    {R5G5B5X1, ARGB32}, {R5G5B5X1, ABGR32}, {R5G5B5X1, R5G6B5},
};
const ShiftedPair* FindShiftedPair(const ColorFormat& source, const ColorFormat& target) {
    if (source.bitsPerPixel != 16) return nullptr;
    const auto found = std::ranges::find_if(ShiftedPairs, [&](const ShiftedPair& pair) {
        return source.SameLayout(pair.source) && target.SameLayout(pair.target);
    });
    return found == std::end(ShiftedPairs) ? nullptr : found;
}

struct PixelRule {
    ColorFormat source, target;
    bool keyToAlpha, redToAlpha, alphaOnly, shiftsUp = false, keepsLowGreen = false;
    uint32_t key = 0;  // as the source's red, green and blue bits

    explicit PixelRule(const PixelConversion& c)
        : source(c.source.format.channelCount ? ARGB32 : c.source.format),
          target(c.target.format),
          keyToAlpha(c.keyToAlpha && target.alpha.width && !source.alpha.width && !c.redToAlpha),
          redToAlpha(c.redToAlpha),
          alphaOnly(c.alphaOnly) {
        const ShiftedPair* pair = keyToAlpha ? nullptr : FindShiftedPair(source, target);
        shiftsUp = c.shiftUp || pair || (keyToAlpha && source.bitsPerPixel == 16 && target.bitsPerPixel >= 24);
        keepsLowGreen = pair && pair->keepsLowGreen;
        ColorFormat plain = source;
        plain.palette = nullptr;
        plain.unusedMask = 0;
        key = MakeColorCodeForFormat(plain, FromARGB(c.keyColor));
    }

    uint32_t Adapt(uint32_t value, ColorChannel from, ColorChannel to) const {
        if (from.width >= to.width) return value >> (from.width - to.width) << to.shift;
        return from.width ? uint32_t(uint64_t(value) * to.Full() / from.Full()) << to.shift : 0;
    }

    uint32_t AdaptColor(uint32_t pixel, ColorChannel from, ColorChannel to) const {
        const uint32_t value = from.Of(pixel);
        return shiftsUp && from.width < to.width ? value << (to.width - from.width) << to.shift
                                                 : Adapt(value, from, to);
    }

    uint32_t Alpha(uint32_t pixel) const {
        if (redToAlpha) return source.red.Of(pixel) << target.alpha.shift & target.alpha.mask;
        if (keyToAlpha) {
            const uint32_t colors = source.red.mask | source.green.mask | source.blue.mask;
            return (pixel & colors) == key ? 0 : target.alpha.mask;
        }
        return source.alpha.width ? Adapt(source.alpha.Of(pixel), source.alpha, target.alpha) : target.alpha.mask;
    }

    // From a pixel, or a palette's entry, to a pixel.
    uint32_t operator()(uint32_t pixel) const {
        const uint32_t rest = Alpha(pixel) | (shiftsUp ? 0 : target.unusedMask);
        if (alphaOnly) return rest;
        return AdaptColor(pixel, source.red, target.red) | AdaptColor(pixel, source.green, target.green) |
               AdaptColor(pixel, source.blue, target.blue) | rest |
               (keepsLowGreen ? (source.green.Of(pixel) & 1) << target.green.shift : 0);
    }
};

// ---- rows ----

// Calls convert(source bytes) for each pixel and stores the result's lowest bytes.
template <class Convert>
void ConvertPixels(const ImageView& source, const ImageView& target, Convert convert) {
    const int from = source.format.bytesPerPixel, to = target.format.bytesPerPixel;
    const auto run = [&](auto store) {
        for (int y = 0; y < source.height; ++y) {
            const uint8_t* read = source.Row(y);
            uint8_t* write = target.Row(y);
            for (int x = 0; x < source.width; ++x, read += from, write += to) store(write, convert(read));
        }
    };
    switch (to) {
        case 1: run([](uint8_t* write, uint32_t pixel) { *write = uint8_t(pixel); }); break;
        case 2: run([](uint8_t* write, uint32_t pixel) { std::memcpy(write, &pixel, 2); }); break;
        case 3: run([](uint8_t* write, uint32_t pixel) { std::memcpy(write, &pixel, 3); }); break;
        case 4: run([](uint8_t* write, uint32_t pixel) { std::memcpy(write, &pixel, 4); }); break;
    }
}

void CopyRows(const ImageView& source, const ImageView& target) {
    for (int y = 0; y < source.height; ++y)
        std::memmove(target.Row(y), source.Row(y), size_t(source.width) * source.format.bytesPerPixel);
}

int HighestIndex(const ImageView& image) {
    uint8_t highest = 0;
    for (int y = 0; y < image.height; ++y)
        highest = std::max(highest, *std::max_element(image.Row(y), image.Row(y) + image.width));
    return highest;
}

int ConvertToPalette(const ImageView& source, const ImageView& target, bool remap) {
    const auto nearest = [&](uint32_t pixel) {
        return MakeColorCodeForFormat(target.format, SplitColorCodeForFormat(source.format, pixel));
    };
    const int bytes = source.format.bytesPerPixel;
    if (!source.format.palette) {
        if (source.format.channelCount) return -1;
        ConvertPixels(source, target, [&](const uint8_t* read) { return nearest(ReadLittleEndian(read, bytes)); });
        return 0;
    }
    if (remap && *source.format.palette != *target.format.palette) {
        std::array<uint8_t, 256> index;
        for (int i = 0; i < 256; ++i) index[i] = uint8_t(nearest(uint32_t(i)));
        ConvertPixels(source, target, [&](const uint8_t* read) { return index[*read]; });
        return 0;
    }
    CopyRows(source, target);
    return HighestIndex(source);
}

// ---- formats whose channels are whole bytes ----

struct ByteMoves {                    // for 32-bit targets
    std::array<int8_t, 4> from = {};  // the source's byte for each byte of the target
    uint32_t keep = 0, set = 0;       // bits that come from there; bits that are always set
};

std::optional<ByteMoves> FindByteMoves(const PixelRule& rule) {
    const ColorFormat &source = rule.source, &target = rule.target;
    const auto isByte = [](ColorChannel c) { return c.width == 8 && c.shift % 8 == 0; };
    if (source.bytesPerPixel != 3 && source.bytesPerPixel != 4) return {};
    for (const ColorFormat* f : {&source, &target})
        if (!isByte(f->red) || !isByte(f->green) || !isByte(f->blue) || (f->alpha.width && !isByte(f->alpha)))
            return {};
    if (target.bytesPerPixel != 4 || rule.keyToAlpha) return {};

    ByteMoves moves;
    moves.set = target.unusedMask;
    const auto move = [&moves](ColorChannel to, ColorChannel from) {
        moves.from[to.shift / 8] = int8_t(from.shift / 8);
        moves.keep |= to.mask;
    };
    if (!rule.alphaOnly) {
        move(target.red, source.red);
        move(target.green, source.green);
        move(target.blue, source.blue);
    }
    if (rule.redToAlpha && target.alpha.width) {
        move(target.alpha, source.red);
    } else if (source.alpha.width && target.alpha.width) {
        move(target.alpha, source.alpha);
    } else {
        moves.set |= target.alpha.mask;
    }
    return moves;
}

#ifdef __x86_64__
const bool canMoveFast = __builtin_cpu_supports("avx2");

// As many pixels of a row as can be done in groups; how many they were.
template <int Bytes>
__attribute__((target("avx2"))) int MoveBytesFast(const uint8_t* source, uint8_t* target, int width,
                                                  bool somethingFollows, const ByteMoves& moves) {
    alignas(16) uint8_t order[16];
    for (int i = 0; i < 16; ++i) order[i] = uint8_t(i / 4 * Bytes + moves.from[i % 4]);
    const __m256i shuffle = _mm256_broadcastsi128_si256(_mm_load_si128(reinterpret_cast<__m128i*>(order)));
    const __m256i keep = _mm256_set1_epi32(int(moves.keep)), set = _mm256_set1_epi32(int(moves.set));
    // Every four pixels read 16 bytes, also where they have 12.
    const int count = std::max(width - (Bytes == 3 && !somethingFollows ? 2 : 0), 0) / 16 * 16;
    for (int x = 0; x < count; x += 16, source += 16 * Bytes, target += 64) {
        __builtin_prefetch(source + 1024);  // a fifth faster than left to the processor
        __builtin_prefetch(target + 1024, 1);
        for (int half = 0; half < 2; ++half) {
            const uint8_t* read = source + half * 8 * Bytes;
            const __m256i pixels = Bytes == 4 ? _mm256_loadu_si256(reinterpret_cast<const __m256i*>(read))
                                              : _mm256_loadu2_m128i(reinterpret_cast<const __m128i*>(read + 4 * Bytes),
                                                                    reinterpret_cast<const __m128i*>(read));
            _mm256_storeu_si256(reinterpret_cast<__m256i*>(target) + half,
                                _mm256_or_si256(_mm256_and_si256(_mm256_shuffle_epi8(pixels, shuffle), keep), set));
        }
    }
    return count;
}
#else
const bool canMoveFast = false;
template <int Bytes>
int MoveBytesFast(const uint8_t*, uint8_t*, int, bool, const ByteMoves&) {
    return 0;
}
#endif

void MoveBytes(const ImageView& source, const ImageView& target, const ByteMoves& moves) {
    const int bytes = source.format.bytesPerPixel;
    const auto moveFast = bytes == 4 ? MoveBytesFast<4> : MoveBytesFast<3>;
    for (int y = 0; y < source.height; ++y) {
        const bool followed = source.pitch > 0 ? y + 1 < source.height : y > 0;
        int x = canMoveFast ? moveFast(source.Row(y), target.Row(y), source.width, followed, moves) : 0;
        for (; x < source.width; ++x) {
            const uint8_t* read = source.Row(y) + x * bytes;
            uint32_t pixel = 0;
            for (int i = 0; i < 4; ++i) pixel |= uint32_t(read[moves.from[i]]) << 8 * i;
            target.Row<uint32_t>(y)[x] = (pixel & moves.keep) | moves.set;
        }
    }
}

}  // namespace

int ConvertPixelFormatBlt(const PixelConversion& c) {
    const ColorFormat &from = c.source.format, &to = c.target.format;
    if (c.area.IsEmpty() || from.blockType || to.blockType) return -1;
    const ImageView source = c.source.Part(c.area);
    const ImageView target =
        c.target.Part({c.position.x, c.position.y, c.position.x + c.area.Width(), c.position.y + c.area.Height()});

    if (to.palette) return ConvertToPalette(source, target, c.remapPalette);
    const PixelRule rule(c);
    const bool plain = !rule.keyToAlpha && !c.redToAlpha && !c.alphaOnly;
    // Between the two 32-bit formats of the screen an unused alpha is left where it stands.
    if (plain && (from.SameLayout(to) || (from.SameLayout(ARGB32) && to.SameLayout(XRGB32)))) {
        CopyRows(source, target);
        return 0;
    }
    if (to.channelCount) {
        if (!from.SameLayout(R8) || !to.SameLayout(RG8)) return -1;
        ConvertPixels(source, target, [](const uint8_t* read) { return uint32_t(*read * 0x0101); });
    } else if (from.palette) {
        std::array<uint32_t, 256> pixels;
        std::ranges::transform(*from.palette, pixels.begin(), rule);
        ConvertPixels(source, target, [&](const uint8_t* read) { return pixels[*read]; });
    } else if (from.channelCount) {
        ConvertPixels(source, target, [&](const uint8_t* read) { return rule(ReadChannelsAsARGB(from, read)); });
    } else if (const auto moves = FindByteMoves(rule)) {
        MoveBytes(source, target, *moves);
    } else {
        const int bytes = from.bytesPerPixel;
        ConvertPixels(source, target, [&](const uint8_t* read) { return rule(ReadLittleEndian(read, bytes)); });
    }
    return 0;
}

}  // namespace library
