#include "library/image/yuv.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "library/core/cpu_dispatch.h"
#include "library/image/filter_work.h"

namespace library {

namespace {

const uint8_t* RowOf(const YuvPlane& plane, int y) { return plane.samples + ptrdiff_t(y) * plane.pitch; }

// Expands a row of samples to one byte per pixel, repeating each sample for all the pixels that it covers.
void UpsampleRow(const YuvPlane& plane, int y, int shift, uint8_t* row, int count) {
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

// Copies a row of samples to consecutive or alternate bytes.
void CopySamples(const YuvPlane& plane, int y, uint8_t* to, int toStep, int count) {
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

bool ConvertYuv(const YuvFrame& frame, ImageView& target) {
    if (target.format.bytesPerPixel != 4 || target.width < frame.width || target.height < frame.height) return false;
    const auto convertRow = VersionsOf<ConvertRow>[BestVersion()];
    const YuvWeights& weights = WeightsOf(frame);
    ForRowBands(frame.height, frame.width, PixelCost::Moderate, [&](int top, int bottom) {
        std::vector<uint8_t> luma(frame.width), u(frame.width), v(frame.width);
        for (int y = top; y < bottom; ++y) {
            const int chromaRow = y >> frame.chromaShiftY;
            if (y == top || chromaRow << frame.chromaShiftY == y) {
                UpsampleRow(frame.u, chromaRow, frame.chromaShiftX, u.data(), frame.width);
                UpsampleRow(frame.v, chromaRow, frame.chromaShiftX, v.data(), frame.width);
            }
            if (frame.y.step != 1) UpsampleRow(frame.y, y, 0, luma.data(), frame.width);
            convertRow(weights, frame.y.step == 1 ? RowOf(frame.y, y) : luma.data(), u.data(), v.data(),
                       target.Row<uint32_t>(y), frame.width);
        }
    });
    return true;
}

bool SplitYuvPlanes(const YuvFrame& frame, ImageView& luma, ImageView& chroma) {
    const Size chromaSize = GetChromaSize(frame);
    if (!luma.format.SameLayout(R8) || luma.width < frame.width || luma.height < frame.height) return false;
    if (!chroma.format.SameLayout(RG8) || chroma.width < chromaSize.width || chroma.height < chromaSize.height)
        return false;
    for (int y = 0; y < frame.height; ++y) CopySamples(frame.y, y, luma.Row(y), 1, frame.width);
    for (int y = 0; y < chromaSize.height; ++y) {
        CopySamples(frame.u, y, chroma.Row(y), 2, chromaSize.width);
        CopySamples(frame.v, y, chroma.Row(y) + 1, 2, chromaSize.width);
    }
    return true;
}

int CountHalvings(int full, int part) {
    for (const int roundsUp : {1, 0})  // most sources round up
        for (int shift = 0; shift <= 2; ++shift)
            if ((full + ((1 << shift) - 1) * roundsUp) >> shift == part) return shift;
    return -1;
}

static const Error NoMemory = {"Not enough memory for the image"};

// Enlarges a plane by repeating its last column and row.
static Image ExtendPlane(const ImageView& plane, Size size) {
    Image extended = MakeImage(size.width, size.height, plane.format);
    for (const int y : {size.height - plane.height, 0})
        for (const int x : {size.width - plane.width, 0}) CopyImage(plane, extended, {x, y});
    return extended;
}

Result<void> ConvertPlanes(const FilterWork& work, const YuvToRgb& filter, Point corner) {
    const bool packed = !work.second;  // one image with four bytes per pixel: V, U, Y and unused
    const ImageView &luma = work.source, &chroma = packed ? luma : *work.second;
    ImageView target = work.target;
    if (corner != Point{}) {  // the corner may fall between chroma samples, so convert from the origin and crop
        Image uncropped = MakeImage(corner.x + target.width, corner.y + target.height, ARGB32);
        if (!uncropped) return NoMemory;
        const auto done = ConvertPlanes({luma, uncropped, work.second}, filter);
        if (done) CopyArea(uncropped, AreaAt(corner, {target.width, target.height}), target, {});
        return done;
    }
    const int shiftX = CountHalvings(luma.width, chroma.width), shiftY = CountHalvings(luma.height, chroma.height);
    const Size expectedSize =
        GetChromaSize({.width = luma.width, .height = luma.height, .chromaShiftX = shiftX, .chromaShiftY = shiftY});
    if (expectedSize != Size{chroma.width, chroma.height}) {  // the plane's size was rounded down
        const Image extended = ExtendPlane(chroma, expectedSize);
        return extended ? ConvertPlanes({luma, target, &extended}, filter) : NoMemory;
    }
    // Read the planes in place: luma is the first byte of its pixels, and U and V are the first two bytes of theirs.
    YuvFrame frame = {.width = target.width,
                      .height = target.height,
                      .y = {luma.pixels + (packed ? 2 : 0), luma.pitch, luma.format.bytesPerPixel},
                      .u = {chroma.pixels + packed, chroma.pitch, chroma.format.bytesPerPixel},
                      .v = {chroma.pixels + !packed, chroma.pitch, chroma.format.bytesPerPixel},
                      .chromaShiftX = shiftX,
                      .chromaShiftY = shiftY,
                      .fullRange = filter.fullRange,
                      .bt709 = filter.bt709};
    if (!filter.rightAlpha) {
        ConvertYuv(frame, target);
        return {};
    }
    Image alpha = MakeImage(target.width, target.height, ARGB32);
    if (!alpha) return NoMemory;
    ConvertYuv(frame, target);
    frame.y.samples += luma.width / 2 * frame.y.step;
    frame.u.samples += chroma.width / 2 * frame.u.step;
    frame.v.samples += chroma.width / 2 * frame.v.step;
    ConvertYuv(frame, alpha);
    for (int y = 0; y < target.height; ++y)
        for (int x = 0; x < target.width; ++x) target.At(x, y)[3] = alpha.At(x, y)[2];
    return {};
}

}  // namespace library
