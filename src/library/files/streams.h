// File access for games. Paths are looked up in archives and on disk. They are case-insensitive and can use either kind
// of slash. Thread-safe.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "library/core/result.h"
#include "platform/byte_source.h"
#include "platform/files.h"

namespace library {

// Sets the folder that relative paths start from, for example SetFolder(ProgramFolder() + "data"). Call it before you
// open any file. It changes the current folder of the whole process. Returns false if the folder doesn't exist.
bool SetFolder(std::string_view path);
// Returns the folder of the executable, or of the symbolic link that it was started through. Ends with "/".
std::string ProgramFolder();

// An open file or block of memory.
class StreamSource : public platform::ByteSource {
public:
    virtual bool AtEnd() const = 0;
};

// Opens a stream over bytes in memory, without copying them. The bytes of a span must outlive the stream.
std::unique_ptr<StreamSource> OpenMemoryStream(std::span<const std::byte> bytes);
std::unique_ptr<StreamSource> OpenMemoryStream(std::shared_ptr<const std::vector<std::byte>> bytes);  // shares them

// Opens or reads a file from an archive or from disk. A failure isn't logged, so report it if you need the file. The
// error gives the reason but not the path.
Result<std::unique_ptr<StreamSource>> OpenFileStream(std::string_view path);
Result<std::vector<std::byte>> LoadWholeFile(std::string_view path);
int64_t GetFileSize(std::string_view path);  // in bytes; -1 if the file doesn't exist or is a folder

// Reads an optional file. A missing file isn't logged. If the file exists but can't be read, the reason is logged.
std::optional<std::vector<std::byte>> LoadOptionalFile(std::string_view path);

// Returns a canonical form that is the same for all spellings of a path. Use it as the key when caching files.
std::string FileKey(std::string_view path);

// Looks up entries in archives and on disk. A listing is sorted and contains each name once. A folder in an archive
// behaves like any other folder.
std::optional<platform::FolderEntry> FindEntry(std::string_view path);
std::vector<platform::FolderEntry> ListFolder(std::string_view path);

// Overloads for untrusted paths. On disk, the path can't escape from `folder`.
Result<std::vector<std::byte>> LoadWholeFile(const platform::Folder& folder, std::string_view path);
std::optional<std::vector<std::byte>> LoadOptionalFile(const platform::Folder& folder, std::string_view path);
std::optional<platform::FolderEntry> FindEntry(const platform::Folder& folder, std::string_view path);
std::vector<platform::FolderEntry> ListFolder(const platform::Folder& folder, std::string_view path);

// WriteWholeFile is atomic, and AppendToFile undoes a partial write if it fails. Failures are logged. A write also
// fails if the file is in an archive that takes precedence over the disk, since the new data would never be read.
Result<void> WriteWholeFile(const platform::Folder& folder, std::string_view path, std::span<const std::byte> bytes);
Result<void> AppendToFile(const platform::Folder& folder, std::string_view path, std::span<const std::byte> bytes);
Result<void> WriteWholeFile(std::string_view path, std::span<const std::byte> bytes);  // not confined to a folder
// Performs the first half of WriteWholeFile, like Folder::BeginWrite. WriteBehind (write_behind.h) builds on it.
Result<platform::UnfinishedFile> BeginWriteWholeFile(const platform::Folder& folder, std::string_view path,
                                                     std::span<const std::byte> bytes);

// Reads an archive key: the text of the file, without trailing line breaks. From then on, the functions for untrusted
// paths refuse to read or write that file under any name.
Result<std::string> ReadKeyFile(std::string_view path);
bool IsKeyFile(const platform::File& file);

}  // namespace library
