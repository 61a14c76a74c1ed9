#include <cmath>
#include <limits>

#include "game/presentation/pictures.h"
#include "game/presentation/sound.h"
#include "library/core/clock.h"
#include "library/sound/sound.h"
#include "library/sound/sound_handles.h"
#include "tests/game/presentation/text_world.h"
#include "tests/support/media.h"
#include "tests/support/screen.h"

namespace varn {
namespace {

using enum SoundManager::Kind;

// Three sounds of each kind, 1, 2 and 3 seconds long, and the ten spare entries.
class Sounds : public TextWorld {
protected:
    void SetUp() override {
        TextWorld::SetUp();
        for (int kind : {Music, Ambience, Effect}) {
            DataTable& table = game.now.system.Edit(sys::Music + kind);
            table.fields = AssignFieldIndices({{"File", true}, {"Volume"}, {"Tempo"}, {"Loop start"}});
            for (const char* file : {"1.wav", "2.wav", "3.wav"})
                table.entries.push_back({.numbers = {0, 0, 0}, .texts = {file}});
            table.entries.resize(3 + sys::SpareSoundEntries, {.numbers = {0, 0, 0}, .texts = {""}});
        }
        for (int seconds : {1, 2, 3})
            support::WriteText(folder / (std::to_string(seconds) + ".wav"),
                               support::MakeWave(8000, 1, std::vector<int16_t>(size_t(8000 * seconds), 1000)));
    }
    void TearDown() override {
        game.sound->Reset();
        TextWorld::TearDown();
    }
    void RunFrames(int count) {
        for (; count > 0; --count) game.sound->UpdateFades(game);
    }
    // Returns the perceived volume, 0 to 1, of each playing sound, keyed by its length in seconds.
    std::map<int, double> GetVolumes() {
        std::map<int, double> volumes;
        library::ForEachHandle<library::Sound>([&](int handle, library::Sound& sound) {
            if (library::IsSoundPlaying(handle))
                volumes[int(sound.Frames() / sound.Rate())] =
                    sound.volume <= -10000 ? 0 : std::pow(10, sound.volume / 5000.0);
        });
        return volumes;
    }
    std::string PlayingLengths() {
        std::string text;
        for (const auto& [seconds, volume] : GetVolumes()) text += std::to_string(seconds) + ' ';
        return text;
    }
};

TEST_F(Sounds, MusicCrossFadesSmoothly) {
    constexpr int frames = 30;
    constexpr double fullVolume = 250 / 255.0, maxStep = fullVolume / frames + 1 / 255.0;
    game.sound->PlayListed(game, Music, 0, frames);
    auto before = GetVolumes();
    const auto expectSmoothFade = [&](int count) {
        for (; count > 0; --count) {
            RunFrames(1);
            auto volumes = GetVolumes();
            for (int sound : {1, 2}) EXPECT_NEAR(volumes[sound], before[sound], maxStep) << "sound " << sound;
            before = volumes;
        }
    };
    expectSmoothFade(frames / 2);
    game.sound->PlayListed(game, Music, 1, frames);  // the first track is still fading in
    expectSmoothFade(frames / 2);
    game.sound->Change(game, Music, 50, {}, frames);
    expectSmoothFade(frames + 2);
    EXPECT_EQ(PlayingLengths(), "2 ");
    EXPECT_NEAR(GetVolumes()[2], fullVolume / 2, .01);
    game.sound->PlayListed(game, Music, -1, frames);
    expectSmoothFade(frames / 2);
    game.sound->PlayListed(game, Music, 0, frames);  // the previous track is still fading out
    expectSmoothFade(frames + 2);
    EXPECT_EQ(PlayingLengths(), "1 ");
    game.sound->PlayListed(game, Music, -1, frames);
    expectSmoothFade(frames + 2);
    EXPECT_EQ(PlayingLengths(), "");
}

TEST_F(Sounds, KeepFadingInWhenTheMasterVolumeChanges) {
    const auto setMaster = [&](int percent) {
        game.state.system.masterVolume[Music] = percent;
        game.sound->Change(game, Music, {}, {}, 0);
    };
    game.sound->PlayListed(game, Music, 0, 30);
    setMaster(50);
    RunFrames(2);
    EXPECT_LT(GetVolumes()[1], .1);
    RunFrames(30);
    EXPECT_NEAR(GetVolumes()[1], 125 / 255.0, .01);
    setMaster(100);
    RunFrames(2);
    EXPECT_NEAR(GetVolumes()[1], 250 / 255.0, .01);
}

TEST_F(Sounds, TheSameMusicKeepsPlaying) {
    game.sound->PlayListed(game, Music, 2);
    game.sound->PlayListed(game, Ambience, 1);
    RunFrames(2);
    EXPECT_EQ(PlayingLengths(), "2 3 ");
    game.sound->PlayListed(game, Music, 2, 100);
    EXPECT_FALSE(game.sound->IsFading(Music));
    const int64_t begin = library::GetMillisecondTime();
    game.sound->PlayListed(game, Music, 2, 0, 1500);
    const auto position = double(game.sound->GetPositionMs(Music));
    EXPECT_NEAR(position, 1500, double(200 + library::GetMillisecondTime() - begin));
    EXPECT_EQ(game.sound->GetLengthMs(Music), 3000);
    game.sound->PlayListed(game, Music, -1);
    EXPECT_EQ(PlayingLengths(), "2 ");
}

TEST_F(Sounds, FilesUseSpareEntries) {
    const auto play = [this](int kind, std::string text) {
        const std::optional<int> entry = game.sound->PlayFile(game, {.kind = kind, .text = std::move(text)});
        if (entry) game.sound->PlayListed(game, kind, *entry);
        RunFrames(2);
        return entry;
    };
    EXPECT_EQ(play(Music, "1.wav\n80\n50"), 3);
    EXPECT_NEAR(GetVolumes()[1], 200 / 255.0, .01);
    EXPECT_EQ(varn::GetText(game.now.system, {sys::Music, 3, sys::SoundFile}), "1.wav");
    EXPECT_EQ(GetNumber(game.now.system, {sys::Music, 3, sys::SoundTempo}), 50);
    EXPECT_EQ(play(Music, "1.wav\r\n40"), std::nullopt) << "it is already playing";
    EXPECT_NEAR(GetVolumes()[1], 100 / 255.0, .01);
    EXPECT_EQ(play(Music, "2.wav\n"), 4);
    EXPECT_EQ(varn::GetText(game.now.system, {sys::Music, 3, sys::SoundFile}), "");
    EXPECT_EQ(play(Music, "2.wav\n"), std::nullopt);
    EXPECT_NEAR(GetVolumes()[2], 250 / 255.0, .01) << "an empty line uses the default volume";
    EXPECT_EQ(play(Music, "3.wav\n0"), 5);
    EXPECT_EQ(GetVolumes()[3], 0);
    for (int i = 0; i < 8; ++i) play(Music, i % 2 ? "2.wav" : "1.wav");
    EXPECT_EQ(game.state.system.music.entry, 3) << "the spare entries are reused in rotation";

    EXPECT_EQ(play(Music, ""), -1);
    EXPECT_EQ(PlayingLengths(), "");
    EXPECT_TRUE(reports.empty());
    EXPECT_EQ(play(Effect, "None.wav"), std::nullopt);
    EXPECT_EQ(play(Ambience, "Song.mid"), -1);
    EXPECT_EQ(reports.size(), 2u);
}

// A script stored the name in the music or map table, so its backslash is a token.
TEST_F(Sounds, AreFoundByANameThatContainsTokens) {
    std::filesystem::create_directory(folder / "Town");
    std::filesystem::copy(folder / "2.wav", folder / "Town/Square.wav");
    const std::string name = "Town\1\2\1Square.wav";
    varn::Put(game.now.system, {sys::Music, 0, sys::SoundFile}, name);
    game.sound->PlayListed(game, Music, 0);
    EXPECT_EQ(PlayingLengths(), "2 ");
    game.sound->PlayListed(game, Music, -1);
    game.sound->PlayListed(game, Music, game.sound->PlayFile(game, {.kind = Music, .text = name}).value());
    EXPECT_EQ(PlayingLengths(), "2 ");
    EXPECT_EQ(game.sound->PlayFile(game, {.kind = Music, .text = name}), std::nullopt) << "it is already playing";
    EXPECT_TRUE(reports.empty());
}

TEST_F(Sounds, EffectsCanBeDelayedAndStoppedByTag) {
    game.sound->PlayListed(game, Effect, 2, 0, 0, 7);
    game.sound->PlayListed(game, Effect, 1, 3, 0, 8);
    game.sound->PlayListed(game, Effect, -1, 5, 0, 7);
    RunFrames(3);
    EXPECT_EQ(PlayingLengths(), "3 ");
    RunFrames(1);
    EXPECT_EQ(PlayingLengths(), "2 3 ");
    RunFrames(2);
    EXPECT_EQ(PlayingLengths(), "2 ");
    EXPECT_EQ(game.sound->CountEffects(-1), 1);
    EXPECT_EQ(game.sound->CountEffects(7), 0);
    game.sound->PlayListed(game, Effect, -1);
    EXPECT_EQ(PlayingLengths(), "");

    game.sound->PlayListed(game, Effect, 0);
    game.state.system.masterVolume[Effect] = 0;
    game.sound->PlayListed(game, Effect, -1);
    EXPECT_EQ(game.sound->CountEffects(-1), 0);
    game.sound->PlayListed(game, Effect, 0);
    EXPECT_EQ(game.sound->CountEffects(-1), 0);
}

// For example, a song that plays once, or a long speech.
TEST_F(Sounds, EffectsMayLastForMinutes) {
    support::WriteText(folder / "1.wav", support::MakeWave(100, 1, std::vector<int16_t>(100 * 200, 1000)));
    game.sound->PlayListed(game, Effect, 0);
    RunFrames(1);
    EXPECT_EQ(PlayingLengths(), "200 ");
}

// The loop in the file's own metadata extends past the end of the file.
TEST_F(Sounds, MusicLoopsFromTheListedPosition) {
    const auto music = support::MakeMusic(8000, 1, 1);
    support::WriteText(folder / "1.wav", support::EncodeSound(8000, 1, music, ".ogg",
                                                              "-metadata LOOPSTART=10 -metadata LOOPLENGTH=8000"));
    varn::Put(game.now.system, {sys::Music, 0, sys::SoundLoopStartOrKey}, 500);
    game.sound->PlayListed(game, Music, 0);
    library::LoopArea loop;
    library::ForEachHandle<library::Sound>([&loop](int, library::Sound& sound) { loop = sound.loop; });
    EXPECT_EQ(loop.start, 4000);
}

TEST_F(Sounds, ResumeAfterLoadingAGame) {
    ASSERT_EQ(game.sound->PlayFile(game, {.kind = Music, .text = "2.wav", .volume = 60}), 3);
    game.sound->PlayListed(game, Music, 3);
    game.sound->PlayListed(game, Ambience, 0);
    game.sound->Change(game, Ambience, 40, {}, 0);
    SaveWriter writer;
    writer(game.state.system);

    game.sound->PlayListed(game, Music, 2);
    game.state.system = {};
    SaveReader reader(writer.bytes);
    reader(game.state.system);
    ASSERT_TRUE(reader.Ok() && !reader.Remaining());
    game.sound->ResumeAfterLoad(game);
    EXPECT_EQ(PlayingLengths(), "1 2 ");
    RunFrames(30);
    EXPECT_NEAR(GetVolumes()[2], 150 / 255.0, .01);
    EXPECT_NEAR(GetVolumes()[1], 100 / 255.0, .01) << "the volume that a script set is restored";
}

TEST_F(Sounds, MidiFilesPlayAsMusic) {
    using namespace std::string_literals;
    const std::string notes = "\x00\x90\x3C\x40\x60\x80\x3C\x40\x00\xFF\x2F\x00"s;  // one beat
    support::WriteText(folder / "Song.mid", "MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0\f"s + notes);
    varn::Put(game.now.system, {sys::Music, 0, sys::SoundFile}, "Song.mid");
    game.run.start.midiEnabled = true;
    game.sound->PlayListed(game, Music, 0);
    RunFrames(2);
    EXPECT_EQ(game.sound->GetLengthMs(Music), 500);
    game.sound->Change(game, Music, std::numeric_limits<int>::max(), {}, 0);  // the maximum volume
    RunFrames(2);
    game.sound->PlayListed(game, Music, 2, 5);
    RunFrames(10);
    EXPECT_EQ(PlayingLengths(), "3 ");
    EXPECT_TRUE(reports.empty());
}

TEST_F(Sounds, AMissingSoundFontIsReportedOnce) {
    using namespace std::string_literals;
    support::WriteText(folder / "Song.mid", "MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0\4\x60\xFF\x2F\x00"s);
    varn::Put(game.now.system, {sys::Music, 0, sys::SoundFile}, "Song.mid");
    varn::Put(game.now.system, {sys::Music, 1, sys::SoundFile}, "Song.mid");
    game.run.start.midiEnabled = true;
    game.run.start.soundFonts = {folder / "none.sf2"};
    game.sound->PlayListed(game, Music, 0);
    EXPECT_TRUE(support::Eventually([&] { return RunFrames(1), !reports.empty(); }));
    game.sound->PlayListed(game, Music, 1);
    RunFrames(10);
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_NE(reports[0].find("timgm6mb-soundfont"), reports[0].npos);
}

// A loop plays one effect twenty times in a frame, but only three copies are heard. Tagged effects are not limited.
TEST_F(Sounds, AnEffectIsLimitedToItsLastThreeCopies) {
    game.sound->PlayListed(game, Effect, 0, 2);  // delayed, so it starts last
    game.sound->PlayListed(game, Effect, 1);
    for (int i = 0; i < 20; ++i) game.sound->PlayListed(game, Effect, 0);
    for (int i = 0; i < 5; ++i) game.sound->PlayListed(game, Effect, 2, 0, 0, 7);
    const auto count = [](int seconds) {
        int playing = 0;
        library::ForEachHandle<library::Sound>([&](int handle, library::Sound& sound) {
            playing += sound.Frames() / sound.Rate() == seconds && library::IsSoundPlaying(handle);
        });
        return playing;
    };
    RunFrames(1);
    EXPECT_EQ(count(1), 3);
    EXPECT_EQ(count(2), 1);
    EXPECT_EQ(count(3), 5);
    RunFrames(2);
    EXPECT_EQ(count(1), 3);
    game.sound->PlayListed(game, Effect, 0);
    RunFrames(1);
    EXPECT_EQ(count(1), 3);
}

TEST_F(Sounds, UseAChangedFileTheNextTimeTheyPlay) {
    game.sound->PlayListed(game, Music, 0);
    game.sound->PlayListed(game, Effect, 0);
    RunFrames(2);
    const auto write = [this](const char* file, int seconds) {
        std::filesystem::copy_file(folder / (std::to_string(seconds) + ".wav"), folder / file,
                                   std::filesystem::copy_options::overwrite_existing);
        InvalidateFiles(game, {file});
    };
    write("1.wav", 2);
    RunFrames(2);
    EXPECT_EQ(PlayingLengths(), "1 ") << "sounds that are playing are unaffected";
    game.sound->PlayListed(game, Effect, -1);
    game.sound->PlayListed(game, Music, 0);
    RunFrames(2);
    EXPECT_EQ(PlayingLengths(), "2 ");
    write("1.wav", 3);
    game.sound->PlayListed(game, Effect, 0);
    RunFrames(2);
    EXPECT_EQ(PlayingLengths(), "2 3 ");

    const PlayFileOptions options = {.kind = Ambience, .text = "new.wav"};
    write("new.wav", 1);
    game.sound->PlayListed(game, Ambience, game.sound->PlayFile(game, options).value());
    EXPECT_EQ(game.sound->PlayFile(game, options), std::nullopt);
    write("new.wav", 3);
    EXPECT_TRUE(game.sound->PlayFile(game, options));
}

TEST_F(Sounds, MusicIsTrackedWhileThePlayerHasTurnedItOff) {
    game.run.start.soundMask = 1;
    game.sound->PlayListed(game, Music, 1);
    game.sound->PlayListed(game, Effect, 0);
    RunFrames(1);
    EXPECT_EQ(PlayingLengths(), "1 ");
    EXPECT_EQ(game.state.system.music.entry, 1);
}

TEST_F(Sounds, EffectsAreSilentWhenThePlayerTurnsThemOff) {
    game.run.start.soundMask = 2;  // music only
    game.sound->PlayListed(game, Music, 1);
    game.sound->PlayListed(game, Effect, 2);
    RunFrames(1);
    EXPECT_EQ(PlayingLengths(), "2 ");
    EXPECT_EQ(game.sound->CountEffects(-1), 0);
}

}  // namespace
}  // namespace varn
