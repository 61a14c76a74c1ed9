#include "library/sound/sound.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <functional>
#include <limits>

#include "library/core/clock.h"
#include "library/sound/memory_sound.h"
#include "library/sound/sound_handles.h"
#include "library/window/window.h"
#include "tests/support/media.h"
#include "tests/support/ogg.h"
#include "tests/support/screen.h"
#include "tests/support/support.h"

namespace library {
namespace {

constexpr int Rate = 48000;  // the output's sample rate

// Runs the sound system with an audio driver that records the output to a file.
class Sounds : public testing::Test {
protected:
    void SetUp() override {
        setenv("SDL_AUDIODRIVER", "disk", 1);
        setenv("SDL_DISKAUDIOFILE", (folder / "heard").c_str(), 1);
        StartSound();
    }
    void TearDown() override {
        EndSound();
        UseOldVolumes(false);
        unsetenv("SDL_AUDIODRIVER");
        unsetenv("SDL_DISKAUDIOFILE");
    }
    // Returns the output so far, scaled to the 16-bit range and without the leading silence.
    std::vector<float> ReadOutput() const {
        const std::string bytes = support::ReadText(folder / "heard");
        std::vector<float> samples(bytes.size() / sizeof(float));
        std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(float));
        for (float& sample : samples) sample *= 32768;
        samples.erase(samples.begin(), std::ranges::find_if(samples, [](float sample) { return sample != 0; }));
        return samples;
    }
    // Shuts down the sound system, which fades out, and returns its whole output.
    std::vector<float> StopAndReadOutput() {
        EndSound();
        std::vector<float> samples = ReadOutput();
        std::filesystem::remove(folder / "heard");  // the next output starts from zero frames
        samples.resize(samples.size() + 2);         // the output may have ended with the sound
        return samples;
    }
    // Returns the number of frames that the output has played. It lags by a block or two.
    int64_t FramesPlayed() const {
        std::error_code missing;
        const auto bytes = std::filesystem::file_size(folder / "heard", missing);
        return missing ? 0 : int64_t(bytes / (2 * sizeof(float)));
    }
    // Waits until the output has played `ms` more of sound, which takes longer on a busy machine.
    void PlayFor(
        int ms, const std::function<void()>& meanwhile = [] {}) const {
        const int64_t end = FramesPlayed() + Rate / 1000 * ms;
        EXPECT_TRUE(support::Eventually([&] { return meanwhile(), FramesPlayed() >= end; }));
    }
    static int Load(const std::string& file, const SoundOptions& options = {}) {
        const auto sound = LoadSound(support::Bytes(file), options);
        EXPECT_TRUE(sound) << sound.GetError().text;
        return *sound;
    }
    static bool Ends(int sound) {
        return support::Eventually([sound] { return !IsSoundPlaying(sound); });
    }
    static int64_t PositionMs(int sound) {
        const SoundState state = *GetSoundState(sound);
        return state.ToMs(state.position);
    }
    static bool SetPositionMs(int sound, int64_t ms) {
        return SetSoundPosition(sound, GetSoundState(sound)->ToFrames(ms));
    }
    static Sound& RecordOf(int sound) { return *LookupHandle<Sound>(sound); }
    static int64_t CountPlayingVoices(int sound) {
        return std::ranges::count_if(RecordOf(sound).voices, [](const auto& playback) {
            const auto& voice = playback.GetVoice();
            return voice && !voice->ended && !voice->paused;
        });
    }

