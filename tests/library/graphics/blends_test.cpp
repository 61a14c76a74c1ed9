// Compares the GPU's output for every mode in the blend table with its formula, over many colours and alphas.
#include <algorithm>
#include <cmath>

#include "graphics_test.h"
#include "library/graphics/hardware/blend_rows.h"
#include "library/graphics/hardware/command_queue.h"

using namespace library;
using hardware::BlendRow;
using platform::gpu::BlendOperation;
using platform::gpu::Factor;

namespace {

constexpr uint8_t Alphas[] = {0, 50, 128, 200, 255};
// 16 colours times 5 alphas make 80 numbers.
constexpr int Colors = 16, Side = Colors * int(std::size(Alphas));

// Maps the numbers below `Side` to all combinations of a colour and an alpha.
Color MakeTestColor(int number) {
    // The factors 1, 7 and 11 are odd, so each channel takes all 16 levels in its own order, and
    // 17 spreads them from 0 to 255. For example, 18 is colour 2 with the second alpha: red 34,
    // green 14 * 17 = 238, blue (22 % 16) * 17 = 102, alpha 50.
    const auto value = [number](int factor) { return uint8_t((number % Colors * factor) % Colors * 17); };
    return {value(1), value(7), value(11), Alphas[number / Colors]};
}

using Pixel = std::array<double, 4>;  // red, green, blue, alpha
Pixel ToFloats(Color c) { return {c.red / 255., c.green / 255., c.blue / 255., c.alpha / 255.}; }

// Works on one channel at a time. For the alpha channel, the caller passes the alphas as `source`
// and `target` too, so colour factors then give alpha.
double GetFactor(Factor factor, double source, double target, double sourceAlpha, double targetAlpha) {
    switch (factor) {
        case Factor::Zero: return 0;
        case Factor::One: return 1;
        case Factor::SourceColor: return source;
        case Factor::InverseSourceColor: return 1 - source;
        case Factor::SourceAlpha: return sourceAlpha;
        case Factor::InverseSourceAlpha: return 1 - sourceAlpha;
        case Factor::TargetColor: return target;
        case Factor::InverseTargetColor: return 1 - target;
        case Factor::TargetAlpha: return targetAlpha;
        case Factor::InverseTargetAlpha: return 1 - targetAlpha;
        // A factor that the formula doesn't cover fails the test instead of silently counting as
        // zero.
        default: ADD_FAILURE() << "the test doesn't handle this blend factor"; return 0;
    }
}

Pixel ExpectedBlend(const BlendRow& row, Pixel source, const Pixel& target, double opacity) {
    // Also stores the scaled alpha in the source, which is a copy, so that the factors and the
    // resulting alpha both include the opacity.
    const double alpha = source[3] *= opacity;
    // Modes that discard leave the target untouched where the source is fully transparent,
    // whatever their factors would give.
    if (row.discards && alpha == 0) return target;
    for (size_t i = 0; i < 3; ++i) {
        double& c = source[i];
        switch (row.family) {
            case BlendRow::Plain: break;
            // Moves the colour towards white as alpha falls: 0.2 at alpha 0.5 becomes 1 - 0.8 *
            // 0.5 = 0.6.
            case BlendRow::Faded: c = 1 + (c - 1) * alpha; break;
            case BlendRow::Inverse: c = 1 - c; break;
            case BlendRow::Quadruple: c = 4 * c; break;
            case BlendRow::OpacityScaled: c *= opacity; break;
            case BlendRow::OpacityScaledInverse: c = (1 - c) * opacity; break;
            // The limit comes before the opacity: 0.5 at opacity 0.4 gives min(2, 1) * 0.4 = 0.4,
            // not 0.8.
            case BlendRow::OpacityScaledQuadruple: c = std::min(4 * c, 1.) * opacity; break;
        }
        // Colours are limited to 1 before blending, as for a render target with 8 bits per
        // channel. Without this, the quadrupled family would add too much.
        c = std::min(c, 1.);
    }
    // Without blending, the source replaces the target, including its alpha.
    if (!row.state.enabled) return source;
    Pixel result;
    for (size_t i = 0; i < 4; ++i) {
        const auto& s = row.state;
        const double sourceTerm =
            source[i] * GetFactor(i < 3 ? s.source : s.sourceAlpha, source[i], target[i], alpha, target[3]);
        const double targetTerm =
            target[i] * GetFactor(i < 3 ? s.target : s.targetAlpha, source[i], target[i], alpha, target[3]);
        // ReverseSubtract takes the source from the target; every other operation is treated as
        // addition.
        const bool subtracts = (i < 3 ? s.operation : s.alphaOperation) == BlendOperation::ReverseSubtract;
        result[i] = std::clamp(subtracts ? targetTerm - sourceTerm : targetTerm + sourceTerm, 0., 1.);
    }
    return result;
}

class Blends : public DeviceTest {};
INSTANTIATE_TEST_SUITE_P(, Blends, GpuRenderers, RendererName);

}  // namespace

