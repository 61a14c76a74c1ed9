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
    std::string name;   // a folder's ends with "/"
    bool utf8 = false;  // else the name is in the code page of whoever made the file
    std::vector<std::byte> bytes;
};
// All entries; none when the file is damaged, encrypted, or larger than `maximumSize` once it is unpacked, nor when it
// is stopped meanwhile.
std::optional<std::vector<ZipEntry>> ReadZip(std::span<const std::byte> file, int64_t maximumSize,
                                             std::stop_token stop = {});

}  // namespace platform