    const support::TemporaryFolder folder;
    const std::string oneSecond = support::MakeWave(Rate, 2, support::MakeMusic(Rate, 2, 1));
    const std::string oneMinute = support::MakeWave(8000, 1, std::vector<int16_t>(8000 * 60, 1000));
};

// Decoded in advance, kept compressed in memory, and streamed from disk.
constexpr SoundOptions::Storage StorageTypes[] = {SoundOptions::Decoded, SoundOptions::Compressed,
                                                  SoundOptions::OnDisk};

// Tests that compare exact samples use only as many as are decoded before playback starts. On a busy machine, later
// ones may be decoded too late.
TEST_F(Sounds, ArePlayedUnchanged) {
    const std::vector<int16_t> music = support::MakeMusic(Rate, 2, 0.24);
    support::WriteText(folder / "a.wav", support::MakeWave(Rate, 2, music));
    for (const SoundOptions::Storage storage : StorageTypes) {
        SCOPED_TRACE(storage);
        if (storage) SetUp();
        const int sound = *LoadSound(folder / "A.WAV", {.storage = storage, .voices = 3});
        EXPECT_EQ(bool(RecordOf(sound).stream), storage != SoundOptions::Decoded);
        const SoundState state = *GetSoundState(sound);
        EXPECT_EQ(state.length, Rate * 24 / 100);
        EXPECT_EQ(state.ToMs(state.length), 240);
        EXPECT_EQ(state.frequency, Rate);
        EXPECT_FALSE(IsSoundPlaying(sound));
        PlaySound(sound);
        EXPECT_TRUE(IsSoundPlaying(sound));
        EXPECT_TRUE(Ends(sound));
        const std::vector<float> output = StopAndReadOutput();
        const auto first = std::ranges::find_if(music, [](int16_t sample) { return sample != 0; });
        ASSERT_GE(output.size(), size_t(music.end() - first));
        EXPECT_TRUE(std::equal(first, music.end(), output.begin()));
    }
}

TEST_F(Sounds, VolumeAndFrequencyAreApplied) {
    const int sound = Load(oneSecond);
    const struct {
        int volume, level, oldLevel;
    } cases[] = {{0, -10000, -10000}, {-3, -10000, -10000}, {127, -1513, -302}, {255, 0, 0}};
    for (const auto& c : cases) {
        UseOldVolumes(false);
        SetSoundVolume(sound, c.volume);
        EXPECT_EQ(RecordOf(sound).volume, c.level) << c.volume;
        UseOldVolumes(true);
        SetSoundVolume(sound, c.volume);
        EXPECT_EQ(RecordOf(sound).volume, c.oldLevel) << c.volume;
    }
    SetSoundLevel(sound, 9400);
    PlaySound(sound, PlayType::Looping);
    EXPECT_NEAR(RecordOf(sound).voices[0].GetVoice()->left, 0.5, 0.002);
    SetSoundLevel(sound, 0);
    EXPECT_EQ(RecordOf(sound).voices[0].GetVoice()->left, 0);
    SetSoundFrequency(sound, Rate / 2);
    EXPECT_EQ(RecordOf(sound).voices[0].GetVoice()->speed, 0.5);
    EXPECT_EQ(GetSoundState(sound)->frequency, Rate / 2);
    SetSoundFrequency(sound, -1);
    EXPECT_EQ(GetSoundState(sound)->frequency, Rate);
}

// Panning attenuates the opposite channel and leaves the other unchanged.
TEST_F(Sounds, CanBePanned) {
    const std::string file = support::MakeWave(Rate, 2, std::vector<int16_t>(Rate / 10, 10000));
    const struct {
        int pan;
        double left, right;
    } cases[] = {{0, 10000, 10000}, {-3000, 10000, 316.2}, {600, 5011.9, 10000}, {10000, 0, 10000}};
    for (const SoundOptions::Storage storage : {SoundOptions::Decoded, SoundOptions::Compressed})
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << storage << ": " << c.pan);
            if (!IsSoundStarted()) SetUp();
            const int sound = Load(file, {.storage = storage});
            SetSoundPan(sound, c.pan);
            EXPECT_EQ(GetSoundState(sound)->pan, c.pan);
            PlaySound(sound);
            EXPECT_TRUE(Ends(sound));
            PlaySound(sound, PlayType::Looping);  // a second play, so the change can't affect the samples checked below
            const auto& voice = *RecordOf(sound).voices[0].GetVoice();
            EXPECT_NEAR(voice.left, c.left / 10000, 1e-4);
            SetSoundPan(sound, -c.pan);
            EXPECT_NEAR(voice.left, c.right / 10000, 1e-4);
            const std::vector<float> output = StopAndReadOutput();
            const size_t first = c.left ? 0 : 1;  // if the left channel is silent, its first sample is dropped
            EXPECT_NEAR(output[2000], first ? c.right : c.left, 0.5);
            EXPECT_NEAR(output[2001], first ? c.left : c.right, 0.5);
        }
}

