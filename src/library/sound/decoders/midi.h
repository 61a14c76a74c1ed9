// MIDI songs: parses MIDI files and synthesises them with a General MIDI SoundFont.
#pragma once
#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "library/files/streams.h"
#include "platform/media_decoder.h"

namespace library {

struct MidiMessage {
    double seconds = 0;  // time from the start of the song, at its original tempo
    uint8_t status = 0, data1 = 0, data2 = 0;
};

// A MIDI file's tracks, merged into one list of messages in chronological order.
struct MidiSong {
    std::vector<MidiMessage> messages;  // channel messages only
    double seconds = 0;                 // end time of the longest track
};
std::optional<MidiSong> ReadMidiFile(std::span<const std::byte> file);  // returns nothing if it isn't a MIDI file

class SharedSynth;

// Renders a song. Positions are in frames at the song's original tempo. All songs share one synthesiser: reading from a
// song takes over the synthesiser and restores the state for that song's position. Nothing can be read until the
// SoundFont has loaded.
class SongDecoder final : public platform::SoundDecoder {
public:
    static constexpr float Headroom = 8;  // the samples are scaled down by this factor

    // Returns null if the stream is not a MIDI song. If `fonts` is empty, the system's SoundFonts are used.
    static std::unique_ptr<SongDecoder> Open(StreamSource& stream, const std::vector<std::string>& fonts);
    SongDecoder(MidiSong&& song, std::shared_ptr<SharedSynth> synth);

    // These two are thread-safe.
    void SetKey(int semitones) { key = std::clamp(semitones, -127, 127); }
    bool IsMute() const;  // returns true if no SoundFont could be loaded

    size_t Read(std::span<int16_t> samples) override;
    void Seek(int64_t frame) override;
    bool SetSpeed(double speed) override;
    bool IsReady() override;

private:
    static constexpr size_t BlockFrames = 64;  // messages take effect at the start of a block

    bool MakeBlock();
    void RestoreState();
    void ChangeKey();
    void Send(const MidiMessage& message);

    const MidiSong song;
    const std::shared_ptr<SharedSynth> synth;
    std::atomic<int> key = 0;  // requested transposition, in semitones

    double speed = 1;
    double seconds = 0;                                // current position in the song
    size_t next = 0;                                   // index of the next message
    bool needsRestore = true;                          // the synthesiser's state must be restored
    int appliedKey = 0;                                // transposition currently applied
    std::array<std::array<uint8_t, 128>, 16> notes{};  // velocity by channel and note; 0 means off
    std::array<int16_t, BlockFrames * 2> block{};
    size_t blockAt = BlockFrames * 2;
};

void EndSharedSynth();  // the synthesiser is created automatically when a song is loaded

}  // namespace library
