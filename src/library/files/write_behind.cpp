#include "library/files/write_behind.h"

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <list>
#include <mutex>
#include <ranges>
#include <thread>
#include <utility>

#include "library/core/log.h"
#include "library/files/streams.h"

namespace library {
namespace {

constexpr size_t MaxPendingWrites = 100;  // each holds two of a process's roughly 1000 file descriptors

struct Write {
    std::string path, key;  // `key` is FileKey(path)
    std::shared_ptr<const std::vector<std::byte>> bytes;
    platform::UnfinishedFile file;
};

class BackgroundWriter {
public:
    void Add(Write write) {
        std::unique_lock lock(mutex);
        writeFinished.wait(lock, [&] { return queue.size() < MaxPendingWrites; });
        std::erase_if(queue, [&](const Write& other) { return &other != &queue.front() && other.key == write.key; });
        queue.push_back(std::move(write));
        if (queue.size() == 1) thread = std::jthread([this] { Work(); });  // the previous thread has run out of work
    }

    std::shared_ptr<const std::vector<std::byte>> Find(const std::string& key) {
        const std::lock_guard lock(mutex);
        const auto newest = std::ranges::find(queue.rbegin(), queue.rend(), key, &Write::key);
        return newest == queue.rend() ? nullptr : newest->bytes;
    }

    void Await(const std::string& key) {
        const auto affectsPath = [&, inside = key + '/'](const Write& write) {
            return write.key == key || write.key.starts_with(inside);
        };
        std::unique_lock lock(mutex);
        writeFinished.wait(lock, [&] { return std::ranges::none_of(queue, affectsPath); });
    }

    void AwaitAll() {
        std::unique_lock lock(mutex);
        writeFinished.wait(lock, [&] { return queue.empty(); });
        if (thread.joinable()) thread.join();
    }

    std::vector<FailedWrite> TakeFailed() {
        const std::lock_guard lock(mutex);
        return std::exchange(failed, {});
    }

private:
    std::mutex mutex;
    std::condition_variable writeFinished;
    std::list<Write> queue;  // the thread is working on the first entry
    std::vector<FailedWrite> failed;
    std::jthread thread;  // runs while there are writes; declared last, so destruction waits for them first

    void Work() {
        for (std::unique_lock lock(mutex); !queue.empty(); writeFinished.notify_all()) {
            Write& write = queue.front();
            lock.unlock();
            const Result<void> written = write.file.Finish();
            lock.lock();
            if (!written) failed.push_back({write.path, write.bytes->size(), written.GetError()});
            queue.pop_front();
        }
    }
};

// Destroyed after the program's globals, but before the statics that its thread uses.
BackgroundWriter backgroundWriter [[gnu::init_priority(102)]];

}  // namespace

Result<void> WriteBehind(const platform::Folder& folder, std::string_view path, std::span<const std::byte> bytes) {
    auto unfinishedFile = BeginWriteWholeFile(folder, path, bytes);
    if (!unfinishedFile) return unfinishedFile.GetError();
    std::string fullPath = folder.Path() + std::string(path), key = FileKey(fullPath);
    [[maybe_unused]] static const int registered = std::at_quick_exit([] { backgroundWriter.AwaitAll(); });
    backgroundWriter.Add({std::move(fullPath), std::move(key),
                          std::make_shared<const std::vector<std::byte>>(bytes.begin(), bytes.end()),
                          *std::move(unfinishedFile)});
    return {};
}

std::shared_ptr<const std::vector<std::byte>> FindPendingWrite(std::string_view path) {
    return backgroundWriter.Find(FileKey(path));
}

void AwaitWrites(std::string_view path) { backgroundWriter.Await(FileKey(path)); }
void AwaitWrites() { backgroundWriter.AwaitAll(); }

std::vector<FailedWrite> TakeFailedWrites() {
    auto failed = backgroundWriter.TakeFailed();
    for (const FailedWrite& write : failed) LogFormat("Write failed: %s", write.error.text);
    return failed;
}

}  // namespace library
