#include "library/sound/resample.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <numbers>
#include <numeric>
#include <vector>

#include "library/core/cpu_dispatch.h"

namespace library {
namespace {

constexpr size_t LaneCount = 16;
using Lanes [[gnu::vector_size(LaneCount * sizeof(float))]] = float;

std::vector<float> ExtractChannel(std::span<const float> samples, size_t channel, size_t channels, size_t before,
                                  size_t after) {
    const size_t count = samples.size() / channels;
    std::vector<float> one(before + count + after);  // padded with silence
    for (size_t i = 0; i < count; ++i) one[before + i] = samples[i * channels + channel];
    return one;
}

// Filter coefficients. Each target frame is a weighted sum of the nearby source frames, using a Hann-windowed sinc. The
// table has one row per phase (position between two source frames). If too many phases occur, they are quantised.
struct Weights {
    int64_t phases = 1;
    size_t tapsPerSide = 0;
    size_t width = 0;         // taps per row: both sides, rounded up to whole Lanes
    std::vector<float> rows;  // includes an extra row for the position of the next frame

    Weights(int64_t length, int64_t count) {
        constexpr int64_t MaxPhases = 1024;
        constexpr double Crossings = 64;  // zero crossings of the sinc on each side
        // Widen the sinc when downsampling, so that frequencies the target can't represent don't alias.
        const double stretch = std::clamp(double(length) / double(count), 1.0, 256.0);
        phases = std::min(count / std::gcd(length, count), std::max<int64_t>(int64_t(double(MaxPhases) / stretch), 1));
        tapsPerSide = size_t(std::ceil(Crossings * stretch));
        width = (tapsPerSide * 2 + LaneCount - 1) / LaneCount * LaneCount;
        rows.resize(size_t(phases + 1) * width);
        for (int64_t phase = 0; phase <= phases; ++phase) {
            const std::span row = std::span(rows).subspan(size_t(phase) * width, width);
            double sum = 0;
            for (size_t i = 0; i < row.size(); ++i) {
                const double distance = double(tapsPerSide) - 1 - double(i) + double(phase) / double(phases);
                const double x = distance / stretch * std::numbers::pi, windowX = x / (Crossings + 0.5);
                if (std::abs(windowX) >= std::numbers::pi) continue;
                row[i] = float((x == 0 ? 1 : std::sin(x) / x) * (0.5 + 0.5 * std::cos(windowX)));
                sum += double(row[i]);
            }
            for (float& weight : row) weight = float(double(weight) / sum);
        }
    }
};

float Sum(const Lanes& lanes) {
    using Half [[gnu::vector_size(sizeof(Lanes) / 2)]] = float;
    using Quarter [[gnu::vector_size(sizeof(Lanes) / 4)]] = float;
    Half halves[2];
    Quarter quarters[2];
    std::memcpy(halves, &lanes, sizeof lanes);
    halves[0] += halves[1];
    std::memcpy(quarters, &halves[0], sizeof halves[0]);
    const Quarter four = quarters[0] + quarters[1];
    return (four[0] + four[2]) + (four[1] + four[3]);
}

// Each channel must be padded with `tapsPerSide` - 1 silent frames at the start, and a row's width at the end.
template <int channels>
void ResampleFrames(const float* left, const float* right, int64_t length, const Weights& weights, float* target,
                    int64_t count) {
    const size_t width = weights.width;
    const int64_t whole = length / count, part = length % count;
    const double scale = double(weights.phases) / double(count);
    int64_t frame = 0, rest = 0;  // the source position is frame + rest / count
    for (int64_t k = 0; k < count; ++k) {
        const float* row = &weights.rows[size_t(double(rest) * scale + 0.5) * width];
        Lanes first = {}, second = {}, values, factors;
        for (size_t i = 0; i < width; i += LaneCount) {
            std::memcpy(&factors, row + i, sizeof factors);
            std::memcpy(&values, left + frame + i, sizeof values);
            first += values * factors;
            if constexpr (channels == 1) continue;
            std::memcpy(&values, right + frame + i, sizeof values);
            second += values * factors;
        }
        *target++ = Sum(first);
        if constexpr (channels == 2) *target++ = Sum(second);
        frame += whole;
        rest += part;
        if (rest >= count) rest -= count, ++frame;
    }
}

constexpr size_t LagsAtOnce = LaneCount * 4;

// Computes the autocorrelation over `window` samples for each of `count` lags. `count` must be a multiple of
// LagsAtOnce.
void CompareLags(const float* sound, const float* lagging, size_t window, float* scores, size_t count) {
    for (size_t first = 0; first < count; first += LagsAtOnce) {
        Lanes sums[4] = {}, values;
        for (size_t k = 0; k < window; ++k)
            for (size_t i = 0; i < 4; ++i) {
                std::memcpy(&values, lagging + first + i * LaneCount + k, sizeof values);
                sums[i] += values * sound[k];
            }
        std::memcpy(scores + first, sums, sizeof sums);
    }
}

}  // namespace

void Resample(std::span<const float> source, std::span<float> target, int channels) {
    const auto step = size_t(channels);
    const auto length = int64_t(source.size() / step), count = int64_t(target.size() / step);
    const Weights weights(length, count);
    const auto extract = [&](size_t channel) {
        return ExtractChannel(source, channel, step, weights.tapsPerSide - 1, weights.width);
    };
    const auto left = extract(0), right = extract(step - 1);
    const auto& versions = channels == 1 ? VersionsOf<ResampleFrames<1>> : VersionsOf<ResampleFrames<2>>;
    versions[size_t(BestVersion())](left.data(), right.data(), length, weights, target.data(), count);
}

void TimeStretch(std::span<const float> source, std::span<float> target, int channels, int rate) {
    const auto step = size_t(channels);
    const auto length = int64_t(source.size() / step), count = int64_t(target.size() / step);
    const int64_t shortest = std::max(rate / 200, 1), longest = std::max<int64_t>(rate / 50, shortest);
    const int64_t window = rate / 100;
    const double ratio = double(length) / double(count);
    std::ranges::fill(target, 0.0f);

    // Pad the end with silence. The period detected in the first channel is used for all channels.
    const size_t lags = (size_t(longest - shortest) / LagsAtOnce + 1) * LagsAtOnce;
    const auto after = size_t(longest * 3 + window) + lags;
    const auto first = ExtractChannel(source, 0, step, 0, after);
    std::vector<float> sound(source.begin(), source.end()), scores(lags);
    sound.resize(sound.size() + after * step);
    const auto compare = VersionsOf<CompareLags>[size_t(BestVersion())];

    for (int64_t in = 0, out = 0; in < length && out < count;) {
        compare(&first[size_t(in)], &first[size_t(in + shortest)], size_t(window), scores.data(), lags);
        const auto best = std::max_element(scores.begin(), scores.begin() + (longest - shortest + 1));
        const int64_t period = shortest + (*best > 0 ? best - scores.begin() : 0);

        const float* x = &sound[size_t(in) * step];
        int64_t written = out;
        const auto write = [&](int64_t frames, auto sample) {
            frames = std::min(frames, count - written);
            for (int64_t i = 0; i < frames * channels; ++i) target[size_t(written * channels + i)] = sample(i);
            written += std::max<int64_t>(frames, 0);
        };
        const auto fade = [&](const float* a, const float* b) {
            write(period, [=](int64_t i) {
                const float part = float(i / channels) / float(period);
                return a[i] + (b[i] - a[i]) * part;
            });
        };
        const auto copy = [&](int64_t start, int64_t frames) {
            write(std::min(frames, length - in - start), [=](int64_t i) { return x[start * channels + i]; });
        };
        const float* next = x + period * channels;
        if (ratio > 1) {
            const auto move = std::max<int64_t>(std::llround(double(period) / (ratio - 1)), 1);
            fade(x, next);
            copy(2 * period, move - period);
            in += period + move;
            out += move;
        } else {
            const auto move = std::max<int64_t>(std::llround(double(period) * ratio / (1 - ratio)), 1);
            copy(0, period);
            fade(next, x);
            copy(period, move - period);
            in += move;
            out += period + move;
        }
    }
}

}  // namespace library
