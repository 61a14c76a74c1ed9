#include <cmath>
#include <utility>

#include "library/core/cpu_dispatch.h"
#include "library/image/filter_work.h"

namespace library {

namespace {

// The image is blurred in tiles, so that the pixels stay in the CPU cache between the two passes.
constexpr int TileWidth = 256, TileHeight = 64, TileBytes = 4 * TileWidth, MaxCount = 16;
constexpr int RadiusOf(int count) { return 2 * (count - 1); }
constexpr int MaxPaddedWidth = TileWidth + 2 * RadiusOf(MaxCount),
              MaxPaddedHeight = TileHeight + 2 * RadiusOf(MaxCount);

// Every weight except the first applies to two pairs of adjacent pixels. The sum of each pair is computed only once, so
// that a weight needs just two of these sums.
struct Workspace {
    std::array<uint32_t, MaxPaddedWidth> row;  // a source row, extended on both sides by the blur radius
    std::array<uint16_t, 4 * MaxPaddedWidth> rowPairs;
    std::array<uint8_t, MaxPaddedHeight * TileBytes> rows;  // after the first pass
    std::array<uint16_t, MaxPaddedHeight * TileBytes> pairs;
};

void AddNeighbours(const uint8_t* bytes, const uint8_t* next, uint16_t* pairs, int count) {
#pragma GCC ivdep
    for (int i = 0; i < count; ++i) pairs[i] = uint16_t(bytes[i] + next[i]);
}

// `step` is the offset to the next pixel's pair in the direction of the pass.
template <int Count>
void BlurRow(const GaussWeights& gauss, const uint8_t* bytes, const uint16_t* pairs, ptrdiff_t step, uint8_t* target,
             int count) {
    const std::array<int, MaxCount> weights = gauss.weights;
#pragma GCC ivdep
    for (int i = 0; i < count; ++i) {
        int sum = 0;
#pragma GCC unroll 16
        for (int k = 1; k < Count; ++k)
            sum += weights[k] * uint16_t(pairs[i - 2 * k * step] + pairs[i + (2 * k - 1) * step]);
        target[i] = uint8_t((weights[0] * bytes[i] + (sum >> 1)) >> 16);
    }
}

template <int Count>
void BlurTile(const GaussWeights& gauss, const ImageView& source, const Rect& tile, const ImageView& target,
              Workspace& workspace) {
    constexpr int radius = RadiusOf(Count);
    const uint32_t alpha = MissingAlpha(source);
    const int bytes = 4 * tile.Width(), paddedWidth = tile.Width() + 2 * radius, first = tile.left - radius;
    const int leftPadding = std::max(-first, 0), rightPadding = std::max(first + paddedWidth - source.width, 0);
    uint32_t* row = workspace.row.data();
    uint8_t *rowBytes = reinterpret_cast<uint8_t*>(row), *blurred = workspace.rows.data();
    uint16_t* pairs = workspace.pairs.data();
    // The first and last rows are repeated beyond the edges.
    int last = -1, repeats = 0;
    for (int y = 0; y < tile.Height() + 2 * radius; ++y, blurred += TileBytes, pairs += TileBytes) {
        const int sourceRow = std::clamp(tile.top + y - radius, 0, source.height - 1);
        repeats = sourceRow == std::exchange(last, sourceRow) ? repeats + 1 : 0;
        if (repeats) {
            std::copy_n(blurred - TileBytes, bytes, blurred);
        } else {
            const uint32_t* pixels = source.Row<uint32_t>(sourceRow);
            std::fill_n(row, leftPadding, pixels[0] | alpha);
#pragma GCC ivdep
            for (int x = leftPadding; x < paddedWidth - rightPadding; ++x) row[x] = pixels[first + x] | alpha;
            std::fill_n(row + paddedWidth - rightPadding, rightPadding, pixels[source.width - 1] | alpha);
            AddNeighbours(rowBytes, rowBytes + 4, workspace.rowPairs.data(), 4 * paddedWidth - 4);
            BlurRow<Count>(gauss, rowBytes + 4 * radius, workspace.rowPairs.data() + 4 * radius, 4, blurred, bytes);
        }
        if (repeats > 1)
            std::copy_n(pairs - 2 * TileBytes, bytes, pairs - TileBytes);
        else if (y)
            AddNeighbours(blurred - TileBytes, blurred, pairs - TileBytes, bytes);
    }
    for (int y = 0; y < tile.Height(); ++y) {
        const int position = (y + radius) * TileBytes;
        BlurRow<Count>(gauss, workspace.rows.data() + position, workspace.pairs.data() + position, TileBytes,
                       target.At(tile.left, tile.top + y), bytes);
    }
}

}  // namespace

Result<void> Blur(const FilterWork& work, const GaussWeights& gauss) {
    const auto& [source, target, second, premultiplied] = work;
    const int width = target.width, height = target.height;
    if (!gauss.count) {
        const uint32_t alpha = MissingAlpha(source);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) target.Row<uint32_t>(y)[x] = source.Row<uint32_t>(y)[x] | alpha;
        return {};
    }
    const auto blurTile = (gauss.count == 4   ? VersionsOf<BlurTile<4>>
                           : gauss.count == 8 ? VersionsOf<BlurTile<8>>
                                              : VersionsOf<BlurTile<16>>)[BestVersion()];
    const int columns = (width + TileWidth - 1) / TileWidth, rows = (height + TileHeight - 1) / TileHeight;
    ForRowBands(columns * rows, TileWidth * TileHeight, PixelCost::Expensive, [&](int first, int last) {
        const auto workspace = std::make_unique_for_overwrite<Workspace>();
        for (int i = first; i < last; ++i) {
            const int left = i % columns * TileWidth, top = i / columns * TileHeight;
            blurTile(gauss, source, {left, top, std::min(left + TileWidth, width), std::min(top + TileHeight, height)},
                     target, *workspace);
        }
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
