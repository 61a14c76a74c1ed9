// A MIDI file as one list of messages in the order of time.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace platform {

struct MidiMessage {
    double seconds = 0;  // since the beginning, at the tempo that the file gives
    uint8_t status = 0, a = 0, b = 0;
};

struct MidiSong {
    std::vector<MidiMessage> messages;  // those to channels
    double seconds = 0;                 // where the last track ends
};

std::optional<MidiSong> ReadMidiFile(std::span<const std::byte> file);  // empty when it is none

}  // namespace platform
