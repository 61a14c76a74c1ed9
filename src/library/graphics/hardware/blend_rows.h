// GPU state for each blend mode. The table has one row per blend mode number, including numbers that have no name in
// `Blend` (core/ink.h).
#pragma once
#include <array>

#include "library/core/ink.h"
#include "platform/gpu/device.h"

namespace library::hardware {

struct BlendRow {
    platform::gpu::BlendState state;
    // How the source colour is modified before blending. The source alpha is multiplied by the ink's opacity.
    enum Family : uint8_t {
        Plain,
        Faded,  // fades to white as alpha decreases
        Inverse,
        Quadruple,
        OpacityScaled,  // the last three are Plain, Inverse and Quadruple with the colour multiplied by the opacity
        OpacityScaledInverse,
        OpacityScaledQuadruple,
    } family = Plain;
    // Discards fully transparent pixels. With premultiplied alpha, a pixel with colour but zero alpha still adds light.
    bool discards = true;
    // The colour that fog fades to. Black and white are the neutral colours of additive and multiplicative blending.
    enum Fog : uint8_t { FogColor, Black, White } fog = FogColor;
};

namespace blend_rows {
using enum platform::gpu::Factor;
using enum platform::gpu::BlendOperation;
using Factor = platform::gpu::Factor;
constexpr platform::gpu::BlendState On(Factor source, Factor target, Factor sourceAlpha, Factor targetAlpha,
                                       platform::gpu::BlendOperation operation = Add) {
    return {true, source, target, operation, sourceAlpha, targetAlpha, operation};
}
constexpr platform::gpu::BlendState Mixed = On(SourceAlpha, InverseSourceAlpha, SourceAlpha, InverseSourceAlpha),
                                    Added = On(SourceAlpha, One, SourceAlpha, One),
                                    Reversed = On(InverseTargetColor, Zero, InverseTargetAlpha, Zero),
                                    PremultipliedMix = On(One, InverseSourceAlpha, One, InverseSourceAlpha),
                                    Summed = On(One, One, One, One);
}  // namespace blend_rows

inline constexpr std::array<BlendRow, 32> BlendRows = [] {
    using namespace blend_rows;
    using Row = BlendRow;
    return std::array<BlendRow, 32>{{
        {{}},                                                                                     // Copy
        {Mixed},                                                                                  // Mix
        {Added, Row::Plain, true, Row::Black},                                                    // Add
        {Reversed},                                                                               // 3
        {On(Zero, SourceColor, Zero, SourceAlpha), Row::Plain, true, Row::White},                 // Multiply
        {Added, Row::Plain, true, Row::Black},                                                    // 5
        {{}},                                                                                     // 6
        {{}},                                                                                     // 7
        {On(Zero, One, Zero, One), Row::Plain, false},                                            // Nothing
        {Reversed, Row::Plain, false},                                                            // Reverse
        {Mixed, Row::Inverse},                                                                    // Inverted
        {On(Zero, SourceColor, Zero, SourceAlpha), Row::Faded, true, Row::White},                 // Fade
        {Mixed, Row::Quadruple},                                                                  // Mix4
        {Added, Row::Quadruple, true, Row::Black},                                                // Add4
        {On(One, Zero, One, Zero), Row::Plain, false},                                            // Replace
        {PremultipliedMix, Row::Plain, false},                                                    // Glow
        {On(SourceAlpha, One, SourceAlpha, One, ReverseSubtract), Row::Plain, true, Row::Black},  // Subtract
        {PremultipliedMix, Row::OpacityScaled, false},                                            // MixPremultiplied
        {Summed, Row::OpacityScaled, false, Row::Black},                                          // AddPremultiplied
        {On(One, One, One, One, ReverseSubtract), Row::OpacityScaled, false, Row::Black},  // SubtractPremultiplied
        {PremultipliedMix, Row::OpacityScaledInverse},                                     // InvertedPremultiplied
        {PremultipliedMix, Row::OpacityScaledQuadruple, false},                            // Mix4Premultiplied
        {Summed, Row::OpacityScaledQuadruple, false, Row::Black},                          // Add4Premultiplied
        {On(Zero, Zero, Zero, Zero), Row::Plain, false},                                   // Erase
        {PremultipliedMix, Row::Plain, false},                                             // 24
        {On(One, One, Zero, One), Row::Plain, false, Row::Black},                          // AddColor
        {On(TargetColor, InverseSourceAlpha, Zero, One), Row::Plain, false, Row::White},   // MultiplyColor
        {On(Zero, InverseSourceColor, Zero, InverseSourceAlpha), Row::Plain, false, Row::Black},  // MultiplyInverse
        {On(SourceAlpha, InverseSourceAlpha, One, InverseSourceAlpha), Row::Plain, false},        // Over
        {On(SourceAlpha, One, One, One), Row::Plain, false, Row::Black},                          // AddOver
        {On(TargetColor, InverseSourceAlpha, One, InverseSourceAlpha), Row::Plain, false, Row::White},  // MultiplyOver
        {On(One, InverseSourceColor, One, InverseSourceAlpha), Row::Plain, false, Row::Black},          // Screen
    }};
}();
// Resolves aliases: unnamed numbers, and the modes whose only difference is that they tint before inverting. Unknown
// numbers are treated as Copy.
constexpr Blend NamedBlend(Blend blend) {
    switch (int(blend)) {
        case 5: return Blend::Add;
        case 6:
        case 7: return Blend::Copy;
        case 16: return Blend::Subtract;
        case 24: return Blend::Glow;
        case int(Blend::InvertedColor): return Blend::Inverted;
        case int(Blend::InvertedColorPremultiplied): return Blend::InvertedPremultiplied;
        default: return size_t(blend) < BlendRows.size() ? blend : Blend::Copy;
    }
}
// Returns the row used to draw images with this blend mode.
constexpr const BlendRow& RowOf(Blend blend) {
    const Blend named = NamedBlend(blend);
    return BlendRows[named == Blend::Copy ? 1 : named == Blend::Subtract ? 16 : size_t(named)];
}

}  // namespace library::hardware
