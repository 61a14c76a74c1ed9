// Loads sound files as playable handles. Files that will be needed soon are preloaded on worker threads while the game
// continues. File names are relative to the data folder.
#pragma once
#include <compare>
#include <cstdint>
#include <deque>
#include <map>
#include <string>
#include <utility>

#include "game/data/paths.h"
#include "library/core/owned_handle.h"

namespace varn {

struct StartValues;

struct SoundFile {
    std::string name;
    bool isEffect = false;  // effects are decoded on loading; others stay compressed and use the file's loop points
    auto operator<=>(const SoundFile&) const = default;
};

class SoundFiles {
public:
    // Returns a new handle, which is invalid if the file can't be loaded as a sound.
    library::OwnedHandle Load(const StartValues& start, const SoundFile& file);
    void EvictChanged(const IsChanged& isChanged);

    // Adds a file to the end of the preload queue. Files are loaded as far as the memory budget allows.
    void QueuePreload(SoundFile file) { preloadQueue.push_back(std::move(file)); }
    void ClearPreloadQueue();
    void Preload(const StartValues& start);  // advances preloading; call once per frame

private:
    struct Preloaded {
        library::OwnedHandle handle;
        int64_t fileSize = 0;  // bytes
        // Queued since the queue was last cleared. The other sounds are evicted when the budget runs out.
        bool isNeeded = true;
    };
    std::map<SoundFile, Preloaded> preloaded;
    std::deque<SoundFile> preloadQueue;

    int64_t CountBytes() const;
    bool HasPreloadBudget();
};

}  // namespace varn
