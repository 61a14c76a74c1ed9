// The sound effects that are playing or delayed. Any number can play at once, but only the last three instances of the
// same untagged effect: otherwise a loop that plays it repeatedly would make it louder and louder.
#pragma once
#include <compare>
#include <string>
#include <vector>

#include "library/core/owned_handle.h"

namespace varn {

// Identifies a sound.
struct SoundKey {
    int entry;  // system database entry; -1 if the sound is identified only by its file
    std::string file;
    int loopStartOrKey;  // loop start in ms, or the key shift of a MIDI file
    auto operator<=>(const SoundKey&) const = default;
};

class SoundEffects {
public:
    struct Effect {
        library::OwnedHandle handle;  // a separate handle per instance, for its own volume and lifetime
        SoundKey key;
        int delay = 0;  // frames until it starts
        int tag = -1;   // positive if a script has tagged it
        bool started = false;
    };
    struct Stop {
        int delay;  // frames until the effects are stopped
        int tag;    // tag of the effects to stop; -1 means all
    };
    void Add(Effect effect) { effects.push_back(std::move(effect)); }
    void Add(Stop stop) { stops.push_back(stop); }
    void StopNow(int tag);  // also cancels delayed effects and delayed stops with this tag

    void Update(int frameStep);  // advances by one frame
    int Count(int tag) const;    // counts playing and delayed effects; -1 counts all tags

private:
    std::vector<Effect> effects;  // started effects are in the order in which they started
    std::vector<Stop> stops;
};

}  // namespace varn
