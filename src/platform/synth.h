// Synthesises stereo audio from MIDI messages using a General MIDI SoundFont. Full scale is 1, and loud music can
// exceed it.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

class Synth {
public:
    // Uses the first readable SoundFont, or returns null if there is none. A large one takes seconds to load.
    static std::unique_ptr<Synth> Open(int rate, std::span<const std::string> fonts);
    virtual ~Synth() = default;

    virtual void Send(uint8_t status, uint8_t data1, uint8_t data2) = 0;
    virtual void Reset() = 0;  // resets every channel to its initial state; notes fade out
    virtual void Render(std::span<float> stereo) = 0;
};

// Returns the SoundFonts in `folder`, followed by the system's. Within each folder, the user's default comes first.
std::vector<std::string> FindSoundFonts(std::string_view folder = {});

}  // namespace platform
