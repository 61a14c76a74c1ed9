#include "library/image/convert.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>
#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "platform/byte_reader.h"

namespace library {

namespace {

using platform::ReadLittleEndian;

// ---- Converting one pixel ----

constexpr ColorFormat XBGR32 = SetupColorFormat(32, 0xFF, 0xFF00, 0xFF0000, 0);
constexpr ColorFormat A1R5G5B5 = SetupColorFormat(16, 0x7C00, 0x03E0, 0x001F, 0x8000);
constexpr ColorFormat A4R4G4B4 = SetupColorFormat(16, 0x0F00, 0x00F0, 0x000F, 0xF000);
constexpr ColorFormat R5G5B5X1 = SetupColorFormat(16, 0xF800, 0x07C0, 0x003E, 0);

// The default rule scales a narrow channel to the full range (31 in 5 bits becomes 255 in 8), drops the low bits of a
// wide one, makes a missing alpha opaque and sets the unused bits. The format pairs below deviate from it so that old
// images keep their familiar appearance.
enum Widen : uint8_t { Stretch, ZeroBits, RepeatGreen };  // RepeatGreen duplicates green's lowest bit
enum UnusedBits : uint8_t { Ones, Zeros, Kept };          // how the unused bits are filled
struct PairRule {
    const ColorFormat &source, &target;
    Widen widen;
    UnusedBits unusedBits = Ones;
};
constexpr PairRule Exceptions[] = {
    {R5G6B5, RGB24, ZeroBits},
    {R5G6B5, ABGR32, ZeroBits},
    {R5G6B5, XRGB32, ZeroBits, Zeros},
    {X1R5G5B5, ARGB32, ZeroBits},
    {X1R5G5B5, ABGR32, ZeroBits},
    {A1R5G5B5, ABGR32, ZeroBits},
    {R5G5B5X1, ARGB32, ZeroBits},
    {R5G5B5X1, ABGR32, ZeroBits},
    {R5G5B5X1, R5G6B5, ZeroBits},
    {X1R5G5B5, R5G6B5, RepeatGreen},
    {X1R5G5B5, A4R4G4B4, RepeatGreen},
    {ARGB32, XRGB32, Stretch, Kept},
    {RGB24, X1R5G5B5, Stretch, Zeros},
    {XRGB32, X1R5G5B5, Stretch, Zeros},
    {XBGR32, X1R5G5B5, Stretch, Zeros},
    {R5G6B5, X1R5G5B5, Stretch, Zeros},
    {GrayPalette, X1R5G5B5, Stretch, Zeros},
};

// Describes a format with 8-bit channels as the equivalent mask format.
ColorFormat AsMasks(const ColorFormat& format) {
    if (format.channelBits != 8) return format;
    constexpr uint32_t masks[] = {0xFF, 0xFF00, 0xFF0000, 0xFF000000};
    const auto mask = [&](int i) { return i < format.channelCount ? masks[i] : 0; };
    return SetupColorFormat(format.channelCount * 8, mask(0), mask(1), mask(2), mask(3));
}

// Returns the format of ReadPixel's result: the format of the entries for a palette, and ARGB32 for a channel format
// that has no equivalent mask format.
ColorFormat FormatAsRead(const ColorFormat& format) {
    const bool repeats = format.channelBits == 8 && format.channelCount <= 2;
    return repeats || format.channelBits > 8 ? ARGB32 : AsMasks(format);
}
// Like FormatAsRead, for the source of a conversion. A format with one or two 8-bit channels is treated as having no
// alpha if a colour key or an alpha image supplies the alpha.
ColorFormat SourceFormat(const PixelConversion& c) {
    ColorFormat format = FormatAsRead(c.source.format);
    if ((c.keyToAlpha || c.alpha) && c.source.format.channelBits == 8 && !c.source.format.HasAlpha()) format.alpha = {};
    return format;
}
uint32_t ReadPixel(const ColorFormat& format, const uint8_t* bytes) {
    if (format.palette) return (*format.palette)[*bytes];
    if (format.channelBits <= 8) {
        const uint32_t pixel = ReadLittleEndian(bytes, format.bytesPerPixel);
        // A format with one or two channels repeats them to fill all four.
        return format.channelCount == 1 ? pixel * 0x01010101 : format.channelCount == 2 ? pixel * 0x00010001 : pixel;
    }
    std::array<uint8_t, 4> channels = {255, 255, 255, 255};
    const PixelValues values = format.floatChannels ? ReadPixelValues(format, bytes) : PixelValues{};
    for (size_t i = 0; i < format.channelCount; ++i)
        channels[i] = !format.floatChannels ? bytes[2 * i + 1]
                      : values[i] > 1       ? 255
                      : values[i] > 0       ? uint8_t(float(values[i]) * 255)
                                            : 0;
    return ToARGB({channels[0], channels[1], channels[2], channels[3]});
}

uint32_t ConvertChannel(uint32_t value, ColorChannel from, ColorChannel to) {
    if (!to.width) return 0;  // a channel may be as wide as a pixel
    if (from.width >= to.width) return value >> (from.width - to.width) << to.shift;
    return from.width ? uint32_t(uint64_t(value) * to.MaxValue() / from.MaxValue()) << to.shift : 0;
}

struct PixelConverter {
    ColorFormat source, target;
    Widen widen = Stretch;
    uint32_t set = 0;  // unused bits to set
    bool keyToAlpha, redToAlpha, alphaOnly;
    bool isIdentity = false, canCopyRows = false;  // values are unchanged; rows can be copied as bytes
    uint32_t key = 0;                              // the colour key in the source's red, green and blue bits

