// Files and folders, by UTF-8 names, as games name them: "\\" is "/", letter case counts for nothing, and a name may be
// stored in CP932 or with decomposed kana. An exact match always wins; a folder is listed only when the exact name
// fails. Every function here resolves its paths itself. Relative paths start at the current folder.
// Serves every thread.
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

// The path under which the system knows the file. Parts that don't exist come back as they were asked for; ".." leaves
// them as it leaves others.
std::string ResolvePath(std::string_view path);

bool EnterFolder(std::string_view path);  // the process's current folder; false when there is none

// What all spellings of a name or path have in common. "\\" is left as it is.
std::u32string FoldName(std::string_view name);

// A path without spaces and dots at its end. Games may name files with them, since Windows leaves them out: what exists
// only without them is found and opened all the same, but never written.
std::string_view CutPathEnd(std::string_view path);

struct FolderEntry {
    std::string name;  // UTF-8
    bool isFolder = false;
    int64_t size = 0;      // bytes
    int64_t modified = 0;  // seconds since 1970
};
std::optional<FolderEntry> FindEntry(std::string_view path);
std::vector<FolderEntry> ListFolder(std::string_view path);  // by name, letter case aside; without "." and ".."
std::vector<FolderEntry> ListFiles(std::string_view path, std::string_view ending);  // such as ".ttf", in any case
inline bool FileExists(std::string_view path) {
    auto entry = FindEntry(path);
    return entry && !entry->isFolder;
}
inline bool FolderExists(std::string_view path) {
    auto entry = FindEntry(path);
    return entry && entry->isFolder;
}

// An open file. Reads need no position of their own, so threads can share it.
class File {
public:
    static std::shared_ptr<File> Open(std::string_view path);  // null when it can't be read
    ~File();
    int64_t Size() const { return size; }
    size_t ReadAt(int64_t position, std::span<std::byte> bytes) const;  // less than asked at the end or after an error
    // All of it; a fault when the disk fails, and for a larger one: a hole makes a file of any size out of a few bytes.
    static constexpr int64_t LargestWhole = int64_t{1} << 30;
    Result<std::vector<std::byte>> ReadWhole() const;
    bool HasChanged() const;                 // its size is another one by now
    bool IsSameAs(const File& other) const;  // one file on the disk, whatever its names

private:
    friend class Folder;
    static std::shared_ptr<File> Take(int descriptor);
    File(int descriptor, int64_t size) : descriptor(descriptor), size(size) {}
    int descriptor;
    int64_t size;
};

// A new file in two halves: its bytes are written, and the old file stands until `Finish`, which any thread may call.
// Without it nothing is left of the new one.
class UnfinishedFile {
public:
    UnfinishedFile(UnfinishedFile&&) noexcept;
    ~UnfinishedFile();
    Result<void> Finish();  // waits for the disk; once

private:
    friend class Folder;
    struct Parts;
    explicit UnfinishedFile(std::unique_ptr<Parts> parts);
    std::unique_ptr<Parts> parts;  // null once nothing is to be cleared away
};

// A folder that nothing leads out of: each step of a path is opened in the one before, links are not followed and count
// as nothing, and ".." is refused. The folder itself may be reached through links. Names are found as everywhere here,
// whatever their letter case. One that can't be opened holds nothing, and each write to it fails.
class Folder {
public:
    explicit Folder(std::string_view path);
    Folder(Folder&& other) noexcept : path(std::move(other.path)), descriptor(std::exchange(other.descriptor, -1)) {}
    Folder& operator=(Folder&& other) noexcept;
    ~Folder();
    const std::string& Path() const { return path; }  // as it was opened, with "/" at its end

    std::shared_ptr<File> OpenFile(std::string_view path) const;  // null when it can't be read
    std::optional<FolderEntry> Find(std::string_view path) const;
    std::vector<FolderEntry> List(std::string_view path = {}) const;  // as ListFolder

    // Writing makes the folders on its way. A file is written whole or not at all: a reader finds the old one or the
    // new one, whoever else writes it at that moment, and whenever the program or the machine ends.
    Result<void> Write(std::string_view path, std::span<const std::byte> bytes) const;
    // Only the first half of it, which doesn't wait for the disk; but what finds no room there fails here.
    Result<UnfinishedFile> BeginWrite(std::string_view path, std::span<const std::byte> bytes) const;
    Result<void> Append(std::string_view path, std::span<const std::byte> bytes) const;
    Result<void> Rename(std::string_view from, std::string_view to) const;  // fails when the new name exists
    Result<void> Delete(std::string_view path) const;                       // a file, or a link itself
    Result<void> MakeFolder(std::string_view path) const;                   // with all above it; it may exist already
    void Clear(std::string_view path) const;                                // deletes all that lies in a folder below

    // Claims the folder for this value: false while another one, of whatever program, has it. It changes no file.
    bool Claim() const;
    // Deletes the files that some end of the program left unfinished, here and in all folders below. Nobody may be
    // writing meanwhile: that write would fail.
    void SweepUnfinished() const;

private:
    std::string path;
    int descriptor;
};

// Whole or not at all, as Folder::Write; but a link keeps pointing to the file that it names.
Result<void> WriteFile(std::string_view path, std::span<const std::byte> bytes);
// For a file that grows while it is open, as a log does. Null when a link or a pipe has its name.
std::FILE* OpenToAppend(std::string_view path, bool anew);
bool RenameNoReplace(std::string_view from, std::string_view to);  // fails when the new name exists
bool MakeFolders(std::string_view path);                           // with all above it; true when it exists already
int64_t FreeSpace(std::string_view folder);  // bytes; INT64_MAX when nobody knows, as of a folder that is gone

}  // namespace platform
