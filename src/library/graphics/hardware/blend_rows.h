// What a graphics device does for each blend: one row for each number, also for those that `Blend` (core/ink.h) has no
// name for.
#pragma once
#include <array>

#include "library/core/ink.h"
#include "platform/gpu/device.h"

namespace library::hardware {

struct BlendRow {
    platform::gpu::BlendState state;
    // What becomes of the picture's colour before. Its alpha counts times the ink's strength.
    enum Family : uint8_t {
        Plain,
        Faded,  // towards white, as far as it is invisible
        Inverse,
        Quadruple,
        Strong,  // the same three times the strength
        StrongInverse,
        StrongQuadruple,
    } family = Plain;
    // Invisible pixels are left out. In multiplied pictures what has a colour without alpha glows.
    bool discards = true;
    enum Fog : uint8_t { OwnColor, Black, White } fog = OwnColor;  // it fades into what adds or multiplies nothing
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
                                    Inverted = On(InverseTargetColor, Zero, InverseTargetAlpha, Zero),
                                    Covered = On(One, InverseSourceAlpha, One, InverseSourceAlpha),
                                    Summed = On(One, One, One, One);
}  // namespace blend_rows

inline constexpr std::array<BlendRow, 32> BlendRows = [] {
    using namespace blend_rows;
    using Row = BlendRow;
    return std::array<BlendRow, 32>{{
        {{}},                                                                                     // Copy
        {Mixed},                                                                                  // Mix
        {Added, Row::Plain, true, Row::Black},                                                    // Add
        {Inverted},                                                                               // 3
        {On(Zero, SourceColor, Zero, SourceAlpha), Row::Plain, true, Row::White},                 // Multiply
        {Added, Row::Plain, true, Row::Black},                                                    // 5
        {{}},                                                                                     // 6
        {{}},                                                                                     // 7
        {On(Zero, One, Zero, One), Row::Plain, false},                                            // Nothing
        {Inverted, Row::Plain, false},                                                            // Reverse
        {Mixed, Row::Inverse},                                                                    // Inverted
        {On(Zero, SourceColor, Zero, SourceAlpha), Row::Faded, true, Row::White},                 // Fade
        {Mixed, Row::Quadruple},                                                                  // Mix4
        {Added, Row::Quadruple, true, Row::Black},                                                // Add4
        {On(One, Zero, One, Zero), Row::Plain, false},                                            // Replace
        {Covered, Row::Plain, false},                                                             // Glow
        {On(SourceAlpha, One, SourceAlpha, One, ReverseSubtract), Row::Plain, true, Row::Black},  // Subtract
        {Covered, Row::Strong, false},                                                            // MixPremultiplied
        {Summed, Row::Strong, false, Row::Black},                                                 // AddPremultiplied
        {On(One, One, One, One, ReverseSubtract), Row::Strong, false, Row::Black},        // SubtractPremultiplied
        {Covered, Row::StrongInverse},                                                    // InvertedPremultiplied
        {Covered, Row::StrongQuadruple, false},                                           // Mix4Premultiplied
        {Summed, Row::StrongQuadruple, false, Row::Black},                                // Add4Premultiplied
        {On(Zero, Zero, Zero, Zero), Row::Plain, false},                                  // Erase
        {Covered, Row::Plain, false},                                                     // 24
        {On(One, One, Zero, One), Row::Plain, false, Row::Black},                         // AddColor
        {On(TargetColor, InverseSourceAlpha, Zero, One), Row::Plain, false, Row::White},  // MultiplyColor
        {On(Zero, InverseSourceColor, Zero, InverseSourceAlpha), Row::Plain, false, Row::Black},        // TakeAway
        {On(SourceAlpha, InverseSourceAlpha, One, InverseSourceAlpha), Row::Plain, false},              // Over
        {On(SourceAlpha, One, One, One), Row::Plain, false, Row::Black},                                // AddOver
        {On(TargetColor, InverseSourceAlpha, One, InverseSourceAlpha), Row::Plain, false, Row::White},  // MultiplyOver
        {On(One, InverseSourceColor, One, InverseSourceAlpha), Row::Plain, false, Row::Black},          // Lighten
    }};
}();
// What numbers without a name do, and those that only take the colour before they are inverted.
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
// The row with which pictures are drawn.
constexpr const BlendRow& RowOf(Blend blend) {
    const Blend named = NamedBlend(blend);
    return BlendRows[named == Blend::Copy ? 1 : named == Blend::Subtract ? 16 : size_t(named)];
}

}  // namespace library::hardware
