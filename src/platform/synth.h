// Makes the sound of MIDI messages by a General MIDI sound font, in stereo. Full scale is 1, and loud songs go beyond
// it.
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
    // With the first of the sound fonts that can be read; null without any. A large one takes seconds.
    static std::unique_ptr<Synth> Open(int rate, std::span<const std::string> fonts);
    virtual ~Synth() = default;

    virtual void Send(uint8_t status, uint8_t a, uint8_t b) = 0;
    virtual void Reset() = 0;  // every channel as at the start; notes die away
    virtual void Render(std::span<float> stereo) = 0;
};

// The sound fonts that lie in a folder, then those of the system: first the one that the user chose for all programs.
std::vector<std::string> FindSoundFonts(std::string_view folder = {});

}  // namespace platform
