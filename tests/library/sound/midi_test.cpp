#include "library/sound/decoders/midi.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "library/core/clock.h"
#include "library/sound/sound_handles.h"
#include "library/window/window.h"
#include "platform/audio_output.h"
#include "platform/synth.h"
#include "tests/library/sound/silent_output.h"
#include "tests/support/screen.h"
#include "tests/support/support.h"

namespace library {
namespace {

using namespace std::string_literals;

std::string Track(const std::string& events) {
    return "MTrk"s + char(0) + char(0) + char(events.size() >> 8) + char(events.size()) + events;
}

// A quarter note has 96 ticks. The first track slows the tempo after two quarter notes, from 0.5 s to 1 s each. The
// second track plays three notes, using running status.
const std::string tune = "MThd\0\0\0\6\0\1\0\2\0\x60"s + Track("\x81\x40\xFF\x51\x03\x0F\x42\x40\x00\xFF\x2F\x00"s) +
                         Track(
                             "\x00\xC0\x05\x00\x90\x3C\x64\x60\x3C\x00\x00\x40\x64\x60\x40\x00\x60\x43\x64\x60\x43\x00"
                             "\x00\xFF\x2F\x00"s);

TEST(MidiFile, ReturnsMessagesWithTheirTimes) {
    support::AddToSeedCorpus(support::Bytes(tune));
    const auto read = ReadMidiFile(support::Bytes(tune));
    ASSERT_TRUE(read);
    const struct {
        double seconds;
        int status, data1, data2;
    } expected[] = {{0, 0xC0, 5, 0},  {0, 0x90, 60, 100}, {0.5, 0x90, 60, 0}, {0.5, 0x90, 64, 100},
                    {1, 0x90, 64, 0}, {2, 0x90, 67, 100}, {3, 0x90, 67, 0}};
    ASSERT_EQ(read->messages.size(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); ++i) {
        SCOPED_TRACE(i);
        EXPECT_NEAR(read->messages[i].seconds, expected[i].seconds, 1e-9);
        EXPECT_EQ(read->messages[i].status, expected[i].status);
        EXPECT_EQ(read->messages[i].data1, expected[i].data1);
        EXPECT_EQ(read->messages[i].data2, expected[i].data2);
    }
    EXPECT_NEAR(read->seconds, 3, 1e-9);
}

TEST(MidiFile, RejectsOtherFormatsButAcceptsTruncatedFiles) {
    EXPECT_FALSE(ReadMidiFile({}));
    EXPECT_FALSE(ReadMidiFile(support::Bytes("RIFF and nothing else, for long")));
    for (size_t size = 14; size < tune.size(); ++size) EXPECT_TRUE(ReadMidiFile(support::Bytes(tune).first(size)));
}

std::unique_ptr<SongDecoder> Open(const std::string& file) {
    const auto stream = OpenMemoryStream(support::Bytes(file));
    auto song = SongDecoder::Open(*stream, {});
    EXPECT_TRUE(song);
    EXPECT_TRUE(support::Eventually([&] { return song->IsReady(); }));
    return song;
}

// Simultaneous notes on all channels go far beyond full scale.
TEST(Song, IsNotClippedAtFullScale) {
    std::string events;
    for (int channel = 0; channel < 16; ++channel)
        for (const char* note : {"\x24\x7F", "\x30\x7F", "\x3C\x7F"}) events += "\0"s + char(0x90 | channel) + note;
    const auto song = Open("MThd\0\0\0\6\0\0\0\1\0\x60"s + Track(events + "\x83\x00\xFF\x2F\x00"s));
    std::vector<int16_t> samples(64 * 2 * 300);
    ASSERT_EQ(song->Read(samples), samples.size() / 2);

    const auto synth = platform::Synth::Open(song->rate, platform::FindSoundFonts());
    for (size_t i = 0; i < events.size(); i += 4)
        synth->Send(uint8_t(events[i + 1]), uint8_t(events[i + 2]), uint8_t(events[i + 3]));
    float loudest = 0, difference = 0;
    for (size_t at = 0; at < samples.size(); at += 64 * 2) {
        float expected[64 * 2];
        synth->Render(expected);
        for (size_t i = 0; i < std::size(expected); ++i) {
            loudest = std::max(loudest, std::abs(expected[i]));
            difference =
                std::max(difference, std::abs(float(samples[at + i]) * SongDecoder::Headroom / 32768 - expected[i]));
        }
    }
    EXPECT_GT(loudest, 1.5f);
    EXPECT_LT(loudest, SongDecoder::Headroom);
    EXPECT_LE(difference, SongDecoder::Headroom / 32768);
    EndSharedSynth();
}

// Returns the number of upward zero crossings per second in the next `frames` frames.
double Pitch(SongDecoder& song, size_t frames) {
    std::vector<int16_t> samples(frames * 2);
    song.Read(samples);
    int crossings = 0;
    for (size_t i = 2; i < samples.size(); i += 2) crossings += samples[i - 2] < 0 && samples[i] >= 0;
    return double(crossings) * song.rate / double(frames);
}

// The song is a single sustained ocarina note.
TEST(Song, PitchFollowsTheKeyButNotTheTempo) {
    const auto song = Open("MThd\0\0\0\6\0\0\0\1\0\x60"s + Track("\x00\xC0\x4F\x00\x90\x45\x64\xBD\x00\xFF\x2F\x00"s));
    Pitch(*song, 9600);
    EXPECT_NEAR(Pitch(*song, 24000), 440, 12);
    EXPECT_TRUE(song->SetSpeed(2));
    EXPECT_NEAR(Pitch(*song, 24000), 440, 12);
    song->SetKey(12);
    Pitch(*song, 2400);
    EXPECT_NEAR(Pitch(*song, 24000), 880, 24);
    song->SetKey(std::numeric_limits<int>::max());  // above the highest note
    Pitch(*song, 2400);
    song->SetKey(0);
    Pitch(*song, 2400);
    EXPECT_NEAR(Pitch(*song, 24000), 440, 12);
    EndSharedSynth();
}

class Songs : public SilentOutput {
protected:
    static int64_t PositionMs(int sound) {
        const SoundState state = *GetSoundState(sound);
        return state.ToMs(state.position);
    }
    // Waits until the output has played `ms` more of sound, which takes longer on a busy machine.
    static void PlayFor(int ms) {
        std::atomic<int64_t> frames = 0;
        const platform::AudioOutput counter([&](std::span<float> stereo) {
            std::ranges::fill(stereo, 0.0f);
            frames += int64_t(stereo.size() / 2);
        });
        EXPECT_TRUE(support::Eventually([&] { return frames >= platform::AudioOutput::Rate / 1000 * ms; }));
    }
    static bool Reaches(int sound, auto condition) {
        return support::Eventually([&] { return condition(PositionMs(sound)); });
    }
};

TEST_F(Songs, CanChangeTempoDuringPlayback) {
    const int song = *LoadSound(support::Bytes(tune));
    const SoundState state = *GetSoundState(song);
    EXPECT_TRUE(state.isSong);
    EXPECT_EQ(state.ToMs(state.length), 3000);
    SetSoundFrequency(song, state.frequency * 4);
    EXPECT_TRUE(SetSoundPosition(song, state.ToFrames(2000)));
    const int64_t begin = GetMillisecondTime();
    PlaySound(song, PlayType::Looping, false);
    const int64_t start = PositionMs(song);
    if (GetMillisecondTime() - begin < 200) {  // after 250 ms the song has looped
        EXPECT_GE(start, 2000);
    }
    EXPECT_TRUE(Reaches(song, [](int64_t ms) { return ms > 2500; }));
    EXPECT_TRUE(Reaches(song, [](int64_t ms) { return ms < 1000; }));  // it has looped

    // At most 31 ms are decoded ahead, so that a change is audible within 50 ms, including the output's latency.
    const auto stream = LookupHandle<Sound>(song)->voices[0].GetVoice()->stream;
    EXPECT_LE(stream->ring.Written() - stream->ring.Consumed(), 2u * 48000 * 31 / 1000);

    StopSound(song);
    PlayFor(50);
    const int64_t stoppedAt = PositionMs(song);
    PlayFor(50);
    EXPECT_EQ(PositionMs(song), stoppedAt);
    PlaySound(song, PlayType::Looping, false);
    EXPECT_TRUE(Reaches(song, [&](int64_t ms) { return ms != stoppedAt; }));
    PlaySound(song, PlayType::Wait);  // plays once, until the last note has faded
    EXPECT_FALSE(IsSoundPlaying(song));
}

TEST_F(Songs, StopWhenAnotherSongStarts) {
    const int first = *LoadSound(support::Bytes(tune)), second = *LoadSound(support::Bytes(tune));
    PlaySound(first, PlayType::Looping);
    PlaySound(second, PlayType::Looping);
    EXPECT_FALSE(IsSoundPlaying(first));
    EXPECT_TRUE(IsSoundPlaying(second));
    EXPECT_TRUE(Reaches(second, [](int64_t ms) { return ms > 100; }));
}

// No call waits for the SoundFont, and the position advances even without one.
TEST_F(Songs, AreSilentWithoutASoundFont) {
    const int song = *LoadSound(support::Bytes(tune), {.soundFonts = {"none.sf2"}});
    PlaySound(song);
    EXPECT_TRUE(support::Eventually([song] { return LacksSoundFont(song); }));
    EXPECT_TRUE(Reaches(song, [](int64_t ms) { return ms > 100; }));
}

}  // namespace
}  // namespace library
