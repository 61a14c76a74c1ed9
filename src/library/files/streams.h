// Files as the game sees them: a path is looked up in the archives and on the disk, whatever its letter case and
// separators. Serves every thread.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "platform/byte_source.h"

namespace DoRir {

// An open file or block of memory.
class StreamSource : public platform::ByteSource {
public:
    virtual bool AtEnd() const = 0;
};

std::unique_ptr<StreamSource> OpenFileStream(std::string_view path);               // null when it can't be opened
std::unique_ptr<StreamSource> OpenMemoryStream(std::span<const std::byte> bytes);  // not copied
std::unique_ptr<StreamSource> OpenMemoryStream(std::shared_ptr<const std::vector<std::byte>> bytes);  // lives with it

// The file's bytes, from an archive or from disk; nothing when it can't be read.
std::optional<std::vector<std::byte>> LoadWholeFile(std::string_view path);
int64_t GetFileSizeByPath(std::string_view path);  // bytes, -1 when it can't be opened

// Writes a temporary file, checks it, renames it over the old one: whatever fails, the old file is whole.
int WriteWholeFile(std::string_view path, std::span<const std::byte> bytes);

}  // namespace DoRir
