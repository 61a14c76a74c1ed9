#include "game/presentation/image_files.h"

#include <algorithm>
#include <utility>

#include "library/core/background.h"
#include "library/files/streams.h"
#include "library/graphics/textures.h"
#include "library/movie/movie.h"
#include "platform/files.h"
#include "platform/media_decoder.h"

namespace varn {

constexpr int64_t MaxIdlePixels = 32 << 20, MaxPreloadPixels = 24 << 20;
constexpr size_t MaxConcurrentLoads = 8;  // files

TexturePtr ShareTexture(library::OwnedHandle texture) {
    const auto size = library::GetTextureSize(texture);
    return size ? std::make_shared<const Texture>(std::move(texture), *size) : nullptr;
}

bool IsMovie(std::string_view name, const Texture& image) {
    const auto movie = library::GetMovieState(image.handle);
    return IsMovieFileName(name) || (movie && movie->frames > 1);
}

// Estimates the memory cost in pixels. A movie also holds several decoded frames and its decoder threads.
int64_t ImageFiles::File::Pixels() const {
    constexpr int64_t decoded = 10, threads = 4 << 20;
    const int64_t pixels = int64_t{image->size.width} * image->size.height;
    return isMovie ? decoded * pixels + threads : pixels;
}

// Returns null if the file doesn't exist. The entry has no image if the file hasn't been loaded yet or has changed.
ImageFiles::File* ImageFiles::Find(const std::string& name, const std::string& path) {
    const auto entry = library::FindEntry(path);
    if (!entry) return nullptr;
    File& file = files[name];
    if (file.modified != entry->modified) file = {.modified = entry->modified};
    file.lastUse = ++uses;
    file.isMovie = IsMovieFileName(name);
    return &file;
}

TexturePtr ImageFiles::Load(const std::string& dataFolder, const std::string& name) {
    Preload(dataFolder);  // preload the next files while this one is loading
    const std::string path = DataPath(dataFolder, name);
    File* file = Find(name, path);
    if (!file) return nullptr;
    TexturePtr image = file->image;
    if (!image) {
        if (file->loading < 0) file->loading = library::LoadTexture(path).ValueOr(-1);
        image = file->image = ShareTexture(std::move(file->loading));
        EvictOldest();
    }
    if (!image || IsMovie(name, *image)) files.erase(name);
    return image;
}

void ImageFiles::EvictChanged(const IsChanged& isChanged) {
    std::erase_if(files, [&isChanged](const auto& file) { return isChanged(file.first); });
}

void ImageFiles::QueuePreload(const std::vector<std::string>& names) {
    if (std::ranges::any_of(names, IsMovieFileName)) platform::PreloadDecoders();
    preloadQueue.insert(preloadQueue.end(), names.begin(), names.end());
}

void ImageFiles::ClearPreloadQueue() {
    preloadQueue.clear();
    usesBefore = uses;
}

void ImageFiles::Preload(const std::string& dataFolder) {
    if (!IsPreloading()) return;
    const size_t finished = std::erase_if(loadingFiles, [this](const std::string& name) {
        const auto found = files.find(name);
        if (found == files.end() || found->second.loading < 0) return true;  // already loaded on demand, or evicted
        if (library::GetLoadState(found->second.loading) == library::LoadState::Loading) return false;
        found->second.image = ShareTexture(std::move(found->second.loading));
        if (!found->second.image) files.erase(found);
        return true;
    });
    if (finished) EvictOldest();
    const library::InBackground background;
    while (!preloadQueue.empty() && loadingFiles.size() < MaxConcurrentLoads && HasPreloadBudget()) {
        const std::string name = std::move(preloadQueue.front());
        preloadQueue.pop_front();
        const std::string path = DataPath(dataFolder, name);
        File* file = Find(name, path);
        if (!file || file->image || file->loading >= 0) continue;
        file->loading = library::LoadTexture(path).ValueOr(-1);
        loadingFiles.push_back(name);
    }
}

bool ImageFiles::HasPreloadBudget() const {
    int64_t pixels = 0;
    for (const auto& [name, file] : files)
        if (file.lastUse > usesBefore && file.IsIdle()) pixels += file.Pixels();
    return pixels < MaxPreloadPixels;
}

void ImageFiles::EvictOldest() {
    std::vector<std::pair<int64_t, const std::string*>> idle;
    for (const auto& [name, file] : files)
        if (file.IsIdle()) idle.emplace_back(-file.lastUse, &name);
    std::ranges::sort(idle);
    int64_t pixels = 0;
    for (const auto& [lastUse, name] : idle) {
        const auto file = files.find(*name);
        pixels += file->second.Pixels();
        if (pixels > MaxIdlePixels) files.erase(file);
    }
}

}  // namespace varn
