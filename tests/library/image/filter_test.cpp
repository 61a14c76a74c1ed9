/*
 * Runs image filters on small hand-made images and on noise, and compares the results with fixed
 * pixels or with slower reference code. Most tests build images, pass a source, a target and
 * sometimes a second image to FilterImage, then read the target back as packed 0xAARRGGBB values.
 * Colour rules are checked on one pixel first, then across a whole image against the same
 * per-pixel rule, and the blur is compared with a plain loop written here. Later tests cover
 * formats, overlapping memory, YUV input, scaling weights and blending. The expected values are
 * exact, including the rounding, so changed arithmetic in a filter shows up here even when it
 * differs by one.
 */
#include "library/image/filter.h"

#include "library/image/filter_rules.h"
#include "test_images.h"

namespace library {
namespace {

// Filters a 1x1 image in place, so source and target are the same pixel. Filters that combine two
// images get the other one through second. A refused filter is recorded as a failure but doesn't
// stop the helper, so the caller still compares the returned pixel.
uint32_t ApplyToPixel(uint32_t pixel, const ImageFilter& filter, const ImageView* second = nullptr,
                      bool premultiplied = false) {
    Image image = MakeImage(1, ARGB32, {pixel});
    EXPECT_TRUE(FilterImage(image, image, filter, second, premultiplied));
    return ReadPixels(image)[0];
}

TEST(Filters, ChangeSinglePixels) {
    // Expected values include fixed-point rounding, which is why white often comes back as 0xFE.
    // For the levels between 100 and 200, red 99 lies below the range and gives 0, green 200 gives
    // 0xFE, blue 150 is halfway and gives 0x7F, and alpha stays 0x80.
    const struct {
        const char* name;
        uint32_t pixel;
        ImageFilter filter;
        uint32_t expected;
        // Says that the colours are stored multiplied by alpha, so the rule has to act on the
        // straight colour. Inverting 0x80000000 turns black into white, which is stored as 0x80
        // per channel at alpha 0x80. A fully transparent pixel has no colour to recover and stays
        // zero.
        bool premultiplied = false;
    } cases[] = {
        {"grey", 0xFFFFFFFF, Mono{}, 0xFFFEFEFE},
        {"tinted", 0xFF000000, Mono{.red = 255}, 0xFFB20000},
        {"tinted, premultiplied", 0x80000000, Mono{.red = 255}, 0x80590000, true},
        {"tinted, fully transparent", 0x00000000, Mono{.red = 255}, 0x00000000, true},
        {"grey, premultiplied", 0x80800000, Mono{}, 0x80262626, true},
        {"dark is filled", 0xFF101010, BrightClip{.threshold = 20, .fill = Color{1, 2, 3, 4}}, 0x04010203},
        {"bright is unchanged", 0xFF202020, BrightClip{.threshold = 20, .fill = Color{1, 2, 3, 4}}, 0xFF202020},
        {"neutral scale", 0xFFC86432, BrightnessScale{}, 0xFFC66331},
        {"scale with an empty range", 0xFF646464, BrightnessScale{100, 100}, 0xFF000000},
        {"scale doesn't turn yellow into red", 0xFFFFFF00, BrightnessScale{0, 252}, 0xFFFFFF00},
        {"neutral", 0x80C86432, Hsb{}, 0x80C66331},
        {"neutral red", 0xFFFF0000, Hsb{}, 0xFFFD0000},
        {"neutral grey", 0xFF505050, Hsb{}, 0xFF505050},
        {"neutral white", 0xFFFFFFFF, Hsb{}, 0xFFFEFEFE},
        {"hue rotated by 180 degrees", 0xFFFF0000, Hsb{.hue = 180}, 0xFF00FDFD},
        {"absolute hue", 0xFF0000FF, Hsb{.absoluteHue = true, .hue = 360}, 0xFFFD0000},
        {"minimum saturation", 0xFFC83232, Hsb{.saturation = -255}, 0xFF7D7D7D},
        {"maximum saturation", 0xFFC86464, Hsb{.saturation = 255}, 0xFFFF2B2B},
        {"brightness is clamped to white", 0xFFC8C8C8, Hsb{.brightness = 300}, 0xFFFEFEFE},
        {"brightness is clamped to black", 0xFFC8C8C8, Hsb{.brightness = -1000}, 0xFF000000},
        {"inverted", 0x12345678, Invert{}, 0x12CBA987},
        {"inverted, premultiplied", 0x80000000, Invert{}, 0x80808080, true},
        {"inverted, fully transparent", 0x00000000, Invert{}, 0x00000000, true},
        {"levels between 100 and 200", 0x8063C896, Level{.minimum = 100, .maximum = 200}, 0x8000FE7F},
        {"levels with an empty range", 0xFF636465, Level{.minimum = 100, .maximum = 100}, 0xFF00FEFE},
        {"levels clamped to the maximum", 0xFF336699, Level{.outputMinimum = 250, .outputMaximum = 70}, 0xFF464646},
        {"gamma darkens midtones", 0xFF808080, Level{.gamma = 50}, 0xFF3F3F3F},
        {"two colours", 0xFF808080, TwoColor{.threshold = 0, .bright = Color{1, 2, 3}}, 0xFF010203},
        {"replaced", 0x04010203, Replacement{{1, 2, 3, 4}, {5, 6, 7, 8}}, 0x08050607},
        {"not replaced", 0x05010203, Replacement{{1, 2, 3, 4}, {5, 6, 7, 8}}, 0x05010203},
        {"not replaced, premultiplied", 0x05010204, Replacement{{1, 2, 3, 4}, {5, 6, 7, 8}}, 0x05010204, true},
        {"to premultiplied alpha", 0xFFFFFFFF, PremultipliedAlpha{}, 0xFFFEFEFE},
        {"to straight alpha", 0x80643200, InterpolatedAlpha{}, 0x80C76300},
        {"scaled channels", 0x80204060, FloatColorScale{{2, .5, 1, -1}, {0, 0, 1, 1}}, 0x7F4020FF},
        {"brightened, premultiplied", 0x80000000, FloatColorScale{{1, 1, 1, 1}, {1, 0, 0, 0}}, 0x80800000, true},
        {"faded, premultiplied", 0x80800000, FloatColorScale{{1, 1, 1, .5}, {}}, 0x40400000, true},
        {"brightened, fully transparent", 0x00000000, FloatColorScale{{1, 1, 1, 1}, {1, 0, 0, 0}}, 0x00000000, true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ApplyToPixel(c.pixel, c.filter, nullptr, c.premultiplied), c.expected) << c.name;
}

// The two gradient pixels stand for dark and bright. A dark grey of 0x10 picks the first one, or
// the last one when reversed. The result takes its alpha from the gradient too, as 0x80FF0000
// shows for an opaque input.
TEST(Filters, GradientMapSelectsByBrightness) {
    const Image gradient = MakeImage(2, ARGB32, {0xFF0000FF, 0x80FF0000});
    EXPECT_EQ(ApplyToPixel(0xFF101010, GradientMap{}, &gradient), 0xFF0000FFu);
    EXPECT_EQ(ApplyToPixel(0xFF101010, GradientMap{.reverse = true}, &gradient), 0x80FF0000u);
}

TEST(Filters, BrightClipWithoutAFillKeepsTargetPixels) {
    Image target = MakeImage(2, ARGB32, {7, 7});
    // Captures target by reference, so it writes to whichever image was assigned last. Source and
    // target must be separate here, as the point is which target pixels stay untouched.
    const auto clip = [&](const Pixels& source, int threshold, bool premultiplied) {
        EXPECT_TRUE(FilterImage(MakeImage(2, ARGB32, source), target, BrightClip{.above = true, .threshold = threshold},
                                nullptr, premultiplied));
    };
    // With above set, pixels brighter than the threshold are clipped: 0x10 is below 128 and is
    // copied, 0xF0 is above it and leaves the 7 in place.
    clip({0xFF101010, 0xFFF0F0F0}, 128, false);
    EXPECT_EQ(ReadPixels(target), (Pixels{0xFF101010, 7}));
    target = MakeImage(2, ARGB32, {0x03010203, 0x03010203});  // colours that dividing by alpha would change
    // The threshold applies to the straight colour. 0x80808080 holds 128 per channel, but divided
    // by its alpha of 128 that is 255, which exceeds 250, so it is clipped. The largest channel of
    // 0x05010204 becomes 4 * 255 / 5 = 204 and the pixel is copied unchanged.
    clip({0x05010204, 0x80808080}, 250, true);
    EXPECT_EQ(ReadPixels(target), (Pixels{0x05010204, 0x03010203}));
}

TEST(Filters, QuotientsAreExact) {
    // Both loops take every small number and then grow their steps in proportion, which keeps the
    // test quick. Divisors are consecutive up to 64, values up to 1024. The upper limit for values
    // is 255 * 65535.
    for (int divisor = 1; divisor <= 65535; divisor += 1 + divisor / 64)
        for (int value = 0; value <= 16711425; value += 1 + value / 1024) {
            const int below = value / divisor * divisor;  // rounding errors would appear around this multiple
            // For value 1000 and divisor 7, below is 994: 994 must give 142 and 993 must give 141.
            // The max keeps the number from going negative when below is 0. ASSERT ends the test
            // at the first mismatch instead of reporting thousands.
            for (const int n : {value, below, std::max(below - 1, 0)}) ASSERT_EQ(Quotient(n, divisor), n / divisor);
        }
}

// Large images are filtered on several threads and with SIMD instructions.
TEST(Filters, WholeImagesMatchThePerPixelRule) {
    // The odd width means that a row can't be divided evenly into groups of 2, 4 or 8 pixels, so
    // the leftover pixels at the end of a row are tested as well.
    const Image source = MakeNoise(601, 331, ARGB32), above = MakeNoise(601, 331, ARGB32);
    // Filters the whole image in one call, then applies the rule to each pixel in turn and demands
    // identical results. Each rule takes two pixels so that one loop serves both kinds of filter,
    // and the second image is passed even to filters that have no use for it.
    const auto expect = [&](const ImageFilter& filter, const auto& rule) {
        Image target = MakeImage(601, 331, ARGB32);
        EXPECT_TRUE(FilterImage(source, target, filter, &above));
        Pixels expected = ReadPixels(source);
        const Pixels other = ReadPixels(above);
        for (size_t i = 0; i < expected.size(); ++i)
            expected[i] = FromFilterPixel(rule(ToFilterPixel(expected[i]), ToFilterPixel(other[i])));
        EXPECT_EQ(ReadPixels(target), expected) << filter.index();
    };
    const Hsb hsb{.hue = 77, .saturation = 60, .brightness = -20};
    const Level level{.minimum = 20, .maximum = 220, .gamma = 130};
    const FloatColorScale scale{{.5, 2, 1, .7f}, {0, 0, .1f, 0}};
    // The rule is built once in the capture, not once per pixel, and the lambda drops the second
    // pixel that a single-image rule doesn't take.
    expect(hsb, [rule = HsbRule(hsb)](FilterPixel p, FilterPixel) { return rule(p); });
    expect(level, [rule = TableRule(level)](FilterPixel p, FilterPixel) { return rule(p); });
    expect(scale, [rule = TableRule(scale)](FilterPixel p, FilterPixel) { return rule(p); });
    // Covers both plain grey and a tint, including a negative one.
    for (const Mono& mono : {Mono{}, Mono{.blue = 90, .red = -70}})
        expect(mono, [rule = MonoRule(mono)](FilterPixel p, FilterPixel) { return rule(p); });
    expect(Invert{}, [](FilterPixel p, FilterPixel) { return InvertRule()(p); });
    expect(PremultipliedAlpha{}, [](FilterPixel p, FilterPixel) { return PremultiplyRule()(p); });
    // Blend rules already take two pixels and need no wrapper. The weight 256 has to match
    // BlendOver's default ratio, while another ratio such as 200 is converted with BlendWeight.
    expect(BlendOver{BlendType::Normal}, BlendRule<BlendType::Normal>{256});
    expect(BlendOver{BlendType::Multiply}, BlendRule<BlendType::Multiply>{256});
    expect(BlendOver{BlendType::Add}, BlendRule<BlendType::Add>{256});
    expect(BlendOver{BlendType::NormalWithAlpha, 200}, BlendRule<BlendType::NormalWithAlpha>{BlendWeight(200)});
}

// A straightforward reference blur: first horizontal, then vertical, with edge pixels repeated.
Pixels ReferenceBlur(const Image& image, const GaussWeights& gauss) {
    Image source = CloneImage(image), target = CloneImage(image);
    // The second pass reads the result of the first one, which makes the blur two-dimensional.
    // Since each pass rounds down, swapping the directions could change the result.
    for (const Point direction : {Point{1, 0}, Point{0, 1}}) {
        for (int y = 0; y < image.height; ++y)
            for (int x = 0; x < image.width; ++x)
                for (int channel = 0; channel < 4; ++channel) {
                    // Reads the current channel i pixels away along the blur direction. Clamping
                    // the coordinates repeats the edge pixel outside the image.
                    const auto p = [&](int i) -> int {
                        return source.At(std::clamp(x + i * direction.x, 0, image.width - 1),
                                         std::clamp(y + i * direction.y, 0, image.height - 1))[channel];
                    };
                    int sum = 0;
                    // Each weight after the first covers a pair of neighbours on both sides:
                    // weight 1 applies to offsets 1 and 2, weight 2 to offsets 3 and 4, and so on.
                    // The blur therefore reaches 2 * (count - 1) pixels.
                    for (int i = 1; i < gauss.count; ++i)
                        sum += gauss.weights[i] * (p(1 - 2 * i) + p(-2 * i) + p(2 * i - 1) + p(2 * i));
                    // A weight belongs to a pair of pixels, so the sum is halved to give each
                    // pixel half of it. The weights are fixed-point numbers with 16 fractional
                    // bits, and the final shift drops the fraction instead of rounding to nearest.
                    target.At(x, y)[channel] = uint8_t((gauss.weights[0] * p(0) + (sum >> 1)) >> 16);
                }
        // Copying after the whole pass keeps a pass from reading pixels that it has already
        // blurred.
        source = CloneImage(target);
    }
    return ReadPixels(target);
}

TEST(Filters, GaussMatchesAReferenceBlur) {
    for (const Gauss filter : {Gauss{0, 100}, Gauss{8, 300}, Gauss{16, 1600}, Gauss{100, 27200}}) {
        // The image is filtered in place, so each round needs new noise, and the reference has to
        // be computed before FilterImage overwrites it.
        Image image = MakeNoise(37, 21, ARGB32);
        const Pixels expected = ReferenceBlur(image, MakeGaussWeights(filter));
        EXPECT_TRUE(FilterImage(image, image, filter));
        EXPECT_EQ(ReadPixels(image), expected) << filter.pixelWidth;
    }
    EXPECT_EQ(ApplyToPixel(0x12345678, Gauss{8, 0}), 0x12345678u);
    // On a single pixel each sample is the same repeated edge pixel, so only rounding can change
    // it. Each of the two passes loses one, from 255 to 254 to 253, and alpha is blurred like the
    // colours.
    EXPECT_EQ(ApplyToPixel(0xFFFFFFFF, Gauss{8, 800}), 0xFDFDFDFDu);
}

TEST(Filters, WriteToTheTopLeftOfTheTarget) {
    // MakeImage gets the width, and the number of values gives the height, so this image is 2x2
    // while the target is 3x1. Only the shared 2x1 area is written: 1 and 2 are inverted and the
    // last target pixel keeps its 9.
    const Image source = MakeImage(2, ARGB32, {1, 2, 3, 4});
    Image target = MakeImage(3, ARGB32, {9, 9, 9});
    EXPECT_TRUE(FilterImage(source, target, Invert{}));
    EXPECT_EQ(ReadPixels(target), (Pixels{0xFFFFFE, 0xFFFFFD, 9}));
}

TEST(Filters, AcceptAllColourFormats) {
    const Image source = MakeImage(1, R5G6B5, {0xF800});
    Image target = MakeImage(1, RGB24, {0});
    EXPECT_TRUE(FilterImage(source, target, Invert{}));
    EXPECT_EQ(ReadPixels(target), Pixels{0x00FFFF});
    // A format with just two channels is refused as source and as target.
    Image planes = MakeImage(1, 1, RG8);
    EXPECT_FALSE(FilterImage(source, planes, Invert{}));
    EXPECT_FALSE(FilterImage(planes, target, Invert{}));

    // FloatColorScale is the only filter that keeps floating-point values.
    Image floats = MakeImage(1, 1, SetupChannelFormat(4, 32, true));
    // Results outside 0 to 1 must not be clamped in a floating-point target: red is 1 * 3 = 3 and
    // green is 0 - 1 = -1. The source has no alpha channel, so alpha reads as 1.
    EXPECT_TRUE(FilterImage(source, floats, FloatColorScale{{3, 1, 1, 1}, {0, -1, 0, 0}}));
    EXPECT_EQ(GetPixelF(floats, {0, 0}), (ColorF{3, -1, 0, 1}));
    const FloatColorScale brighter = {{2, 1, 1, .5}, {0, 1, 0, 0}};
    // Red 1 at alpha .5 is 2 when straight. Scaling gives red 4, green 1 and alpha .25, and
    // multiplying by the new alpha gives 1, .25, 0 and .25. The second pair is fully transparent
    // and must stay zero, despite the green offset.
    for (const auto& [pixel, expected] : {std::pair(ColorF{1, 0, 0, .5}, ColorF{1, .25, 0, .25}), {{}, {}}}) {
        SetPixel(floats, {0, 0}, pixel);
        EXPECT_TRUE(FilterImage(floats, floats, brighter, nullptr, true));
        EXPECT_EQ(GetPixelF(floats, {0, 0}), expected) << "premultiplied";
    }
    ColorFormat packed = GrayPalette;  // two pixels per byte
    packed.bitsPerPixel = 4, packed.bytesPerPixel = 0;
    EXPECT_FALSE(FilterImage(MakeImage(1, 1, packed), floats, brighter));
    ImageView empty;
    // An empty source or target counts as success, as there is nothing to filter.
    EXPECT_TRUE(FilterImage(empty, floats, Invert{}));
    EXPECT_TRUE(FilterImage(floats, empty, Invert{}));
}

TEST(Filters, WorkWhenSourceAndTargetOverlap) {
    const Image noise = MakeNoise(12, 6, ARGB32);
    constexpr Rect area = {0, 0, 10, 5};
    for (const ImageFilter& filter :
         {ImageFilter(Invert{}), ImageFilter(Gauss{8, 300}), ImageFilter(DownScale{2}), ImageFilter(Bicubic{{9, 5}})})
        for (const Rect destination : {Rect{0, 0, 12, 6}, {1, 1, 12, 6}}) {
            // Both copies start out equal. One is filtered from its own overlapping pixels, the
            // other from the untouched noise, so they differ if a filter reads a pixel after
            // overwriting it. The second destination is shifted by one pixel in both directions.
            Image image = CloneImage(noise), separate = CloneImage(noise);
            ImageView target = image.Part(destination), expected = separate.Part(destination);
            EXPECT_TRUE(FilterImage(image.Part(area), target, filter));
            EXPECT_TRUE(FilterImage(noise.Part(area), expected, filter));
            // Comparing the whole images also covers the pixels outside the destination.
            EXPECT_EQ(ReadPixels(image), ReadPixels(separate)) << filter.index();
        }
}

TEST(Filters, YuvPlanesAreConvertedToRgb) {
    // One chroma pixel serves two luma pixels. 0x8080 is neutral, so 255 and 0 become white and
    // black. In 0x80FF the low byte is U, at its maximum, which pushes luma 128 and 16 towards
    // blue.
    const Image luma = MakeImage(4, R8, {255, 0, 128, 16}), chroma = MakeImage(2, RG8, {0x8080, 0x80FF});
    Image target = MakeImage(4, ARGB32, {0, 0, 0, 0});
    EXPECT_TRUE(FilterImage(luma, target, YuvToRgb{.fullRange = true}, &chroma));
    EXPECT_EQ(ReadPixels(target), (Pixels{0xFFFFFFFF, 0xFF000000, 0xFF8054FF, 0xFF1000F1}));

    target = MakeImage(2, ARGB32, {0, 0});
    // The right half of the luma image holds the alpha of the left half, so four luma values make
    // two pixels: 255 with alpha 128 and 0 with alpha 16.
    EXPECT_TRUE(FilterImage(luma, target, YuvToRgb{.rightAlpha = true, .fullRange = true}, &chroma));
    EXPECT_EQ(ReadPixels(target), (Pixels{0x80FFFFFF, 0x10000000}));
    EXPECT_FALSE(FilterImage(luma, target, YuvToRgb{}));
    // A packed image carries all three components itself and so needs no second image. The same
    // right-half rule applies: the last two Y values, 0x80 and 0x10, become the alphas.
    const Image packed = MakeImage(4, RGB24, {0xFF8080, 0x80FF80, 0x808080, 0x10FF80});  // Y, U and V
    EXPECT_TRUE(FilterImage(packed, target, YuvToRgb{.rightAlpha = true, .fullRange = true}));
    EXPECT_EQ(ReadPixels(target), (Pixels{0x80FFFFFF, 0x108054FF}));
    ColorFormat blocks = ARGB32;
    blocks.blockType = 1;
    const Image odd = MakeImage(3, 1, RG8), texture = MakeImage(4, 1, blocks);
    // The chroma image is refused when its width doesn't fit the luma, when it has a single
    // channel or when its format is stored in blocks. The last check refuses a block format as the
    // source too.
    for (const Image* wrong : {&odd, &luma, &texture}) EXPECT_FALSE(FilterImage(luma, target, YuvToRgb{}, wrong));
    EXPECT_FALSE(FilterImage(texture, target, YuvToRgb{}, &chroma));
}

// ---- Scaling ----

TEST(Scales, AverageBlocks) {
    // DownScale{0} averages 2x2 blocks here. The first block has alphas 40, 255, 0 and 1, and 296
    // / 4 = 74 = 0x4A, with fractions dropped. The third column doesn't fill a block, so its 9s
    // are ignored and the second target pixel keeps its 5.
    const Image source = MakeImage(3, ARGB32, {0x281E140A, 0xFFFFFFFF, 9, 0x00000000, 0x01010101, 9});
    Image target = MakeImage(2, ARGB32, {5, 5});
    EXPECT_TRUE(FilterImage(source, target, DownScale{0}));
    EXPECT_EQ(ReadPixels(target), (Pixels{0x4A474542, 5}));
}

TEST(Scales, KeepFlatColoursAndAddNoFringes) {
    constexpr uint32_t color = 0xC86432;
    const Pixels one(35, 0x80000000 | color);
    Pixels spot(35, 0x00FFFFFF);  // a coloured spot surrounded by transparent white
    // The image is 7 pixels wide, so these indices form an irregular spot in rows 1 to 3, away
    // from the edges.
    for (const size_t i : {9, 10, 16, 17, 18, 24}) spot[i] = 0xFF000000 | color;
    // The sizes cover shrinking, the original size, enlarging, and a mix that widens the image
    // while reducing its height.
    for (const Size size : {Size{1, 1}, {3, 2}, {7, 5}, {20, 31}, {100, 3}})
        for (const ImageFilter& filter : {ImageFilter(Bicubic{size}), ImageFilter(Lanczos3{size})}) {
            Image target = MakeImage(size.width, size.height, ARGB32);
            EXPECT_TRUE(FilterImage(MakeImage(7, ARGB32, one), target, filter));
            for (const uint32_t pixel : ReadPixels(target)) EXPECT_EQ(pixel, 0x80000000 | color);
            EXPECT_TRUE(FilterImage(MakeImage(7, ARGB32, spot), target, filter));
            for (const uint32_t pixel : ReadPixels(target))
                if (pixel >> 24) {
                    // Colours have to be weighted by alpha when pixels are mixed, or the
                    // transparent white would brighten the rim of the spot. Pixels with zero alpha
                    // are skipped because their colour isn't visible.
                    EXPECT_EQ(pixel & 0xFFFFFF, color) << size.width;
                }
        }
}

// When shrinking, all source pixels contribute equally, so an image doesn't flicker as its size changes.
TEST(Scales, WeightAllSourcePixelsEqually) {
    for (const Kernel kernel : {Kernel::Linear, Kernel::Cubic, Kernel::Lanczos})
        for (int length = 5; length < 40; ++length) {
            const ScaleWeights scale = MakeScaleWeights(kernel, 80, length, 0, length);
            std::vector<double> share(80);
            // Target pixel i reads taps source pixels starting at first[i]. Adding up its weights
            // by source pixel shows how much each one contributes to the whole result.
            for (size_t i = 0; i < size_t(length); ++i)
                for (size_t k = 0; k < size_t(scale.taps); ++k)
                    share[size_t(scale.first[i]) + k] += double(scale.weights[i * size_t(scale.taps) + k]);
            // The shares add up to about length over 80 source pixels, so each should be length /
            // 80: at length 20 that is .25, and .25 * 80 / 20 = 1. Only the middle 20 pixels are
            // checked, away from both ends.
            for (size_t i = 30; i < 50; ++i) EXPECT_NEAR(share[i] * 80 / length, 1, .04) << length;
        }
}

// ---- Blending ----

TEST(Blends, CombineColours) {
    // The pixel below is both source and target, and the pixel above is the second image.
    // Difference subtracts above from below and stops at zero: red 0x80 - 0x40 gives 0x40, but
    // green 0x40 - 0x80 gives 0. Types without alpha in their name keep the alpha of the pixel
    // below.
    const struct {
        BlendType type;
        uint32_t below, above;
        // Strength of the upper image, from 0 to 255. At 0 the colour below stays, but a
        // premultiplied pixel still goes through the conversion to straight colour and back, which
        // turns 0x40 into 0x3F in the last case.
        int ratio;
        bool premultiplied;
        uint32_t expected;
    } cases[] = {
        {BlendType::Normal, 0x12000000, 0xFFFFFFFF, 255, false, 0x12FEFEFE},
        {BlendType::Normal, 0x12345678, 0x00FFFFFF, 255, false, 0x12345678},
        {BlendType::Normal, 0x12345678, 0xFFFFFFFF, 0, false, 0x12345678},
        {BlendType::Multiply, 0xFF808080, 0xFFFF8000, 255, false, 0xFF7F4000},
        {BlendType::Difference, 0xFF804020, 0xFF408020, 255, false, 0xFF400000},
        {BlendType::Add, 0xFF804020, 0xFFFF1010, 255, false, 0xFFFE4F2F},
        {BlendType::Screen, 0xFF000000, 0xFFFF0080, 255, false, 0xFFFE0080},
        {BlendType::Overlay, 0xFF408000, 0xFF808080, 255, false, 0xFF408000},
        {BlendType::Dodge, 0xFF100010, 0xFFFF0080, 255, false, 0xFFFE001F},
        {BlendType::Burn, 0xFFFF0080, 0xFF00FF80, 255, false, 0xFFFF0003},
        {BlendType::Darken, 0xFF204060, 0xFF604020, 255, false, 0xFF204020},
        {BlendType::Lighten, 0xFF204060, 0xFF604020, 255, false, 0xFF5F4060},
        {BlendType::SoftLight, 0xFF808080, 0xFF0000FF, 255, false, 0xFF4040B3},
        {BlendType::HardLight, 0xFF808080, 0xFF4000FF, 255, false, 0xFF4000FE},
        {BlendType::Exclusion, 0xFF000080, 0xFF800080, 255, false, 0xFF7F0080},
        {BlendType::NormalWithAlpha, 0x00000000, 0xFF0A0B0C, 255, false, 0xFF0A0B0C},
        {BlendType::NormalWithAlpha, 0x00000000, 0x00FFFFFF, 255, false, 0x00000000},
        {BlendType::AddWithAlpha, 0xFF102030, 0xFF010203, 255, false, 0xFF112233},
        {BlendType::MultiplyAlphaOnly, 0xFF102030, 0x80000000, 255, false, 0x7F102030},
        {BlendType::Normal, 0x80404040, 0xFFFFFFFF, 0, true, 0x803F3F3F},
    };
    for (const auto& c : cases) {
        const Image above = MakeImage(1, ARGB32, {c.above});
        EXPECT_EQ(ApplyToPixel(c.below, BlendOver{c.type, c.ratio}, &above, c.premultiplied), c.expected)
            << "type " << int(c.type);
    }
    // CheckFilter refuses a number that isn't a valid blend type, and a blend that gets no size
    // for a second image.
    EXPECT_FALSE(CheckFilter(BlendOver{BlendType(1)}, {1, 1}, Size{1, 1}));
    EXPECT_FALSE(CheckFilter(BlendOver{}, {1, 1}, {}));
}

TEST(Blends, MixChannelsOfTwoImages) {
    const Image other = MakeImage(1, ARGB32, {0x08050607});
    // Each index selects the source of one output channel, in the order red, green, blue, alpha: 0
    // to 3 are the channels of the first image, 4 to 7 those of the second. So 2 puts the first
    // image's blue into red, and 4 puts the second image's red into blue. An index of 8 is out of
    // range.
    EXPECT_EQ(ApplyToPixel(0x04010203, MixChannels{{2, 1, 4, 7}}, &other), 0x08030205u);
    EXPECT_FALSE(CheckFilter(MixChannels{{8, 1, 4, 7}}, {1, 1}, Size{1, 1}));
}

TEST(Blends, TheSecondImageIsScaledToTheSource) {
    // Eight values at width 4 make a 4x2 image, so the 2x1 image above is enlarged in both
    // directions.
    Image image = MakeImage(4, ARGB32, Pixels(8, 0xFF000000));
    const Image above = MakeImage(2, XRGB32, {0x00FF0000, 0x000000FF});  // no alpha, so it is opaque
    EXPECT_TRUE(FilterImage(image, image, BlendOver{}, &above));
    const Pixels pixels = ReadPixels(image);
    EXPECT_EQ(pixels[0], 0xFFFE0000u);
    EXPECT_EQ(pixels[7], 0xFF0000FEu);
    EXPECT_GT(pixels[1] & 0xFF, 0u) << "interpolated between two pixels";

    // The second image is scaled to the whole source even if the target is smaller.
    Image corner = MakeImage(1, ARGB32, {0});
    // Only the top-left pixel is red. Scaling this image to the 1x1 target would mix in the
    // transparent pixels, so a full red result shows that it was matched to the 4x2 source.
    const Image red = MakeImage(4, ARGB32, {0xFFFF0000, 0, 0, 0, 0, 0, 0, 0});
    EXPECT_TRUE(FilterImage(MakeImage(4, ARGB32, Pixels(8, 0xFF000000)), corner, BlendOver{}, &red));
    EXPECT_EQ(ReadPixels(corner), Pixels{0xFFFE0000});
}

}  // namespace
}  // namespace library
