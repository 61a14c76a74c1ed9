#include <cmath>

#include "core/versions.h"
#include "image/filter_work.h"

namespace library {

namespace {

// One pass over a row's bytes; `step` leads to the same byte of the next pixel in the pass's direction.
template <int Count>
void BlurRow(const GaussWeights& gauss, const uint8_t* source, ptrdiff_t step, uint8_t* target, int bytes) {
    const std::array<int, 16> weights = gauss.weights;
#pragma GCC ivdep  // source and target are different images
    for (int i = 0; i < bytes; ++i) {
        const uint8_t* p = source + i;
        int sum = 0;
#pragma GCC unroll 16
        for (int k = 1; k < Count; ++k)
            sum += weights[k] * (p[(1 - 2 * k) * step] + p[-2 * k * step] + p[(2 * k - 1) * step] + p[2 * k * step]);
        target[i] = uint8_t((weights[0] * p[0] + (sum >> 1)) >> 16);
    }
}

}  // namespace

Result<void> Blur(const FilterWork& work, const GaussWeights& gauss) {
    const auto& [source, target, second, multiplied] = work;
    const int width = target.width, height = target.height, reach = 2 * (std::max(gauss.count, 1) - 1);
    const uint32_t alpha = MissingAlpha(source);
    if (!gauss.count) {
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) target.Row<uint32_t>(y)[x] = source.Row<uint32_t>(y)[x] | alpha;
        return {};
    }
    const auto blurRow = (gauss.count == 4   ? VersionsOf<BlurRow<4>>
                          : gauss.count == 8 ? VersionsOf<BlurRow<8>>
                                             : VersionsOf<BlurRow<16>>)[BestVersion()];

    // The first and last pixels go on beyond the edges, as far as the blur reaches.
    const BaseImage between = MakeBaseImage(width, height + 2 * reach, ARGB32);
    if (!between) return Fault{"There is no memory for the picture"};
    ForRowBands(height, width, PixelCost::Dear, [&](int top, int bottom) {
        std::vector<uint32_t> row(size_t(width) + 2 * size_t(reach));
        for (int y = top; y < bottom; ++y) {
            const uint32_t* pixels = source.Row<uint32_t>(y);
            std::fill_n(row.begin(), reach, pixels[0] | alpha);
            std::transform(pixels, pixels + width, row.begin() + reach, [alpha](uint32_t p) { return p | alpha; });
            std::fill_n(row.end() - reach, reach, pixels[width - 1] | alpha);
            blurRow(gauss, reinterpret_cast<uint8_t*>(&row[size_t(reach)]), 4, between.Row(reach + y), 4 * width);
        }
    });
    for (int y = 0; y < reach; ++y) {
        std::copy_n(between.Row(reach), between.pitch, between.Row(y));
        std::copy_n(between.Row(reach + height - 1), between.pitch, between.Row(reach + height + y));
    }
    ForRowBands(height, width, PixelCost::Dear, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y)
            blurRow(gauss, between.Row(reach + y), between.pitch, target.Row(y), 4 * width);
    });
    return {};
}

GaussWeights MakeGaussWeights(const Gauss& gauss) {
    GaussWeights result;
    if (gauss.strength <= 0) return result;
    result.count = gauss.pixelWidth <= 8 ? 4 : gauss.pixelWidth <= 16 ? 8 : 16;
    const float strength = float(gauss.strength) / 100;
    std::array<float, 16> weights;
    float rest = 0;
    for (int i = 0; i < result.count; ++i) {
        weights[i] = std::exp(float(i * i) * -0.5f / strength);
        if (i) rest += weights[i];
    }
    for (int i = 0; i < result.count; ++i) result.weights[i] = int(weights[i] / (weights[0] + 2 * rest) * 65536);
    return result;
}

}  // namespace library
