// Writes files without waiting for the disk.
//
// The data is written to a temporary file immediately, so errors such as a full disk or a missing permission are
// returned to the caller. A background thread then flushes the file to disk and renames it over the old one. The file
// is therefore always complete, even if the program or the machine crashes. Returning from `main` or calling `exit` or
// `quick_exit` waits for all pending writes.
//
// Other functions are unaware of pending writes. Reading a file returns its old contents: to get the new ones, call
// FindPendingWrite, or wait with AwaitWrites. Also call AwaitWrites before you write, rename or delete the file in
// another way, because a pending write would replace it afterwards. Thread-safe.
#pragma once
#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "library/core/result.h"
#include "platform/files.h"

namespace library {

// Like WriteWholeFile, but finishes in the background. Supersedes any write to the same path that is still queued.
// Blocks while 100 writes are pending.
Result<void> WriteBehind(const platform::Folder& folder, std::string_view path, std::span<const std::byte> bytes);

// Returns the data of the latest pending write to this path, or null if there is none.
std::shared_ptr<const std::vector<std::byte>> FindPendingWrite(std::string_view path);

void AwaitWrites(std::string_view path);  // waits until writes to this file, or inside this folder, finish or fail
void AwaitWrites();                       // waits for all writes and for the background thread to exit

// A write that failed in the background, after WriteBehind had succeeded. The old file is unchanged.
struct FailedWrite {
    std::string path;
    size_t size = 0;  // bytes
    Error error;
};
std::vector<FailedWrite> TakeFailedWrites();  // logs and returns the failures since the last call

}  // namespace library
