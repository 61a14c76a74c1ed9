#include "image/filter.h"

#include <cmath>
#include <vector>

#include "image/pixel_filters.h"
#include "image/yuv.h"

namespace library {

namespace {

// Invert, Hsb and Level.
int Filter(const ImageView& source, const ImageView& target, const auto& filter) {
    FilterPixels(source, target, RuleOf(filter));
    return 0;
}

// ---- Gauss ----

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

int Filter(const ImageView& source, ImageView target, const Gauss& filter) {
    const GaussWeights gauss = MakeGaussWeights(filter);
    if (!gauss.count) return BltWholeBaseImage(source, target);
    const auto blurRow = (gauss.count == 4   ? VersionsOf<BlurRow<4>>
                          : gauss.count == 8 ? VersionsOf<BlurRow<8>>
                                             : VersionsOf<BlurRow<16>>)[BestVersion()];

    // The first and last pixels go on beyond the edges, as far as the blur reaches.
    const int width = target.width, height = target.height, reach = 2 * (gauss.count - 1);
    const BaseImage between = MakeBaseImage(width, height + 2 * reach, ARGB32);
    if (!between) return -1;
    ForRowBands(height, width, [&](int top, int bottom) {
        std::vector<uint32_t> row(width + 2 * reach);
        for (int y = top; y < bottom; ++y) {
            const uint32_t* pixels = source.Row<uint32_t>(y);
            std::fill_n(row.begin(), reach, pixels[0]);
            std::copy_n(pixels, width, row.begin() + reach);
            std::fill_n(row.end() - reach, reach, pixels[width - 1]);
            blurRow(gauss, reinterpret_cast<uint8_t*>(&row[reach]), 4, between.Row(reach + y), 4 * width);
        }
    });
    for (int y = 0; y < reach; ++y) {
        std::copy_n(between.Row(reach), between.pitch, between.Row(y));
        std::copy_n(between.Row(reach + height - 1), between.pitch, between.Row(reach + height + y));
    }
    ForRowBands(height, width, [&](int top, int bottom) {
        for (int y = top; y < bottom; ++y)
            blurRow(gauss, between.Row(reach + y), between.pitch, target.Row(y), 4 * width);
    });
    return 0;
}

// ---- YuvToRgb ----

int Filter(const ImageView&, const ImageView&, const YuvToRgb&) { return -1; }  // needs a second image

int JoinPlanes(const ImageView& source, ImageView& target, const YuvToRgb& filter, const ImageView* chroma) {
    if (!chroma) return -1;
    // The planes are read where they stand: brightness first in its pixels, u and v first in theirs.
    YuvFrame frame = {.width = source.width,
                      .height = source.height,
                      .y = {source.pixels, source.pitch, source.format.bytesPerPixel},
                      .u = {chroma->pixels, chroma->pitch, chroma->format.bytesPerPixel},
                      .v = {chroma->pixels + 1, chroma->pitch, chroma->format.bytesPerPixel},
                      .chromaShiftX = CountHalvings(source.width, chroma->width),
                      .chromaShiftY = CountHalvings(source.height, chroma->height),
                      .fullRange = filter.fullRange};
    if (frame.chromaShiftX < 0 || frame.chromaShiftY < 0) return -1;
    if (!filter.rightAlpha) return ConvertYuvToBaseImage(frame, target);

    frame.width /= 2;
    BaseImage alpha = MakeBaseImage(frame.width, frame.height, ARGB32);
    if (!alpha || ConvertYuvToBaseImage(frame, target) != 0) return -1;
    const int chromaShift = chroma->width / 2 * frame.u.step;
    frame.y.samples += frame.width * frame.y.step;
    frame.u.samples += chromaShift;
    frame.v.samples += chromaShift;
    ConvertYuvToBaseImage(frame, alpha);
    for (int y = 0; y < frame.height; ++y)
        for (int x = 0; x < frame.width; ++x) target.At(x, y)[3] = alpha.At(x, y)[2];
    return 0;
}

}  // namespace

int CountHalvings(int full, int part) {
    for (int shift = 0; shift <= 2; ++shift)
        if ((full + (1 << shift) - 1) >> shift == part) return shift;
    return -1;
}

std::array<uint8_t, 256> MakeLevelTable(const Level& level) {
    const auto step = [](int value) { return std::clamp(value, 0, 255); };
    const int high = step(level.maximum), low = std::min(step(level.minimum), high), range = high - low;
    const int outputHigh = step(level.outputMaximum), outputLow = std::min(step(level.outputMinimum), outputHigh);
    const float gamma = std::max(float(level.gamma) / 100, 0.001f);
    const auto bend = [gamma](int i) { return std::min(255, int(std::pow(float(i) / 255, 1 / gamma) * 255)); };
    std::array<uint8_t, 256> table;
    for (int c = 0; c < 256; ++c) {
        const int position = range ? (c - low) * 256 / range : c < low ? 0 : 255;
        table[c] = uint8_t((bend(std::clamp(position, 0, 255)) * (outputHigh - outputLow) + outputLow * 256) >> 8);
    }
    return table;
}

HsbValues MakeHsbValues(const Hsb& hsb) {
    const auto hundredths = [](int value) { return std::clamp(float(value) * 100 / 255 / 100, -1.0f, 1.0f); };
    const float turn = float(hsb.hue) / 360, saturation = hundredths(hsb.saturation);
    return {
        .ownHue = !hsb.absoluteHue,
        .hue = int((hsb.absoluteHue ? std::clamp(turn, 0.0f, 1.0f) : std::clamp(turn, -0.5f, 0.5f)) * 6 * 256) % 1536,
        .saturation = int((saturation > 0 ? saturation * 5 : saturation) * 256) + 256,
        .brightness = int(hundredths(hsb.brightness) * 256)};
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

int FilterBaseImage(const ImageView& source, ImageView& target, const GraphFilter& filter, const ImageView* second) {
    if (!target.format.SameLayout(ARGB32)) return -1;
    if (const auto* planes = std::get_if<YuvToRgb>(&filter)) return JoinPlanes(source, target, *planes, second);
    if (!source.format.SameLayout(ARGB32)) return -1;
    const ImageView to = target.Part(source.Bounds()), from = source.Part(to.Bounds());
    if (!to.width || !to.height) return 0;
    return std::visit([&](const auto& f) { return Filter(from, to, f); }, filter);
}

}  // namespace library
