// Adds up all that plays. The game's thread starts and steers voices; the output's thread moves them on. Neither waits
// for the other, and the output's never allocates: a voice belongs to it from its start until it says that it has
// ended.
#pragma once
#include <atomic>
#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <vector>

#include "platform/audio_output.h"
#include "platform/sample_ring.h"

namespace library {

// Decoded sound: 16-bit samples, one or two channels side by side.
struct Pcm {
    int rate = 0;  // frames a second
    int channels = 0;
    std::vector<int16_t> samples;
    int64_t Frames() const { return int64_t(samples.size()) / channels; }
};

// Sound that is decoded while it plays, in the form of Pcm.
struct PcmStream {
    explicit PcmStream(size_t samples) : ring(samples) {}
    platform::SampleRing<int16_t> ring;
    std::atomic<uint64_t> end = std::numeric_limits<uint64_t>::max();  // nothing comes after this many samples
};

// The part of a sound that plays, in frames: from `end` it goes back to `start` or, without a loop, it stops.
struct PlayRange {
    int64_t start = 0, end = 0;
    bool loops = false;
    bool operator==(const PlayRange&) const = default;
};

struct Voice {
    // Said before the start: one of the two sources.
    std::shared_ptr<const Pcm> pcm;
    std::shared_ptr<PcmStream> stream;
    int channels = 2;
    PlayRange range;  // of the pcm

    // Said at any time.
    std::atomic<float> left = 1, right = 1;  // loudness of each side
    std::atomic<double> speed = 1;           // frames of the sound for one of the output
    std::atomic<bool> rests = false;         // fades out within milliseconds, then stands still
    std::atomic<bool> stopped = false;       // fades out likewise, then ends

    // Told by the mixer.
    std::atomic<int64_t> position = 0;  // next frame of the pcm; before the start: the first
    std::atomic<bool> ended = false;

private:
    friend class Mixer;
    int64_t startTime = 0;  // microseconds
    bool started = false, over = false;
    uint64_t fraction = 0;  // beyond `position`, in 2^-32 frames
    struct Gain {
        float left = 0, right = 0;
        bool operator==(const Gain&) const = default;
    } gain, aim;        // what is heard now and what it moves to
    int rampSteps = 0;  // until then
    Voice* next = nullptr;

    struct Piece;
    Piece NextPiece();
    void Skip(uint64_t frames);
    void Add(std::span<float> stereo);
    void AddPiece(const int16_t* frames, uint64_t step, std::span<float> stereo);
};

class Mixer {
public:
    static constexpr int Rate = platform::AudioOutput::Rate;

    // From the game's thread. Voices that start some time apart are heard exactly that time apart.
    void Start(const std::shared_ptr<Voice>& voice, int64_t now);  // microseconds
    // From the output's thread.
    void Mix(std::span<float> stereo, int64_t now);

private:
    void FollowPace(double late, int64_t frames);
    void Limit(std::span<float> stereo);

    std::vector<std::shared_ptr<Voice>> started;  // all that the output's thread may still know
    std::atomic<Voice*> incoming = nullptr;
    Voice* playing = nullptr;
    int64_t mixed = 0;  // frames
    // When frame 0 would have been asked for, in frames: as starts count with it, and the earliest of the last span and
    // of this one.
    double pace = 0;
    double earliest[2] = {std::numeric_limits<double>::infinity(), std::numeric_limits<double>::infinity()};
    float limiterGain = 1;
    int limiterFrames = -1;  // since the last frame that was too loud; -1: the limiter rests
};

}  // namespace library