    explicit PixelConverter(const PixelConversion& c)
        : source(SourceFormat(c)),
          target(AsMasks(c.target.format)),
          keyToAlpha(c.keyToAlpha && target.alpha.width && !source.alpha.width && !c.redToAlpha && !c.alpha),
          redToAlpha(c.redToAlpha),
          alphaOnly(c.alphaOnly) {
        const bool plain = !c.redToAlpha && !c.alphaOnly && !c.alpha;
        const auto exception = std::ranges::find_if(Exceptions, [&](const PairRule& pair) {
            return source.SameLayout(pair.source) && target.SameLayout(pair.target);
        });
        const bool hasException =
            plain && !c.mirrored && !c.skip && c.dither == Dither::None && exception != std::end(Exceptions);
        const UnusedBits unusedBits = hasException ? exception->unusedBits : Ones;
        widen = c.shiftUp || (keyToAlpha && source.SameLayout(R5G6B5) && target.SameLayout(ARGB32)) ? ZeroBits
                : hasException                                                                      ? exception->widen
                                                                                                    : Stretch;
        set = unusedBits == Ones ? target.unusedMask : 0;
        const bool equal = c.source.format.SameLayout(c.target.format);
        isIdentity = plain && !keyToAlpha && !source.palette && (unusedBits == Kept || equal);
        canCopyRows = isIdentity && (equal || c.source.format.SameLayout(source));
        ColorFormat entryFormat = source;
        entryFormat.palette = nullptr;
        entryFormat.unusedMask = 0;
        key = ToPixel(entryFormat, FromARGB(c.keyColor));
    }

    uint32_t ConvertColorChannel(uint32_t pixel, ColorChannel from, ColorChannel to) const {
        const uint32_t value = from.Of(pixel);
        return widen != Stretch && from.width < to.width ? value << (to.width - from.width) << to.shift
                                                         : ConvertChannel(value, from, to);
    }

    uint32_t Alpha(uint32_t pixel) const {
        if (redToAlpha) return ConvertChannel(source.red.Of(pixel), source.red, target.alpha);
        if (keyToAlpha) {
            const uint32_t colors = source.red.mask | source.green.mask | source.blue.mask;
            return (pixel & colors) == key ? 0 : target.alpha.mask;
        }
        return source.alpha.width ? ConvertChannel(source.alpha.Of(pixel), source.alpha, target.alpha)
                                  : target.alpha.mask;
    }

