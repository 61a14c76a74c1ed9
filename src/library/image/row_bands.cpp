#include "library/image/row_bands.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/system.h"

namespace library {

namespace {

// A thread pool that is kept from first use until the program exits, because starting threads is expensive.
class ThreadPool {
public:
    explicit ThreadPool(int threadCount) {
        for (int i = 0; i < threadCount; ++i)
            threads.emplace_back([this] {
                std::unique_lock lock(mutex);
                while (!ending) {
                    ProcessBands(lock);
                    wake.wait(lock, [this] { return ending || next < count; });
                }
            });
    }
    ~ThreadPool() {
        {
            const std::lock_guard lock(mutex);
            ending = true;
        }
        wake.notify_all();
    }

    void Run(int bands, int helpers, const std::function<void(int)>& bandWork) {
        const std::lock_guard oneCaller(callerMutex);
        {
            const std::lock_guard lock(mutex);
            work = &bandWork;
            next = 0;
            count = unfinished = bands;
        }
        for (int i = 0; i < helpers; ++i) wake.notify_one();
        {
            std::unique_lock lock(mutex);
            ProcessBands(lock);
        }
        // Spin briefly: the other threads usually finish their last bands faster than this one could sleep and wake.
        for (int spins = 100'000; spins && unfinished; --spins) {
        }
        std::unique_lock lock(mutex);
        done.wait(lock, [this] { return !unfinished; });
    }

private:
    void ProcessBands(std::unique_lock<std::mutex>& lock) {
        while (next < count) {
            const int band = next++;
            lock.unlock();
            (*work)(band);
            lock.lock();
            if (!--unfinished) done.notify_one();
        }
    }

    std::mutex callerMutex, mutex;
    std::condition_variable wake, done;
    const std::function<void(int)>* work = nullptr;
    int next = 0, count = 0;
    std::atomic<int> unfinished = 0;
    bool ending = false;
    std::vector<std::jthread> threads;  // declared last, so they are joined before the other members are destroyed
};

}  // namespace

void ForRowBands(int rows, int rowPixels, PixelCost cost, const std::function<void(int, int)>& work) {
    constexpr int64_t MinWorkPerThread = 100'000'000;  // picoseconds: about twice what it takes to wake a thread
    constexpr int BandsPerThread = 8;                  // lets a late thread still help, and keeps the last band short
    static const int maxHelpers = platform::CountCpus() - 1;
    const int helpers = int(std::min<int64_t>(int64_t(rows) * rowPixels * int(cost) / MinWorkPerThread, maxHelpers));
    const int64_t count = std::min(rows, BandsPerThread * (helpers + 1));
    if (!helpers || count < 2) return work(0, rows);
    static ThreadPool threadPool(maxHelpers);
    threadPool.Run(int(count), helpers,
                   [&](int64_t band) { work(int(rows * band / count), int(rows * (band + 1) / count)); });
}

}  // namespace library
