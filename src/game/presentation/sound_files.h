// Sound files as handles that can play. Those that will be needed soon are loaded ahead, by other threads while the
// game goes on. Names lead on from the data folder.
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
    bool isEffect = false;  // decoded at once. Else it stays compressed, and has the loop that the file tells
    auto operator<=>(const SoundFile&) const = default;
};

class SoundFiles {
public:
    library::OwnedHandle Load(const StartValues& start, const SoundFile& file);  // a new one; stale: it is no sound
    void Forget(const IsChanged& isChanged);

    // Files that will be needed, after those that are expected already. They are loaded as far as there is room.
    void Expect(SoundFile file) { expected.push_back(std::move(file)); }
    void ExpectNothing();
    void LoadAhead(const StartValues& start);  // the next ones; for every frame

private:
    struct Ahead {
        library::OwnedHandle handle;
        int64_t fileSize = 0;  // bytes
        bool isExpected = true;
    };
    std::map<SoundFile, Ahead> ahead;
    std::deque<SoundFile> expected;

    int64_t CountBytes() const;
    bool HasRoom();
};

}  // namespace varn
