// Mixes all playing voices. The game thread starts and controls voices, and the audio thread advances them. Neither
// thread waits for the other, and the audio thread never allocates. The audio thread may access a voice from the time
// the voice is started until the mixer sets its `ended` flag, and until any voice that replaces it has taken over.
#pragma once
#include <atomic>
#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "platform/audio_output.h"
#include "platform/sample_ring.h"

namespace library {

// Decoded sound: interleaved 16-bit samples in one or two channels.
struct Pcm {
    int rate = 0;  // frames per second
    int channels = 0;
    std::vector<int16_t> samples;
    int64_t Frames() const { return int64_t(samples.size()) / channels; }
};

// A buffer for sound that is decoded during playback, in the same sample format as Pcm.
struct PcmStream {
    explicit PcmStream(size_t samples) : ring(samples) {}
    platform::SampleRing<int16_t> ring;
    std::atomic<uint64_t> end = std::numeric_limits<uint64_t>::max();  // total number of samples, once known
    // If this stream continues another one, the number of samples to take from that one before this one.
    std::optional<uint64_t> spliceAt;
};

// The part of a sound to play, in frames. At `end`, playback jumps to `start` if `loops` is set and stops otherwise.
struct PlayRange {
    int64_t start = 0, end = 0;
    bool loops = false;
    bool operator==(const PlayRange&) const = default;
};

struct Voice {
    // Set before starting the voice. Exactly one of `pcm` and `stream` must be set.
    std::shared_ptr<const Pcm> pcm;
    std::shared_ptr<PcmStream> stream;
    int channels = 2;
    PlayRange range;  // applies to `pcm` only
    // A playing voice of the same sound. If set, the new voice replaces it and continues without a gap. It jumps to the
    // loop start if its own `position` is past the end of the loop.
    Voice* replaced = nullptr;

    // May be set at any time.
    std::atomic<float> left = 1, right = 1;  // gain of each channel
    std::atomic<double> speed = 1;           // source frames per output frame
    std::atomic<bool> paused = false;        // fades out within milliseconds, then pauses
    std::atomic<bool> stopped = false;       // fades out in the same way, then ends

    // Updated by the mixer.
    std::atomic<int64_t> position = 0;  // next frame of `pcm`; set it beforehand to choose the first frame
    std::atomic<bool> ended = false;

private:
    friend class Mixer;
    std::atomic<bool> isNeeded = false;  // set while the voice that will replace this one hasn't taken over yet
    int64_t startTime = 0;               // microseconds
    bool started = false, over = false;
    uint64_t fraction = 0;  // fractional part of `position`, in units of 2^-32 frames
    struct Stereo {
        float left = 0, right = 0;
        bool operator==(const Stereo&) const = default;
    } gain, targetGain;
    int rampSteps = 0;  // steps left until `gain` reaches `targetGain`
    Voice* next = nullptr;

    struct Piece;
    Piece NextPiece();
    Stereo NextFrame();
    Stereo Replace(Voice& old);
    void Skip(uint64_t frames);
    void Add(std::span<float> stereo);
    void AddPiece(const int16_t* frames, uint64_t step, std::span<float> stereo);
};

class Mixer {
public:
    static constexpr int Rate = platform::AudioOutput::Rate;

    // Called on the game thread. The interval between two starts is reproduced exactly in the output.
    void Start(const std::shared_ptr<Voice>& voice, int64_t now);  // `now` is in microseconds
    // Called on the audio thread.
    void Mix(std::span<float> stereo, int64_t now);

private:
    void TrackDeviceClock(double estimate, int64_t frames);
    void AddOffset(std::span<float> stereo);
    void Limit(std::span<float> stereo);

    std::vector<std::shared_ptr<Voice>> started;  // keeps alive the voices that the audio thread may still use
    std::atomic<Voice*> incoming = nullptr;
    Voice* playing = nullptr;
    int64_t mixed = 0;  // number of frames mixed so far
    // Added to the output to avoid a click when a voice jumps. It starts as the difference in level and then decays.
    Voice::Stereo offset;
    // Estimates of the time, in frames, at which the device requested frame 0. `deviceStart` is the smoothed value that
    // is used to schedule starts; `earliest` holds the minimum for the previous and the current half second.
    double deviceStart = 0;
    double earliest[2] = {std::numeric_limits<double>::infinity(), std::numeric_limits<double>::infinity()};
    float limiterGain = 1;
    int limiterFrames = -1;  // frames since the last one that was too loud; -1 means the limiter is idle
};

}  // namespace library
