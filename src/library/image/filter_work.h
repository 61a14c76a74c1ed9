// How filters of whole pictures are done on the processor: the parts of FilterImage.
#pragma once
#include "library/image/filter_rules.h"
#include "library/image/row_bands.h"

namespace library {

// All pictures have 32 bits a pixel, ARGB32 or XRGB32, and the target has the size of what the filter makes, as far as
// there is room. The target's pixels are those of another picture, or of none.
struct FilterWork {
    ImageView source, target;
    const ImageView* second = nullptr;
    bool premultiplied = false;
};

// Set in what is read: a picture without alpha is opaque.
inline uint32_t MissingAlpha(const ImageView& image) { return image.format.HasAlpha() ? 0 : 0xFF000000; }

// All of a filter, once the pictures are ready. `corner`: where the target begins in the result, for filters that
// resize or join planes; all others begin at its top left.
Result<void> RunFilter(FilterWork work, const ImageFilter& filter, Point corner = {});

Result<void> LookUpPixels(const FilterWork& work, const TableRule& rule);  // look_up.cpp
Result<void> Blur(const FilterWork& work, const GaussWeights& gauss);      // blur.cpp
Result<void> Average(const FilterWork& work, int divisor);                 // scale.cpp
// The source scaled to `full`; the target shows what begins at `corner` of that.
Result<void> Scale(const FilterWork& work, Kernel kernel, Size full, Point corner = {});
Result<void> JoinPlanes(const FilterWork& work, const YuvToRgb& filter, Point corner = {});  // yuv.cpp; of any planes

// Processors read ahead by themselves, but not far enough for work that takes less time than memory.
inline void ReadAhead(const uint32_t* pixels, bool writes = false) {
    constexpr int Ahead = 256;
    writes ? __builtin_prefetch(pixels + Ahead, 1) : __builtin_prefetch(pixels + Ahead);
}

}  // namespace library
