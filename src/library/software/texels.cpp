#include "library/software/texels.h"

#include <cstddef>
#include <cstring>

#include "library/core/cpu_dispatch.h"
#include "library/image/lanes.h"

namespace library {

template <class Texel>
static void Gather(void* run, const uint8_t* texels, const uint32_t* offsets, int count) {
    const auto* from = reinterpret_cast<const Texel*>(texels);
    auto* to = static_cast<Texel*>(run);
    constexpr int group = 16;
    for (; count >= group; count -= group, offsets += group, to += group)
#pragma GCC unroll 8
        for (int i = 0; i < group; i += 2) {
            uint64_t two;  // loads two offsets at once
            std::memcpy(&two, offsets + i, sizeof two);
            to[i] = from[uint32_t(two)];
            to[i + 1] = from[two >> 32];
        }
    for (int i = 0; i < count; ++i) to[i] = from[offsets[i]];
}

void GatherTexels(void* run, const uint8_t* texels, int texelSize, const uint32_t* offsets, int count) {
    switch (texelSize) {
        case 1: return Gather<uint8_t>(run, texels, offsets, count);
        case 2: return Gather<uint16_t>(run, texels, offsets, count);
        default: return Gather<uint32_t>(run, texels, offsets, count);
    }
}

// In a magnified row, the texels for a group of pixels are adjacent, so they are loaded together and then shuffled.
template <int lanes>
static void GatherGroups(uint32_t* run, const uint32_t* row, int width, const uint32_t* offsets, int count) {
    using Words = typename Lanes<lanes>::Words;
    int done = 0;
    for (; done + lanes <= count; done += lanes) {
        const uint32_t first = std::min(offsets[done], offsets[done + lanes - 1]);
        const uint32_t last = std::max(offsets[done], offsets[done + lanes - 1]);
        if (last - first >= lanes || first + lanes > uint32_t(width)) {
            Gather<uint32_t>(run + done, reinterpret_cast<const uint8_t*>(row), offsets + done, lanes);
            continue;
        }
        Words order, texels, sorted;
        std::memcpy(&order, offsets + done, sizeof order);
        std::memcpy(&texels, row + first, sizeof texels);
#ifdef __clang__  // Clang's shuffle supports only constant indices
        for (int i = 0; i < lanes; ++i) sorted[i] = texels[order[i] - first];
#else
        sorted = __builtin_shuffle(texels, order - first);
#endif
        std::memcpy(run + done, &sorted, sizeof sorted);
    }
    Gather<uint32_t>(run + done, reinterpret_cast<const uint8_t*>(row), offsets + done, count - done);
}

static void GatherPlain(uint32_t* run, const uint32_t* row, int, const uint32_t* offsets, int count) {
    Gather<uint32_t>(run, reinterpret_cast<const uint8_t*>(row), offsets, count);
}

void GatherRow(void* run, const uint8_t* row, int width, int texelSize, const uint32_t* offsets, int count) {
    if (texelSize != 4) return GatherTexels(run, row, texelSize, offsets, count);
    VersionsByWidth<GatherPlain, GatherGroups<8>, GatherGroups<16>>[size_t(pixelVersion)](
        static_cast<uint32_t*>(run), reinterpret_cast<const uint32_t*>(row), width, offsets, count);
}

TexelPen::TexelPen(MemoryImage& target, const MemoryImage& source, Ink ink, const MemoryImage* wipe, BlitKind kind)
    : target(target), keyColor(source.data ? source.data->keyColor : 0), opacity(ink.opacity.value) {
    if (!source.data || !target.data) return;
    draw = FindPixelAreaDraw(target, source, ink, wipe, kind);
    copies = IsCopy(draw);
    if (!draw && !ChoosePixelRule(rule, target, source, ink, wipe, kind)) rule.blend = nullptr;
}

void TexelPen::Draw(int x, int y, int count, int rows, const uint32_t* texels, const uint8_t* wipeTexels) {
    const auto* source = reinterpret_cast<const uint8_t*>(texels);
    uint8_t* pixels = target.At(x, y);
    if (draw) return draw({pixels, source, target.data->rowBytes, 0, count, keyColor, rows, opacity});
    rule.Prepare(run, source, wipeTexels, count);
    for (; rows > 0; --rows, pixels += target.data->rowBytes) rule.Blend(pixels, run, count);
}

}  // namespace library
