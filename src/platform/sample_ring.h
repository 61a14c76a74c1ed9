// A queue of samples from one thread to one other. Neither ever waits for the other.
#pragma once
#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

namespace platform {

template <class Sample>
class SampleRing {
public:
    explicit SampleRing(size_t capacity) : samples(std::bit_ceil(capacity)) {}

    // The writer's side: fill the space, at most up to where the memory wraps, then say how much of it is filled.
    std::span<Sample> Space() {
        const uint64_t at = written.load(std::memory_order_relaxed);
        return Part(at, samples.size() - (at - taken.load(std::memory_order_acquire)));
    }
    void Filled(size_t count) { written.fetch_add(count, std::memory_order_release); }

    // The reader's side, likewise.
    std::span<const Sample> Content(size_t skip = 0) {
        const uint64_t at = taken.load(std::memory_order_relaxed) + skip;
        const uint64_t end = written.load(std::memory_order_acquire);
        return Part(at, end > at ? end - at : 0);
    }
    void Take(size_t count) { taken.fetch_add(count, std::memory_order_release); }

    uint64_t Written() const { return written.load(std::memory_order_acquire); }  // since the beginning
    uint64_t Taken() const { return taken.load(std::memory_order_acquire); }

private:
    std::span<Sample> Part(uint64_t at, uint64_t count) {
        const size_t begin = size_t(at & (samples.size() - 1));
        return std::span(samples).subspan(begin, std::min<size_t>(size_t(count), samples.size() - begin));
    }

    std::vector<Sample> samples;
    std::atomic<uint64_t> written = 0, taken = 0;
};

}  // namespace platform
