#include "library/sound/memory_sound.h"

#include <cmath>
#include <cstdlib>
#include <numbers>

#include "library/sound/sound_handles.h"
#include "tests/library/sound/silent_output.h"
#include "tests/support/media.h"
#include "tests/support/support.h"

namespace library {
namespace {

constexpr int Rate = 48000;

class MemorySounds : public SilentOutput {
protected:
    static int MakeTone(const MemorySoundFormat& format, int64_t frames, double hz) {
        const int sound = *MakeMemorySound(format, frames);
        std::vector<float> samples(size_t(frames * format.channels));
        for (size_t i = 0; i < samples.size(); ++i) {
            const double time = double(i / size_t(format.channels)) / format.rate;
            samples[i] = float(0.5 * std::sin(2 * std::numbers::pi * hz * time));
        }
        EXPECT_EQ(WriteMemorySound(sound, 0, samples), frames);
        return sound;
    }
    static std::vector<float> ReadAll(int sound) {
        std::vector<float> samples(size_t(GetMemorySoundLength(sound) * GetMemorySoundFormat(sound)->channels));
        EXPECT_EQ(ReadMemorySound(sound, 0, samples), GetMemorySoundLength(sound));
        return samples;
    }
    // Returns how much the middle half of the samples deviates from a tone of `hz` in any phase, as relative RMS error.
    static double ToneError(std::span<const float> samples, int channels, double hz) {
        const size_t count = samples.size() / size_t(channels), first = count / 4;
        double sine = 0, cosine = 0, total = 0;
        for (size_t i = first; i < first + count / 2; ++i) {
            // The Hann window reduces spectral leakage from a tone that doesn't have a whole number of cycles.
            const double position = double(i - first) / (double(count) / 2),
                         angle = 2 * std::numbers::pi * hz * double(i) / Rate;
            const double window = 0.5 - 0.5 * std::cos(2 * std::numbers::pi * position);
            const double sample = double(samples[i * size_t(channels)]);
            sine += window * sample * std::sin(angle), cosine += window * sample * std::cos(angle);
            total += window * sample * sample;
        }
        const double tone = (sine * sine + cosine * cosine) / (double(count) / 2) * 4;
        return std::sqrt(std::abs(total - tone) / std::max(total, 1e-9));
    }
};

TEST_F(MemorySounds, ConvertBetweenSampleTypes) {
    const struct {
        SampleType type;
        std::vector<float> written, read;
    } cases[] = {
        {SampleType::Bits8, {1, -1, 0, 2, -2, 0.5f}, {1, -127 / 128.f, 0, 1, -127 / 128.f, 0.5f}},
        {SampleType::Bits16, {1, -1, 0, 2, -2, 0.5f}, {32767 / 32768.f, -1, 0, 32767 / 32768.f, -1, 0.5f}},
        {SampleType::Floats, {1, -1, 0, 2, -2, 0.5f}, {1, -1, 0, 2, -2, 0.5f}},
    };
    for (const auto& from : cases)
        for (const auto& to : cases) {
            SCOPED_TRACE(testing::Message() << int(from.type) << " to " << int(to.type));
            const int source = *MakeMemorySound({Rate, 2, from.type}, 3),
                      target = *MakeMemorySound({8000, 2, to.type}, 3);
            EXPECT_EQ(ReadAll(source), std::vector<float>(6));
            EXPECT_EQ(WriteMemorySound(source, 0, from.written), 3);
            EXPECT_EQ(ReadAll(source), from.read);
            EXPECT_TRUE(CopyMemorySound(source, target));
            const std::vector<float> copied = ReadAll(target);
            WriteMemorySound(target, 0, from.read);
            EXPECT_EQ(copied, ReadAll(target));
        }
    const int sound = *MakeMemorySound({Rate, 2}, 10), other = *MakeMemorySound({Rate, 1}, 10);
    std::vector<float> samples(8, 0.25f);
    EXPECT_EQ(WriteMemorySound(sound, 8, samples), 2);
    EXPECT_EQ(ReadMemorySound(sound, 7, samples), 3);
    EXPECT_EQ(samples, (std::vector<float>{0, 0, 0.25f, 0.25f, 0.25f, 0.25f, 0.25f, 0.25f}));
    for (const int64_t frame : {-1, 10}) EXPECT_EQ(ReadMemorySound(sound, frame, samples), 0);
    EXPECT_FALSE(CopyMemorySound(sound, other));
}

// The pitch changes with the length, and a tone that is too high for the shorter sound doesn't alias.
TEST_F(MemorySounds, AreResampled) {
    for (const int channels : {1, 2})
        for (const int64_t frames : {36000, 72000, 50021}) {
            SCOPED_TRACE(testing::Message() << channels << " " << frames);
            const MemorySoundFormat format = {Rate, channels, SampleType::Floats};
            const int target = *MakeMemorySound(format, frames);
            for (const double hz : {440.0, 10000.0}) {
                EXPECT_TRUE(ResampleMemorySound(MakeTone(format, Rate, hz), target));
                EXPECT_LT(ToneError(ReadAll(target), channels, hz * Rate / double(frames)), 0.002) << hz;
            }
        }
    const MemorySoundFormat format = {Rate, 1, SampleType::Floats};
    const int half = *MakeMemorySound(format, Rate / 2);
    EXPECT_TRUE(ResampleMemorySound(MakeTone(format, Rate, 15000), half));
    const auto samples = ReadAll(half);
    for (size_t i = 1000; i < samples.size() - 1000; ++i) ASSERT_LT(std::abs(samples[i]), 0.001f);

    EXPECT_FALSE(ResampleMemorySound(half, half));
    EXPECT_FALSE(ResampleMemorySound(half, *MakeMemorySound({Rate, 1}, 100)));  // different sample type
}

TEST_F(MemorySounds, AreTimeStretchedAtTheSamePitch) {
    for (const SampleType type : {SampleType::Bits8, SampleType::Bits16, SampleType::Floats})
        for (const int64_t frames : {24000, 36000, 72000, 96000}) {
            SCOPED_TRACE(testing::Message() << int(type) << " " << frames);
            const MemorySoundFormat format = {Rate, 2, type};
            const int target = *MakeMemorySound(format, frames);
            EXPECT_TRUE(TimeStretchMemorySound(MakeTone(format, Rate, 400), target));
            EXPECT_LT(ToneError(ReadAll(target), 2, 400), type == SampleType::Bits8 ? 0.05 : 0.01);
        }
}

// An octave higher and 1.5 times as long. The loop points are scaled to match.
TEST_F(MemorySounds, CanBeLoadedWithADifferentPitchAndLength) {
    std::vector<int16_t> tone(Rate);
    for (size_t i = 0; i < tone.size(); ++i)
        tone[i] = int16_t(10000 * std::sin(double(i) * 2 * std::numbers::pi / 120));
    const std::string file = support::MakeWave(Rate, 1, tone);
    const SoundOptions options = {.loop = {12000, 24000}, .pitch = 2, .length = 1.5};
    const int sound = *LoadSound(support::Bytes(file), options);
    const Sound& record = *LookupHandle<Sound>(sound);
    ASSERT_TRUE(record.pcm);
    EXPECT_EQ(record.pcm->Frames(), 72000);
    EXPECT_EQ(record.loop, (LoopArea{18000, 36000}));
    std::vector<float> samples(record.pcm->samples.begin(), record.pcm->samples.end());
    EXPECT_LT(ToneError(samples, 1, 800), 0.02);
}

}  // namespace
}  // namespace library
