// Files that reach the disk while the program goes on.
//
// The bytes are written at once, under a name of their own, so that a full disk or a missing right is told to the
// caller. Another thread waits for the disk and then puts the new file in the place of the old one, which stands until
// then: whenever the program or the machine ends, a whole file is there. A program that returns from `main` or calls
// `exit` or `quick_exit` ends when all are written.
//
// Functions that read files know nothing of this. Whoever needs the new one asks FindUnfinished for its bytes, or waits
// for it by AwaitWrites. Serves every thread.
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

// As WriteWholeFile. One that still waits for its turn gives way to a newer one of the same path. While a hundred
// files are under way, the next one waits.
Result<void> WriteBehind(const platform::Folder& folder, std::string_view path, std::span<const std::byte> bytes);

// What the file of this path is going to hold; null when it is not under way.
std::shared_ptr<const std::vector<std::byte>> FindUnfinished(std::string_view path);

void AwaitWrites(std::string_view path);  // until this file, or all in this folder, have their place or have failed
void AwaitWrites();                       // of all; no thread is left then

// Those that have failed since the last call, although they began well. The old file stands.
struct FailedWrite {
    std::string path;
    size_t size = 0;  // bytes
    Fault why;
};
std::vector<FailedWrite> TakeFailedWrites();

}  // namespace library