TEST_F(Sounds, PlaySeveralTimesAtOnce) {
    const int sound = Load(oneMinute, {.voices = 3});
    for (int count = 1; count <= 3; ++count) {
        PlaySound(sound);
        EXPECT_EQ(CountPlayingVoices(sound), count);
    }
    const auto oldest = RecordOf(sound).voices[1].GetVoice();  // voices are used in rotation, starting with the second
    PlaySound(sound, PlayType::Once, false);                   // all voices are busy
    EXPECT_EQ(RecordOf(sound).voices[1].GetVoice(), oldest);
    StopSound(sound);
    EXPECT_FALSE(IsSoundPlaying(sound));
    for (int i = 0; i < 4; ++i) PlaySound(sound);
    EXPECT_EQ(CountPlayingVoices(sound), 3);

    const int copy = *DuplicateSound(sound, 1);
    DeleteHandle(sound);
    EXPECT_FALSE(GetSoundState(sound));
    PlaySound(copy);
    EXPECT_TRUE(IsSoundPlaying(copy));
}

TEST_F(Sounds, ResumeWhereTheyWereStopped) {
    for (const SoundOptions::Storage storage : {SoundOptions::Decoded, SoundOptions::Compressed}) {
        SCOPED_TRACE(storage);
        const int sound = Load(oneMinute, {.storage = storage});
        EXPECT_TRUE(SetPositionMs(sound, 30000));
        EXPECT_FALSE(SetPositionMs(sound, 60001));
        EXPECT_FALSE(SetPositionMs(sound, -1));
        PlaySound(sound, PlayType::Looping, false);
        EXPECT_TRUE(support::Eventually([&] { return PositionMs(sound) > 30000; }));
        const auto voice = RecordOf(sound).voices[0].GetVoice();
        PlaySound(sound, PlayType::Looping, false);  // already playing
        EXPECT_EQ(RecordOf(sound).voices[0].GetVoice(), voice);
        StopSound(sound);
        const int64_t stoppedAt = PositionMs(sound);
        EXPECT_GT(stoppedAt, 30000);
        EXPECT_LT(stoppedAt, 59000);
        PlaySound(sound, PlayType::Looping, false);
        EXPECT_GE(PositionMs(sound), stoppedAt);

        // Sounds are paused like this while the window is inactive.
        HoldSounds(true);
        const int64_t pausedAt = PositionMs(sound);
        EXPECT_GE(pausedAt, stoppedAt);
        EXPECT_TRUE(IsSoundPlaying(sound));
        EXPECT_EQ(CountPlayingVoices(sound), 0);
        HoldSounds(false);
        EXPECT_TRUE(support::Eventually([&] { return PositionMs(sound) > pausedAt + 20; }));

        // A sound that has reached its end restarts from the beginning.
        SetSoundFrequency(sound, 8000 * 900);
        StopSound(sound);
        PlaySound(sound, PlayType::Once, false);
        EXPECT_TRUE(Ends(sound));
        SetSoundFrequency(sound, -1);
        PlaySound(sound, PlayType::Once, false);
        EXPECT_TRUE(IsSoundPlaying(sound));
        EXPECT_LT(PositionMs(sound), 10000);
    }
}

