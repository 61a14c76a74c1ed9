// Tests the per-pixel blending rules with every kind of draw and every instruction set.
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <random>

#include "library/core/text.h"
#include "library/software/draw.h"
#include "library/software/pixels.h"

using namespace library;

namespace {

// Says where a source pixel's colour comes from: a palette, the pixel itself, or the pixel with
// its own alpha. Flat has no source image and goes with Box.
enum Kind { Index, Color, Alpha, Flat };
enum Draw { Plain, Scaled, Rotated, Triangle, Box };
// Indexed by Draw, so both lists must keep the same order.
const char* const DrawNames[] = {"blit", "scaled", "rotated", "triangle", "box"};

// Alpha sources have 32 bits whatever was asked for, so a test for a 16-bit target must supply
// their colours in 32-bit form.
MemoryImage MakeImage(int width, int height, int bits, Kind kind) {
    MemoryImage image;
    if (kind == Alpha) bits = 32;
    EXPECT_TRUE(SetupPixels(image, width, height, bits == 32 ? PixelKind::XRGB32 : PixelKind::R5G6B5, kind == Alpha,
                            kind == Index));
    return image;
}

// A wipe image has one byte per pixel, which the tests use as that pixel's opacity.
MemoryImage MakeWipe(int width, int height) {
    MemoryImage image;
    EXPECT_TRUE(SetupPixels(image, width, height, PixelKind::Byte, false));
    return image;
}

uint32_t PixelAt(const MemoryImage& image, int x, int y) {
    // Starts at zero because a smaller pixel overwrites only the low bytes.
    uint32_t pixel = 0;
    std::memcpy(&pixel, image.At(x, y), image.data->format->bytesPerPixel);
    return pixel;
}

// Converts a pixel between 16 and 32 bits.
uint32_t Converted(uint32_t pixel, int from, int to) {
    if (from == to) return pixel;
    // Widening clears byte 3, so callers that need alpha must add it themselves.
    return to == 16 ? ToPixel(R5G6B5, FromARGB(pixel)) : ToARGB(FromPixel(R5G6B5, pixel)) & 0xFFFFFF;
}

std::string Hex(uint32_t pixel) { return FormatText("%08X", pixel); }

// Draws the source over the target so that the first row of texels maps one-to-one to pixels.
void DrawOver(Draw draw, MemoryImage& target, const MemoryImage& source, Ink ink, const MemoryImage* wipe) {
    // The scaled draw doubles only the height, so columns still match one-to-one. The triangle's
    // texture coordinates equal its positions, and its legs are twice the image's size, so its
    // slanted edge stays clear of the first row.
    const int width = source.width, height = source.height;
    switch (draw) {
        case Plain: return Blit(target, source, {}, ink, wipe);
        case Scaled: return BlitScaled(target, source, {0, 0, width, 2 * height}, ink, wipe);
        case Rotated: return BlitRotated(target, source, {.centre = {width / 2, height / 2}}, ink, wipe);
        default:
            return BlitTriangle(target, source,
                                {{{0, 0, 0, 0}, {2 * width, 0, 2 * width, 0}, {0, 2 * height, 0, 2 * height}}}, ink,
                                wipe);
    }
}

// Sets up the drawing state that the tests share: a clip area larger than their images and the
// wipe table. Tests may lower the instruction set, so the destructor puts back the highest level
// used here and later tests don't inherit the limit.
struct SoftwarePixels : testing::Test {
    SoftwarePixels() {
        SetPixelClip({0, 0, 1000, 1000});
        BuildWipeTable(128, 255);  // uses the wipe image's values as opacities
    }
    ~SoftwarePixels() override { LimitPixelInstructions(2); }
};

// Unpacks a 0xRRGGBB tint and turns the meaning of transparency round: an ink is opaque when key
// colours and full or zero alpha get no special treatment.
Ink MakeInk(int mode, int opacity, uint32_t tint, bool usesTransparency) {
    return {.blend = Blend(mode),
            .opacity = opacity,
            .tint = {int(tint >> 16 & 255), int(tint >> 8 & 255), int(tint & 255)},
            .opaque = !usesTransparency};
}

// One blending rule with inputs that make it visible and the exact pixel it must give. The same
// result is demanded of each listed draw and each instruction set.
struct Case {
    const char* rule;
    int bits, mode;
    Kind kind;
    int wipeValue;  // -1 means no wipe image
    int alpha;      // for a 16-bit `source`; a 32-bit one includes it
    bool usesTransparency;
    int opacity;
    uint32_t tint, source, old, expected;  // in the target's format
    // Rows override this when the draws differ, or when a flat shape can only be drawn as a box.
    std::vector<Draw> draws = {Plain, Scaled, Rotated, Triangle};
};

// As a tint, white leaves colours as they are.
constexpr uint32_t White = 0xFFFFFF;
// The values expose rounding. In the first row 255 * 255 >> 8 is 254, so blue ends as 0xFE; with a
// second weight of 254 it falls to 0xFC. Opacity 77 in rows of mode 0 or 4 must have no effect.
// Boxes are checked only here, as the random test below doesn't draw them.
const Case Cases[] = {
    {"a weight of 255 is not fully opaque", 32, 0, Color, 255, 0, false, 77, White, 0x0000FF, 0, 0x0000FE},
    {"two weights", 32, 0, Alpha, 255, 0, true, 77, White, 0xFE0000FF, 0, 0x0000FC},
    {"mixing keeps byte 3", 32, 1, Color, -1, 0, false, 128, White, 0xFFFFFFFF, 0xAB000000, 0xAB7F7F7F},
    {"opaque alpha", 32, 1, Alpha, -1, 0, true, 254, White, 0xFF0000FF, 0, 0xFD},
    {"opaque alpha as a weight", 32, 1, Alpha, -1, 0, false, 254, White, 0xFF0000FF, 0, 0xFC},
    {"three weights", 32, 1, Alpha, 255, 0, false, 254, White, 0xFE0000FF, 0x00FF00, 0x0004FA},
    {"16 bits round toward zero", 16, 1, Color, -1, 0, false, 9, White, 0x0000, 0xFFFF, 0xF7BE},
    {"16 bits with a weight round down", 16, 1, Color, 1, 0, false, 1, White, 0x0000, 0x8410, 0x7BEF},
    {"tint on a 5-bit channel", 16, 1, Color, -1, 0, false, 254, 0x80FFFF, 0xF800, 0, 0x7000},
    {"add carries", 16, 2, Color, -1, 0, false, 255, White, 0x0400, 0x0400, 0x0FC0},
    {"add into byte 3", 32, 2, Color, -1, 0, false, 255, White, 0x808080, 0x808080, 0x01FFFFFF},
    {"add by three factors", 32, 2, Alpha, 255, 0, false, 255, White, 0xFFFFFFFF, 0, 0xFCFCFC},
    {"16-bit add applies alpha before tint", 16, 2, Alpha, -1, 128, false, 255, 0xC8FFFF, 0xF800, 0, 0x5800},
    {"subtract a colour from itself", 32, 3, Color, -1, 0, false, 255, White, 0x123456, 0xFF123456, 0x010100},
    {"subtract a palette image at zero opacity", 16, 3, Index, -1, 0, false, 0, White, 0xFFFF, 0x1234, 0x1A14},
    {"subtract a palette image at zero opacity", 32, 3, Index, -1, 0, false, 0, White, 0xFFFFFF, 0xAA123456, 0x133556},
    {"multiply", 16, 4, Color, 255, 0, false, 77, White, 0xFFFF, 0xFFFF, 0xEFBD},
    {"invert, then tint", 32, 10, Color, -1, 0, false, 255, 0x808080, 0, 0, 0x7F7F7F},
    {"tint, then invert", 32, 10, Flat, -1, 0, false, 255, 0x808080, 0, 0, 0xFEFEFE, {Box}},
    {"multiply with opacity", 16, 11, Color, -1, 0, false, 200, White, 0x1234, 0xFFFF, 0x4376},
    {"multiply with opacity and alpha", 16, 11, Alpha, -1, 255, false, 200, White, 0x1234, 0xFFFF, 0x3B55},
    {"exact green", 16, 11, Alpha, -1, 255, false, 255, White, 0x03E0, 0x0420, 0x0200},
    {"green with a tint", 16, 11, Alpha, -1, 255, false, 255, 0xFFFFFE, 0x03E0, 0x0420, 0x01E0},
    {"a plain blit ignores alpha", 32, 0, Alpha, -1, 0, false, 77, White, White, 0x11000000, White, {Plain}},
    {"others don't", 32, 0, Alpha, -1, 0, false, 77, White, White, 0x11000000, 0x11000000, {Scaled, Rotated, Triangle}},
    {"alpha 0 leaves the target unchanged", 32, 4, Alpha, -1, 0, true, 77, White, White, 0x11223344, 0x11223344},
    {"wipe value 0 leaves the target unchanged", 32, 4, Color, 0, 0, true, 77, White, 0, 0x11223344, 0x11223344},
    {"tinted shape", 32, 0, Flat, -1, 0, false, 77, 0xFFFFFE, 0xFFFFFFFF, 0, 0xFFFEFEFD, {Box}},
};

TEST_F(SoftwarePixels, MatchKnownValues) {
    // The width is no multiple of 4, 8 or 16, so code that handles pixels in groups is left with a
    // remainder to draw too.
    constexpr int Width = 37, Height = 2;
    for (int instructionSet = 0; instructionSet <= 2; ++instructionSet)
        for (const Case& c : Cases)
            for (const Draw draw : c.draws) {
                SCOPED_TRACE(
                    FormatText("%s, %d bits, %s, version %d", c.rule, c.bits, DrawNames[draw], instructionSet));
                LimitPixelInstructions(instructionSet);
                MemoryImage target = MakeImage(Width, Height, c.bits, Color);
                FillPixels(target, target.Bounds(), c.old);
                const Ink ink = MakeInk(c.mode, c.opacity, c.tint, c.usesTransparency);
                if (draw == Box) {
                    FillAreas(target, {{target.Bounds()}}, c.source, ink);
                } else {
                    MemoryImage source = MakeImage(Width, Height, c.bits, c.kind);
                    // No source in the table equals this key, so no pixel is dropped by accident.
                    source.data->keyColor = 0x01020304;
                    // With every entry the same, a palette image shows the wanted colour whatever
                    // index is stored.
                    source.data->palette.fill(c.source);
                    // The table gives this colour in 16 bits, but an alpha source stores 32, so it
                    // is widened and the alpha put in byte 3.
                    const bool isWidened = c.bits == 16 && c.kind == Alpha;
                    FillPixels(source, source.Bounds(),
                               isWidened ? Converted(c.source, 16, 32) | uint32_t(c.alpha) << 24 : c.source);
                    MemoryImage wipe = MakeWipe(Width, Height);
                    // A wipe value of -1 fills the image with 255, but the draw then gets no wipe
                    // image at all.
                    FillPixels(wipe, wipe.Bounds(), uint32_t(c.wipeValue));
                    DrawOver(draw, target, source, ink, c.wipeValue < 0 ? nullptr : &wipe);
                }
                for (int x = 0; x < Width; ++x) ASSERT_EQ(Hex(PixelAt(target, x, 0)), Hex(c.expected)) << x;
            }
}

// ---- Comparison with a reference implementation ----

struct Texel {
    // Already in the target's format, after any palette lookup or conversion.
    uint32_t color;
    int alpha = -1;      // -1 if the source has no alpha
    int wipeValue = -1;  // -1 if there is no wipe image
    bool key = false;
};

// The settings that hold for a whole draw; what varies by pixel is in Texel.
struct DrawCase {
    int bits, mode, opacity;
    uint32_t tint;
    Kind kind;
    bool usesTransparency;
    Draw draw;
};

// Computes one pixel with plain arithmetic, a channel at a time. It first settles whether the
// target changes at all, then gathers alpha and wipe value into one weight, and then blends. Add
// and subtract only collect their contributions in the loop and combine them with the target as
// packed pixels at the end.
uint32_t ExpectedPixel(const DrawCase& s, Texel texel, uint32_t old) {
    const bool is32Bit = s.bits == 32, tint = s.tint != White;
    int mode = s.mode;
    // Mixing at full opacity is a copy. Weighted by 255 / 256 instead, a channel of 255 over 0
    // would end as 254.
    if (mode == 1 && s.opacity == 255) mode = 0;
    // Subtracting a palette image isn't skipped at zero opacity: the guard bits at the end still
    // turn 0xAA123456 into 0x133556.
    if (s.opacity == 0 && (mode == 1 || mode == 2 || (mode == 3 && s.kind != Index))) return old;
    if ((s.usesTransparency && texel.key) || texel.wipeValue == 0) return old;
    // This must follow the change of mode above, so that mixing at opacity 255 ignores alpha in a
    // plain blit as well.
    if (s.draw == Plain && mode == 0 && !s.usesTransparency && texel.wipeValue < 0 && !tint) texel.alpha = -1;
    if (s.usesTransparency && texel.alpha == 0) return old;
    // Full alpha then adds no factor. At opacity 254 a channel of 255 over 0 gives 253, but 252 if
    // alpha 255 were multiplied in.
    if (s.usesTransparency && texel.alpha == 255) texel.alpha = -1;
    const bool isUnweighted = texel.alpha < 0 && texel.wipeValue < 0;
    if (mode == 0 && isUnweighted && !tint) return is32Bit ? texel.color : texel.color & 0xFFFF;

    // Each factor of the weight is in 256ths.
    uint64_t weight = 1;
    int shift = 0;
    const auto factor = [&](int value) {
        if (value >= 0) weight *= uint64_t(value), shift += 8;
    };
    factor(texel.alpha);
    factor(texel.wipeValue);
    const uint64_t opacity = uint64_t(s.opacity);

    // The tint has its own bit position because it stays in 8-bit channels even when the pixel has
    // 5 or 6 bits.
    struct Field {
        int firstBit, width, tint;
    };
    const std::array<Field, 3> fields = is32Bit ? std::array<Field, 3>{{{0, 8, 0}, {8, 8, 8}, {16, 8, 16}}}
                                                : std::array<Field, 3>{{{0, 5, 0}, {5, 6, 8}, {11, 5, 16}}};
    // The blending modes keep the target's byte 3; add and subtract build their result from the
    // contributions instead.
    uint32_t result = is32Bit ? old & 0xFF000000 : 0, contributions = 0;
    for (const Field& field : fields) {
        // Signed, because the difference between source and target below may be negative.
        const int64_t maxValue = (1 << field.width) - 1, d = old >> field.firstBit & maxValue;
        const int64_t tintFactor = s.tint >> field.tint & 255;
        int64_t c = texel.color >> field.firstBit & maxValue;
        // Inverting comes before tinting: 0 becomes 255, and a tint of 0x80 makes that 128.
        if (mode == 10) c = maxValue - c;
        const int64_t untinted = c;
        c = c * tintFactor / 255;
        int64_t value = 0;
        if (mode == 2 || mode == 3) {
            if (isUnweighted) {
                // Dividing by 255 lets full opacity keep the whole colour, unlike the shifts used
                // with weights.
                value = int64_t(opacity) * c / 255;
            } else if (is32Bit) {
                value = int64_t(uint64_t(c) * weight * opacity >> (shift + 8));
            } else if (texel.wipeValue < 0) {
                // Alpha comes before tint here, and each step rounds. Red 31 at alpha 128 is 15,
                // and a tint of 200 makes it 11; the other order would give 12.
                value = int64_t(opacity) * ((untinted * texel.alpha >> 8) * tintFactor / 255) / 255;
            } else {
                value = int64_t(opacity) * int64_t(uint64_t(c) * weight >> shift) / 255;
            }
            contributions |= uint32_t(value) << field.firstBit;
            continue;
        }
        if (mode == 4) {
            // Multiplying uses the weight but not the opacity, and mixes in no share of the old
            // target.
            value = int64_t(uint64_t(c) * uint64_t(d) * weight >> (field.width + shift));
        } else {
            // Mode 11 moves the target toward the product of both colours, the other modes toward
            // the source colour.
            const int64_t blendTarget = mode == 11 ? c * d >> field.width : c;
            const int64_t total = int64_t(weight * (mode ? opacity : 1));
            const int bits = shift + (mode ? 8 : 0);
            if (!is32Bit && mode && isUnweighted) {
                // Division rounds toward zero: going from 31 to 0 at opacity 9 gives -279 / 255 =
                // -1 and so 30, where a shift by 8 would give 29.
                value = d + int64_t(opacity) * (blendTarget - d) / 255;
            } else if (!is32Bit && mode == 11 && texel.wipeValue < 0 && !tint && field.width == 6) {
                // Green keeps five more bits of the product here. For 31 and 33 with alpha and
                // opacity 255 the result is 16; the general formula below, which applies once
                // there is a tint, gives 15.
                value = d + (((c * d >> 1) - 32 * d) * total >> (bits + 5));
            } else {
                // The shift rounds negative differences down, so even the smallest weight takes 1
                // off: 16 toward 0 becomes 15.
                value = d + ((blendTarget - d) * total >> bits);
            }
        }
        result |= uint32_t(value) << field.firstBit;
    }
    if (mode != 2 && mode != 3) return result;
    // A guard bit is the one just above a channel, which is also the lowest bit of the next
    // channel up. It catches that channel's carry or borrow.
    const uint32_t guardBits = is32Bit ? 0x01010100 : 0x010820, colorMask = is32Bit ? White : 0xFFFF;
    const int guardShift = is32Bit ? 8 : 5;
    uint32_t sum;
    if (mode == 2) {
        // The guard bits are taken out of both operands first, so that one set after the addition
        // can only be a carry.
        sum = (contributions & colorMask & ~guardBits) + (old & colorMask & ~guardBits);
        // A carry fills the channel below it with ones, and the lowest bits removed before are put
        // back. 0x808080 plus 0x808080 carries three times and gives 0x01FFFFFF, so the top carry
        // stays in byte 3. In 16 bits only the upper five bits of green are filled.
        sum |=
            ((sum & guardBits) - ((sum & guardBits) >> guardShift)) | ((contributions | old) & guardBits & colorMask);
    } else {
        // Each channel can borrow from the guard bit set above it. A guard bit that is used up
        // clears the channel in the next line. Those left over stay in the result, so 0x123456
        // minus itself is 0x010100, not 0.
        sum = (old | guardBits) - (contributions & ~guardBits);
        sum &= (sum & guardBits) - ((sum & guardBits) >> guardShift);
    }
    return is32Bit ? sum : sum & 0xFFFF;
}

// If the source has no colour key, only a plain blit ignores its alpha.
TEST_F(SoftwarePixels, AreBlendedByAlphaEvenWithoutAColourKey) {
    MemoryImage source = MakeImage(2, 2, 32, Alpha);
    FillPixels(source, source.Bounds(), 0x80FFFFFF);
    // Setup with alpha turns the colour key on, so it has to be switched off by hand.
    source.data->hasKeyColor = false;
    // Each draw enlarges the 2 by 2 source to cover the whole 4 by 4 target.
    const std::function<void(MemoryImage&)> draws[] = {
        [&](MemoryImage& t) {
            BlitScaled(t, source, {0, 0, 4, 4});
        },
        [&](MemoryImage& t) {
            BlitRotated(t, source, {.centre = {2, 2}, .scaleX = 2, .scaleY = 2});
        },
        [&](MemoryImage& t) {
            BlitQuad(t, source, {{{0, 0}, {4, 0}, {4, 4}, {0, 4}}});
        },
    };
    SetPixelClip({0, 0, 4, 4});
    for (const auto& draw : draws) {
        MemoryImage target = MakeImage(4, 4, 32, Color);
        FillPixels(target, target.Bounds(), 0);
        draw(target);
        // White at alpha 0x80 over black is 255 * 128 >> 8 = 127 in each channel, and byte 3 stays
        // 0.
        EXPECT_EQ(*reinterpret_cast<const uint32_t*>(target.At(1, 1)), 0x7F7F7Fu);
    }
}

TEST_F(SoftwarePixels, MatchTheReferenceInRandomCombinations) {
    constexpr int Width = 53, Height = 2;
    // The fixed seed repeats the same rounds in every run, so the round number in a failure
    // message is enough to find it again.
    std::mt19937 random(1);
    const auto pick = [&](auto... values) { return std::array{values...}[random() % sizeof...(values)]; };
    for (int round = 0; round < 12000; ++round) {
        // Repeated values make a choice likelier: two rounds in three have a 32-bit target on
        // average.
        const DrawCase s{.bits = pick(16, 32, 32),
                         .mode = pick(0, 1, 2, 3, 4, 10, 11),
                         .opacity = pick(0, 1, 100, 254, 255, 255),
                         .tint = pick(White, White, 0x80FF01u, 0xFFFFFEu),
                         .kind = pick(Index, Color, Alpha, Alpha),
                         .usesTransparency = pick(true, false),
                         .draw = pick(Plain, Scaled, Rotated, Triangle)};
        const bool hasWipe = pick(true, false, false);
        // Only colour sources may differ from the target in format. A palette holds colours in the
        // target's format, and alpha needs 32 bits.
        const int texelBits = s.kind == Color ? pick(s.bits, 16, 32) : s.kind == Alpha ? 32 : s.bits;
        SCOPED_TRACE(FormatText(
            "%d on %d bits, mode %d, opacity %d, tint %06X, kind %d, transparency %d, %s, wipe %d, round %d", texelBits,
            s.bits, s.mode, s.opacity, s.tint, int(s.kind), s.usesTransparency, DrawNames[s.draw], hasWipe, round));
        LimitPixelInstructions(round % 3);

        MemoryImage target = MakeImage(Width, Height, s.bits, Color),
                    source = MakeImage(Width, Height, texelBits, s.kind);
        MemoryImage wipe = MakeWipe(Width, Height);
        for (uint32_t& color : source.data->palette) color = random() & (s.bits == 16 ? 0xFFFF : 0xFFFFFFFF);
        // Index 3 fits in a byte and 0x5678 in 16 bits, so the key survives being stored in any of
        // these sources.
        source.data->keyColor = s.kind == Index ? 3 : 0x5678;
        std::array<uint32_t, Width> old;
        std::array<Texel, Width> texels;
        int alpha = 255;
        for (int x = 0; x < Width; ++x) {
            if (random() % 8 == 0)
                alpha = pick(0, 0, 255, 255, int(random() % 256));  // runs of equal alpha, as in sprites
            uint32_t stored = random();
            if (s.kind == Alpha) stored = (stored & White) | uint32_t(alpha) << 24;
            // A random pixel would hardly ever equal the key, so about a third are set to it.
            if (s.kind != Alpha && random() % 3 == 0) stored = source.data->keyColor;
            const uint32_t value = random() % 256;
            // All rows get the same pixels, so the result doesn't depend on which row a draw
            // samples.
            for (int y = 0; y < Height; ++y) {
                std::memcpy(source.At(x, y), &stored, source.data->format->bytesPerPixel);
                *wipe.At(x, y) = uint8_t(value);
            }
            // Reads back what was really stored, since a byte or 16 bits keep only part of the
            // random value. The palette lookup and key comparison need the shortened one.
            stored = PixelAt(source, x, 0);
            texels[x] = {.color = s.kind == Index ? source.data->palette[stored] : Converted(stored, texelBits, s.bits),
                         .alpha = s.kind == Alpha ? alpha : -1,
                         .wipeValue = hasWipe ? int(value) : -1,
                         .key = s.kind != Alpha && stored == source.data->keyColor};
            old[x] = random() & (s.bits == 16 ? 0xFFFF : 0xFFFFFFFF);
            // Each column gets its own old colour, so mixing up neighbouring target pixels shows
            // as well.
            FillPixels(target, {x, 0, x + 1, Height}, old[x]);
        }
        DrawOver(s.draw, target, source, MakeInk(s.mode, s.opacity, s.tint, s.usesTransparency),
                 hasWipe ? &wipe : nullptr);
        // Only the first row is compared, the one for which DrawOver maps texels one-to-one.
        for (int x = 0; x < Width; ++x)
            ASSERT_EQ(Hex(PixelAt(target, x, 0)), Hex(ExpectedPixel(s, texels[x], old[x])))
                << "x " << x
                << FormatText(", old %08X, colour %08X, alpha %d, wipe value %d", old[x], texels[x].color,
                              texels[x].alpha, texels[x].wipeValue);
    }
}

TEST_F(SoftwarePixels, AreCopiedFromATileToTheRightPositions) {
    constexpr int Side = 16, Border = 3;
    for (int instructionSet = 0; instructionSet <= 2; ++instructionSet) {
        LimitPixelInstructions(instructionSet);
        MemoryImage target = MakeImage(Side + 2 * Border, Side + 2 * Border, 32, Color);
        MemoryImage source = MakeImage(2 * Side, 2 * Side, 32, Color);
        FillPixels(target, target.Bounds(), 7);
        // Each pixel gets a different value made from its position, so a shift by even one pixel
        // or row is noticed. The 0xAB must arrive too, as an opaque copy includes byte 3.
        for (int y = 0; y < source.height; ++y)
            for (int x = 0; x < source.width; ++x)
                FillPixels(source, {x, y, x + 1, y + 1}, uint32_t(0xAB000000 + y * 256 + x));
        // The tile starts inside a larger image, so rows must advance by that image's stride and
        // not by the tile's width.
        Blit(target, BorrowPart(source, {5, 9, 5 + Side, 9 + Side}), {Border, Border}, {.opaque = true});
        for (int y = 0; y < target.height; ++y)
            for (int x = 0; x < target.width; ++x) {
                const int u = x - Border, v = y - Border;
                const bool inside = u >= 0 && u < Side && v >= 0 && v < Side;
                // The border of three pixels must keep its 7, which shows that nothing is written
                // past the tile's edges.
                ASSERT_EQ(Hex(PixelAt(target, x, y)), Hex(inside ? PixelAt(source, u + 5, v + 9) : 7))
                    << x << ", " << y << ", version " << instructionSet;
            }
    }
}

}  // namespace
