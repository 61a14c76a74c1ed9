// The shorter way for the draws that games are full of: whole rectangles of 32-bit pixels, many pixels at once, without
// stages between. Each gives the pixels that the stages would give.
#pragma once
#include "core/versions.h"
#include "software/pixels.h"

namespace DoRir {

using AreaVersions = Versions<void(const PixelRule&, const PixelArea&)>;

extern const AreaVersions CopyArea;       // blend mode 0
extern const AreaVersions CopyKeyedArea;  // without texels of the key colour
extern const AreaVersions CopyAlphaArea;  // by source alpha; full alpha copies
extern const AreaVersions MixArea;        // blend mode 1
extern const AreaVersions AddArea;        // blend mode 2 at full strength

}  // namespace DoRir
