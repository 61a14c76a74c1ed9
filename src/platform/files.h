// Files and folders, addressed by UTF-8 paths as games write them: "\\" is treated as "/", names are case-insensitive,
// and a name may be stored on disk in CP932 or with decomposed kana. An exact match always takes precedence, and a
// folder is scanned only if there is none. Every function here applies these rules, so you don't need to call
// ResolvePath first. Relative paths start at the current folder. Thread-safe.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/result.h"

namespace platform {

// Returns the path as it is spelled on disk. Components that don't exist are returned unchanged, and ".." steps out of
// them as if they existed.
std::string ResolvePath(std::string_view path);

bool EnterFolder(std::string_view path);  // changes the process's current folder; returns false on failure

// Returns a normalised form that is the same for all spellings of a name or path. "\\" is not converted.
std::u32string FoldName(std::string_view name);

// Removes trailing spaces and dots, which games may include in file names because Windows ignores them. If a file
// exists only under the trimmed name, the untrimmed name still finds it for reading, but never for writing.
std::string_view TrimPathEnd(std::string_view path);

struct FolderEntry {
    std::string name;  // UTF-8 in lists, otherwise as stored on disk
    bool isFolder = false;
    int64_t size = 0;      // bytes
    int64_t modified = 0;  // seconds since 1970
};
std::optional<FolderEntry> FindEntry(std::string_view path);
std::vector<FolderEntry> ListFolder(std::string_view path);  // sorted by name, ignoring case; omits "." and ".."
std::vector<FolderEntry> ListFiles(std::string_view path, std::string_view ending);  // e.g. ".ttf"; case-insensitive
inline bool FileExists(std::string_view path) {
    auto entry = FindEntry(path);
    return entry && !entry->isFolder;
}
inline bool FolderExists(std::string_view path) {
    auto entry = FindEntry(path);
    return entry && entry->isFolder;
}

// A file opened for reading. It has no current position, so threads can share it.
class File {
public:
    static std::shared_ptr<File> Open(std::string_view path);  // returns null if the file can't be read
    ~File();
    int64_t Size() const { return size; }
    // Returns the number of bytes read, which is less than requested at the end of the file or after an error.
    size_t ReadAt(int64_t position, std::span<std::byte> bytes) const;
    // The size limit of ReadWhole. It is needed because a sparse file can be any size while using almost no disk space.
    static constexpr int64_t MaxWholeSize = int64_t{1} << 30;
    Result<std::vector<std::byte>> ReadWhole() const;  // fails on a read error or if the file exceeds the limit
    bool HasChanged() const;                           // true if the size has changed since the file was opened
    bool IsSameAs(const File& other) const;            // true if both are the same file on disk, under any name

private:
    friend class Folder;
    static std::shared_ptr<File> FromDescriptor(int descriptor);
    File(int descriptor, int64_t size) : descriptor(descriptor), size(size) {}
    int descriptor;
    int64_t size;
};

// A pending atomic write. The data has been written, but the old file remains in place until `Finish`, which any thread
// may call. If `Finish` is never called, the new data is deleted.
class UnfinishedFile {
public:
    UnfinishedFile(UnfinishedFile&&) noexcept;
    ~UnfinishedFile();
    Result<void> Finish();  // blocks until the data is on disk; call only once

private:
    friend class Folder;
    struct Impl;
    explicit UnfinishedFile(std::unique_ptr<Impl> impl);
    std::unique_ptr<Impl> impl;  // null once there is nothing to clean up
};

// A folder that paths can't escape from. Each path component is opened relative to the previous one, symbolic links are
// treated as missing instead of followed, and ".." is rejected. The path of the folder itself may contain symbolic
// links. Names are case-insensitive, as elsewhere in this file. If the folder can't be opened, it appears empty and all
// writes fail.
class Folder {
public:
    explicit Folder(std::string_view path);
    Folder(Folder&& other) noexcept : path(std::move(other.path)), descriptor(std::exchange(other.descriptor, -1)) {}
    Folder& operator=(Folder&& other) noexcept;
    ~Folder();
    const std::string& Path() const { return path; }  // as passed to the constructor, with a trailing "/"

    std::shared_ptr<File> OpenFile(std::string_view path) const;  // returns null if the file can't be read
    std::optional<FolderEntry> Find(std::string_view path) const;
    std::vector<FolderEntry> List(std::string_view path = {}) const;  // like ListFolder

    // Writes a file atomically, creating any missing parent folders. A reader sees either the old file or the new one,
    // even with concurrent writers or if the program or the machine crashes.
    Result<void> Write(std::string_view path, std::span<const std::byte> bytes) const;
    // Performs the first half of Write, without waiting for the disk. A full disk is already detected at this stage.
    Result<UnfinishedFile> BeginWrite(std::string_view path, std::span<const std::byte> bytes) const;
    Result<void> Append(std::string_view path, std::span<const std::byte> bytes) const;
    Result<void> Rename(std::string_view from, std::string_view to) const;  // fails if the new name exists
    Result<void> Delete(std::string_view path) const;                       // deletes a file or symbolic link
    Result<void> MakeFolder(std::string_view path) const;                   // creates parents too; may already exist
    void Clear(std::string_view path) const;                                // deletes the contents of a subfolder

    // Locks the folder without changing any file. Returns false if another Folder, in any process, holds the lock.
    bool Lock() const;
    // Recursively deletes the temporary files left by writes that were interrupted when the program ended. Any write in
    // progress during this call will fail.
    void DeleteTemporaryFiles() const;

private:
    std::string path;
    int descriptor;
};

// Writes atomically, like Folder::Write. If `path` is a symbolic link, its target is replaced and the link is kept.
Result<void> WriteFile(std::string_view path, std::span<const std::byte> bytes);
// Opens a file that grows while it is open, such as a log; `truncate` empties it first. Returns null on failure,
// including when the path is a symbolic link or a pipe.
std::FILE* OpenToAppend(std::string_view path, bool truncate);
bool RenameNoReplace(std::string_view from, std::string_view to);  // fails if the new name exists
bool MakeFolders(std::string_view path);                           // also creates parents; true if it already exists
int64_t FreeSpace(std::string_view folder);  // in bytes; INT64_MAX if unknown, e.g. for a missing folder

}  // namespace platform