    // Converts a value from ReadPixel to a target pixel.
    uint32_t operator()(uint32_t pixel) const {
        if (isIdentity) return pixel;
        const uint32_t otherBits = Alpha(pixel) | set;
        if (alphaOnly) return otherBits;
        return ConvertColorChannel(pixel, source.red, target.red) |
               ConvertColorChannel(pixel, source.green, target.green) |
               ConvertColorChannel(pixel, source.blue, target.blue) | otherBits |
               (widen == RepeatGreen ? (source.green.Of(pixel) & 1) << target.green.shift : 0);
    }
};

// Rounds some pixels up by one step, in proportion to the value of the bits that their channels lose.
class Ditherer {
public:
    Ditherer(const PixelConverter& converter, Dither kind) : kind(kind) {
        const auto add = [this](ColorChannel from, ColorChannel to) {
            if (to.width && from.width > to.width) channels.push_back({from, to});
        };
        if (kind == Dither::None || converter.alphaOnly) return;
        add(converter.source.red, converter.target.red);
        add(converter.source.green, converter.target.green);
        add(converter.source.blue, converter.target.blue);
        if (!converter.redToAlpha) add(converter.source.alpha, converter.target.alpha);
    }
    uint32_t operator()(uint32_t pixel, uint32_t converted, int x, int y) {
        constexpr int matrix[4][4] = {{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};
        for (Channel& c : channels) {
            const uint32_t step = 1u << (c.from.width - c.to.width), dropped = c.from.Of(pixel) & (step - 1);
            const bool roundsUp = kind == Dither::Ordered ? step * uint32_t(matrix[y & 3][x & 3]) >> 4 < dropped
                                                          : (c.error += dropped) >= step;
            c.error &= step - 1;
            if (roundsUp && c.to.Of(converted) < c.to.MaxValue()) converted += 1u << c.to.shift;
        }
        return converted;
    }

private:
    struct Channel {
        ColorChannel from, to;
        uint32_t error = 0;
    };
    Dither kind;
    std::vector<Channel> channels;
};

// ---- Converting rows ----

void Store(uint8_t* write, int bytes, uint32_t pixel) {
    switch (bytes) {
        case 1: *write = uint8_t(pixel); break;
        case 2: std::memcpy(write, &pixel, 2); break;
        case 3: std::memcpy(write, &pixel, 3); break;
        case 4: std::memcpy(write, &pixel, 4); break;
    }
}

// Stores convert(source bytes, x, y) for each pixel.
template <class Convert>
void ConvertEach(const PixelConversion& c, const ImageView& source, const ImageView& target, Convert convert) {
    const int sourceBytes = source.format.bytesPerPixel, targetBytes = target.format.bytesPerPixel;
    const auto run = [&](auto bytes) {
        for (int y = 0; y < source.height; ++y) {
            const uint8_t* read = source.Row(y);
            uint8_t* write = target.Row(y);
            for (int x = 0; x < source.width; ++x, read += sourceBytes, write += bytes)
                Store(write, bytes, convert(read, x, y));
        }
    };
    if (!c.mirrored && !c.skip) {
        switch (targetBytes) {
            case 1: return run(std::integral_constant<int, 1>());
            case 2: return run(std::integral_constant<int, 2>());
            case 3: return run(std::integral_constant<int, 3>());
            case 4: return run(std::integral_constant<int, 4>());
        }
    }
    const ColorFormat layout = AsMasks(source.format);
    const uint32_t comparedBits = source.format.palette || source.format.channelBits > 8 ? 0xFF : ~layout.unusedMask;
    const bool skips = c.skip && source.format.channelBits <= 8;
    for (int y = 0; y < source.height; ++y)
        for (int x = 0; x < source.width; ++x) {
            const uint8_t* read = source.At(x, y);
            if (skips &&
                !((ReadLittleEndian(read, sourceBytes) ^ *c.skip) & comparedBits & (~0u >> (32 - 8 * sourceBytes))))
                continue;
            Store(target.At(c.mirrored ? source.width - 1 - x : x, y), targetBytes, convert(read, x, y));
        }
}

// Both may be parts of one image, so the order ensures that each row is read before it is overwritten.
void CopyRows(const ImageView& source, const ImageView& target) {
    const bool backwards = (target.pixels > source.pixels) == (source.pitch > 0);
    for (int i = 0; i < source.height; ++i) {
        const int y = backwards ? source.height - 1 - i : i;
        std::memmove(target.Row(y), source.Row(y), size_t(source.width) * source.format.bytesPerPixel);
    }
}

// Packs two indices into each byte, the first in the low nibble.
void PackIndices(const ImageView& source, const ImageView& target, int left) {
    for (int y = 0; y < source.height; ++y) {
        const uint8_t* read = source.Row(y);
        uint8_t* write = target.Row(y) + left / 2;
        for (int x = 0; x < source.width; x += 2)
            *write++ = uint8_t(x + 1 < source.width ? read[x + 1] << 4 | read[x] : read[x]);
    }
}

void ConvertToPalette(const PixelConversion& c, const ImageView& source, const ImageView& target) {
    const ColorFormat& from = source.format;
    const auto nearest = [&](const uint8_t* read) {
        ColorFormat format = FormatAsRead(from);
        format.palette = nullptr;
        return ToPixel(target.format, FromPixel(format, ReadPixel(from, read)));
    };
    if (!from.palette)
        return ConvertEach(c, source, target, [&](const uint8_t* read, int, int) { return nearest(read); });
    std::array<uint8_t, 256> index;
    const bool remap = c.remapPalette && *from.palette != *target.format.palette;
    for (int i = 0; i < 256; ++i) {
        const auto old = uint8_t(i);
        index[size_t(i)] = remap ? uint8_t(nearest(&old)) : old;
    }
    ConvertEach(c, source, target, [&](const uint8_t* read, int, int) { return index[*read]; });
}

// Converts to a format with 16-bit or float channels.
void ConvertWide(const PixelConversion& c, const ImageView& source, const ImageView& target) {
    for (int y = 0; y < source.height; ++y)
        for (int x = 0; x < source.width; ++x)
            WritePixelValues(target.format, ReadPixelValues(source.format, source.At(x, y)),
                             target.At(c.mirrored ? source.width - 1 - x : x, y));
}

// ---- Fast paths for byte-sized channels ----

// Returns the offset of the source byte if each target pixel is just a copy of it, as when red is used as a mask.
std::optional<int> FindCopiedByte(const PixelConverter& converter, const ColorFormat& from) {
    const ColorChannel red = converter.source.red;
    const bool isByte = red.width == 8 && red.shift % 8 == 0 && !from.palette && from.channelBits <= 8;
    if (!isByte || !converter.redToAlpha || !converter.alphaOnly || converter.target.alpha.mask != 0xFF ||
        converter.set)
        return {};
    return from.channelCount ? 0 : red.shift / 8;
}

struct ByteSwizzle {                  // for 32-bit targets
    std::array<int8_t, 4> from = {};  // the source byte for each target byte
    uint32_t keep = 0, set = 0;       // bits taken from the source; bits that are always set
};

std::optional<ByteSwizzle> FindByteSwizzle(const PixelConverter& converter) {
    const ColorFormat &source = converter.source, &target = converter.target;
    const auto isByte = [](ColorChannel c) { return c.width == 8 && c.shift % 8 == 0; };
    if (source.bytesPerPixel != 3 && source.bytesPerPixel != 4) return {};
    for (const ColorFormat* f : {&source, &target})
        if (!isByte(f->red) || !isByte(f->green) || !isByte(f->blue) || (f->alpha.width && !isByte(f->alpha)))
            return {};
    if (target.bytesPerPixel != 4 || converter.keyToAlpha) return {};

    ByteSwizzle swizzle;
    swizzle.set = converter.set;
    const auto mapByte = [&swizzle](ColorChannel to, ColorChannel from) {
        swizzle.from[to.shift / 8] = int8_t(from.shift / 8);
        swizzle.keep |= to.mask;
    };
    if (!converter.alphaOnly) {
        mapByte(target.red, source.red);
        mapByte(target.green, source.green);
        mapByte(target.blue, source.blue);
    }
    if (converter.redToAlpha && target.alpha.width) {
        mapByte(target.alpha, source.red);
    } else if (source.alpha.width && target.alpha.width) {
        mapByte(target.alpha, source.alpha);
    } else {
        swizzle.set |= target.alpha.mask;
    }
    return swizzle;
}

#ifdef __x86_64__
const bool canSwizzleFast = __builtin_cpu_supports("avx2");

// Converts as much of a row as possible in groups of 16 pixels, and returns the number of pixels converted.
template <int Bytes>
__attribute__((target("avx2"))) int SwizzleBytesFast(const uint8_t* source, uint8_t* target, int width,
                                                     bool canReadPastEnd, const ByteSwizzle& swizzle) {
    alignas(16) uint8_t order[16];
    for (int i = 0; i < 16; ++i) order[i] = uint8_t(i / 4 * Bytes + swizzle.from[i % 4]);
    const __m256i shuffle = _mm256_broadcastsi128_si256(_mm_load_si128(reinterpret_cast<__m128i*>(order)));
    const __m256i keep = _mm256_set1_epi32(int(swizzle.keep)), set = _mm256_set1_epi32(int(swizzle.set));
    // Each group of four pixels loads 16 bytes, even if it occupies only 12.
    const int count = std::max(width - (Bytes == 3 && !canReadPastEnd ? 2 : 0), 0) / 16 * 16;
    for (int x = 0; x < count; x += 16, source += 16 * Bytes, target += 64) {
        __builtin_prefetch(source + 1024);  // 20% faster than relying on the hardware prefetcher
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
const bool canSwizzleFast = false;
template <int Bytes>
int SwizzleBytesFast(const uint8_t*, uint8_t*, int, bool, const ByteSwizzle&) {
    return 0;
}
#endif

void SwizzleBytes(ImageView source, const ImageView& target, const ByteSwizzle& swizzle) {
    const int bytes = source.format.bytesPerPixel;
    if (source.pitch == source.width * bytes && target.pitch == source.width * 4)  // treat contiguous rows as one
        source.width *= std::exchange(source.height, 1);
    const auto swizzleFast = bytes == 4 ? SwizzleBytesFast<4> : SwizzleBytesFast<3>;
    for (int y = 0; y < source.height; ++y) {
        const bool canReadPastEnd = source.pitch > 0 ? y + 1 < source.height : y > 0;
        int x = canSwizzleFast ? swizzleFast(source.Row(y), target.Row(y), source.width, canReadPastEnd, swizzle) : 0;
        for (; x < source.width; ++x) {
            const uint8_t* read = source.Row(y) + x * bytes;
            uint32_t pixel = 0;
            for (int i = 0; i < 4; ++i) pixel |= uint32_t(read[swizzle.from[i]]) << 8 * i;
            target.Row<uint32_t>(y)[x] = (pixel & swizzle.keep) | swizzle.set;
        }
    }
}

bool IsPossible(const PixelConversion& c) {
    const ColorFormat &from = c.source.format, &to = c.target.format;
    const Size size = SizeOf(c.area);
    const Rect destination = AreaAt(c.position, size);
    const auto holds = [](const ImageView& image, const Rect& area) {
        return area.left >= 0 && area.top >= 0 && area.right <= image.width && area.bottom <= image.height;
    };
    if (c.area.IsEmpty() || from.blockType || to.blockType || !holds(c.source, c.area) || !holds(c.target, destination))
        return false;
    if (c.alpha && (c.alpha->format.blockType || !holds(*c.alpha, c.area))) return false;
    if (to.bitsPerPixel == 4) return from.palette && from.bytesPerPixel == 1 && c.position.x % 2 == 0;
    return from.bytesPerPixel && to.bytesPerPixel;
}

}  // namespace

PixelValues ReadPixelValues(const ColorFormat& format, const uint8_t* pixel) {
    PixelValues values = {1, 1, 1, 1};
    if (format.channelBits > 8) {
        for (size_t i = 0; i < format.channelCount; ++i) {
            float single;
            const auto bits = uint16_t(pixel[2 * i] | pixel[2 * i + 1] << 8);
            if (!format.floatChannels)
                values[i] = bits / 65535.;
            else if (format.channelBits == 16)
                values[i] = HalfToFloat(bits);
            else
                std::memcpy(&single, pixel + 4 * i, 4), values[i] = single;
        }
        return values;
    }
    const ColorFormat masks = FormatAsRead(format);
    const uint32_t value = ReadPixel(format, pixel);
    const ColorChannel channels[] = {masks.red, masks.green, masks.blue, masks.alpha};
    for (size_t i = 0; i < 4; ++i)
        if (channels[i].width) values[i] = double(channels[i].Of(value)) / channels[i].MaxValue();
    return values;
}

void WritePixelValues(const ColorFormat& format, const PixelValues& values, uint8_t* pixel) {
    const auto clamp = [](double value) { return value > 0 ? std::min(value, 1.) : 0; };
    if (format.channelBits <= 8) {
        const auto byte = [&](size_t i) { return uint8_t(clamp(values[i]) * 255 + .5); };
        return Store(pixel, format.bytesPerPixel, ToPixel(format, {byte(0), byte(1), byte(2), byte(3)}));
    }
    for (size_t i = 0; i < format.channelCount; ++i) {
        const auto single = float(values[i]);
        // Add a small epsilon, so that exact values aren't truncated to the step below.
        const uint16_t bits = format.floatChannels ? FloatToHalf(single) : uint16_t(clamp(values[i]) * 65535 + 1e-6);
        if (format.channelBits == 16)
            std::memcpy(pixel + 2 * i, &bits, 2);
        else
            std::memcpy(pixel + 4 * i, &single, 4);
    }
}

bool ConvertPixels(const PixelConversion& c) {
    if (!IsPossible(c)) return false;
    const ColorFormat &from = c.source.format, &to = c.target.format;
    const ImageView source = c.source.Part(c.area);
    if (to.bitsPerPixel == 4) {
        ImageView rows = c.target;
        rows.pixels = rows.Row(c.position.y);
        PackIndices(source, rows, c.position.x);
        return true;
    }
    const ImageView target = c.target.Part(AreaAt(c.position, SizeOf(c.area)));
    const PixelConverter converter(c);
    const bool special = c.mirrored || c.skip || c.alpha || c.dither != Dither::None;
    const bool remaps = c.remapPalette && from.palette != to.palette;
    if (to.palette && !(from.palette && !remaps && !special)) {
        ConvertToPalette(c, source, target);
    } else if (!special && (converter.canCopyRows || to.palette)) {
        CopyRows(source, target);
    } else if (to.channelBits > 8) {
        ConvertWide(c, source, target);
    } else if (special) {
        Ditherer dither(converter, c.dither);
        const ColorFormat alphaFormat = c.alpha ? FormatAsRead(c.alpha->format) : ColorFormat();
        const bool usesAlphaImage = c.alpha && !converter.source.alpha.width && converter.target.alpha.width;
        ConvertEach(c, source, target, [&](const uint8_t* read, int x, int y) {
            const uint32_t pixel = ReadPixel(from, read);
            uint32_t converted = converter(pixel);
            if (usesAlphaImage) {
                const uint8_t* alphaPixel = c.alpha->At(c.area.left + x, c.area.top + y);
                converted &= ~converter.target.alpha.mask;
                converted |= ConvertChannel(alphaFormat.red.Of(ReadPixel(c.alpha->format, alphaPixel)), alphaFormat.red,
                                            converter.target.alpha);
            }
            return dither(pixel, converted, x, y);
        });
    } else if (from.palette) {
        std::array<uint32_t, 256> pixels;
        std::ranges::transform(*from.palette, pixels.begin(), converter);
        ConvertEach(c, source, target, [&](const uint8_t* read, int, int) { return pixels[*read]; });
    } else if (const auto copiedByte = FindCopiedByte(converter, from)) {
        ConvertEach(c, source, target, [at = *copiedByte](const uint8_t* read, int, int) { return read[at]; });
    } else if (const auto swizzle = FindByteSwizzle(converter); swizzle && AsMasks(from).SameLayout(converter.source)) {
        SwizzleBytes(source, target, *swizzle);
    } else if (from.channelCount) {
        ConvertEach(c, source, target, [&](const uint8_t* read, int, int) { return converter(ReadPixel(from, read)); });
    } else {
        const int bytes = from.bytesPerPixel;
        ConvertEach(c, source, target,
                    [&](const uint8_t* read, int, int) { return converter(ReadLittleEndian(read, bytes)); });
    }
    return true;
}

}  // namespace library
