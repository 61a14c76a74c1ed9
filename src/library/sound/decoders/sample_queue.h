// A queue of samples that the program generates during playback.
#pragma once
#include <deque>
#include <mutex>

#include "platform/media_decoder.h"

namespace library {

class SampleQueue final : public platform::SoundDecoder {
public:
    SampleQueue(int rate, int channels);

    // Called on the game thread. An incomplete frame is held back until its remaining sample is added.
    void Add(std::span<const float> samples);
    int64_t Added() const { return int64_t(added) / channels; }  // returns the total number of frames added

    size_t Read(std::span<int16_t> samples) override;
    void Seek(int64_t) override {}  // a queue can't seek
    bool IsReady() override;

private:
    uint64_t added = 0;
    std::mutex mutex;
    std::deque<int16_t> queued;
};

}  // namespace library
