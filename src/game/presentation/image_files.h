// A cache of the game's image files, with one copy of each shared by the map, characters, text and pictures. Unused
// images stay cached for a while, so that showing them again doesn't read the file. Images that will be needed soon can
// be preloaded on worker threads while the game continues. File names are relative to the data folder.
#pragma once
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "game/data/paths.h"
#include "library/core/geometry.h"
#include "library/core/owned_handle.h"

namespace varn {

// A texture that is kept alive by shared references. Use DrawPart to draw part of it.
struct Texture {
    library::OwnedHandle handle;
    library::Size size;
};
using TexturePtr = std::shared_ptr<const Texture>;
TexturePtr ShareTexture(library::OwnedHandle texture);      // waits for it to load; returns null if it is invalid
bool IsMovie(std::string_view name, const Texture& image);  // checks the name, and whether it has multiple frames

class ImageFiles {
public:
    // Returns the file's current image, or null if it can't be loaded. Movies aren't shared: each caller gets its own,
    // positioned at the start.
    TexturePtr Load(const std::string& dataFolder, const std::string& name);
    void EvictChanged(const IsChanged& isChanged);  // needed because modification times are only accurate to a second

    // Adds files to the end of the preload queue. They are loaded as far as the memory budget allows.
    void QueuePreload(const std::vector<std::string>& names);
    void ClearPreloadQueue();
    void Preload(const std::string& dataFolder);  // advances preloading; call once per frame
    bool IsPreloading() const { return !preloadQueue.empty() || !loadingFiles.empty(); }

private:
    struct File {
        TexturePtr image;
        library::OwnedHandle loading;  // being loaded on a worker thread
        int64_t modified = 0;          // seconds since 1970
        int64_t lastUse = 0;           // value of `uses` when last used
        bool isMovie = false;

        bool IsIdle() const { return image && image.use_count() == 1; }
        int64_t Pixels() const;
    };
    std::map<std::string, File, std::less<>> files;  // by name
    std::deque<std::string> preloadQueue;
    std::vector<std::string> loadingFiles;  // the queued files that are now loading
    int64_t uses = 0;
    int64_t usesBefore = 0;  // value of `uses` when the preload queue was last cleared

    File* Find(const std::string& name, const std::string& path);
    bool HasPreloadBudget() const;
    void EvictOldest();
};

}  // namespace varn
