#include "sound/sound.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "core/clock.h"
#include "sound/soft_sound.h"
#include "sound/sound_handles.h"
#include "support/media.h"
#include "support/ogg.h"
#include "support/screen.h"
#include "support/support.h"

namespace library {
namespace {

constexpr int Rate = 48000;  // the output's

// Sounds behind handles, with an output that writes down what it plays.
class Sounds : public testing::Test {
protected:
    void SetUp() override {
        setenv("SDL_AUDIODRIVER", "disk", 1);
        setenv("SDL_DISKAUDIOFILE", (folder / "heard").c_str(), 1);
        ASSERT_EQ(StartSoundSystem(), 0);
    }
    void TearDown() override {
        EndSoundSystem();
        SetSoundLoadIgnoreLoopTags(false);
        SetVolumeCurveFlag(false);
        unsetenv("SDL_AUDIODRIVER");
        unsetenv("SDL_DISKAUDIOFILE");
    }
    // Ends the sound system. What it played, in 16-bit steps, from the first sample on that is not silent.
    std::vector<float> Heard() {
        EndSoundSystem();
        const std::string bytes = support::ReadText(folder / "heard");
        std::vector<float> samples(bytes.size() / sizeof(float));
        std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(float));
        for (float& sample : samples) sample *= 32768;
        samples.erase(samples.begin(), std::ranges::find_if(samples, [](float sample) { return sample != 0; }));
        samples.resize(samples.size() + 2);  // the output may have ended with the sound
        return samples;
    }
    static int Load(const std::string& file, int voices = 1) {
        return LoadSoundHandleFromMemory(support::Bytes(file), voices);
    }
    static bool Ends(int sound) {
        return support::Eventually([sound] { return IsSoundHandlePlaying(sound) == 0; });
    }
    static Sound& Record(int sound) { return *LookupHandle<Sound>(sound); }
    static int64_t VoicesPlaying(int sound) {
        return std::ranges::count_if(Record(sound).voices,
                                     [](const auto& playing) { return playing.voice && !playing.voice->ended; });
    }

