#include "library/image/png_filters.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "library/core/cpu_dispatch.h"

namespace library {

namespace {

// The bytes of one pixel, widened to 16 bits for arithmetic. The upper four lanes are unused.
using Pixel = int16_t __attribute__((vector_size(16)));
using Bytes16 = uint8_t __attribute__((vector_size(16)));
using Words = uint32_t __attribute__((vector_size(16)));
using Bytes8 = uint8_t __attribute__((vector_size(8)));

template <int Bytes>
Pixel Load(const uint8_t* from) {
    uint32_t bytes = 0;
    std::memcpy(&bytes, from, Bytes);
    const Bytes16 low = Bytes16(Words{bytes});
    return Pixel(__builtin_shufflevector(low, Bytes16{}, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23));
}

template <int Bytes>
void Store(uint8_t* to, Pixel pixel) {
    const Bytes8 bytes = __builtin_convertvector(pixel, Bytes8);
    std::memcpy(to, &bytes, Bytes);
}

// Reconstructs a row from each pixel's left, upper and upper-left neighbours. Pixels before the row are treated as 0.
template <int Bytes, class Predict>
void Reconstruct(uint8_t* row, const uint8_t* above, int rowBytes, Predict predict) {
    Pixel left = {}, aboveLeft = {};
    for (int x = 0; x < rowBytes; x += Bytes) {
        const Pixel up = Load<Bytes>(above + x);
        left = (Load<Bytes>(row + x) + predict(left, up, aboveLeft)) & 0xFF;
        aboveLeft = up;
        Store<Bytes>(row + x, left);
    }
}

// Reverses the Sub filter by adding each pixel's left neighbour. Four-byte pixels are processed four at a time.
template <int Bytes>
void AddLeft(uint8_t* row, int rowBytes) {
    int x = Bytes;
    if constexpr (Bytes == 4) {
        Bytes16 previous = {};  // accumulated separately to shorten the dependency chain
        for (x = 0; x + 16 <= rowBytes; x += 16) {
            Bytes16 sums;
            std::memcpy(&sums, row + x, 16);
            sums += Bytes16(__builtin_shufflevector(Words(sums), Words{}, 4, 0, 1, 2));
            sums += Bytes16(__builtin_shufflevector(Words(sums), Words{}, 4, 4, 0, 1));
            const Bytes16 lastSum = Bytes16(__builtin_shufflevector(Words(sums), Words(sums), 3, 3, 3, 3));
            sums += previous;
            previous += lastSum;
            std::memcpy(row + x, &sums, 16);
        }
        x = std::max(x, Bytes);
    }
    for (; x < rowBytes; ++x) row[x] += row[x - Bytes];
}

// The Paeth predictor: returns the argument nearest to left + up - aboveLeft, or the first such argument in a tie.
// To keep the dependency chain between pixels short, it compares the distances from `aboveLeft` to the lower and the
// higher of the other two arguments.
Pixel PredictPaeth(Pixel left, Pixel up, Pixel aboveLeft) {
    const Pixel low = left < up ? left : up, high = left < up ? up : left;
    const Pixel threshold = (3 * aboveLeft - up) - left;
    const Pixel lowOrAboveLeft = high > threshold ? aboveLeft : low;
    return threshold > low ? lowOrAboveLeft : high;
}

enum FilterType { None, Sub, Up, Average, Paeth };

template <int Bytes>
void Unfilter(uint8_t* rows, int height, int rowBytes) {
    const std::vector<uint8_t> zeros(rowBytes);
    const uint8_t* above = zeros.data();
    for (int y = 0; y < height; ++y, rows += rowBytes + 1) {
        uint8_t* row = rows + 1;
        switch (*rows) {
            case None: break;
            case Sub: AddLeft<Bytes>(row, rowBytes); break;
            case Up:
                for (int x = 0; x < rowBytes; ++x) row[x] += above[x];
                break;
            case Average:
                Reconstruct<Bytes>(row, above, rowBytes, [](Pixel left, Pixel up, Pixel) { return (left + up) >> 1; });
                break;
            case Paeth: Reconstruct<Bytes>(row, above, rowBytes, PredictPaeth); break;
        }
        above = row;
    }
}

}  // namespace

bool UnfilterPNG(uint8_t* rows, int height, int rowBytes, int pixelBytes) {
    for (int y = 0; y < height; ++y)
        if (rows[size_t(y) * (size_t(rowBytes) + 1)] > Paeth) return false;
    // Avoid AVX-512: its comparisons have a higher latency, and each pixel depends on the previous one.
    const auto unfilter = (pixelBytes == 4   ? VersionsOf<Unfilter<4>>
                           : pixelBytes == 3 ? VersionsOf<Unfilter<3>>
                                             : VersionsOf<Unfilter<1>>)[std::min(BestVersion(), 1)];
    unfilter(rows, height, rowBytes);
    return true;
}

}  // namespace library
