#include "sound/soft_sound.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/limits.h"
#include "core/log.h"
#include "sound/sound_handles.h"

namespace library {
namespace {

// Each frame of the target is made of the source's frames around its place, weighed by a sinc that a raised cosine
// brings to an end.
void Resample(const SoftSound& from, SoftSound& to) {
    constexpr int Reach = 64;  // frames on each side
    const int64_t length = from.Frames(), count = to.Frames(), channels = from.format.channels;
    std::ranges::fill(to.samples, 0.0f);
    for (int64_t k = 0; k < count; ++k) {
        const double place = double(k) * double(length) / double(count);
        const auto middle = int64_t(place);
        for (int64_t i = std::max<int64_t>(middle - Reach + 1, 0); i <= std::min(middle + Reach, length - 1); ++i) {
            const double x = (place - double(i)) * std::numbers::pi;
            const double weight = (x == 0 ? 1 : std::sin(x) / x) * (0.5 + 0.5 * std::cos(x / (Reach + 0.5)));
            for (int64_t channel = 0; channel < channels; ++channel)
                to.samples[size_t(k * channels + channel)] +=
                    float(weight) * from.samples[size_t(i * channels + channel)];
        }
    }
}

// Where the sound repeats itself, one period is dropped or played twice, with a fade between the two.
void TimeStretch(const SoftSound& from, SoftSound& to) {
    const int64_t length = from.Frames(), count = to.Frames(), channels = from.format.channels;
    const int64_t rate = from.format.rate;
    const int64_t shortest = std::max<int64_t>(rate / 200, 1), longest = std::max(rate / 50, shortest),
                  window = rate / 100;
    const double ratio = double(length) / double(count);
    std::ranges::fill(to.samples, 0.0f);
    std::vector<float> source = from.samples;
    source.resize(source.size() + size_t((longest * 3 + window) * channels));  // silence after the end

    for (int64_t in = 0, out = 0; in < length && out < count;) {
        const float* x = &source[size_t(in * channels)];
        int64_t period = shortest;
        double best = 0;
        for (int64_t lag = shortest; lag <= longest; ++lag) {
            double score = 0;
            for (int64_t k = 0; k < window; ++k) score += double(x[k * channels]) * double(x[(lag + k) * channels]);
            if (score > best) best = score, period = lag;
        }
        int64_t written = out;
        const auto write = [&](int64_t frames, auto sample) {
            frames = std::min(frames, count - written);
            for (int64_t i = 0; i < frames * channels; ++i) to.samples[size_t(written * channels + i)] = sample(i);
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
            const auto step = std::max<int64_t>(std::llround(double(period) / (ratio - 1)), 1);
            fade(x, next);
            copy(2 * period, step - period);
            in += period + step;
            out += step;
        } else {
            const auto step = std::max<int64_t>(std::llround(double(period) * ratio / (1 - ratio)), 1);
            copy(0, period);
            fade(next, x);
            copy(period, step - period);
            in += step;
            out += period + step;
        }
    }
}

int AddSoftSound(SoftSound&& content) {
    const int handle = AllocateHandle(HandleType::SoftSound);
    if (handle != -1) *LookupHandle<SoftSound>(handle) = std::move(content);
    return handle;
}

template <class Change>
int ChangeInto(int source, int target, bool sameLength, Change change) {
    const auto* from = LookupHandle<SoftSound>(source);
    auto* to = LookupHandle<SoftSound>(target);
    if (!from || !to || from->format.rate != to->format.rate || from->format.channels != to->format.channels) return -1;
    if ((from->Frames() == to->Frames()) != sameLength) return -1;
    change(*from, *to);
    return 0;
}

// The same sound at another length, by one of the two ways.
SoftSound Changed(const SoftSound& from, int64_t frames, auto change) {
    SoftSound to = {from.format, std::vector<float>(size_t(std::max<int64_t>(frames, 1) * from.format.channels))};
    if (to.Frames() == from.Frames()) return from;
    change(from, to);
    return to;
}

int LoadFrom(StreamSource& stream) {
    auto reader = SoundReader::Open(stream);
    if (!reader) return LogWriteError(-1, "ソフトサウンド用の音声ファイルのＰＣＭへの変換に失敗しました\n");
    const auto samples = reader->ReadAll();
    if (!samples) return LogWriteError(-1, "This sound is too long to be held in plain memory\n");
    SoftSound sound = {{reader->rate, reader->channels}, {}};
    sound.samples.reserve(samples->size());
    for (const int16_t sample : *samples) sound.samples.push_back(float(sample) / 32768);
    return AddSoftSound(std::move(sound));
}

}  // namespace

int CreateSoftSound(const SoftSoundFormat& format, int64_t frames) {
    if (format.rate <= 0 || format.rate > limits::SoundRate || format.channels < 1 || format.channels > 2) return -1;
    if (frames <= 0 || frames > limits::DecodedSamples / format.channels) return -1;
    return AddSoftSound({format, std::vector<float>(size_t(frames * format.channels))});
}

int LoadSoftSound(std::span<const std::byte> file) { return LoadFrom(*OpenMemoryStream(file)); }
int LoadSoftSound(std::string_view path) {
    const auto stream = OpenFileStream(path);
    return stream ? LoadFrom(*stream) : -1;
}

int GetSoftSoundFormat(int softSound, SoftSoundFormat& format) {
    const auto* sound = LookupHandle<SoftSound>(softSound);
    if (!sound) return -1;
    format = sound->format;
    return 0;
}

int64_t GetSoftSoundLength(int softSound) {
    const auto* sound = LookupHandle<SoftSound>(softSound);
    return sound ? sound->Frames() : -1;
}

int CopySoftSound(int source, int target) {
    return ChangeInto(source, target, true, [](const auto& from, auto& to) { to.samples = from.samples; });
}
int ResampleSoftSound(int source, int target) { return ChangeInto(source, target, false, Resample); }
int TimeStretchSoftSound(int source, int target) { return ChangeInto(source, target, false, TimeStretch); }

int MakeSoundFromSoftSound(int softSound, int voices, double pitch, double length) {
    const auto* source = LookupHandle<SoftSound>(softSound);
    if (!source || !(pitch > 0) || !(length > 0)) return -1;
    if (double(source->samples.size()) * length > double(limits::DecodedSamples)) return -1;
    pitch = std::min(pitch, 1024.0);  // ten octaves, all that an ear can hear
    // Longer first, then as short as before, it is higher. More than an octave goes in several steps.
    SoftSound sound = *source;
    const int64_t frames = sound.Frames();
    for (; pitch != 1; pitch = std::max(pitch / 2, 1.0)) {
        const auto stretched = int64_t(double(frames) * std::min(pitch, 2.0));
        sound = Changed(Changed(sound, stretched, TimeStretch), frames, Resample);
        if (pitch < 1) break;
    }
    sound = Changed(sound, int64_t(double(frames) * length), TimeStretch);
    auto pcm = std::make_shared<Pcm>(Pcm{sound.format.rate, sound.format.channels, {}});
    for (const float sample : sound.samples)
        pcm->samples.push_back(int16_t(std::clamp(sample * 32768, -32768.0f, 32767.0f)));
    return AddSound(std::move(pcm), voices);
}

}  // namespace library
