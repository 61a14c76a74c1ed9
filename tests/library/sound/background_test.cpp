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
    const std::string oneSecond = support::MakeWave(8000, 1, std::vector<int16_t>(8000, 1000));
    support::WriteText(folder / "a.wav", oneSecond);
    support::WriteText(folder / "a_loop.txt", "LOOPSTART=100\nLOOPEND=200\n");
    support::WriteText(folder / "broken.wav", oneSecond.substr(0, 20));
    StartSound();
    const auto load = [&] {
        std::vector<int> sounds;
        const auto add = [&](Result<int> sound) { sounds.push_back(std::move(sound).ValueOr(-1)); };
        for (const auto storage : {SoundOptions::Decoded, SoundOptions::Compressed, SoundOptions::OnDisk})
            add(LoadSound(folder / "a.wav", {.storage = storage, .persistent = true}));
        add(LoadSound(support::Bytes(oneSecond), {.voices = 3, .length = 2, .persistent = true}));
        const SoundPart parts[] = {{.path = folder / "a.wav"}, {.file = support::Bytes(oneSecond), .repeats = 2}};
        add(LoadSound(parts, {.persistent = true}));
        add(LoadSound(folder / "none.wav"));
        add(LoadSound(folder / "broken.wav"));
        return sounds;
    };
    const auto synchronous = load();
    std::vector<int> background;
    int memorySound;
    {
        const InBackground here;
        background = load();
        memorySound = *LoadMemorySound(folder / "a.wav");
    }
    EXPECT_EQ(CountLoads(), int(background.size()) + 1);
    HoldSounds(true);  // the window may lose focus during the load
    HoldSounds(false);
    DeleteAllSounds();
    for (size_t i = 0; i < synchronous.size(); ++i) {
        SCOPED_TRACE(i);
        const auto expected = GetSoundState(synchronous[i]), state = GetSoundState(background[i]);
        ASSERT_EQ(state.has_value(), expected.has_value());
        if (!state) continue;
        EXPECT_EQ(state->length, expected->length);
        const Sound &a = *LookupHandle<Sound>(synchronous[i]), &b = *LookupHandle<Sound>(background[i]);
        EXPECT_EQ(b.loop.start, a.loop.start);
        EXPECT_EQ(b.voices.size(), a.voices.size());
    }
    EXPECT_EQ(GetMemorySoundLength(memorySound), 8000);
    EXPECT_EQ(CountLoads(), 0);
    EndSound();
}
