#include "library/sound/memory_sound.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "library/core/limits.h"
#include "library/core/log.h"
#include "library/core/text.h"
#include "library/sound/resample.h"
#include "library/sound/sound_handles.h"

namespace library {
namespace {

// 8-bit samples are centred on 127.
float ToFloat(uint8_t sample) { return (float(sample) - 127) / 128; }
float ToFloat(int16_t sample) { return float(sample) / 32768; }
float ToFloat(float sample) { return sample; }
void Set(uint8_t& to, float sample) {
    sample = sample * 128 + 127;
    to = sample >= 0 ? uint8_t(std::min(sample, 255.0f)) : 0;
}
void Set(int16_t& to, float sample) { to = ToSample(sample); }
void Set(float& to, float sample) { to = sample; }

std::vector<float> ToFloats(const MemorySound& sound) {
    return std::visit(
        [](const auto& samples) {
            std::vector<float> floats(samples.size());
            std::ranges::transform(samples, floats.begin(), [](auto sample) { return ToFloat(sample); });
            return floats;
        },
        sound.samples);
}

void SetFloats(MemorySound& sound, std::span<const float> floats, size_t at = 0) {
    std::visit(
        [&](auto& samples) {
            for (size_t i = 0; i < floats.size(); ++i) Set(samples[at + i], floats[i]);
        },
        sound.samples);
}

Result<int> AddMemorySound(MemorySound&& content) {
    const int handle = AllocateHandle(HandleType::MemorySound);
    if (handle < 0) return GetHandleError(HandleType::MemorySound);
    *LookupHandle<MemorySound>(handle) = std::move(content);
    return handle;
}

// Returns how many samples can be copied, starting at `frame`, to or from a buffer of the given size.
size_t CountCopyable(const MemorySound& sound, int64_t frame, size_t samples) {
    if (frame < 0 || frame >= sound.Frames()) return 0;
    const auto channels = size_t(sound.format.channels);
    return std::min(samples / channels, size_t(sound.Frames() - frame)) * channels;
}

template <class Change>
bool ChangeLengthInto(int source, int target, Change change) {
    const auto* from = LookupHandle<MemorySound>(source);
    auto* to = LookupHandle<MemorySound>(target);
    if (!from || !to || from->Frames() == to->Frames()) return false;
    const MemorySoundFormat &a = from->format, &b = to->format;
    if (a.rate != b.rate || a.channels != b.channels || a.type != b.type) return false;
    std::vector<float> floats(to->Size());
    change(ToFloats(*from), floats, a);
    SetFloats(*to, floats);
    return true;
}

void ResampleSamples(std::span<const float> from, std::span<float> to, const MemorySoundFormat& format) {
    Resample(from, to, format.channels);
}
void TimeStretchSamples(std::span<const float> from, std::span<float> to, const MemorySoundFormat& format) {
    TimeStretch(from, to, format.channels, format.rate);
}

// Converts the sound to the given number of frames using `change`, which is ResampleSamples or TimeStretchSamples.
std::vector<float> WithLength(std::vector<float> from, int64_t frames, const MemorySoundFormat& format, auto change) {
    std::vector<float> to(size_t(std::max<int64_t>(frames, 1) * format.channels));
    if (to.size() == from.size()) return from;
    change(from, to, format);
    return to;
}

}  // namespace

Result<MemorySound> DecodeMemorySound(StreamSource& stream) {
    auto reader = SoundReader::Open(stream);
    if (!reader) return NoDecoder();
    auto samples = reader->ReadAll();
    if (!samples) return Error{"The sound is too long to decode into memory"};
    return MemorySound{{reader->rate, reader->channels}, std::move(*samples)};
}

Result<Sound> ApplyPitchAndLength(const MemorySound& source, SoundOptions options) {
    const MemorySoundFormat& format = source.format;
    const double length = double(source.Size()) * options.length;
    if (!(options.pitch > 0) || !(options.length > 0) || !(length <= double(limits::DecodedSamples)))
        return Error{
            FormatText("Invalid pitch factor (%f) or length factor (%f) for a sound", options.pitch, options.length)};
    double pitch = std::min(options.pitch, 1024.0);  // ten octaves, the whole range of human hearing
    // Shift the pitch by time-stretching and then resampling to the original length, at most one octave up per step.
    std::vector<float> sound = ToFloats(source);
    const int64_t frames = source.Frames();
    for (; pitch != 1; pitch = std::max(pitch / 2, 1.0)) {
        const auto stretched = int64_t(double(frames) * std::min(pitch, 2.0));
        sound = WithLength(WithLength(std::move(sound), stretched, format, TimeStretchSamples), frames, format,
                           ResampleSamples);
        if (pitch < 1) break;
    }
    sound = WithLength(std::move(sound), int64_t(double(frames) * options.length), format, TimeStretchSamples);
    for (int64_t* point : {&options.loop.start, &options.loop.end})
        if (*point > 0) *point = int64_t(double(std::min(*point, frames)) * options.length);
    auto pcm = std::make_shared<Pcm>(Pcm{format.rate, format.channels, std::vector<int16_t>(sound.size())});
    std::ranges::transform(sound, pcm->samples.begin(), ToSample);
    return SoundOf(std::move(pcm), options);
}

Result<int> MakeMemorySound(const MemorySoundFormat& format, int64_t frames) {
    const auto fail = [&] {
        return Report({FormatText("Invalid size or format for a memory sound: %d frames, %d Hz, %d channels", frames,
                                  format.rate, format.channels)});
    };
    if (format.rate <= 0 || format.rate > limits::SoundRate || format.channels < 1 || format.channels > 2)
        return fail();
    if (frames <= 0 || frames > limits::DecodedSamples / format.channels) return fail();
    const auto size = size_t(frames * format.channels);
    switch (format.type) {
        case SampleType::Bits8: return AddMemorySound({format, std::vector<uint8_t>(size, 127)});
        case SampleType::Bits16: return AddMemorySound({format, std::vector<int16_t>(size)});
        case SampleType::Floats: return AddMemorySound({format, std::vector<float>(size)});
    }
    return fail();
}

Result<int> LoadMemorySound(std::span<const std::byte> file) {
    const auto bytes = std::make_shared<const std::vector<std::byte>>(file.begin(), file.end());
    return AddHandle("", [bytes] { return DecodeMemorySound(*OpenMemoryStream(bytes)); });
}
Result<int> LoadMemorySound(std::string_view path) {
    return AddHandle(std::string(path), [path = std::string(path)]() -> Result<MemorySound> {
        const auto source = OpenFileStream(path);
        return source ? DecodeMemorySound(**source) : source.GetError();
    });
}

std::optional<MemorySoundFormat> GetMemorySoundFormat(int memorySound) {
    const auto* sound = LookupHandle<MemorySound>(memorySound);
    return sound ? std::optional(sound->format) : std::nullopt;
}

int64_t GetMemorySoundLength(int memorySound) {
    const auto* sound = LookupHandle<MemorySound>(memorySound);
    return sound ? sound->Frames() : 0;
}

int64_t ReadMemorySound(int memorySound, int64_t frame, std::span<float> samples) {
    const auto* sound = LookupHandle<MemorySound>(memorySound);
    const size_t count = sound ? CountCopyable(*sound, frame, samples.size()) : 0;
    if (!count) return 0;
    const int channels = sound->format.channels;
    std::visit(
        [&](const auto& all) {
            std::transform(all.begin() + frame * channels, all.begin() + frame * channels + ptrdiff_t(count),
                           samples.begin(), [](auto sample) { return ToFloat(sample); });
        },
        sound->samples);
    return int64_t(count) / channels;
}

int64_t WriteMemorySound(int memorySound, int64_t frame, std::span<const float> samples) {
    auto* sound = LookupHandle<MemorySound>(memorySound);
    const size_t count = sound ? CountCopyable(*sound, frame, samples.size()) : 0;
    if (!count) return 0;
    SetFloats(*sound, samples.first(count), size_t(frame * sound->format.channels));
    return int64_t(count) / sound->format.channels;
}

bool CopyMemorySound(int source, int target) {
    const auto* from = LookupHandle<MemorySound>(source);
    auto* to = LookupHandle<MemorySound>(target);
    if (!from || !to || from->Frames() != to->Frames() || from->format.channels != to->format.channels) return false;
    if (from->format.type == to->format.type)
        to->samples = from->samples;
    else
        SetFloats(*to, ToFloats(*from));
    return true;
}

bool ResampleMemorySound(int source, int target) { return ChangeLengthInto(source, target, ResampleSamples); }
bool TimeStretchMemorySound(int source, int target) { return ChangeLengthInto(source, target, TimeStretchSamples); }

Result<int> MakeSound(int memorySound, const SoundOptions& options) {
    const auto* source = LookupHandle<MemorySound>(memorySound);
    if (!source) return Report({"The memory sound does not exist"});
    return AddHandle("", [source = *source, options] { return ApplyPitchAndLength(source, options); },
                     {.persistent = options.persistent});
}

}  // namespace library
