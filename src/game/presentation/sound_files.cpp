#include "game/presentation/sound_files.h"

#include "game/state/game.h"
#include "library/core/background.h"
#include "library/files/streams.h"
#include "library/sound/sound.h"

namespace varn {

// The preload budget, and the size assumed for a sound that is still loading, both in bytes.
constexpr int64_t MostAhead = 32 << 20, WhileLoading = MostAhead / 4;

static library::OwnedHandle LoadSound(const StartValues& start, const SoundFile& file) {
    return library::LoadSound(DataPath(start.dataFolder, file.name),
                              {.keep = file.isEffect ? library::SoundLoad::Decoded : library::SoundLoad::Compressed,
                               .readsLoop = !file.isEffect,
                               .readsLoopText = false,
                               .soundFonts = start.soundFonts})
        .Or(-1);
}

library::OwnedHandle SoundFiles::Load(const StartValues& start, const SoundFile& file) {
    auto found = ahead.extract(file);
    if (!found) return LoadSound(start, file);
    if (!file.isEffect) Expect(file);  // music is unloaded when the next piece starts, but may be played again
    return std::move(found.mapped().handle);
}

void SoundFiles::Forget(const IsChanged& isChanged) {
    std::erase_if(ahead, [&isChanged](const auto& sound) { return isChanged(sound.first.name); });
}

void SoundFiles::ExpectNothing() {
    expected.clear();
    for (auto& [file, sound] : ahead) sound.isExpected = false;
}

void SoundFiles::LoadAhead(const StartValues& start) {
    const library::InBackground others;
    for (; !expected.empty(); expected.pop_front()) {
        const SoundFile& file = expected.front();
        if (const auto known = ahead.find(file); known != ahead.end()) {
            known->second.isExpected = true;
        } else if (const auto entry = library::FindEntry(DataPath(start.dataFolder, file.name))) {
            if (!HasRoom()) return;
            ahead[file] = {LoadSound(start, file), entry->size};
        }
    }
}

int64_t SoundFiles::CountBytes() const {
    int64_t bytes = 0;
    for (const auto& [file, sound] : ahead) {
        if (library::GetLoadState(sound.handle) == library::LoadState::Loading) {
            bytes += WhileLoading;
        } else {
            const auto decoded = file.isEffect ? library::GetSoundState(sound.handle) : std::nullopt;
            bytes += decoded ? decoded->length * decoded->channels * 2 : sound.fileSize;
        }
    }
    return bytes;
}

bool SoundFiles::HasRoom() {
    if (CountBytes() < MostAhead) return true;
    std::erase_if(ahead, [](const auto& sound) { return !sound.second.isExpected; });
    return CountBytes() < MostAhead;
}

}  // namespace varn
