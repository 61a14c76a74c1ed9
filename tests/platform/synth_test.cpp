#include "platform/synth.h"

#include <cmath>
#include <cstdlib>

#include "tests/support/support.h"

namespace platform {
namespace {

TEST(Synth, PlaysNotesWithItsSoundFont) {
    const auto synth = Synth::Open(48000, FindSoundFonts());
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
    for (int i = 0; i < 10; ++i) loudness();  // lets the reverb fade
    EXPECT_LT(loudness(), 1e-4f);
}

TEST(SoundFonts, InTheGameFolderComeFirst) {
    const support::TemporaryFolder folder;
    const std::string game = folder / "Game", system = folder / "share";
    for (const char* file : {"/Organ.SF2", "/readme.txt", "/\x89\xB9.sf2"}) support::WriteText(game + file, "");
    for (const char* file : {"/a piano.sf3", "/default-GM.sf2", "/FluidR3_GM.sf2"})
        support::WriteText(system + "/soundfonts" + file, "");
    setenv("XDG_DATA_HOME", (folder / "none").c_str(), 1);
    setenv("XDG_DATA_DIRS", system.c_str(), 1);
    const std::vector<std::string> expected = {
        game + "/Organ.SF2", game + "/\x89\xB9.sf2",  // in CP932, as stored on disk
        system + "/soundfonts/default-GM.sf2", system + "/soundfonts/FluidR3_GM.sf2",
        system + "/soundfonts/a piano.sf3"};
    EXPECT_EQ(FindSoundFonts(game), expected);
    unsetenv("XDG_DATA_HOME");
    unsetenv("XDG_DATA_DIRS");
}

}  // namespace
}  // namespace platform
