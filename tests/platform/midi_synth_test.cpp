#include "platform/midi_synth.h"

#include <cstdlib>
#include <thread>

#include "platform/media/media.h"
#include "platform/midi_file.h"
#include "support/support.h"

namespace platform {
namespace {

using namespace std::string_literals;

std::string Track(const std::string& events) {
    return "MTrk"s + char(0) + char(0) + char(0) + char(events.size()) + events;
}

// A quarter note has 96 ticks. The first track changes the tempo after two quarters, from 0.5 s to 1 s each; the second
// plays a note for each quarter by running status.
const std::string song = "MThd\0\0\0\6\0\1\0\2\0\x60"s + Track("\x81\x40\xFF\x51\x03\x0F\x42\x40\x00\xFF\x2F\x00"s) +
                         Track(
                             "\x00\xC0\x05\x00\x90\x3C\x64\x60\x3C\x00\x00\x40\x64\x60\x40\x00\x60\x43\x64\x60\x43\x00"
                             "\x00\xFF\x2F\x00"s);

TEST(MidiFile, GivesItsMessagesInTime) {
    const auto read = ReadMidiFile(support::Bytes(song));
    ASSERT_TRUE(read);
    const struct {
        double seconds;
        int status, a, b;
    } expected[] = {{0, 0xC0, 5, 0},  {0, 0x90, 60, 100}, {0.5, 0x90, 60, 0}, {0.5, 0x90, 64, 100},
                    {1, 0x90, 64, 0}, {2, 0x90, 67, 100}, {3, 0x90, 67, 0}};
    ASSERT_EQ(read->messages.size(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); ++i) {
        SCOPED_TRACE(i);
        EXPECT_NEAR(read->messages[i].seconds, expected[i].seconds, 1e-9);
        EXPECT_EQ(read->messages[i].status, expected[i].status);
        EXPECT_EQ(read->messages[i].a, expected[i].a);
        EXPECT_EQ(read->messages[i].b, expected[i].b);
    }
    EXPECT_NEAR(read->seconds, 3, 1e-9);
}

TEST(MidiFile, SurvivesDamage) {
    EXPECT_FALSE(ReadMidiFile({}));
    EXPECT_FALSE(ReadMidiFile(support::Bytes("RIFF and nothing else, for long")));
    for (size_t size = 14; size < song.size(); ++size) EXPECT_TRUE(ReadMidiFile(support::Bytes(song).first(size)));
}

TEST(MidiSynth, MakesTheSoundOfItsFont) {
    const MediaLibrary* media = GetMediaLibrary();
    ASSERT_TRUE(media);
    const auto synth = media->makeSynth(48000, MidiSynth::SystemFonts());
    ASSERT_TRUE(synth) << "no sound font";
    std::vector<float> sound(9600);
    const auto loudness = [&] {
        synth->Render(sound);
        float sum = 0;
        for (const float sample : sound) sum += std::abs(sample);
        return sum / float(sound.size());
    };
    EXPECT_LT(loudness(), 1e-5f);
    synth->Send(0x90, 60, 100);
    EXPECT_GT(loudness(), 1e-3f);
    synth->Reset();
    for (int i = 0; i < 5; ++i) loudness();  // the echo of the room
    EXPECT_LT(loudness(), 1e-4f);
}

TEST(MidiSynth, PlaysOnAndOn) {
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    MidiSynth synth;
    EXPECT_FALSE(synth.Add(1, support::Bytes("no song")));
    ASSERT_TRUE(synth.Add(1, support::Bytes(song)));
    EXPECT_EQ(synth.LengthMs(1), 3000);
    const auto waitFor = [&](auto condition) {
        for (int i = 0; i < 1000 && !condition(synth.PositionMs()); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return condition(synth.PositionMs());
    };
    synth.SetTempo(4);
    synth.Play(1, 2000, 2);
    synth.Remove(1);
    EXPECT_GE(synth.PositionMs(), 2000);
    EXPECT_TRUE(waitFor([](int ms) { return ms > 2500; }));
    EXPECT_TRUE(waitFor([](int ms) { return ms < 1000; }));  // from the beginning again
    synth.Pause();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    const int held = synth.PositionMs();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(synth.PositionMs(), held);
    synth.Resume();
    EXPECT_TRUE(waitFor([&](int ms) { return ms != held; }));
    synth.Stop();
    EXPECT_EQ(synth.PositionMs(), 0);
    synth.Add(1, support::Bytes(song));
    synth.Play(1, 0, 0);  // and ends while it plays
    unsetenv("SDL_AUDIODRIVER");
}

}  // namespace
}  // namespace platform
