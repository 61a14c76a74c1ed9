// A wait-free ring buffer of samples for one producer thread and one consumer thread.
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

    // Producer side. Write to Space(), which ends at the wrap-around point, then pass the count to Commit.
    std::span<Sample> Space() {
        const uint64_t at = written.load(std::memory_order_relaxed);
        return Part(at, samples.size() - (at - consumed.load(std::memory_order_acquire)));
    }
    void Commit(size_t count) { written.fetch_add(count, std::memory_order_release); }

    // Consumer side, used in the same way.
    std::span<const Sample> Content(size_t skip = 0) {
        const uint64_t at = consumed.load(std::memory_order_relaxed) + skip;
        const uint64_t end = written.load(std::memory_order_acquire);
        return Part(at, end > at ? end - at : 0);
    }
    void Consume(size_t count) { consumed.fetch_add(count, std::memory_order_release); }

    uint64_t Written() const { return written.load(std::memory_order_acquire); }  // running total
    uint64_t Consumed() const { return consumed.load(std::memory_order_acquire); }

private:
    std::span<Sample> Part(uint64_t at, uint64_t count) {
        const size_t begin = size_t(at & (samples.size() - 1));
        return std::span(samples).subspan(begin, std::min<size_t>(size_t(count), samples.size() - begin));
    }

    std::vector<Sample> samples;
    std::atomic<uint64_t> written = 0, consumed = 0;
};

}  // namespace platform