TEST_F(Sounds, LoopAtTheirLoopPoints) {
    std::vector<int16_t> ramp(9000);
    for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = int16_t(i + 1);
    const std::string file = support::MakeWave(Rate, 1, ramp);
    const struct {
        LoopArea loop;
        PlayType type;
        int next, last;  // `next` is the sample that follows `last`; 0 means the sound ends
    } cases[] = {
        {{-1, -1}, PlayType::Looping, 1, 9000},   {{3000, 7000}, PlayType::Once, 3001, 7000},
        {{3000, -1}, PlayType::Once, 3001, 9000}, {{-1, 7000}, PlayType::Looping, 1, 7000},
        {{-1, 7000}, PlayType::Once, 0, 7000},
    };
    bool first = true;
    for (const SoundOptions::Storage storage : {SoundOptions::Decoded, SoundOptions::Compressed})
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message()
                         << storage << ": " << c.loop.start << " " << c.loop.end << " " << int(c.type));
            if (!std::exchange(first, false)) SetUp();
            const int sound = Load(file, {.storage = storage});
            EXPECT_TRUE(SetSoundLoop(sound, c.loop));
            PlaySound(sound, c.type);
            if (c.next)
                PlayFor(600);
            else
                EXPECT_TRUE(Ends(sound));
            const std::vector<float> output = StopAndReadOutput();
            ASSERT_GT(output.size(), size_t(c.last + 1) * 2);
            for (int i = 0; i < c.last; ++i) ASSERT_EQ(output[size_t(i) * 2], i + 1);
            EXPECT_EQ(output[size_t(c.last) * 2], c.next);
        }
    SetUp();
    const int sound = Load(file, {.loop = {100, 200}});
    EXPECT_EQ(GetSoundState(sound)->loop, (LoopArea{100, 200}));
    for (const LoopArea wrong : {LoopArea{9000, -1}, {0, 9001}, {200, 200}}) EXPECT_FALSE(SetSoundLoop(sound, wrong));
    EXPECT_EQ(GetSoundState(sound)->loop, (LoopArea{100, 200}));
    EXPECT_EQ(GetSoundState(Load(file, {.loop = {.end = 7000}}))->loop, (LoopArea{-1, 7000}));
}

TEST_F(Sounds, ChangeTheirLoopWithoutInterruption) {
    const int sound = Load(oneMinute, {.storage = SoundOptions::Compressed});
    PlaySound(sound);
    const auto voice = RecordOf(sound).voices[0].GetVoice();
    EXPECT_TRUE(SetSoundLoop(sound, {100, 400000}));
    EXPECT_EQ(RecordOf(sound).voices[0].GetVoice(), voice);
    EXPECT_TRUE(SetSoundLoop(sound, {100, 200}));  // the stream has already decoded past this loop
    EXPECT_NE(RecordOf(sound).voices[0].GetVoice(), voice);
}

