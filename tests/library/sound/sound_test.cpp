#include "sound/sound.h"

#include <chrono>
#include <cstdlib>
#include <thread>

#include "core/handles.h"
#include "sound/sound_handles.h"
#include "support/media.h"
#include "support/support.h"

namespace DoRir {
namespace {

using namespace std::chrono_literals;

class Sound : public testing::Test {
protected:
    void SetUp() override {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        ASSERT_EQ(StartSoundSystem(), 0);
    }
    void TearDown() override { EXPECT_EQ(EndSoundSystem(), 0); }

    static std::string Wave(double seconds) {
        return support::MakeWave(8000, 1, std::vector<int16_t>(size_t(seconds * 8000)));
    }
    static int Load(double seconds, int voices, int type = 0) {
        SetSoundLoadDataType(type);
        const int sound = LoadSoundHandleFromMemory(support::Bytes(Wave(seconds)), voices);
        SetSoundLoadDataType(0);
        return sound;
    }
    static int VoicesPlaying(int sound) {
        int count = 0;
        for (const auto& playing : LookupHandle<SoundHandleData>(sound)->voices)
            count += playing.voice && !playing.voice->ended && !playing.voice->stopped;
        return count;
    }
    static bool Eventually(auto condition) {
        for (int i = 0; i < 1000 && !condition(); ++i) std::this_thread::sleep_for(5ms);
        return condition();
    }
};

TEST_F(Sound, PlaysUntilItsEnd) {
    EXPECT_EQ(StartSoundSystem(), -1);
    for (const int type : {0, 2}) {
        SCOPED_TRACE(type);
        const int sound = Load(0.3, 1, type);
        EXPECT_EQ(GetSoundHandleLengthMs(sound), 300);
        EXPECT_EQ(IsSoundHandlePlaying(sound), 0);
        EXPECT_EQ(PlaySoundHandle(sound, 1, true), 0);
        EXPECT_EQ(IsSoundHandlePlaying(sound), 1);
        EXPECT_TRUE(Eventually([&] { return GetSoundHandlePositionMs(sound) > 50; }));
        EXPECT_TRUE(Eventually([&] { return IsSoundHandlePlaying(sound) == 0; }));
        EXPECT_EQ(PlaySoundHandle(sound, 3, false), 0);  // from its beginning
        EXPECT_LT(GetSoundHandlePositionMs(sound), 100);
        std::this_thread::sleep_for(500ms);
        EXPECT_EQ(IsSoundHandlePlaying(sound), 1);
        EXPECT_EQ(DeleteHandle(sound), 0);
        EXPECT_EQ(IsSoundHandlePlaying(sound), -1);
    }
}

TEST_F(Sound, VoicesTakeTurns) {
    const int sound = Load(60, 3);
    for (const int playing : {1, 2, 3, 3}) {
        PlaySoundHandle(sound, 1, true);
        EXPECT_EQ(VoicesPlaying(sound), playing);
    }
    const int copy = DuplicateSoundHandle(sound, 2);
    DeleteHandle(sound);
    EXPECT_EQ(PlaySoundHandle(copy, 1, true), 0);
    EXPECT_EQ(VoicesPlaying(copy), 1);
    EXPECT_EQ(DuplicateSoundHandle(Load(1, 1, 2), 1), -1);
}

TEST_F(Sound, GoesOnWhereItWas) {
    for (const int type : {0, 2}) {
        SCOPED_TRACE(type);
        const int sound = Load(60, 1, type);
        EXPECT_EQ(SetSoundHandlePositionMs(30000, sound), 0);
        PlaySoundHandle(sound, 1, false);
        EXPECT_EQ(PlaySoundHandle(sound, 1, false), type ? -1 : 0);  // it plays already
        EXPECT_TRUE(Eventually([&] { return GetSoundHandlePositionMs(sound) > 30100; }));
        StopSoundHandle(sound);
        const int64_t rest = GetSoundHandlePositionMs(sound);
        EXPECT_NEAR(double(rest), 30100, 1000);
        std::this_thread::sleep_for(50ms);
        EXPECT_EQ(GetSoundHandlePositionMs(sound), rest);

        PlaySoundHandle(sound, 1, false);
        PauseSoundsOnDeactivate(true);
        EXPECT_EQ(IsSoundHandlePlaying(sound), 1);
        EXPECT_EQ(VoicesPlaying(sound), 0);
        PauseSoundsOnDeactivate(false);
        EXPECT_EQ(VoicesPlaying(sound), 1);
        EXPECT_GE(GetSoundHandlePositionMs(sound), rest);
        EXPECT_EQ(SetSoundHandlePositionMs(60001, sound), -1);
        EXPECT_EQ(SetSoundHandlePositionMs(50000, sound), 0);
        EXPECT_GE(GetSoundHandlePositionMs(sound), 50000);
    }
}

TEST_F(Sound, VolumeFollowsItsCurve) {
    const int sound = Load(1, 1);
    const auto* record = LookupHandle<SoundHandleData>(sound);
    const struct {
        bool old;
        int volume, hundredths;
    } cases[] = {{false, 255, 0}, {false, 127, -1513}, {true, 127, -302}, {false, 0, -10000}, {true, -5, -10000}};
    for (const auto& c : cases) {
        SetVolumeCurveFlag(c.old);
        EXPECT_EQ(SetSoundHandleVolume(c.volume, sound), 0);
        EXPECT_EQ(record->volume, c.hundredths);
    }
    SetVolumeCurveFlag(false);
    EXPECT_EQ(SetSoundHandleVolumeLevel(10000, sound), 0);
    EXPECT_EQ(record->volume, 0);
    SetSoundHandleFrequency(4000, sound);
    EXPECT_EQ(GetSoundHandleFrequency(sound), 4000);
    SetSoundHandleFrequency(-1, sound);
    EXPECT_EQ(GetSoundHandleFrequency(sound), 8000);
    EXPECT_EQ(SetSoundHandleVolume(1, 12345), -1);
}

TEST_F(Sound, LoopsByItsPoints) {
    for (const int type : {0, 2}) {
        SCOPED_TRACE(type);
        const int sound = Load(60, 1, type);
        EXPECT_EQ(SetSoundHandleLoopStart(480000, sound), -1);
        EXPECT_EQ(SetSoundHandleLoopStartMs(10000, sound), 0);
        EXPECT_EQ(SetSoundHandleLoopEnd(8000 * 20, sound), 0);
        SetSoundHandlePositionMs(19900, sound);
        PlaySoundHandle(sound, 1, false);  // a loop start counts for every type
        EXPECT_TRUE(Eventually([&] { return GetSoundHandlePositionMs(sound) < 11000; }));
        EXPECT_GE(GetSoundHandlePositionMs(sound), 10000);
        EXPECT_EQ(SetSoundHandleLoopStart(-1, sound), 0);
        SetSoundHandlePositionMs(19900, sound);
        EXPECT_TRUE(Eventually([&] { return IsSoundHandlePlaying(sound) == 0; }));
    }
}

TEST_F(Sound, FindsLoopsInFilesAndBesideThem) {
    using namespace std::string_literals;
    const support::TemporaryFolder folder;
    const std::string music = Wave(2);
    const struct {
        const char* text;
        int64_t start, end;
    } cases[] = {
        {"LOOPSTART=1000\nLOOPLENGTH=500", 1000, 1500},
        {"a loop: LOOPSTART = 1000 and LOOPEND = 3000.", 1000, 3000},
        {"\xEF\xBB\xBFLOOPSTART=7 LOOPEND=9", 7, 9},
        {"Loop LOOPSTART=1000 LOOPEND=3000", -1, -1},
        {"LOOPSTART=2000 LOOPEND=1000", -1, -1},
        {"LOOPSTART=2000", -1, -1},
        {"L", -1, -1},
    };
    support::WriteText(folder / "Music.wav", music);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        support::WriteText(folder / "Music_loop.txt", c.text);
        const auto loop = [&](int sound) { return LookupHandle<SoundHandleData>(sound)->loop; };
        for (const int sound :
             {LoadSoundHandleFromFile(folder / "music.WAV", 1), LoadStreamedSoundFile(folder / "Music.wav")}) {
            ASSERT_NE(sound, -1);
            EXPECT_EQ(loop(sound).start, c.start);
            EXPECT_EQ(loop(sound).end, c.end);
        }
        SetSoundLoadIgnoreLoopTags(true);
        EXPECT_EQ(loop(LoadSoundHandleFromFile(folder / "Music.wav", 1)).start, -1);
        SetSoundLoadIgnoreLoopTags(false);
    }
    EXPECT_EQ(LoadSoundHandleFromFile(folder / "none.wav", 1), -1);
    EXPECT_EQ(LoadSoundHandleFromMemory(support::Bytes("no sound"), 1), -1);
}

TEST_F(Sound, DeletesAllButTheTracksOfMovies) {
    const support::TemporaryFolder folder;
    support::WriteText(folder / "a.wav", Wave(1));
    const int sound = Load(1, 1), kept = LoadSoundHandleFromFile(folder / "a.wav", 1, true);
    ASSERT_NE(kept, -1);
    EXPECT_EQ(DeleteAllSoundHandles(), 0);
    EXPECT_EQ(IsSoundHandlePlaying(sound), -1);
    EXPECT_EQ(IsSoundHandlePlaying(kept), 0);
}

}  // namespace
}  // namespace DoRir
