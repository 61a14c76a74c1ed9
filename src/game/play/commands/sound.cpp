// Commands for music, ambient sound and sound effects.
#include "game/presentation/sound.h"
#include "game/play/scripts/command_run.h"

namespace varn {
namespace {

constexpr bool IsKind(int kind) { return kind >= SoundManager::Music && kind <= SoundManager::Effect; }

}  // namespace

static void Sound(CommandRun& run) {
    const auto [kind, entry, frames, start, volume, tempo, third, tag] = run.Ints<8>();
    const std::string file = run.Text(0);
    Game& game = run.game;
    if (!IsKind(kind)) return;
    std::optional<int> play = entry;
    if (!file.empty() || entry < -1)
        play = game.sound->PlayFile(game, {.kind = kind,
                                           .text = file,
                                           .frames = frames,
                                           .volume = volume,
                                           .tempo = tempo,
                                           .loopStartOrKey = third,
                                           .startMs = start});
    if (play) game.sound->PlayListed(game, kind, *play, frames, start, tag);
}

static void StopSound(CommandRun& run) {
    constexpr int allKinds = 3;
    const auto [kind, frames, tag] = run.Ints<3>();
    for (int each = SoundManager::Music; each <= SoundManager::Effect; ++each)
        if (kind == each || (kind == allKinds && (tag < 0 || each == SoundManager::Effect)))
            run.game.sound->PlayListed(run.game, each, -1, frames, 0, tag);
}

static void SoundData(CommandRun& run) {
    enum What { Load, Release, ReleaseIdle };
    const auto [what, kind, entry] = run.Ints<3>();
    if (what == ReleaseIdle)
        run.game.sound->UnloadIdleSounds();
    else if (IsKind(kind) && what == Load)
        run.game.sound->LoadListedSound(run.game, kind, entry);
    else if (IsKind(kind) && what == Release)
        run.game.sound->ReleaseSound(run.game, kind, entry);
}

static void ChangeMusic(CommandRun& run) {
    const auto [kind, volume, tempo, frames] = run.Ints<4>();
    const auto given = [](int value) { return value == Keep ? std::nullopt : std::optional(value); };
    if (kind == SoundManager::Music || kind == SoundManager::Ambience)
        run.game.sound->Change(run.game, kind, given(volume), given(tempo), frames);
}

constinit const CommandInfo SoundRows[] = {
    {Code::Sound, "Sound", "n kind, v entry=-2, v frames=0, v start=0, v volume=100, v tempo=100, v third=0, v tag=-1",
     "P file", '-', Sound},
    {Code::StopSound, "StopSound", "n kind=3, v frames=0, v tag=-1", "", '-', StopSound},
    {Code::SoundData, "SoundData", "n what, n kind, v entry", "", '-', SoundData},
    {Code::ChangeMusic, "ChangeMusic", "n kind, v volume=K, v tempo=K, v frames=0", "", '-', ChangeMusic},
};
constinit const std::span<const CommandInfo> SoundCommands = SoundRows;

}  // namespace varn
