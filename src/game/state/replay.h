// Recordings of the eight virtual buttons, from which a game plays again by itself: the same random seed and the same
// buttons give the same frames. The running game always records.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "game/data/serialization.h"

namespace varn {

struct Replay {
    struct Entry {
        uint8_t code = 0;  // 1 to 249: frames for which the buttons hold; 250 the first seed; 251 a seed to compare
        int value = 0;     // buttons or seed
    };
    std::vector<Entry> entries;
    uint8_t pendingBits = 0;  // buttons that are being counted
    int pendingRun = 0;       // frames so far
    int playIndex = 0;
    int playFrame = 0;           // frames that were played
    bool playing = false;        // this recording replaces the devices
    bool stopRequested = false;  // it has ended, or the player ended it: the game goes back to the title

    Replay() = default;
    explicit Replay(int seed) : entries{{FirstSeed, seed}} {}

    void Record(uint8_t bits);  // one frame

    struct Played {
        uint8_t bits = 0;
        std::string report;  // what the player must be told
    };
    Played Step(int randomState);  // one frame

    int Seed() const { return entries.empty() ? 0 : entries[0].value; }

    static constexpr uint8_t LongestRun = 240, FirstRunless = 250, FirstSeed = 250, CheckedSeed = 251;
};

// The section in a save: a flag byte, and behind a 1 the entries.
void Fields(SaveReader& a, Replay& replay);

}  // namespace varn
