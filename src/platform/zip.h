// Reads zip files.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

namespace platform {

struct ZipEntry {
    std::string name;       // ends with "/" for a folder
    bool utf8 = false;      // if false, the name is in the code page of the system that created the file
    bool fromUnix = false;  // created on Linux or macOS, where many tools use UTF-8 without setting `utf8`
    std::vector<std::byte> bytes;
};
// Returns all entries. Returns nothing if the file is corrupt, encrypted or larger than `maximumSize` when unpacked, or
// if a stop is requested.
std::optional<std::vector<ZipEntry>> ReadZip(std::span<const std::byte> file, int64_t maximumSize,
                                             std::stop_token stop = {});

}  // namespace platform
