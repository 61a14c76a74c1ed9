// Tests that loading sounds in the background gives the same results as loading them synchronously.
#include "library/core/background.h"

#include "library/sound/memory_sound.h"
#include "library/sound/sound.h"
#include "library/sound/sound_handles.h"
#include "tests/support/media.h"
#include "tests/support/support.h"

using namespace library;

TEST(SoundsInBackground, MatchSoundsLoadedSynchronously) {
    const support::TemporaryFolder folder;
    const std::string second = support::MakeWave(8000, 1, std::vector<int16_t>(8000, 1000));
    support::WriteText(folder / "a.wav", second);
    support::WriteText(folder / "a_loop.txt", "LOOPSTART=100\nLOOPEND=200\n");
    support::WriteText(folder / "broken.wav", second.substr(0, 20));
    StartSound();
    const auto load = [&] {
        std::vector<int> sounds;
        const auto add = [&](Result<int> sound) { sounds.push_back(std::move(sound).ValueOr(-1)); };
        for (const auto keep : {SoundOptions::Decoded, SoundOptions::Compressed, SoundOptions::OnDisk})
            add(LoadSound(folder / "a.wav", {.storage = keep, .persistent = true}));
        add(LoadSound(support::Bytes(second), {.voices = 3, .length = 2, .persistent = true}));
        const SoundPart parts[] = {{.path = folder / "a.wav"}, {.file = support::Bytes(second), .repeats = 2}};
        add(LoadSound(parts, {.persistent = true}));
        add(LoadSound(folder / "none.wav"));
        add(LoadSound(folder / "broken.wav"));
        return sounds;
    };
    const auto now = load();
    std::vector<int> later;
    int soft;
    {
        const InBackground here;
        later = load();
        soft = *LoadMemorySound(folder / "a.wav");
    }
    EXPECT_EQ(CountLoads(), int(later.size()) + 1);
    HoldSounds(true);  // the window may lose focus during the load
    HoldSounds(false);
    DeleteAllSounds();
    for (size_t i = 0; i < now.size(); ++i) {
        SCOPED_TRACE(i);
        const auto expected = GetSoundState(now[i]), state = GetSoundState(later[i]);
        ASSERT_EQ(state.has_value(), expected.has_value());
        if (!state) continue;
        EXPECT_EQ(state->length, expected->length);
        const Sound &a = *LookupHandle<Sound>(now[i]), &b = *LookupHandle<Sound>(later[i]);
        EXPECT_EQ(b.loop.start, a.loop.start);
        EXPECT_EQ(b.voices.size(), a.voices.size());
    }
    EXPECT_EQ(GetMemorySoundLength(soft), 8000);
    EXPECT_EQ(CountLoads(), 0);
    EndSound();
}
