// The pixel work below all software draws. A draw chooses its rule once; its walk over the target then hands over runs
// of adjacent pixels, together with the texels that belong to them.
//
// A run passes two stages. The first turns texels into colours and weights: palette, transparency, inversion,
// brightness, wipe image. The second blends the colours into the target.
//
// A weight is the product of source alpha and the wipe image's strength, each 0 to 256; 256 means "takes no part".
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>

#include "library/software/draw.h"

namespace library {

constexpr int LongestRun = 512;

struct PixelDrawState {
    Rect clip;
    std::array<uint8_t, 256> borderTable = {};  // strength of a draw by the wipe image's value
};
extern PixelDrawState drawState;

constexpr bool IsDarkened(Ink ink) { return (ink.bright[0] & ink.bright[1] & ink.bright[2]) != 255; }
// Colours come to the target as they are.
constexpr bool Copies(Ink ink) {
    return !IsDarkened(ink) && (ink.blend == Blend::Copy || (ink.blend == Blend::Mix && ink.strength == 255));
}

// Its clip rectangle, as far as the target has pixels.
inline Rect GetPixelClip(const MemoryImage& target) {
    const Rect& clip = drawState.clip;
    const int left = std::max(clip.left, 0), top = std::max(clip.top, 0);
    return {left, top, std::max(left, std::min(clip.right, target.width)),
            std::max(top, std::min(clip.bottom, target.height))};
}

// Walks differ in what they make of source alpha.
enum class Walk { Blit, ScaledBlit, Rotated };

// What is transparent in the source of a draw.
struct Transparency {
    bool skips = false;  // texels of the key colour, or of alpha 0, are left out
    bool alpha = false;  // the others count as much as their alpha says
};
inline Transparency FindTransparency(const MemoryImage& source, Ink ink, const MemoryImage* wipe, Walk walk) {
    if (ink.blend == Blend::Replace) return {};
    const bool skips = !ink.opaque && source.data->hasKeyColor;
    // A plain blit takes texels as they stand.
    const bool plain = walk == Walk::Blit && !skips && !wipe && Copies(ink);
    return {skips, source.data->hasAlpha && !plain};
}

struct PixelRun {  // ready to be blended
    const uint32_t* colors = nullptr;
    const uint32_t* weights = nullptr;  // null: all of them whole
    std::array<uint32_t, LongestRun> colorMemory, weightMemory;
};

struct PixelRule {
    // `wipe`: one byte for each texel, or null.
    void Prepare(PixelRun& run, const uint8_t* texels, const uint8_t* wipeTexels, int count) const {
        prepare(*this, run, texels, wipeTexels, count);
    }
    void Blend(uint8_t* target, const PixelRun& run, int count) const { blend(*this, target, run, count); }

    int longestRun = LongestRun;  // 1 for an image drawn into itself: each pixel sees what the ones before it left
    void (*prepare)(const PixelRule&, PixelRun&, const uint8_t* texels, const uint8_t* wipeTexels, int count) = nullptr;
    void (*blend)(const PixelRule&, uint8_t* target, const PixelRun&, int count) = nullptr;

    // What the functions read.
    Transparency transparency;
    bool alphaInColor = false;  // alpha scales the colour before its brightness does, the weight stays whole
    bool exactGreen = false;    // green of 16 bits multiplies with five more bits
    uint32_t keyColor = 0;
    uint32_t invert = 0, bright = 0xFFFFFF;
    uint32_t strength = 256;  // of the ink; 256: takes no part
    const uint32_t* palette = nullptr;
};

// False: the draw has nothing to do.
bool ChoosePixelRule(PixelRule& rule, const MemoryImage& target, const MemoryImage& source, Ink ink,
                     const MemoryImage* wipe, Walk walk);

// One colour over any pixels: what all shapes are made of. They may lie anywhere; what the clip rectangle leaves out is
// not drawn.
class FlatPen {
public:
    FlatPen(MemoryImage& target, uint32_t color, Ink ink);
    explicit operator bool() const { return rule.blend; }  // false: there is nothing to draw
    void Box(Rect area);
    const Rect clip;

private:
    MemoryImage& target;
    PixelRule rule;
    bool fills = false;  // nothing below shows through
    PixelRun run;
};

// The processor's own versions of the loops: 0 plain, 1 AVX2, 2 AVX-512. All give the same pixels. Returns what is in
// use from now on, never more than the processor can.
int LimitPixelInstructions(int highest);
extern int pixelVersion;  // that is in use

}  // namespace library
