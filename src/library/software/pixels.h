// The pixel pipeline behind all software draws. A draw chooses its `PixelRule` once, then traverses the target and
// passes in runs of adjacent pixels together with their texels.
//
// Each run goes through two stages. The first converts texels to colours and weights, applying the palette,
// transparency, inversion, tint and wipe image. The second blends the colours into the target.
//
// A weight is the product of the source alpha and the wipe opacity. Each ranges from 0 to 256, where 256 is opaque.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>

#include "library/software/draw.h"

namespace library {

constexpr int LongestRun = 512;

struct PixelDrawState {
    Rect clip;
    std::array<uint8_t, 256> wipeTable = {};  // maps a wipe image value to an opacity
};
extern PixelDrawState drawState;

constexpr bool IsTinted(Ink ink) { return (ink.tint[0] & ink.tint[1] & ink.tint[2]) != 255; }
// Returns whether the ink passes source colours to the target unchanged.
constexpr bool IsPlainCopy(Ink ink) {
    return !IsTinted(ink) && (ink.blend == Blend::Copy || (ink.blend == Blend::Mix && ink.opacity == 255));
}

// Returns the clip rectangle, limited to the target's bounds.
inline Rect GetPixelClip(const MemoryImage& target) {
    const Rect& clip = drawState.clip;
    const int left = std::max(clip.left, 0), top = std::max(clip.top, 0);
    return {left, top, std::max(left, std::min(clip.right, target.width)),
            std::max(top, std::min(clip.bottom, target.height))};
}

// Determines how source alpha is treated (see FindTransparency).
enum class BlitKind { Blit, Scaled, Rotated };

// How a draw treats transparency in its source.
struct Transparency {
    bool skips = false;  // texels that match the colour key or have an alpha of 0 are skipped
    bool alpha = false;  // the remaining texels are weighted by their alpha
};
inline Transparency FindTransparency(const MemoryImage& source, Ink ink, const MemoryImage* wipe, BlitKind kind) {
    if (ink.blend == Blend::Replace) return {};
    const bool skips = !ink.opaque && source.data->hasKeyColor;
    // A plain blit copies texels unchanged.
    const bool plain = kind == BlitKind::Blit && !skips && !wipe && IsPlainCopy(ink);
    return {skips, source.data->hasAlpha && !plain};
}

struct PixelRun {  // ready to be blended
    const uint32_t* colors = nullptr;
    const uint32_t* weights = nullptr;  // null if all weights are at their maximum
    std::array<uint32_t, LongestRun> colorMemory, weightMemory;
};

struct PixelRule {
    // `wipeTexels` has one byte per texel, or is null.
    void Prepare(PixelRun& run, const uint8_t* texels, const uint8_t* wipeTexels, int count) const {
        prepare(*this, run, texels, wipeTexels, count);
    }
    void Blend(uint8_t* target, const PixelRun& run, int count) const { blend(*this, target, run, count); }

    int longestRun = LongestRun;  // 1 if an image is drawn into itself, so each pixel sees the earlier writes
    void (*prepare)(const PixelRule&, PixelRun&, const uint8_t* texels, const uint8_t* wipeTexels, int count) = nullptr;
    void (*blend)(const PixelRule&, uint8_t* target, const PixelRun&, int count) = nullptr;

    // Parameters of `prepare` and `blend`.
    Transparency transparency;
    bool alphaInColor = false;  // alpha scales the colour before the tint, and doesn't affect the weight
    bool exactGreen = false;    // multiplies the green of 16-bit pixels with five extra bits of precision
    uint32_t keyColor = 0;
    uint32_t invert = 0, tint = 0xFFFFFF;
    uint32_t opacity = 256;  // the ink's opacity; 256 means fully opaque
    const uint32_t* palette = nullptr;
};

// Returns false if there is nothing to draw.
bool ChoosePixelRule(PixelRule& rule, const MemoryImage& target, const MemoryImage& source, Ink ink,
                     const MemoryImage* wipe, BlitKind kind);

// Draws rectangles in a single colour; all shapes are built from these. The rectangles may have any position, and are
// clipped to the clip rectangle.
class FlatPen {
public:
    FlatPen(MemoryImage& target, uint32_t color, Ink ink);
    explicit operator bool() const { return rule.blend; }  // false if there is nothing to draw
    void Box(Rect area);
    const Rect clip;

private:
    MemoryImage& target;
    PixelRule rule;
    bool fills = false;  // the colour replaces the target's pixels without blending
    PixelRun run;
};

// Limits the instruction set used by the pixel loops: 0 baseline, 1 AVX2, 2 AVX-512. All give the same results. Returns
// the level now in use, which never exceeds what the CPU supports.
int LimitPixelInstructions(int highest);
extern int pixelVersion;  // the level in use

}  // namespace library