// A sound is playing in a loop when its loop points change. No sample is missing, repeated or faded, and the only jumps
// are those from the end of a loop.
TEST_F(Sounds, TakeNewLoopPointsWithoutAGap) {
    std::vector<int16_t> ramp(12000);
    for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = int16_t(i + 1);
    const std::string file = support::MakeWave(Rate, 1, ramp);
    constexpr LoopArea OldLoop = {3000, 6000};
    const struct {
        std::vector<LoopArea> changes;
        float speed;
        int last, next;       // `next` is the sample that follows `last` in the end; 0 means the sound ends
        float tolerance = 0;  // if the sound is past the new end, a smooth transition to the loop start is expected
    } cases[] = {
        {{{-1, -1}}, 1, 12000, 0},
        {{{-1, 9000}}, 1.5, 9000, 0},
        {{{9000, 10500}}, 1, 10500, 9001},
        {{{1500, 7500}}, 1.5, 7500, 1501},
        {{{1500, 7500}, {4500, 9000}, {9000, 10500}}, 1.5, 10500, 9001},
        {{{0, 2400}}, 1, 2400, 1, 50},
        {{{-1, 2400}}, 1, 0, 0, 50},
    };
    bool first = true;
    for (const SoundOptions::Storage storage : {SoundOptions::Decoded, SoundOptions::Compressed})
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << storage << ": " << c.changes[0].start << " " << c.changes[0].end);
            if (!std::exchange(first, false)) SetUp();
            const int sound = Load(file, {.storage = storage});
            EXPECT_TRUE(SetSoundLoop(sound, OldLoop));
            SetSoundFrequency(sound, int(Rate * c.speed));
            PlaySound(sound);
            PlayFor(100);
            for (const LoopArea& loop : c.changes) EXPECT_TRUE(SetSoundLoop(sound, loop));
            PlayFor(250);
            EXPECT_EQ(IsSoundPlaying(sound), c.next > 0);
            const std::vector<float> output = ReadOutput();
            StopAndReadOutput();
            int jumps = 0;
            for (size_t i = 2; i < output.size() && output[i - 2] != 0; i += 2) {
                const float from = output[i - 2], to = output[i];
                const auto isJump = [&](int64_t last, int64_t next) {
                    return std::abs(from - float(last)) <= c.speed && std::abs(to - float(next)) <= c.speed;
                };
                if (std::abs(to - from - c.speed) <= c.tolerance + 0.01f) continue;
                if (isJump(c.last, c.next)) {
                    ++jumps;
                    continue;
                }
                // The sound may reach the end of an earlier loop before the last change.
                const auto isLoopEnd = [&](const LoopArea& loop) { return isJump(loop.end, loop.start + 1); };
                ASSERT_TRUE(!jumps && (isLoopEnd(OldLoop) || std::ranges::any_of(c.changes, isLoopEnd)))
                    << from << " " << to;
            }
            EXPECT_EQ(jumps > 0, c.last > 0);
        }
}

TEST_F(Sounds, JumpToTheLoopStartIfStartedAfterTheLoop) {
    std::vector<int16_t> ramp(9000);
    for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = int16_t(i + 1);
    for (const SoundOptions::Storage storage : {SoundOptions::Decoded, SoundOptions::Compressed}) {
        SCOPED_TRACE(storage);
        if (storage) SetUp();
        const int sound = Load(support::MakeWave(Rate, 1, ramp), {.storage = storage});
        SetSoundLoop(sound, {3000, 7000});
        EXPECT_TRUE(SetSoundPosition(sound, 8160));
        PlaySound(sound, PlayType::Looping, false);
        PlayFor(200);
        EXPECT_TRUE(IsSoundPlaying(sound));
        EXPECT_EQ(StopAndReadOutput()[0], 3001);
    }
}

