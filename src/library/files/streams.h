// Files as the game sees them: a path is looked up in the archives and on the disk, whatever its letter case and
// separators. Serves every thread.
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

// Where relative paths begin: in the current folder, unless the program says another one before its first file, such as
// SetFolder(ProgramFolder() + "data"). It counts for the whole process. False when there is no such folder.
bool SetFolder(std::string_view path);
std::string ProgramFolder();  // where the program's file lies, or the link that started it; with "/" at its end

// An open file or block of memory.
class StreamSource : public platform::ByteSource {
public:
    virtual bool AtEnd() const = 0;
};

std::unique_ptr<StreamSource> OpenMemoryStream(std::span<const std::byte> bytes);                     // not copied
std::unique_ptr<StreamSource> OpenMemoryStream(std::shared_ptr<const std::vector<std::byte>> bytes);  // lives with it

// A file, from an archive or from the disk. The log has no line when there is none: the fault says why, without the
// path, and whoever needs the file hands it on.
Result<std::unique_ptr<StreamSource>> OpenFileStream(std::string_view path);
Result<std::vector<std::byte>> LoadWholeFile(std::string_view path);
int64_t GetFileSizeByPath(std::string_view path);  // bytes, -1 when it can't be opened

// For a file that may be missing, and then leaves no line in the log. Why one can't be read that is there, it tells.
std::optional<std::vector<std::byte>> LoadFileIfAny(std::string_view path);

// What all spellings of a path have in common: the key of whoever remembers something of a file.
std::string FileKey(std::string_view path);

// What archives and the disk hold, each name once, sorted. A folder that lies in an archive is one like any other.
std::optional<platform::FolderEntry> FindEntry(std::string_view path);
std::vector<platform::FolderEntry> ListFolder(std::string_view path);

// The same for paths that come from outside: on the disk, nothing leads them out of the folder.
Result<std::vector<std::byte>> LoadWholeFile(const platform::Folder& folder, std::string_view path);
std::optional<std::vector<std::byte>> LoadFileIfAny(const platform::Folder& folder, std::string_view path);
std::optional<platform::FolderEntry> FindEntry(const platform::Folder& folder, std::string_view path);
std::vector<platform::FolderEntry> ListFolder(const platform::Folder& folder, std::string_view path);

// Writing is whole or not at all, and the log tells why it fails. It does so also where an archive goes before the disk
// and holds the file: nobody would find what was written.
Result<void> WriteWholeFile(const platform::Folder& folder, std::string_view path, std::span<const std::byte> bytes);
Result<void> AppendToFile(const platform::Folder& folder, std::string_view path, std::span<const std::byte> bytes);
Result<void> WriteWholeFile(std::string_view path, std::span<const std::byte> bytes);  // anywhere
// The first half of WriteWholeFile, as Folder::BeginWrite; library/files/write_behind.h does the second.
Result<platform::UnfinishedFile> BeginWholeFile(const platform::Folder& folder, std::string_view path,
                                                std::span<const std::byte> bytes);

// The text in a file, line ends at its end left out: the key of archives. From then on no path from outside reads or
// writes that file, by whatever name.
Result<std::string> ReadKeyFile(std::string_view path);
bool IsKeyFile(const platform::File& file);

}  // namespace library