    const support::TemporaryFolder folder;
    const std::string second = support::MakeWave(Rate, 2, support::MakeMusic(Rate, 2, 1));
    const std::string minute = support::MakeWave(8000, 1, std::vector<int16_t>(8000 * 60, 1000));
};

TEST_F(Sounds, AreHeardAsTheyAre) {
    const std::vector<int16_t> music = support::MakeMusic(Rate, 2, 0.3);
    support::WriteText(folder / "a.wav", support::MakeWave(Rate, 2, music));
    for (const int type : {0, 2, 3}) {
        SCOPED_TRACE(type);
        if (type) SetUp();
        ASSERT_EQ(SetSoundLoadDataType(type), 0);
        const int sound = LoadSoundHandleFromFile(folder / "A.WAV", 3);
        ASSERT_GE(sound, 0);
        EXPECT_EQ(bool(Record(sound).stream), type != 0);
        EXPECT_EQ(GetSoundHandleLengthMs(sound), 300);
        EXPECT_EQ(GetSoundHandleFrequency(sound), Rate);
        EXPECT_EQ(IsSoundHandlePlaying(sound), 0);
        EXPECT_EQ(PlaySoundHandle(sound, 1, true), 0);
        EXPECT_EQ(IsSoundHandlePlaying(sound), 1);
        EXPECT_TRUE(Ends(sound));
        const std::vector<float> heard = Heard();
        const auto first = std::ranges::find_if(music, [](int16_t sample) { return sample != 0; });
        ASSERT_GE(heard.size(), size_t(music.end() - first));
        EXPECT_TRUE(std::equal(first, music.end(), heard.begin()));
    }
    EXPECT_EQ(SetSoundLoadDataType(4), -1);
    EXPECT_EQ(SetSoundLoadDataType(-1), -1);
    SetSoundLoadDataType(0);
}

TEST_F(Sounds, AreAsLoudAsAsked) {
    const int sound = Load(second);
    const struct {
        int volume, level, oldLevel;
    } cases[] = {{0, -10000, -10000}, {-3, -10000, -10000}, {127, -1513, -302}, {255, 0, 0}};
    for (const auto& c : cases) {
        SetVolumeCurveFlag(false);
        EXPECT_EQ(SetSoundHandleVolume(c.volume, sound), 0);
        EXPECT_EQ(Record(sound).volume, c.level) << c.volume;
        SetVolumeCurveFlag(true);
        SetSoundHandleVolume(c.volume, sound);
        EXPECT_EQ(Record(sound).volume, c.oldLevel) << c.volume;
    }
    SetSoundHandleVolumeLevel(9400, sound);
    PlaySoundHandle(sound, 3, true);
    EXPECT_NEAR(Record(sound).voices[0].voice->left, 0.5, 0.002);
    SetSoundHandleVolumeLevel(0, sound);
    EXPECT_EQ(Record(sound).voices[0].voice->left, 0);
    EXPECT_EQ(SetSoundHandleFrequency(Rate / 2, sound), 0);
    EXPECT_EQ(Record(sound).voices[0].voice->speed, 0.5);
    EXPECT_EQ(GetSoundHandleFrequency(sound), Rate / 2);
    SetSoundHandleFrequency(-1, sound);
    EXPECT_EQ(GetSoundHandleFrequency(sound), Rate);
}

TEST_F(Sounds, PlaySeveralTimesAtOnce) {
    const int sound = Load(minute, 3);
    for (int count = 1; count <= 3; ++count) {
        EXPECT_EQ(PlaySoundHandle(sound, 1, true), 0);
        EXPECT_EQ(VoicesPlaying(sound), count);
    }
    const auto oldest = Record(sound).voices[1].voice;  // the voices take turns, the second one begins
    EXPECT_EQ(PlaySoundHandle(sound, 1, false), 0);     // all are busy
    EXPECT_EQ(Record(sound).voices[1].voice, oldest);
    EXPECT_EQ(StopSoundHandle(sound), 0);
    EXPECT_EQ(IsSoundHandlePlaying(sound), 0);
    for (int i = 0; i < 4; ++i) PlaySoundHandle(sound, 1, true);
    EXPECT_EQ(VoicesPlaying(sound), 3);

    const int copy = DuplicateSoundHandle(sound, 1);
    DeleteHandle(sound);
    EXPECT_EQ(IsSoundHandlePlaying(sound), -1);
    EXPECT_EQ(PlaySoundHandle(copy, 1, true), 0);
    EXPECT_EQ(IsSoundHandlePlaying(copy), 1);
}

TEST_F(Sounds, GoOnWhereTheyWereStopped) {
    for (const int type : {0, 2}) {
        SCOPED_TRACE(type);
        SetSoundLoadDataType(type);
        const int sound = Load(minute);
        EXPECT_EQ(SetSoundHandlePositionMs(30000, sound), 0);
        EXPECT_EQ(SetSoundHandlePositionMs(60001, sound), -1);
        EXPECT_EQ(SetSoundHandlePositionMs(-1, sound), -1);
        PlaySoundHandle(sound, 3, false);
        EXPECT_TRUE(support::Eventually([&] { return GetSoundHandlePositionMs(sound) > 30000; }));
        EXPECT_EQ(PlaySoundHandle(sound, 3, false), type ? -1 : 0);  // plays already
        StopSoundHandle(sound);
        const int64_t rest = GetSoundHandlePositionMs(sound);
        EXPECT_GT(rest, 30000);
        EXPECT_LT(rest, 59000);
        PlaySoundHandle(sound, 3, false);
        EXPECT_GE(GetSoundHandlePositionMs(sound), rest);

        // A window that is not active holds what plays.
        PauseSoundsOnDeactivate(true);
        const int64_t held = GetSoundHandlePositionMs(sound);
        EXPECT_GE(held, rest);
        EXPECT_EQ(IsSoundHandlePlaying(sound), 1);
        EXPECT_EQ(VoicesPlaying(sound), 0);
        PauseSoundsOnDeactivate(false);
        EXPECT_TRUE(support::Eventually([&] { return GetSoundHandlePositionMs(sound) > held; }));

        // Behind its end a sound begins anew.
        SetSoundHandleFrequency(8000 * 900, sound);
        StopSoundHandle(sound);
        PlaySoundHandle(sound, 1, false);
        EXPECT_TRUE(Ends(sound));
        SetSoundHandleFrequency(-1, sound);
        PlaySoundHandle(sound, 1, false);
        EXPECT_EQ(IsSoundHandlePlaying(sound), 1);
        EXPECT_LT(GetSoundHandlePositionMs(sound), 10000);
    }
    SetSoundLoadDataType(0);
}

TEST_F(Sounds, LoopWhereToldTo) {
    std::vector<int16_t> ramp(9000);
    for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = int16_t(i + 1);
    const std::string file = support::MakeWave(Rate, 1, ramp);
    const struct {
        int64_t start, end;
        int type;
        int back, last;  // which sample follows the last one; 0: none
    } cases[] = {
        {-1, -1, 3, 1, 9000},   {3000, 7000, 1, 3001, 7000}, {3000, -1, 1, 3001, 9000},
        {-1, 7000, 3, 1, 7000}, {-1, 7000, 1, 0, 7000},
    };
    bool first = true;
    for (const int dataType : {0, 2})
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << dataType << ": " << c.start << " " << c.end << " " << c.type);
            if (!std::exchange(first, false)) SetUp();
            SetSoundLoadDataType(dataType);
            const int sound = Load(file);
            EXPECT_EQ(SetSoundHandleLoopStart(c.start, sound), 0);
            EXPECT_EQ(SetSoundHandleLoopEnd(c.end, sound), 0);
            PlaySoundHandle(sound, c.type, true);
            const auto begin = GetMicrosecondTime();
            support::Eventually(
                [&] { return c.back ? GetMicrosecondTime() - begin > 600000 : IsSoundHandlePlaying(sound) == 0; });
            const std::vector<float> heard = Heard();
            ASSERT_GT(heard.size(), size_t(c.last + 1) * 2);
            for (int i = 0; i < c.last; ++i) ASSERT_EQ(heard[size_t(i) * 2], i + 1);
            EXPECT_EQ(heard[size_t(c.last) * 2], c.back);
        }
    SetUp();
    SetSoundLoadDataType(0);
    const int sound = Load(file);
    EXPECT_EQ(SetSoundHandleLoopStart(9000, sound), -1);
    EXPECT_EQ(SetSoundHandleLoopStartMs(100, sound), 0);
    EXPECT_EQ(Record(sound).loop.start, 4800);
}

