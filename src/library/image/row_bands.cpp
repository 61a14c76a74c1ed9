#include "image/row_bands.h"

#include <algorithm>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

namespace library {

namespace {

// Threads that wait for work from the first use to the program's end: starting one costs as much as a band.
class Workers {
public:
    Workers() {
        for (unsigned i = 1; i < std::thread::hardware_concurrency(); ++i)
            threads.emplace_back([this] {
                std::unique_lock lock(mutex);
                while (!ending) {
                    TakeBands(lock);
                    wake.wait(lock, [this] { return ending || next < count; });
                }
            });
    }
    ~Workers() {
        {
            const std::lock_guard lock(mutex);
            ending = true;
        }
        wake.notify_all();
    }

    void Run(int bands, const std::function<void(int)>& bandWork) {
        const std::lock_guard oneCaller(callers);
        std::unique_lock lock(mutex);
        work = &bandWork;
        next = 0;
        count = unfinished = bands;
        wake.notify_all();
        TakeBands(lock);
        done.wait(lock, [this] { return !unfinished; });
    }

private:
    void TakeBands(std::unique_lock<std::mutex>& lock) {
        while (next < count) {
            const int band = next++;
            lock.unlock();
            (*work)(band);
            lock.lock();
            if (!--unfinished) done.notify_one();
        }
    }

    std::mutex callers, mutex;
    std::condition_variable wake, done;
    const std::function<void(int)>* work = nullptr;
    int next = 0, count = 0, unfinished = 0;
    bool ending = false;
    std::vector<std::jthread> threads;  // last: they end before what they use
};

}  // namespace

void ForRowBands(int rows, int rowPixels, PixelCost cost, const std::function<void(int, int)>& work) {
    constexpr int64_t BandCost = 100'000'000;  // picoseconds: a few times what it takes to wake a thread
    const int64_t all = int64_t(rows) * rowPixels * int(cost);
    const int count = int(std::clamp<int64_t>(all / BandCost, 1, std::max(rows, 1)));
    if (count == 1) return work(0, rows);
    static Workers workers;
    workers.Run(count,
                [&](int band) { work(int(int64_t(rows) * band / count), int(int64_t(rows) * (band + 1) / count)); });
}

}  // namespace library
