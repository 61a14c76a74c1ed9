// A sound that is decoded while it plays. Each start fills a new PcmStream, which the mixer empties; one thread keeps
// those of all sounds full.
#pragma once
#include <deque>
#include <mutex>

#include "sound/decoders/decoder.h"
#include "sound/mixer.h"

namespace library {

class SoundStream {
public:
    // Null when it can't be decoded. The first is read from its source while it plays, the second held as it is.
    static std::shared_ptr<SoundStream> Open(std::unique_ptr<StreamSource> source, bool movie);
    static std::shared_ptr<SoundStream> Open(std::vector<std::byte> file);

    int Rate() const { return reader.rate; }
    int Channels() const { return reader.channels; }
    int64_t Frames() const { return reader.frames; }
    LoopArea Loop() const { return reader.loop; }

    // From the game's thread.
    static std::shared_ptr<PcmStream> Start(const std::shared_ptr<SoundStream>& stream, int64_t from,
                                            const PlayRange& range);
    void Stop();
    int64_t Position();  // frame that is heard next

    // From the thread that refills.
    bool IsDecoding();
    bool Refill();  // false when nothing is left to do for now

private:
    std::vector<std::byte> file;
    std::unique_ptr<StreamSource> source;
    double secondsAhead = 1;  // decoded before they are heard

    std::mutex mutex;  // guards the decoder and what it fills
    SoundReader reader;
    std::shared_ptr<PcmStream> output;  // null while it doesn't play
    PlayRange range;
    int64_t next = 0;  // frame to decode
    // A short loop, once it is reached: a seek for each round would take longer than the round lasts.
    std::vector<int16_t> held;
    struct Jump {
        int64_t at;     // frame of the output
        int64_t frame;  // of the sound that stands there
    };
    std::deque<Jump> jumps;

    bool GoToLoop();
    void Repeat(std::span<int16_t> space);
};

void StopSoundStreamThread();  // it starts by itself

}  // namespace library