TEST_F(Sounds, EnterTheirLoopFromBehindIt) {
    std::vector<int16_t> ramp(9000);
    for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = int16_t(i + 1);
    for (const int dataType : {0, 2}) {
        SCOPED_TRACE(dataType);
        if (dataType) SetUp();
        SetSoundLoadDataType(dataType);
        const int sound = Load(support::MakeWave(Rate, 1, ramp));
        SetSoundHandleLoopStart(3000, sound);
        SetSoundHandleLoopEnd(7000, sound);
        EXPECT_EQ(SetSoundHandlePositionMs(170, sound), 0);  // frame 8160
        PlaySoundHandle(sound, 3, false);
        const auto begin = GetMicrosecondTime();
        support::Eventually([&] { return GetMicrosecondTime() - begin > 200000; });
        EXPECT_EQ(IsSoundHandlePlaying(sound), 1);
        EXPECT_EQ(Heard()[0], 3001);
    }
    SetSoundLoadDataType(0);
}

TEST_F(Sounds, TakeTheLoopThatTheirFilesName) {
    constexpr int Plenty = 200000;
    const std::vector<int16_t> samples(Plenty);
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
        std::string text;  // beside it
        bool isStream;
        int64_t start, end;
    } cases[] = {
        {"plain.wav", "", false, -1, -1},
        {"long.wav", "", true, -1, -1},
        {"named.wav", "", true, 20, 70},
        {"plain.wav", "LOOPSTART=1000\r\nLOOPLENGTH=500", true, 1000, 1500},
        {"plain.wav", "\xEF\xBB\xBFhere: LOOPSTART = 1000 LOOPEND = 1200 end", true, 1000, 1200},
        {"plain.wav", "\xFF\xFEL\0O\0O\0P\0S\0T\0A\0R\0T\0=\0005\0 \0L\0O\0O\0P\0E\0N\0D\0=\0009\0"s, true, 5, 9},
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
            SetSoundLoadIgnoreLoopTags(ignore);
            const int sound = LoadSoundHandleFromFile(path, 1);
            ASSERT_GE(sound, 0);
            const bool isLong = c.file == std::string_view("long.wav");
            EXPECT_EQ(bool(Record(sound).stream), ignore ? isLong : c.isStream);
            EXPECT_EQ(Record(sound).loop.start, ignore ? -1 : c.start);
            EXPECT_EQ(Record(sound).loop.end, ignore ? -1 : c.end);
            DeleteHandle(sound);
        }
    }
    EXPECT_GE(LoadStreamedSoundFile(folder / "plain.wav"), 0);
    EXPECT_EQ(LoadStreamedSoundFile(folder / "none.wav"), -1);
    EXPECT_EQ(Load("no sound at all"), -1);
    EXPECT_EQ(Load(second, 11), -1);
}

TEST_F(Sounds, ReturnWithTheirEnd) {
    const int sound = Load(support::MakeWave(Rate, 1, std::vector<int16_t>(Rate / 5, 1000)));
    const int64_t begin = GetMicrosecondTime();
    EXPECT_EQ(PlaySoundHandle(sound, 0, true), 0);
    EXPECT_GE(GetMicrosecondTime() - begin, 150000);
    EXPECT_EQ(IsSoundHandlePlaying(sound), 0);
}

