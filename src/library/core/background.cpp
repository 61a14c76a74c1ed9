#include "library/core/background.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <utility>

#include "library/core/clock.h"
#include "library/core/handles.h"
#include "library/core/loads.h"
#include "library/core/log.h"
#include "platform/system.h"

namespace library {
namespace {

// Per-frame budget for finishing loads. The upload limit corresponds to about two large images.
constexpr int64_t FinishTime = 4000;         // microseconds
constexpr int64_t MaxUploadBytes = 4 << 20;  // bytes

struct PendingLoad {
    LoadTarget target;           // handles are removed from it as they are deleted
    std::function<void()> read;  // run once, by the thread that takes the load from the queue
    std::function<Result<void>()> finish;
    bool isRead = false;  // guarded by the pool's mutex

    void Read() {
        read();
        read = nullptr;  // releases the data that it captured
    }
};
using PendingPtr = std::shared_ptr<PendingLoad>;

// Worker threads that run the read step of queued loads in FIFO order.
class Pool {
public:
    ~Pool() { End(); }

    void Add(PendingPtr load) {
        if (threads.empty())
            for (int i = std::max(platform::CountCpus(), 2) - 1; i; --i)
                threads.emplace_back([this](const std::stop_token& stop) { Work(stop); });
        const std::lock_guard lock(mutex);
        waiting.push_back(std::move(load));
        added.notify_one();
    }

    // Blocks until the load has been read. Reads it on the calling thread unless a worker has already started.
    void Read(PendingLoad& load) {
        std::unique_lock lock(mutex);
        if (std::erase_if(waiting, [&](const auto& other) { return other.get() == &load; })) {
            lock.unlock();
            load.Read();
            return;
        }
        readFinished.wait(lock, [&] { return load.isRead; });
        std::erase_if(alreadyRead, [&](const auto& other) { return other.get() == &load; });
    }

    void Cancel(const PendingLoad& load) {
        const std::lock_guard lock(mutex);
        std::erase_if(waiting, [&](const auto& other) { return other.get() == &load; });
        std::erase_if(alreadyRead, [&](const auto& other) { return other.get() == &load; });
    }

    PendingPtr TakeAlreadyRead() {
        const std::lock_guard lock(mutex);
        if (alreadyRead.empty()) return nullptr;
        PendingPtr first = std::move(alreadyRead.front());
        alreadyRead.pop_front();
        return first;
    }

    void End() {
        {
            const std::lock_guard lock(mutex);
            waiting.clear();
        }
        threads.clear();  // each thread finishes its current read first
        alreadyRead.clear();
    }

private:
    std::mutex mutex;
    std::condition_variable_any added;
    std::condition_variable readFinished;
    std::deque<PendingPtr> waiting, alreadyRead;
    std::vector<std::jthread> threads;

    void Work(const std::stop_token& stop) {
        platform::LowerThreadPriority();  // so that the rendering thread isn't slowed down
        for (std::unique_lock lock(mutex);;) {
            if (!added.wait(lock, stop, [this] { return !waiting.empty(); })) return;
            const PendingPtr load = std::move(waiting.front());
            waiting.pop_front();
            lock.unlock();
            load->Read();
            lock.lock();
            load->isRead = true;
            alreadyRead.push_back(load);
            readFinished.notify_all();
        }
    }
};

struct FailedLoad {
    std::vector<int> handles;
    std::string error;
};
constexpr size_t MaxFailuresKept = 100;

// Accessed only from the game thread.
struct {
    int depth = 0;                                 // nesting depth of InBackground scopes
    int count = 0;                                 // number of pending loads
    int64_t uploadedBytes = 0;                     // uploaded to the GPU in this frame
    std::unordered_map<int, PendingPtr> byHandle;  // the pending load of each loading handle
    std::deque<FailedLoad> failed;                 // the most recent failures, newest first
    Pool pool;
} loads [[gnu::init_priority(101)]];

void Finish(const PendingPtr& load) {
    if (load->target.handles.empty()) return;  // cancelled while a worker was reading it
    for (const int handle : load->target.handles) {
        loads.byHandle.erase(handle);
        detail::MarkLoading(handle, false);
    }
    --loads.count;
    const int depth = std::exchange(loads.depth, 0);  // loads started by `finish` run synchronously
    if (const auto ended = detail::EndLoad(load->target, load->finish()); !ended)
        loads.failed.push_front({std::move(load->target.handles), ended.GetError().text});
    if (loads.failed.size() > MaxFailuresKept) loads.failed.pop_back();
    loads.depth = depth;
}

}  // namespace

InBackground::InBackground() { ++loads.depth; }
InBackground::~InBackground() { --loads.depth; }

int CountLoads() { return loads.count; }

LoadState GetLoadState(int handle) {
    if (loads.byHandle.contains(handle)) return LoadState::Loading;
    return detail::FindRecord(handle) ? LoadState::Ready : LoadState::Failed;
}

std::string GetLoadError(int handle) {
    for (const auto& [handles, error] : loads.failed)
        if (std::ranges::find(handles, handle) != handles.end()) return error;
    return {};
}

bool detail::AreLoadsInBackground() { return loads.depth > 0; }

Result<void> detail::CheckTarget(const LoadTarget& target) {
    for (const int handle : target.handles) {
        if (loads.byHandle.contains(handle)) return Error{"The handle is still loading"};
        if (!FindRecord(handle)) return Error{"The handle to load into is invalid"};
    }
    return {};
}

void detail::BeginLoad(LoadTarget target, std::function<void()> read, std::function<Result<void>()> finish) {
    const auto load = std::make_shared<PendingLoad>(std::move(target), std::move(read), std::move(finish));
    for (const int handle : load->target.handles) {
        loads.byHandle[handle] = load;
        MarkLoading(handle, true);
    }
    ++loads.count;
    loads.pool.Add(load);
}

Result<void> detail::EndLoad(const LoadTarget& target, Result<void> result) {
    if (result) return result;
    (void)Report({target.name + (target.name.empty() ? "" : ": ") + result.GetError().text});
    if (target.isNew)
        for (const int handle : target.handles) DeleteHandle(handle);
    return result;
}

void detail::AwaitLoad(int handle) {
    const PendingPtr load = loads.byHandle.at(handle);
    loads.pool.Read(*load);
    Finish(load);
}

void detail::CancelLoad(int handle) {
    const PendingPtr load = std::move(loads.byHandle.extract(handle).mapped());
    std::erase(load->target.handles, handle);
    if (!load->target.handles.empty()) return;
    loads.pool.Cancel(*load);
    --loads.count;
}

void CountUploadedBytes(int64_t bytes) { loads.uploadedBytes += bytes; }

void FinishLoads() {
    const int64_t end = GetMicrosecondTime() + FinishTime;
    loads.uploadedBytes = 0;
    while (GetMicrosecondTime() < end && loads.uploadedBytes < MaxUploadBytes) {
        const PendingPtr load = loads.pool.TakeAlreadyRead();  // may be a cancelled load, which is no longer counted
        if (!load) return;
        Finish(load);
    }
}

void EndLoads() {
    loads.pool.End();
    while (!loads.byHandle.empty()) DeleteHandle(loads.byHandle.begin()->first);
}

}  // namespace library