TEST_F(Sounds, UseLoopPointsFromTheirFiles) {
    const std::vector<int16_t> samples(181000);
    const std::string wave = support::MakeWave(1000, 1, std::span(samples).first(180999));
    support::WriteText(folder / "plain.wav", wave);
    support::WriteText(folder / "long.wav", support::MakeWave(1000, 1, std::span(samples).first(181000)));
    const auto number = [](uint32_t value) { return std::string(reinterpret_cast<char*>(&value), 4); };
    const std::string loop =
        "smpl" + number(60) + std::string(44, '\0') + number(20) + number(70) + std::string(8, '\0');
    support::WriteText(folder / "named.wav", support::MakeWave(1000, 1, std::span(samples).first(1000), loop));
    using namespace std::string_literals;
    const struct {
        const char* file;
        std::string text;  // contents of the accompanying _loop.txt file
        bool isStream;
        int64_t start, end;
    } cases[] = {
        {"plain.wav", "", false, -1, -1},
        {"long.wav", "", true, -1, -1},
        {"named.wav", "", true, 20, 70},
        {"plain.wav", "LOOPSTART=1000\r\nLOOPLENGTH=500", true, 1000, 1500},
        {"plain.wav", "\xEF\xBB\xBFhere: LOOPSTART = 1000 LOOPEND = 1200 end", true, 1000, 1200},
        {"plain.wav", "\xFF\xFEL\0O\0O\0P\0S\0T\0A\0R\0T\0=\0005\0 \0L\0O\0O\0P\0E\0N\0D\0=\0009\0"s, true, 5, 9},
        {"plain.wav", "LOOPSTART=1000 LOOPLENGTH=180999", true, 1000, 180999},
        {"plain.wav", "Look: LOOPSTART=1000 LOOPEND=1200", false, -1, -1},
        {"plain.wav", "LOOPSTART=2000 LOOPEND=1000", false, -1, -1},
        {"plain.wav", "LOOPSTART=2000", false, -1, -1},
        {"plain.wav", "LOOPSTART=", false, -1, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file + c.text);
        const std::string path = folder / c.file;
        support::WriteText(path.substr(0, path.size() - 4) + "_loop.txt", c.text);
        for (const bool ignore : {false, true}) {
            const int sound = *LoadSound(path, {.readsLoop = !ignore});
            const bool isLong = c.file == std::string_view("long.wav");
            EXPECT_EQ(bool(RecordOf(sound).stream), ignore ? isLong : c.isStream);
            EXPECT_EQ(RecordOf(sound).loop.start, ignore ? -1 : c.start);
            EXPECT_EQ(RecordOf(sound).loop.end, ignore ? -1 : c.end);
            DeleteHandle(sound);
        }
    }
    for (const SoundOptions::Storage storage : StorageTypes)
        EXPECT_FALSE(LoadSound(folder / "none.wav", {.storage = storage}));
    EXPECT_FALSE(LoadSound(support::Bytes("no sound at all")));
}