TEST_F(Sounds, TakeAnyNumber) {
    for (const int type : {0, 2}) {
        SetSoundLoadDataType(type);
        const int sound = Load(minute);
        constexpr int64_t Lowest = std::numeric_limits<int64_t>::min(), Highest = std::numeric_limits<int64_t>::max();
        EXPECT_EQ(SetSoundHandlePositionMs(Highest, sound), -1);
        EXPECT_EQ(SetSoundHandlePositionMs(Lowest, sound), -1);
        EXPECT_EQ(SetSoundHandleLoopStartMs(Highest, sound), -1);
        EXPECT_EQ(SetSoundHandleLoopStartMs(Lowest, sound), 0);
        EXPECT_EQ(SetSoundHandleLoopStart(Highest, sound), -1);
        EXPECT_EQ(SetSoundHandleLoopEnd(Lowest, sound), 0);
        constexpr int Int = std::numeric_limits<int>::max();
        for (const int value : {-Int - 1, Int}) {
            EXPECT_EQ(SetSoundHandleVolume(value, sound), 0);
            EXPECT_EQ(SetSoundHandleVolumeLevel(value, sound), 0);
            EXPECT_TRUE(std::isfinite(std::pow(10.0f, float(Record(sound).volume) / 2000)));
            EXPECT_EQ(SetSoundHandleFrequency(value, sound), 0);
            EXPECT_EQ(PlaySoundHandle(sound, 3, true), 0);
        }
        EXPECT_EQ(GetSoundHandleLengthMs(sound), 60000);
    }
    SetSoundLoadDataType(0);
}

// Sounds in plain memory take the room of what is decoded, not of what is claimed.
TEST_F(Sounds, AreNoLongerThanMemory) {
    constexpr int64_t Ages = int64_t{1} << 50;
    EXPECT_EQ(CreateSoftSound({}, Ages), -1);
    EXPECT_EQ(CreateSoftSound({}, std::numeric_limits<int64_t>::max()), -1);
    const int sound = CreateSoftSound({8000, 1}, 8000);
    for (const double length : {1e9, 1e300, std::numeric_limits<double>::infinity(), std::nan("")})
        EXPECT_EQ(MakeSoundFromSoftSound(sound, 1, 1, length), -1);
    EXPECT_GE(MakeSoundFromSoftSound(sound, 1, 1e-300, 1), 0);

    // A FLAC file tells its length in 36 bits behind its rate, and the last page of an Opus file where it ends.
    std::string flac = support::EncodeSound(48000, 2, support::MakeMusic(48000, 2, 1), ".flac");
    flac[21] = char(flac[21] | 0x0F);
    flac.replace(22, 4, 4, '\xFF');
    std::string opus = support::EncodeSound(48000, 2, support::MakeMusic(48000, 2, 1), ".opus");
    opus[opus.rfind("OggS") + 6 + 6] = '\x10';
    support::SealOggPages(std::as_writable_bytes(std::span(opus)));
    for (const std::string& file : {flac, opus}) {
        const int loaded = LoadSoftSound(support::Bytes(file));
        ASSERT_GE(loaded, 0);
        EXPECT_NEAR(double(GetSoftSoundLength(loaded)), 48000, 1000);
        EXPECT_GT(GetSoundHandleLengthMs(Load(file)), 1000000);
    }
}

TEST_F(Sounds, LiveUntilTheyAreDeleted) {
    support::WriteText(folder / "track.wav", second);
    const int kept = LoadMovieSound(OpenFileStream(folder / "track.wav")), other = Load(second);
    PlaySoundHandle(kept, 1, true);
    EXPECT_EQ(DeleteAllSoundHandles(), 0);
    EXPECT_EQ(IsSoundHandlePlaying(kept), 1);
    EXPECT_EQ(IsSoundHandlePlaying(other), -1);
    EXPECT_EQ(DuplicateSoundHandle(kept, 1), -1);  // music plays once at a time
    EXPECT_EQ(StartSoundSystem(), -1);
    EXPECT_EQ(EndSoundSystem(), 0);
    EXPECT_EQ(EndSoundSystem(), -1);
    for (const int result : {IsSoundHandlePlaying(kept), PlaySoundHandle(kept, 1, true), StopSoundHandle(kept),
                             SetSoundHandleVolume(1, kept), DeleteAllSoundHandles(), PauseSoundsOnDeactivate(true)})
        EXPECT_EQ(result, -1);
}

TEST(SoundSystem, EndsWithTheProgram) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const auto exitWhileItPlays = [] {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        StartSoundSystem();
        std::exit(0);
    };
    EXPECT_EXIT(exitWhileItPlays(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace library
