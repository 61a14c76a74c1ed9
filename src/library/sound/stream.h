// Streamed sounds, which are decoded during playback by any decoder. The mixer drains each PcmStream, and a single
// thread refills all of them. A paused stream keeps its buffered samples and resumes with them.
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

    // Called on the game thread.
    static std::shared_ptr<PcmStream> Start(const std::shared_ptr<SoundStream>& stream, int64_t from,
                                            const PlayRange& range);
    // Starts at the current position, so that the result can replace the PcmStream that is playing.
    static std::shared_ptr<PcmStream> Continue(const std::shared_ptr<SoundStream>& stream, const PlayRange& range);
    void Pause();
    // Resumes with the existing PcmStream. Returns false if there is none, or if it was decoded for a different range.
    static bool Resume(const std::shared_ptr<SoundStream>& stream, const PlayRange& range);
    int64_t Position();           // returns the next frame to be played
    bool SetSpeed(double speed);  // returns false if the decoder can't change speed, so the mixer must resample
    bool SetRange(const PlayRange& range);  // returns false if decoding has reached the old or the new end

    // Called on the refill thread.
    bool IsDecoding();
    bool Refill();  // returns false if there is nothing more to do for now
    // Time until the next refill: a twentieth of the buffer's duration, within these limits.
    static constexpr std::chrono::milliseconds ShortestPause{10}, LongestPause{50};
    std::chrono::milliseconds RefillInterval();

private:
    std::mutex mutex;  // guards the decoder and its output
    SoundReader reader;
    std::shared_ptr<PcmStream> output;  // from the most recent Start
    bool paused = true;
    PlayRange range;
    double speed = 1;  // the decoder's playback speed
    bool keepsPitch = false;
    int64_t lastSeekAt = 0;  // output frame of the decoder's last seek
    // Maps a range of output frames to frames of the sound. The last segment is the one being decoded.
    struct Segment {
        int64_t at;    // first output frame
        double frame;  // the corresponding frame of the sound
        double speed;  // source frames per output frame
        double FrameAt(int64_t position) const { return frame + double(position - at) * speed; }
    };
    std::deque<Segment> segments;
    // Caches a short loop once it is reached, because seeking on every pass would take longer than playing the loop.
    std::vector<int16_t> loopCache;

    int64_t Consumed() const { return int64_t(output->ring.Consumed()) / Channels(); }  // frames
    int64_t Written() const { return int64_t(output->ring.Written()) / Channels(); }    // frames
    void BeginSegment(int64_t frame);
    int64_t FrameAt(int64_t consumed);  // returns the frame of the sound at the output frame `consumed`
    void DropPlayed(int64_t consumed);  // drops the segments that have already been played
    bool Decode();
    bool GoToLoop();
    void FillFromLoopCache(std::span<int16_t> space);
};

void StopSoundStreamThread();  // the thread starts automatically when needed

}  // namespace library
