// The sound effects that play or wait for their moment. Any number play at once, but of one without a tag only the last
// three: a loop that plays it again and again would make it louder and louder.
#pragma once
#include <compare>
#include <string>
#include <vector>

#include "library/core/owned_handle.h"

namespace varn {

// Which sound it is.
struct SoundKey {
    int entry;  // of the system database; -1: known by its file alone
    std::string file;
    int loopStart;  // ms
    auto operator<=>(const SoundKey&) const = default;
};

class SoundEffects {
public:
    struct Effect {
        library::OwnedHandle handle;  // its own, for its volume and its end
        SoundKey key;
        int delay = 0;  // frames until it begins
        int tag = -1;   // above 0: named by a script
        bool begun = false;
    };
    struct Stop {
        int delay;  // frames until then
        int tag;    // of the effects that end; -1: all
    };
    void Add(Effect effect) { effects.push_back(std::move(effect)); }
    void Add(Stop stop) { stops.push_back(stop); }
    void StopNow(int tag);  // what waits ends, too, be it an effect or a stop

    void Update(int frameStep);  // one frame
    int Count(int tag) const;    // that play or wait; -1: all

private:
    std::vector<Effect> effects;  // those that have begun in the order of their start
    std::vector<Stop> stops;
};

}  // namespace varn
