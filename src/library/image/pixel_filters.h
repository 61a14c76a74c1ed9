// Runs a rule for single pixels over whole ARGB32 images.
#pragma once
#include <type_traits>

#include "core/versions.h"
#include "image/filter_rules.h"
#include "image/row_bands.h"

namespace library {

constexpr FilterPixel ToFilterPixel(uint32_t p) {
    return {int(p >> 16 & 255), int(p >> 8 & 255), int(p & 255), int(p >> 24)};
}
constexpr uint32_t FromFilterPixel(FilterPixel p) {
    return uint32_t(p.alpha) << 24 | uint32_t(p.red << 16 | p.green << 8 | p.blue);
}

// The rule makes a new pixel of the source's; one that takes two pixels gets the target's as well.
template <class Rule>
void FilterRow(const Rule& rule, const uint32_t* source, uint32_t* target, int count) {
#pragma GCC ivdep  // the target may be the source
    for (int x = 0; x < count; ++x) {
        if constexpr (std::is_invocable_v<Rule, FilterPixel>) {
            target[x] = FromFilterPixel(rule(ToFilterPixel(source[x])));
        } else {
            target[x] = FromFilterPixel(rule(ToFilterPixel(source[x]), ToFilterPixel(target[x])));
        }
    }
}

// Both images have the same size.
template <class Rule>
void FilterPixels(const ImageView& source, const ImageView& target, const Rule& rule) {
    const auto filterRow = VersionsOf<FilterRow<Rule>>[BestVersion()];
    ForRowBands(target.height, target.width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y)
            filterRow(rule, source.Row<uint32_t>(y), target.Row<uint32_t>(y), target.width);
    });
}

inline auto RuleOf(const Invert&) {
    return [](FilterPixel p) { return InvertPixel(p); };
}
inline auto RuleOf(const Hsb& hsb) {
    return [values = MakeHsbValues(hsb)](FilterPixel p) { return HsbPixel(values, p); };
}
inline auto RuleOf(const Level& level) {
    return [table = MakeLevelTable(level)](FilterPixel p) -> FilterPixel {
        return {table[p.red], table[p.green], table[p.blue], p.alpha};
    };
}

}  // namespace library
