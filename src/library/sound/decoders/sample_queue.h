// Samples that the program makes while they play.
#pragma once
#include <deque>
#include <mutex>

#include "platform/media_decoder.h"

namespace library {

class SampleQueue final : public platform::SoundDecoder {
public:
    SampleQueue(int rate, int channels);

    // From the game's thread. Half a frame waits for its other half.
    void Add(std::span<const float> samples);
    int64_t Added() const { return int64_t(added) / channels; }  // frames, since the beginning

    size_t Read(std::span<int16_t> samples) override;
    void Seek(int64_t) override {}  // there is no place but the next one
    bool IsReady() override;

private:
    uint64_t added = 0;
    std::mutex mutex;
    std::deque<int16_t> queued;
};

}  // namespace library
