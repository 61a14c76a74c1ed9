#include "game/presentation/sound_files.h"

#include "game/state/game.h"
#include "library/core/background.h"
#include "library/files/streams.h"
#include "library/sound/sound.h"

namespace varn {

// The preload budget, and the size assumed for a sound that is still loading, both in bytes.
constexpr int64_t MaxPreloadBytes = 32 << 20, LoadingSoundBytes = MaxPreloadBytes / 4;

static library::OwnedHandle LoadSound(const StartValues& start, const SoundFile& file) {
    return library::LoadSound(
               DataPath(start.dataFolder, file.name),
               {.storage = file.isEffect ? library::SoundOptions::Decoded : library::SoundOptions::Compressed,
                .readsLoop = !file.isEffect,
                .readsLoopText = false,
                .soundFonts = start.soundFonts})
        .ValueOr(-1);
}

library::OwnedHandle SoundFiles::Load(const StartValues& start, const SoundFile& file) {
    auto found = preloaded.extract(file);
    if (!found) return LoadSound(start, file);
    if (!file.isEffect) QueuePreload(file);  // music is unloaded when the next piece starts, but may be played again
    return std::move(found.mapped().handle);
}

void SoundFiles::EvictChanged(const IsChanged& isChanged) {
    std::erase_if(preloaded, [&isChanged](const auto& sound) { return isChanged(sound.first.name); });
}

void SoundFiles::ClearPreloadQueue() {
    preloadQueue.clear();
    for (auto& [file, sound] : preloaded) sound.isNeeded = false;
}

void SoundFiles::Preload(const StartValues& start) {
    const library::InBackground background;
    for (; !preloadQueue.empty(); preloadQueue.pop_front()) {
        const SoundFile& file = preloadQueue.front();
        if (const auto known = preloaded.find(file); known != preloaded.end()) {
            known->second.isNeeded = true;
        } else if (const auto entry = library::FindEntry(DataPath(start.dataFolder, file.name))) {
            if (!HasPreloadBudget()) return;
            preloaded[file] = {LoadSound(start, file), entry->size};
        }
    }
}

int64_t SoundFiles::CountBytes() const {
    int64_t bytes = 0;
    for (const auto& [file, sound] : preloaded) {
        if (library::GetLoadState(sound.handle) == library::LoadState::Loading) {
            bytes += LoadingSoundBytes;
        } else {
            const auto decoded = file.isEffect ? library::GetSoundState(sound.handle) : std::nullopt;
            bytes += decoded ? decoded->length * decoded->channels * 2 : sound.fileSize;
        }
    }
    return bytes;
}

bool SoundFiles::HasPreloadBudget() {
    if (CountBytes() < MaxPreloadBytes) return true;
    std::erase_if(preloaded, [](const auto& sound) { return !sound.second.isNeeded; });
    return CountBytes() < MaxPreloadBytes;
}

}  // namespace varn
