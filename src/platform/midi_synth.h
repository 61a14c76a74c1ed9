// Plays MIDI files through a General MIDI sound font, one at a time, over and over. The synthesizer is loaded on a
// thread of its own when the first file plays; without it, or without a sound font, nothing is heard, and IsSilent
// tells.
#pragma once
#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace platform {

class MidiSynth {
public:
    // Where sound fonts lie, the best one first.
    using Fonts = std::vector<std::string>;
    static Fonts SystemFonts();
    explicit MidiSynth(Fonts fonts = SystemFonts());
    ~MidiSynth();

    // Files are known by a number of the caller's choice. The bytes are copied; false when they are no MIDI file.
    bool Add(int item, std::span<const std::byte> file);
    void Remove(int item);  // one that plays goes on
    void Clear();

    void Play(int item, int startMs, int key);  // key: semitones up
    void Stop();
    void Pause();
    void Resume();
    void SetVolume(int volume);  // -127 silent to 0 full, in steps as even to the ear as those of MIDI's own volumes
    void SetTempo(float tempo);  // 1 as written

    bool IsSilent() const;         // for want of a sound font; known a moment after the first start
    int PositionMs() const;        // of what plays, at its written tempo; 0 when nothing does
    int LengthMs(int item) const;  // 0 when there is no such item

private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace platform
