// MIDI songs: their files, and their sound through a General MIDI sound font.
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
    double seconds = 0;  // since the beginning, at the tempo that the file gives
    uint8_t status = 0, a = 0, b = 0;
};

// A file as one list of messages in the order of time.
struct MidiSong {
    std::vector<MidiMessage> messages;  // those to channels
    double seconds = 0;                 // where the last track ends
};
std::optional<MidiSong> ReadMidiFile(std::span<const std::byte> file);  // empty when it is none

class SharedSynth;

// Frames are those of the song at its written tempo. All songs share one synthesizer: who reads takes it from the
// others and brings it to its own place. Until the sound font is loaded there is nothing to read.
class SongDecoder final : public platform::SoundDecoder {
public:
    static constexpr float Loudest = 8;  // times full scale, which its samples can say

    // Null when the stream holds no song. Without fonts: those of the system.
    static std::unique_ptr<SongDecoder> Open(StreamSource& stream, const std::vector<std::string>& fonts);
    SongDecoder(MidiSong&& song, std::shared_ptr<SharedSynth> synth);

    // From any thread.
    void SetKey(int semitones) { key = std::clamp(semitones, -127, 127); }
    bool IsMute() const;  // for want of a sound font

    size_t Read(std::span<int16_t> samples) override;
    void Seek(int64_t frame) override;
    bool SetSpeed(double speed) override;
    bool IsReady() override;

private:
    static constexpr size_t BlockFrames = 64;  // messages take effect at the start of a block

    bool MakeBlock();
    void FindIn();
    void ChangeKey();
    void Send(const MidiMessage& message);

    const MidiSong song;
    const std::shared_ptr<SharedSynth> synth;
    std::atomic<int> key = 0;  // semitones up, as asked for

    double speed = 1;
    double seconds = 0;                                // place in the song
    size_t next = 0;                                   // message
    bool lost = true;                                  // the synthesizer is elsewhere
    int sounds = 0;                                    // the key in which the notes sound
    std::array<std::array<uint8_t, 128>, 16> notes{};  // how loud they were struck; 0: they don't sound
    std::array<int16_t, BlockFrames * 2> block{};
    size_t blockAt = BlockFrames * 2;
};

void EndSharedSynth();  // it begins by itself, with the first song

}  // namespace library
