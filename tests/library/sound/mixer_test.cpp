#include "library/sound/mixer.h"

#include <cmath>
#include <numeric>

#include "tests/support/support.h"

namespace library {
namespace {

constexpr int Block = 512;

std::shared_ptr<Pcm> MakePcm(int rate, int channels, std::vector<int16_t> samples) {
    return std::make_shared<Pcm>(Pcm{rate, channels, std::move(samples)});
}

std::shared_ptr<Voice> MakeVoice(const std::shared_ptr<Pcm>& pcm) {
    auto voice = std::make_shared<Voice>();
    voice->pcm = pcm;
    voice->channels = pcm->channels;
    voice->range = {0, pcm->Frames()};
    voice->speed = double(pcm->rate) / Mixer::Rate;
    return voice;
}

// Runs a mixer with perfect timing and records its stereo output, scaled to the 16-bit range.
struct Recorder {
    Mixer mixer;
    int64_t frames = 0;
    int64_t Now() const { return frames * 1000000 / Mixer::Rate; }
    std::vector<float> Record(int blocks) {
        std::vector<float> all(size_t(blocks * Block * 2));
        for (int i = 0; i < blocks; ++i, frames += Block)
            mixer.Mix(std::span(all).subspan(size_t(i * Block * 2), Block * 2), Now());
        for (float& sample : all) sample *= 32768;
        return all;
    }
};

TEST(Mixer, PlaysSamplesUnchanged) {
    std::vector<int16_t> samples(2000);
    std::iota(samples.begin(), samples.end(), int16_t(-900));
    samples[0] = -32768, samples[1] = 32767;
    const auto voice = MakeVoice(MakePcm(Mixer::Rate, 2, samples));
    Recorder recorder;
    recorder.mixer.Start(voice, 0);
    const auto output = recorder.Record(4);
    const auto first = std::ranges::find_if(output, [](float sample) { return sample != 0; });
    ASSERT_LT(first - output.begin(), Block * 4);
    EXPECT_TRUE(std::equal(samples.begin(), samples.end(), first));
    EXPECT_TRUE(std::all_of(first + 2000, output.end(), [](float sample) { return sample == 0; }));
    EXPECT_TRUE(voice->ended);
    EXPECT_EQ(voice->position, 1000);
}

TEST(Mixer, InterpolatesSamplesOfAnotherRate) {
    // A mono sound at half the output rate. Its last frame is interpolated towards the first frame, or towards silence.
    for (const bool loops : {false, true}) {
        SCOPED_TRACE(loops);
        const auto voice = MakeVoice(MakePcm(Mixer::Rate / 2, 1, {100, 200, 400, -600}));
        voice->range.loops = loops;
        voice->left = 0.5f;
        Recorder recorder;
        recorder.mixer.Start(voice, 0);
        const auto output = recorder.Record(2);
        const auto first = std::ranges::find_if(output, [](float sample) { return sample != 0; });
        const float expected[] = {100, 150, 200, 300, 400, -100, -600, loops ? -250.0f : -300.0f, loops ? 100.0f : 0};
        for (size_t i = 0; i < std::size(expected); ++i) {
            EXPECT_NEAR(first[ptrdiff_t(i * 2)], expected[i] / 2, 0.1) << i;
            EXPECT_NEAR(first[ptrdiff_t(i * 2 + 1)], expected[i], 0.1) << i;
        }
        EXPECT_EQ(voice->ended, !loops);
    }
}

TEST(Mixer, LoopsAtTheEndOfTheRange) {
    std::vector<int16_t> samples(3000);
    std::iota(samples.begin(), samples.end(), int16_t(1));
    const auto voice = MakeVoice(MakePcm(Mixer::Rate, 1, samples));
    voice->range = {1000, 2500, true};
    voice->position = 700;
    Recorder recorder;
    recorder.mixer.Start(voice, 0);
    const auto output = recorder.Record(10);
    const auto first = std::ranges::find(output, 701.0f);
    int expected = 701;
    for (auto at = first; at < output.end(); at += 2) {
        ASSERT_EQ(*at, float(expected)) << at - first;
        if (++expected > 2500) expected = 1001;
    }
}

// Sounds keep the intervals at which they were started, regardless of block boundaries and irregular device timing.
TEST(Mixer, KeepsTheGapsBetweenStarts) {
    const struct {
        int burst;     // number of blocks requested at once
        int64_t lead;  // how far the device runs ahead during its first second, in microseconds
    } cases[] = {{1, 0}, {2, 0}, {1, 80000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.burst << " " << c.lead);
        const auto click = MakePcm(Mixer::Rate, 1, {30000});
        Mixer mixer;
        std::vector<int64_t> clickFrames;
        std::vector<float> block(Block * 2);
        constexpr int64_t Gap = 250000;  // 15 game frames
        int64_t next = 2100000;
        for (int64_t frame = 0; clickFrames.size() < 20; frame += Block) {
            const int64_t jitter = frame / Block * 7919 % 2000;
            const int64_t now = frame / Block / c.burst * c.burst * Block * 1000000 / Mixer::Rate + jitter +
                                (frame > Mixer::Rate ? c.lead : 0);
            for (; next <= now; next += Gap) mixer.Start(MakeVoice(click), next);
            mixer.Mix(block, now);
            for (int64_t i = 0; i < Block; ++i)
                if (block[size_t(i * 2)] != 0) clickFrames.push_back(frame + i);
        }
        for (size_t i = 1; i < clickFrames.size(); ++i)
            EXPECT_NEAR(double(clickFrames[i] - clickFrames[i - 1]) / Mixer::Rate, 0.25, 0.003) << i;
    }
}

TEST(Mixer, StartsImmediatelyAfterAClockJump) {
    Recorder recorder;
    recorder.Record(200);
    constexpr int64_t Later = 100'000'000;
    recorder.mixer.Start(MakeVoice(MakePcm(Mixer::Rate, 1, {30000})), recorder.Now() + Later);
    std::vector<float> block(Block * 2);
    recorder.mixer.Mix(block, recorder.Now() + Later);
    EXPECT_NE(*std::ranges::max_element(block), 0);
}

TEST(Mixer, FadesOutAStoppedVoice) {
    const auto voice = MakeVoice(MakePcm(Mixer::Rate, 1, std::vector<int16_t>(Mixer::Rate, 10000)));
    Recorder recorder;
    recorder.mixer.Start(voice, 0);
    recorder.Record(4);
    voice->stopped = true;
    const auto output = recorder.Record(1);
    EXPECT_TRUE(voice->ended);
    for (size_t i = 2; i < output.size(); i += 2) {
        EXPECT_LE(output[i], output[i - 2]);
        EXPECT_GT(output[i], output[i - 2] - 1000);
    }
    EXPECT_EQ(output[600], 0);
}

TEST(Mixer, ResumesAVoiceWhereItWasPaused) {
    std::vector<int16_t> ramp(20000);
    std::iota(ramp.begin(), ramp.end(), int16_t(1));
    const auto voice = MakeVoice(MakePcm(Mixer::Rate, 1, ramp));
    Recorder recorder;
    recorder.mixer.Start(voice, 0);
    recorder.Record(4);
    voice->paused = true;
    recorder.Record(1);
    const int64_t pausedAt = voice->position;
    const auto silence = recorder.Record(4);
    EXPECT_TRUE(std::ranges::all_of(silence, [](float sample) { return sample == 0; }));
    EXPECT_EQ(voice->position, pausedAt);
    EXPECT_FALSE(voice->ended);
    voice->paused = false;
    const auto output = recorder.Record(1);
    EXPECT_GT(output[0], 0);  // it fades in
    EXPECT_LT(output[0], float(ramp[size_t(pausedAt)]));
    EXPECT_EQ(output[800], float(ramp[size_t(pausedAt) + 400]));
}

TEST(Mixer, NeverExceedsFullScale) {
    const auto loud = MakePcm(Mixer::Rate, 2, {0, 0, 30000, 15000, 1000, 1000});
    std::vector<int16_t> quiet(Mixer::Rate * 2, 1000);
    Recorder recorder;
    for (int i = 0; i < 2; ++i) recorder.mixer.Start(MakeVoice(loud), 0);
    recorder.mixer.Start(MakeVoice(MakePcm(Mixer::Rate, 2, quiet)), 0);
    const auto output = recorder.Record(60);
    const auto first = std::ranges::max_element(output);
    EXPECT_NEAR(*first, 32768, 1);
    EXPECT_NEAR(first[1], 31000 * 32768.0 / 61000, 1);  // the same gain on both channels
    const float gain = 32768.0f / 61000;
    EXPECT_NEAR(first[2], 3000 * gain, 1);
    EXPECT_NEAR(first[Mixer::Rate / 2], 1000 * (1 + gain) / 2, 2);  // the gain has half recovered after 0.25 s
    EXPECT_NEAR(first[Mixer::Rate + 10], 1000, 0.1);
}

}  // namespace
}  // namespace library