// An intro is followed by its loop without a gap or a click.
TEST_F(Sounds, PlayTheirPartsSeamlessly) {
    std::vector<int16_t> ramp(5000);
    for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = int16_t(i + 1);
    const std::span<const int16_t> all = ramp;
    support::WriteText(folder / "intro.wav", support::MakeWave(Rate, 1, all.first(2000)));
    const std::string theme = support::MakeWave(Rate, 1, all.subspan(2000));
    const SoundPart song[] = {{.path = folder / "intro.wav"}, {.file = support::Bytes(theme), .repeats = -1}};
    const SoundPart twice[] = {{.path = folder / "intro.wav", .repeats = 1}, {.file = support::Bytes(theme)}};
    const struct {
        const char* name;
        std::span<const SoundPart> parts;
        PlayType type;
        std::vector<std::pair<int, int>> output;  // ranges of sample values: first and last
    } cases[] = {
        {"last part repeats forever", song, PlayType::Once, {{1, 5000}, {2001, 5000}, {2001, 5000}}},
        {"intro plays twice", twice, PlayType::Once, {{1, 2000}, {1, 5000}, {0, 0}}},
        {"whole sound loops", twice, PlayType::Looping, {{1, 2000}, {1, 5000}, {1, 2000}, {1, 2000}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        if (!IsSoundStarted()) SetUp();
        const int sound = *LoadSound(c.parts);
        EXPECT_EQ(GetSoundState(sound)->length, 5000);
        EXPECT_FALSE(SetSoundPosition(sound, 0));
        EXPECT_FALSE(SetSoundLoop(sound, {0, 100}));
        PlaySound(sound, c.type);
        PlayFor(1000, [sound] { EXPECT_LE(GetSoundState(sound)->position, 5000); });
        EXPECT_EQ(IsSoundPlaying(sound), c.output.back().first != 0);
        const std::vector<float> output = StopAndReadOutput();
        size_t at = 0;
        for (const auto& [first, last] : c.output)
            for (int sample = first; sample <= last; ++sample, at += 2) {
                ASSERT_LT(at, output.size());
                ASSERT_EQ(output[at], sample) << at / 2;
            }
    }
    SetUp();
    const std::string stereo = support::MakeWave(Rate, 2, all), slow = support::MakeWave(Rate / 2, 1, all);
    for (const std::string& other : {stereo, slow}) {
        const SoundPart parts[] = {song[0], {.file = support::Bytes(other)}};
        EXPECT_FALSE(LoadSound(parts));
    }
    EXPECT_FALSE(LoadSound(std::span<const SoundPart>()));
}

// Queues a generated tone in chunks of varying length, with a pause in the middle.
TEST_F(Sounds, PlayQueuedSamples) {
    const int player = *MakeSoundPlayer(Rate, 1);
    std::vector<float> tone(Rate / 5);
    for (size_t i = 0; i < tone.size(); ++i) tone[i] = 0.5f * std::cos(float(i) * 0.0576f);  // 440 Hz
    const std::span<const float> first = std::span(tone).first(tone.size() / 2);
    for (size_t at = 0, size = 1; at < first.size(); at += size, size = size * 3 % 1001)
        QueueSamples(player, first.subspan(at, std::min(size, first.size() - at)));
    EXPECT_EQ(CountQueuedFrames(player), int64_t(first.size()));
    PlaySound(player);
    for (const bool more : {false, true}) {
        if (more) QueueSamples(player, std::span(tone).subspan(first.size()));
        EXPECT_TRUE(support::Eventually([player] { return CountQueuedFrames(player) == 0; }));
        PlayFor(100);
        EXPECT_TRUE(IsSoundPlaying(player));
    }
    QueueSamples(player, std::span(tone).first(tone.size() / 10));
    PlaySound(player, PlayType::Wait);  // waits until the queue is empty
    EXPECT_EQ(CountQueuedFrames(player), 0);

    const std::vector<float> output = StopAndReadOutput();
    size_t at = 0, pause = 0;
    for (size_t i = 0; i < tone.size(); ++i, at += 2) {
        for (; i == tone.size() / 2 && output[at] == 0; at += 2) ++pause;
        ASSERT_NEAR(output[at], tone[i] * 32768, 1) << i;
        ASSERT_EQ(output[at], output[at + 1]);
    }
    EXPECT_GT(pause, size_t(Rate) / 50);
    for (const auto& [rate, channels] : {std::pair{0, 1}, {Rate, 0}, {Rate, 3}, {400000, 1}})
        EXPECT_FALSE(MakeSoundPlayer(rate, channels));
}

TEST_F(Sounds, BlockingPlayReturnsWhenTheSoundEnds) {
    const int sound = Load(support::MakeWave(Rate, 1, std::vector<int16_t>(Rate / 5, 1000)));
    const int64_t begin = GetMicrosecondTime();
    PlaySound(sound, PlayType::Wait);
    EXPECT_GE(GetMicrosecondTime() - begin, 150000);
    EXPECT_FALSE(IsSoundPlaying(sound));
}

TEST_F(Sounds, HandleExtremeArguments) {
    for (const SoundOptions::Storage storage : {SoundOptions::Decoded, SoundOptions::Compressed}) {
        const int sound = Load(oneMinute, {.storage = storage, .voices = std::numeric_limits<int>::max()});
        const SoundState state = *GetSoundState(sound);
        constexpr int64_t Lowest = std::numeric_limits<int64_t>::min(), Highest = std::numeric_limits<int64_t>::max();
        for (const int64_t position : {Lowest, Highest}) {
            EXPECT_FALSE(SetSoundPosition(sound, position));
            EXPECT_FALSE(SetSoundPosition(sound, state.ToFrames(position)));
            EXPECT_EQ(state.ToMs(position) < 0, position < 0);
        }
        EXPECT_FALSE(SetSoundLoop(sound, {Highest, -1}));
        EXPECT_FALSE(SetSoundLoop(sound, {-1, Highest}));
        EXPECT_TRUE(SetSoundLoop(sound, {Lowest, Lowest}));
        constexpr int MaxInt = std::numeric_limits<int>::max();
        for (const int value : {-MaxInt - 1, MaxInt}) {
            SetSoundVolume(sound, value);
            SetSoundLevel(sound, value);
            EXPECT_TRUE(std::isfinite(std::pow(10.0f, float(RecordOf(sound).volume) / 2000)));
            SetSoundPan(sound, value);
            EXPECT_EQ(GetSoundState(sound)->pan, value < 0 ? -10000 : 10000);
            SetSoundFrequency(sound, value);
            PlaySound(sound, PlayType::Looping);
        }
        EXPECT_EQ(state.ToMs(state.length), 60000);
    }
}

// A memory sound is allocated for the samples that are actually decoded, not for the length that the file declares.
TEST_F(Sounds, HugeLengthsDoNotExhaustMemory) {
    constexpr int64_t HugeLength = int64_t{1} << 50;
    EXPECT_FALSE(MakeMemorySound({}, HugeLength));
    EXPECT_FALSE(MakeMemorySound({}, std::numeric_limits<int64_t>::max()));
    const int sound = *MakeMemorySound({8000, 1}, 8000);
    for (const double length : {1e9, 1e300, std::numeric_limits<double>::infinity(), std::nan("")})
        EXPECT_FALSE(MakeSound(sound, {.length = length}));
    EXPECT_TRUE(MakeSound(sound, {.pitch = 1e-300}));

    // FLAC stores its length in 36 bits after the sample rate; Opus stores its end position on the last page.
    std::string flac = support::EncodeSound(48000, 2, support::MakeMusic(48000, 2, 1), ".flac");
    flac[21] = char(flac[21] | 0x0F);
    flac.replace(22, 4, 4, '\xFF');
    std::string opus = support::EncodeSound(48000, 2, support::MakeMusic(48000, 2, 1), ".opus");
    opus[opus.rfind("OggS") + 6 + 6] = '\x10';
    support::FixOggChecksums(std::as_writable_bytes(std::span(opus)));
    for (const std::string& file : {flac, opus}) {
        const auto loaded = LoadMemorySound(support::Bytes(file));
        ASSERT_TRUE(loaded);
        EXPECT_NEAR(double(GetMemorySoundLength(*loaded)), 48000, 1000);
        EXPECT_GT(GetSoundState(Load(file))->length, int64_t{1000} * 48000);
    }
}

TEST_F(Sounds, StayValidUntilDeleted) {
    support::WriteText(folder / "track.wav", oneSecond);
    const int track = *AddSound({.persistent = true, .stream = OpenMovieSound(*OpenFileStream(folder / "track.wav"))});
    const int persistent = Load(oneSecond, {.persistent = true}), copy = *DuplicateSound(persistent, 1),
              other = Load(oneSecond);
    PlaySound(track);
    DeleteAllSounds();
    EXPECT_TRUE(IsSoundPlaying(track));
    EXPECT_TRUE(GetSoundState(persistent));
    EXPECT_TRUE(GetSoundState(copy));
    EXPECT_FALSE(GetSoundState(other));
    EXPECT_FALSE(DuplicateSound(track, 1));  // a stream can't be duplicated
    StartSound(), EndSound(), EndSound();    // repeated calls do nothing
    PlaySound(track), StopSound(track), SetSoundVolume(track, 1), DeleteAllSounds(), HoldSounds(true);
    EXPECT_FALSE(IsSoundPlaying(track));
    EXPECT_FALSE(LoadSound(support::Bytes(oneSecond)));
}

TEST(SoundSystem, ShutsDownCleanlyOnExit) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const auto exitWhileItPlays = [] {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        StartSound();
        std::exit(0);
    };
    EXPECT_EXIT(exitWhileItPlays(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace library
