// A sound that is decoded while it plays, whatever its decoder reads. The mixer empties a PcmStream, and one thread
// keeps those of all sounds full. A stream that rests keeps what it has decoded, and goes on with it.
#pragma once
#include <chrono>
#include <deque>
#include <mutex>

#include "library/sound/decoders/decoder.h"
#include "library/sound/mixer.h"

namespace library {

class SoundStream {
public:
    explicit SoundStream(SoundReader reader) : reader(std::move(reader)) {}

    int Rate() const { return reader.rate; }
    int Channels() const { return reader.channels; }
    int64_t Frames() const { return reader.frames; }
    LoopArea Loop() const { return reader.loop; }

    // From the game's thread.
    static std::shared_ptr<PcmStream> Start(const std::shared_ptr<SoundStream>& stream, int64_t from,
                                            const PlayRange& range);
    void Rest();
    // Goes on where it rests, with the PcmStream that it has. False when it has none, or has decoded for another range.
    static bool GoOn(const std::shared_ptr<SoundStream>& stream, const PlayRange& range);
    int64_t Position();                     // frame that is heard next
    bool SetSpeed(double speed);            // false: whoever plays it has to do it
    bool SetRange(const PlayRange& range);  // false: it has decoded up to an end, the old or the new one

    // From the thread that refills.
    bool IsDecoding();
    bool Refill();  // false when nothing is left to do for now
    // Until the next refill: a twentieth of what is decoded ahead.
    static constexpr std::chrono::milliseconds ShortestPause{10}, LongestPause{50};
    std::chrono::milliseconds Pause();

private:
    std::mutex mutex;  // guards the decoder and what it fills
    SoundReader reader;
    std::shared_ptr<PcmStream> output;  // of the last start
    bool rests = true;
    PlayRange range;
    double speed = 1;  // at which the decoder plays
    bool keepsPitch = false;
    int64_t round = 0;  // frame of the output at which the decoder was sent to a place
    // What stands where in the output. The last one is being decoded.
    struct Stretch {
        int64_t at;    // frame of the output
        double frame;  // of the sound that stands there
        double speed;  // frames of the sound for one of the output
        double FrameAt(int64_t place) const { return frame + double(place - at) * speed; }
    };
    std::deque<Stretch> stretches;
    // A short loop, once it is reached: a seek for each round would take longer than the round lasts.
    std::vector<int16_t> held;

    int64_t Written() const { return int64_t(output->ring.Written()) / Channels(); }  // frames
    void Begin(int64_t frame);
    void Forget();  // what has been heard
    bool GoToLoop();
    void Repeat(std::span<int16_t> space);
};

void StopSoundStreamThread();  // it starts by itself

}  // namespace library
