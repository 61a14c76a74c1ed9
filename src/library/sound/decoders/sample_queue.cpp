#include "library/sound/decoders/sample_queue.h"

#include <algorithm>

#include "library/core/limits.h"
#include "library/sound/decoders/decoder.h"

namespace library {

SampleQueue::SampleQueue(int rate, int channels) {
    this->rate = rate;
    this->channels = channels;
    frames = limits::SoundFrames;
    readAheadSeconds = 0.5;  // enough buffer that an occasional late refill causes no gap
}

void SampleQueue::Add(std::span<const float> samples) {
    added += samples.size();
    std::lock_guard lock(mutex);
    for (const float sample : samples) queued.push_back(ToSample(sample));
}

size_t SampleQueue::Read(std::span<int16_t> samples) {
    std::lock_guard lock(mutex);
    const size_t count = std::min(samples.size(), queued.size()) / size_t(channels);
    const auto end = queued.begin() + ptrdiff_t(count) * channels;
    std::copy(queued.begin(), end, samples.begin());
    queued.erase(queued.begin(), end);
    return count;
}

bool SampleQueue::IsReady() {
    std::lock_guard lock(mutex);
    return queued.size() >= size_t(channels);
}

}  // namespace library
