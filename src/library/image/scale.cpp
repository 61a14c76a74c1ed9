#include <cmath>
#include <numbers>
#include <utility>

#include "library/core/cpu_dispatch.h"
#include "library/image/filter_work.h"

namespace library {

namespace {

// ---- Averaging blocks of pixels ----

// Two adjacent pixels, which are summed at the same time. Each integer accumulates two channels of both.
struct [[gnu::packed, gnu::may_alias]] PixelPair {
    uint64_t pixels;
};
template <int Divisor>
void AverageRow(const uint8_t* source, ptrdiff_t pitch, uint32_t alpha, uint32_t* target, int count) {
    constexpr int shift = Divisor == 2 ? 2 : Divisor == 4 ? 4 : 6;
    constexpr uint64_t channelMask = 0x00FF00FF'00FF00FF;
    constexpr int Block = 64, CacheLine = 16;  // in source pixels
    for (int begin = 0; begin < count; begin += Block / Divisor) {
        for (int row = 0; row < Divisor; ++row)
            for (int x = 0; x < Block; x += CacheLine)
                Prefetch(reinterpret_cast<const uint32_t*>(source + row * pitch) + begin * Divisor + x);
        const int end = std::min(begin + Block / Divisor, count);
#pragma GCC ivdep
        for (int x = begin; x < end; ++x) {
            uint64_t redBlue = 0, green = 0;
#pragma GCC unroll 8
            for (int row = 0; row < Divisor; ++row)
#pragma GCC unroll 4
                for (int i = 0; i < Divisor / 2; ++i) {
                    const uint64_t pixelPair =
                        reinterpret_cast<const PixelPair*>(source + row * pitch)[x * Divisor / 2 + i].pixels;
                    redBlue += pixelPair & channelMask, green += pixelPair >> 8 & channelMask;
                }
            redBlue += redBlue >> 32, green += green >> 32;
            target[x] = uint32_t((redBlue >> shift & 0x00FF00FF) | (green >> shift & 0x00FF00FF) << 8) | alpha;
        }
    }
}

// ---- Kernels ----

double RadiusOf(Kernel kernel) { return kernel == Kernel::Linear ? 1 : kernel == Kernel::Cubic ? 2 : 3; }

double ValueOf(Kernel kernel, double x) {
    x = std::abs(x);
    if (x >= RadiusOf(kernel)) return 0;
    switch (kernel) {
        case Kernel::Linear: return 1 - x;
        case Kernel::Cubic: return x < 1 ? (1.5 * x - 2.5) * x * x + 1 : ((-.5 * x + 2.5) * x - 4) * x + 2;
        case Kernel::Lanczos: break;
    }
    const auto sinc = [](double t) { return t ? std::sin(std::numbers::pi * t) / (std::numbers::pi * t) : 1; };
    return sinc(x) * sinc(x / 3);
}

// A row with four floats per pixel: blue, green, red and alpha. Colours are premultiplied by alpha / 255.
struct Row {
    int number = -1;  // row index in the source
    std::vector<float> values;
};

void ReadRow(const uint32_t* source, uint32_t alpha, bool premultiplied, float* values, int count) {
    for (int x = 0; x < count; ++x) {
        const uint32_t pixel = source[x] | alpha;
        const auto a = float(pixel >> 24), factor = premultiplied ? 1 : a * (1 / 255.f);
        values[4 * x] = float(pixel & 255) * factor;
        values[4 * x + 1] = float(pixel >> 8 & 255) * factor;
        values[4 * x + 2] = float(pixel >> 16 & 255) * factor;
        values[4 * x + 3] = a;
    }
}

void WriteRow(const float* values, bool premultiplied, uint32_t* target, int count) {
    for (int x = 0; x < count; ++x) {
        // Near an edge, the kernel overshoots in both colour and alpha, so divide by the unclamped alpha.
        const float sum = std::max(values[4 * x + 3], 1 / 256.f), a = std::min(sum, 255.f);
        const float factor = (premultiplied ? a : 255) / sum, maxColor = premultiplied ? a : 255;
        const auto channel = [=](float value) {
            return uint32_t(int(std::min(std::max(value * factor, 0.f), maxColor) + .5f));
        };
        target[x] = channel(values[4 * x]) | channel(values[4 * x + 1]) << 8 | channel(values[4 * x + 2]) << 16 |
                    uint32_t(int(a + .5f)) << 24;
    }
}

// Adds weighted rows, at most four, to the sums.
void AddRows(const std::array<const float*, 4>& rows, const std::array<float, 4>& weights, bool isFirst, float* sums,
             int count) {
    const auto [a, b, c, d] = rows;
    const auto [first, second, third, fourth] = weights;
    if (isFirst) {
        for (int i = 0; i < count; ++i) sums[i] = a[i] * first + b[i] * second + c[i] * third + d[i] * fourth;
    } else {
        for (int i = 0; i < count; ++i) sums[i] += a[i] * first + b[i] * second + c[i] * third + d[i] * fourth;
    }
}

// ScaleRow computes each output pixel from `taps` pixels of the row, four at a time. The row must have three pixels of
// padding, and `weights` must contain each weight four times.
using Four = float __attribute__((vector_size(16)));
using Sixteen = float __attribute__((vector_size(64)));
void ScaleRow(const float* row, const std::vector<int>& first, const float* weights, int taps, float* sums, int count) {
    for (int x = 0; x < count; ++x, sums += 4) {
        const float* pixel = row + ptrdiff_t(4) * first[size_t(x)];
        Sixteen sum = {};
        for (int i = 0; i < taps; i += 4, pixel += 16, weights += 16) {
            Sixteen pixels, factors;
            __builtin_memcpy(&pixels, pixel, 64);
            __builtin_memcpy(&factors, weights, 64);
            sum += pixels * factors;
        }
        Four parts[4];
        __builtin_memcpy(parts, &sum, 64);
        const Four all = (parts[0] + parts[1]) + (parts[2] + parts[3]);
        __builtin_memcpy(sums, &all, 16);
    }
}
std::vector<float> RepeatWeights(const ScaleWeights& scale) {
    const size_t taps = size_t(scale.taps), paddedTaps = (taps + 3) / 4 * 4;
    std::vector<float> repeated(scale.first.size() * paddedTaps * 4);
    for (size_t x = 0; x < scale.first.size(); ++x)
        for (size_t i = 0; i < taps; ++i)
            std::fill_n(&repeated[(x * paddedTaps + i) * 4], 4, scale.weights[x * taps + i]);
    return repeated;
}

}  // namespace

Result<void> Average(const FilterWork& work, int divisor) {
    const auto& [source, target, second, premultiplied] = work;
    const auto averageRow = (divisor == 2   ? VersionsOf<AverageRow<2>>
                             : divisor == 4 ? VersionsOf<AverageRow<4>>
                                            : VersionsOf<AverageRow<8>>)[BestVersion()];
    ForRowBands(target.height, target.width * divisor * divisor, PixelCost::Cheap, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y)
            averageRow(source.Row(y * divisor), source.pitch, MissingAlpha(source), target.Row<uint32_t>(y),
                       target.width);
    });
    return {};
}

