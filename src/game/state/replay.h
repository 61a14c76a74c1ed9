// Replays: recordings of the eight virtual buttons, from which a game can be played back. The same random seed and the
// same buttons produce the same frames. A running game is always being recorded.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "game/data/serialization.h"

namespace varn {

struct Replay {
    struct Entry {
        uint8_t code = 0;  // 1 to 249: frames the buttons are held for; 250: the initial seed; 251: a seed to verify
        int value = 0;     // buttons or seed
    };
    std::vector<Entry> entries;
    uint8_t pendingBits = 0;  // buttons of the run being recorded
    int pendingRun = 0;       // length of that run so far, in frames
    int playIndex = 0;
    int playFrame = 0;           // number of frames played back
    bool playing = false;        // the replay is used instead of the input devices
    bool stopRequested = false;  // the replay has ended or was cancelled; return to the title screen

    Replay() = default;
    explicit Replay(int seed) : entries{{InitialSeedCode, seed}} {}

    void Record(uint8_t bits);  // records one frame

    struct PlayedFrame {
        uint8_t bits = 0;
        std::string report;  // message to show to the player, if any
    };
    PlayedFrame Step(int randomState);  // plays back one frame

    int Seed() const { return entries.empty() ? 0 : entries[0].value; }

    static constexpr uint8_t MaxRunLength = 240, FirstSeedCode = 250, InitialSeedCode = 250, VerifiedSeedCode = 251;
};

// Reads the replay section of a save: a flag byte, followed by the entries if it is 1.
void Fields(SaveReader& a, Replay& replay);

}  // namespace varn