TEST_P(Blends, MatchTheirFormulas) {
    // The source colour depends only on x and the target colour only on y, so one draw tests all
    // 80 * 80 = 6400 pairs.
    const int image = MakeTexture(Side, Side, [](int x, int) { return ToARGB(MakeTestColor(x)); });
    const Image background = MakeImage(Side, Side, [](int, int y) { return ToARGB(MakeTestColor(y)); });
    for (const auto format : {TextureFormat::XRGB8, TextureFormat::ARGB8}) {
        const bool hasAlpha = format == TextureFormat::ARGB8;
        const int screen = MakeTexture(Size{Side, Side}, {.format = format, .renderTarget = true}).ValueOr(-1);
        for (size_t number = 0; number < hardware::BlendRows.size(); ++number)
            for (const int opacity : {255, 100}) {
                const Blend blend = hardware::NamedBlend(Blend(number));
                const BlendRow& row = hardware::RowOf(blend);
                // The previous draw changed the screen, so each combination starts from a fresh
                // background.
                EXPECT_TRUE(WriteTexture(screen, {}, background));
                {
                    // The inner block ends the drawing on this texture before it is read back.
                    const DrawOn canvas(screen);
                    DrawTexture(image, {}, {.blend = blend, .opacity = opacity});
                }
                const Image drawn = *ReadTexture(screen);
                // Modes that the software renderer also supports copy its rounding: they round down twice, and
                // subtraction rounds to even numbers.
                constexpr Blend softwareModes[] = {Blend::Copy,     Blend::Mix,      Blend::Add, Blend::Subtract,
                                                   Blend::Multiply, Blend::Inverted, Blend::Fade};
                const bool isInSoftware = std::ranges::find(softwareModes, blend) != std::end(softwareModes);
                // Measured in steps of 1/255 per channel.
                const int tolerance = blend == Blend::Subtract ? 3 : isInSoftware ? 2 : 1;
                int largest = 0;
                Point position;
                for (int y = 0; y < Side; ++y)
                    for (int x = 0; x < Side; ++x) {
                        Pixel target = ToFloats(MakeTestColor(y));
                        // A format without alpha behaves as opaque, which matters to modes whose
                        // factors use the target's alpha.
                        if (!hasAlpha) target[3] = 1;
                        // Copy ignores the opacity, so its expected result uses 1 even when 100 is
                        // passed.
                        const Pixel expected = ExpectedBlend(row, ToFloats(MakeTestColor(x)), target,
                                                             blend == Blend::Copy ? 1 : opacity / 255.);
                        const Color actual = FromARGB(drawn.Row<uint32_t>(y)[x]);
                        const int channels[] = {actual.red, actual.green, actual.blue, actual.alpha};
                        for (size_t i = 0; i < (hasAlpha ? 4 : 3); ++i)
                            if (const int difference = std::abs(channels[i] - int(std::lround(expected[i] * 255)));
                                difference > largest)
                                largest = difference, position = {x, y};
                    }
                // The reported position identifies the colours: MakeTestColor of x is the source,
                // and of y the target.
                EXPECT_LE(largest, tolerance)
                    << "blend " << number << ", opacity " << opacity << (hasAlpha ? ", with alpha" : "") << " at "
                    << position.x << ", " << position.y;
            }
        DeleteHandle(screen);
    }
}

// Batched draws must give the same result as separate ones.
TEST_P(Blends, DoNotAffectTheNextDrawInABatch) {
    // The left column is half transparent and the right one opaque, so both cases occur in each
    // pair.
    const int image = MakeTexture(2, 2, [](int x, int) { return x ? 0xFF4080C0 : 0x80C08040; });
    constexpr int codes[] = {0, 1, 2, 3, 5, 6, 11}, count = int(std::size(codes));  // 5 adds, 6 copies, 11 fades
    const auto drawPairs = [&](const std::function<void()>& between) {
        ClearScreen();
        DrawBox({0, 0, Width, Height}, {90, 120, 150});
        for (int pair = 0; pair < count * count; ++pair)
            for (const int code : {codes[pair % count], codes[pair / count]}) {
                DrawTexture(image, {pair % count * 2, pair / count * 2},
                            {.blend = Blend(code), .opacity = 200, .tint = {100, 200, 250}});
                between();
            }
        return *ReadTexture(BackScreen);
    };
    // The first run leaves the draws free to be batched, while the second flushes after each one.
    const Image batched = drawPairs([] {}), separate = drawPairs(hardware::Flush);
    const Rect drawn = {0, 0, 2 * count, 2 * count};
    const auto [difference, position] = FindDifference(batched.Part(drawn), separate.Part(drawn));
    // Halving the position turns a pixel back into the indices of the two modes.
    EXPECT_EQ(difference, 0) << "blend " << codes[position.y / 2] << " after " << codes[position.x / 2];
}
