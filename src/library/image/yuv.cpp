#include "image/yuv.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/versions.h"
#include "image/filter_rules.h"

namespace library {

namespace {

const uint8_t* RowOf(const YuvPlane& plane, int y) { return plane.samples + ptrdiff_t(y) * plane.pitch; }

// A row of samples without gaps, each repeated for the pixels that it serves.
void SpreadRow(const YuvPlane& plane, int y, int shift, uint8_t* row, int count) {
    const uint8_t* samples = RowOf(plane, y);
    const int step = plane.step;
    if (step == 1 && shift == 1) {  // most movies
#pragma GCC ivdep
        for (int i = 0; i < count / 2; ++i) row[2 * i] = row[2 * i + 1] = samples[i];
        if (count % 2) row[count - 1] = samples[count / 2];
    } else {
        for (int x = 0; x < count; ++x) row[x] = samples[(x >> shift) * step];
    }
}

// Copies a row of samples to every first or second byte.
void GatherRow(const YuvPlane& plane, int y, uint8_t* to, int toStep, int count) {
    const uint8_t* samples = RowOf(plane, y);
    if (plane.step == 1 && toStep == 1) {
        std::copy_n(samples, count, to);
    } else if (plane.step == 1 && toStep == 2) {
        for (int x = 0; x < count; ++x) to[2 * x] = samples[x];
    } else {
        for (int x = 0; x < count; ++x) to[x * toStep] = samples[x * plane.step];
    }
}

void ConvertRow(const YuvWeights& given, const uint8_t* y, const uint8_t* u, const uint8_t* v, uint32_t* pixels,
                int count) {
    const YuvWeights weights = given;
    for (int x = 0; x < count; ++x) {
        const FilterPixel p = YuvPixel(weights, y[x], u[x], v[x]);
        pixels[x] = 0xFF000000 | uint32_t(p.red << 16 | p.green << 8 | p.blue);
    }
}

}  // namespace

int ConvertYuvToBaseImage(const YuvFrame& frame, ImageView& target) {
    if (target.format.bytesPerPixel != 4 || target.width < frame.width || target.height < frame.height) return -1;
    const auto convertRow = VersionsOf<ConvertRow>[BestVersion()];
    const YuvWeights& weights = frame.fullRange ? FullRange : StudioRange;
    std::vector<uint8_t> luma(frame.width), u(frame.width), v(frame.width);
    for (int y = 0; y < frame.height; ++y) {
        const int chromaRow = y >> frame.chromaShiftY;
        if (chromaRow << frame.chromaShiftY == y) {
            SpreadRow(frame.u, chromaRow, frame.chromaShiftX, u.data(), frame.width);
            SpreadRow(frame.v, chromaRow, frame.chromaShiftX, v.data(), frame.width);
        }
        if (frame.y.step != 1) SpreadRow(frame.y, y, 0, luma.data(), frame.width);
        convertRow(weights, frame.y.step == 1 ? RowOf(frame.y, y) : luma.data(), u.data(), v.data(),
                   target.Row<uint32_t>(y), frame.width);
    }
    return 0;
}

int SplitYuvPlanes(const YuvFrame& frame, ImageView& luma, ImageView& chroma) {
    const Size chromaSize = GetChromaSize(frame);
    if (!luma.format.SameLayout(R8) || luma.width < frame.width || luma.height < frame.height) return -1;
    if (!chroma.format.SameLayout(RG8) || chroma.width < chromaSize.width || chroma.height < chromaSize.height)
        return -1;
    for (int y = 0; y < frame.height; ++y) GatherRow(frame.y, y, luma.Row(y), 1, frame.width);
    for (int y = 0; y < chromaSize.height; ++y) {
        GatherRow(frame.u, y, chroma.Row(y), 2, chromaSize.width);
        GatherRow(frame.v, y, chroma.Row(y) + 1, 2, chromaSize.width);
    }
    return 0;
}

}  // namespace library
