// The CPU implementation of image filters: the internals of FilterImage.
#pragma once
#include "library/image/filter_rules.h"
#include "library/image/row_bands.h"

namespace library {

// All images except YUV planes are ARGB32 or XRGB32. The target has the size of the filter's result, or less if that
// doesn't fit. It either coincides exactly with an input or doesn't overlap it at all.
struct FilterWork {
    ImageView source, target;
    const ImageView* second = nullptr;
    bool premultiplied = false;
};

// Returns the bits to set in each pixel that is read, so that an image without alpha is opaque.
inline uint32_t MissingAlpha(const ImageView& image) { return image.format.HasAlpha() ? 0 : 0xFF000000; }

// Runs a filter on prepared images. For filters that resize or convert planes, `corner` is the position in the full
// result where the target starts. All other filters start at the top left.
Result<void> RunFilter(FilterWork work, const ImageFilter& filter, Point corner = {});

Result<void> LookUpPixels(const FilterWork& work, const TableRule& rule);  // look_up.cpp
Result<void> Blur(const FilterWork& work, const GaussWeights& gauss);      // blur.cpp
Result<void> Average(const FilterWork& work, int divisor);                 // scale.cpp
// Scales the source to the size `full`, and writes the part that starts at `corner` to the target.
Result<void> Scale(const FilterWork& work, Kernel kernel, Size full, Point corner = {});
Result<void> ConvertPlanes(const FilterWork& work, const YuvToRgb& filter, Point corner = {});  // yuv.cpp; any format

// Prefetches pixels. The hardware prefetcher doesn't look far enough ahead for memory-bound loops.
inline void Prefetch(const uint32_t* pixels, bool writes = false) {
    constexpr int Ahead = 256;
    writes ? __builtin_prefetch(pixels + Ahead, 1) : __builtin_prefetch(pixels + Ahead);
}

}  // namespace library
