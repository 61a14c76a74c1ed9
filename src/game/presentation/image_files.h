// The game's image files in memory, each once, whoever shows it: the map, people, texts, pictures. Those that nobody
// shows stay for a while, so that showing them again reads no file. Those that will be needed soon can be read ahead,
// on other threads while the game goes on. Names lead on from the data folder.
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

// An image on the graphics device. It lives as long as someone holds it. Its parts are drawn with DrawPart.
struct Texture {
    library::OwnedHandle handle;
    library::Size size;
};
using TexturePtr = std::shared_ptr<const Texture>;
TexturePtr ShareTexture(library::OwnedHandle texture);      // waits until it is there; null for none
bool IsMovie(std::string_view name, const Texture& image);  // by its name, or since it has many pictures

class ImageFiles {
public:
    // The image as the file has it now; null when there is none. Of a movie everyone gets one of his own, at its start.
    TexturePtr Load(const std::string& dataFolder, const std::string& name);
    void Forget(const IsChanged& isChanged);  // files tell only in which second they have changed

    // Files that will be needed, after those that are expected already. They are read as far as there is room.
    void Expect(const std::vector<std::string>& names);
    void ExpectNothing();
    void ReadAhead(const std::string& dataFolder);  // the next ones; for every frame
    bool IsReadingAhead() const { return !expected.empty() || !begun.empty(); }

private:
    struct File {
        TexturePtr image;
        library::OwnedHandle loading;  // read by another thread
        int64_t modified = 0;          // seconds since 1970
        int64_t lastUse = 0;           // counts
        bool isMovie = false;

        bool IsIdle() const { return image && image.use_count() == 1; }
        int64_t Pixels() const;
    };
    std::map<std::string, File, std::less<>> files;  // by name
    std::deque<std::string> expected;
    std::vector<std::string> begun;  // of those expected: being read
    int64_t uses = 0;
    int64_t usesBefore = 0;  // anything was expected

    File* Find(const std::string& name, const std::string& path);
    bool HasRoomAhead() const;
    void DropOldest();
};

}  // namespace varn
