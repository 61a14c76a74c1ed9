#include "sound/length.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <numbers>
#include <numeric>
#include <vector>

#include "core/versions.h"

namespace library {
namespace {

constexpr size_t LaneCount = 16;
using Lanes [[gnu::vector_size(LaneCount * sizeof(float))]] = float;

std::vector<float> TakeChannel(std::span<const float> samples, size_t channel, size_t channels, size_t before,
                               size_t after) {
    const size_t count = samples.size() / channels;
    std::vector<float> one(before + count + after);  // silence around it
    for (size_t i = 0; i < count; ++i) one[before + i] = samples[i * channels + channel];
    return one;
}

// Each frame of the target is made of the source's frames around its place, weighed by a sinc that a raised cosine
// brings to an end. A table has the weights for every place between two frames: as many as occur, if they are few.
struct Weights {
    int64_t places = 1;
    size_t reach = 0;  // frames on each side
    std::vector<float> rows;

    size_t Width() const { return reach * 2; }  // whole Lanes

    Weights(int64_t length, int64_t count) {
        constexpr int64_t MostPlaces = 1024;
        constexpr double Crossings = 64;  // of the sinc, on each side
        // Where the sound gets shorter the sinc is wider: tones that the target can't hold would come back as others.
        const double width = std::clamp(double(length) / double(count), 1.0, 256.0);
        places = std::min(count / std::gcd(length, count), std::max<int64_t>(int64_t(double(MostPlaces) / width), 1));
        reach = (size_t(Crossings * width) / LaneCount + 1) * LaneCount;
        rows.resize(size_t(places) * Width());
        for (int64_t place = 0; place < places; ++place) {
            const std::span row = std::span(rows).subspan(size_t(place) * Width(), Width());
            double sum = 0;
            for (size_t i = 0; i < row.size(); ++i) {
                const double distance = double(reach) - 1 - double(i) + double(place) / double(places);
                const double x = distance / width * std::numbers::pi, end = x / (Crossings + 0.5);
                if (std::abs(end) >= std::numbers::pi) continue;
                row[i] = float((x == 0 ? 1 : std::sin(x) / x) * (0.5 + 0.5 * std::cos(end)));
                sum += double(row[i]);
            }
            for (float& weight : row) weight = float(double(weight) / sum);
        }
    }
};

// One channel, with `reach` silent frames before its first one and after its last.
void ResampleChannel(const float* source, int64_t length, const Weights& weights, float* target, int64_t count,
                     int64_t step) {
    const size_t width = weights.Width();
    int64_t frame = 0, rest = 0;  // the place in the source: frame + rest / count
    for (int64_t k = 0; k < count; ++k) {
        const int64_t place = (rest * weights.places + count / 2) / count;
        const bool isNext = place == weights.places;
        const float* from = source + frame + 1 + isNext;
        const float* weight = &weights.rows[isNext ? 0 : size_t(place) * width];
        Lanes sum = {}, values, factors;
        for (size_t i = 0; i < width; i += LaneCount) {
            std::memcpy(&values, from + i, sizeof values);
            std::memcpy(&factors, weight + i, sizeof factors);
            sum += values * factors;
        }
        float all[LaneCount];
        std::memcpy(all, &sum, sizeof all);
        for (size_t half = LaneCount / 2; half; half /= 2)
            for (size_t i = 0; i < half; ++i) all[i] += all[i + half];
        target[k * step] = all[0];
        for (rest += length; rest >= count; rest -= count) ++frame;
    }
}

constexpr size_t LagsAtOnce = LaneCount * 4;

// How well the sound repeats itself after each of `count` lags, compared over a window. Both are whole in their units.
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
    const auto resample = VersionsOf<ResampleChannel>[size_t(BestVersion())];
    for (size_t channel = 0; channel < step; ++channel) {
        const auto one = TakeChannel(source, channel, step, weights.reach, weights.reach + 1);
        resample(one.data(), length, weights, &target[channel], count, int64_t(step));
    }
}

void TimeStretch(std::span<const float> source, std::span<float> target, int channels, int rate) {
    const auto step = size_t(channels);
    const auto length = int64_t(source.size() / step), count = int64_t(target.size() / step);
    const int64_t shortest = std::max(rate / 200, 1), longest = std::max<int64_t>(rate / 50, shortest);
    const int64_t window = rate / 100;
    const double ratio = double(length) / double(count);
    std::ranges::fill(target, 0.0f);

    // Silence follows the end. The first channel tells the period of all.
    const size_t lags = (size_t(longest - shortest) / LagsAtOnce + 1) * LagsAtOnce;
    const auto after = size_t(longest * 3 + window) + lags;
    const auto first = TakeChannel(source, 0, step, 0, after);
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