ScaleWeights MakeScaleWeights(Kernel kernel, int oldLength, int newLength, int from, int count) {
    const double factor = double(oldLength) / newLength, stretch = std::max(factor, 1.),
                 radius = RadiusOf(kernel) * stretch;
    ScaleWeights scale;
    scale.taps = int(std::min<double>(std::ceil(2 * radius), oldLength));
    scale.weights.resize(size_t(count) * size_t(scale.taps));
    for (int i = 0; i < count; ++i) {
        const double centre = (double(from) + i + .5) * factor - .5;
        const int begin = int(std::floor(centre - radius)) + 1, end = int(std::ceil(centre + radius));
        const int first = std::clamp(begin, 0, oldLength - scale.taps);
        float* weights = &scale.weights[size_t(i) * size_t(scale.taps)];
        double sum = 0;
        for (int k = begin; k < end; ++k) sum += ValueOf(kernel, (k - centre) / stretch);
        for (int k = begin; k < end; ++k)
            weights[std::clamp(k, 0, oldLength - 1) - first] += float(ValueOf(kernel, (k - centre) / stretch) / sum);
        scale.first.push_back(first);
    }
    return scale;
}

Result<void> Scale(const FilterWork& work, Kernel kernel, Size full, Point corner) {
    const auto& [source, target, second, premultiplied] = work;
    const ScaleWeights horizontal = MakeScaleWeights(kernel, source.width, full.width, corner.x, target.width);
    const ScaleWeights vertical = MakeScaleWeights(kernel, source.height, full.height, corner.y, target.height);
    const std::vector<float> weights = RepeatWeights(horizontal);
    const auto readRow = VersionsOf<ReadRow>[BestVersion()];
    const auto writeRow = VersionsOf<WriteRow>[BestVersion()];
    const auto addRows = VersionsOf<AddRows>[BestVersion()];
    const auto scaleRow = VersionsOf<ScaleRow>[BestVersion()];

    const int rowPixels = target.width + int(int64_t(source.width) * source.height / full.height);  // written and read
    ForRowBands(target.height, rowPixels, PixelCost::Expensive, [&](int top, int bottom) {
        std::vector<Row> rows(size_t(vertical.taps));  // ring buffer of source rows; row n is at index n % taps
        std::vector<float> sums(size_t(source.width + 3) * 4), result(size_t(target.width) * 4);
        for (int y = top; y < bottom; ++y) {
            const int first = vertical.first[size_t(y)];
            for (int n = first; n < first + vertical.taps; ++n) {
                Row& row = rows[size_t(n % vertical.taps)];
                if (std::exchange(row.number, n) == n) continue;
                row.values.resize(sums.size());
                readRow(source.Row<uint32_t>(n), MissingAlpha(source), premultiplied, row.values.data(), source.width);
            }
            for (int i = 0; i < vertical.taps; i += 4) {
                std::array<const float*, 4> fourRows;
                std::array<float, 4> weights = {};
                for (int k = 0; k < 4; ++k) {
                    const int n = std::min(i + k, vertical.taps - 1);
                    fourRows[size_t(k)] = rows[size_t((first + n) % vertical.taps)].values.data();
                    if (n == i + k)
                        weights[size_t(k)] = vertical.weights[size_t(y) * size_t(vertical.taps) + size_t(n)];
                }
                addRows(fourRows, weights, i == 0, sums.data(), int(sums.size()));
            }
            scaleRow(sums.data(), horizontal.first, weights.data(), horizontal.taps, result.data(), target.width);
            writeRow(result.data(), premultiplied, target.Row<uint32_t>(y), target.width);
        }
    });
    return {};
}

}  // namespace library
