// Archives: one file that stands for a folder of a game, "Data.varn" for "Data/". Games are played from them without
// being unpacked: a path is looked up in the archives of its folders, outermost first, then on the disk.
//
// Layout, little-endian. The head has 64 bytes:
//   0  "DX"     2  u16 version, 8     4  "VARN"
//   8  u64 offset of the index     16  u64 its stored size     24  u64 its size     46  u16 kind, 0
// Then the members' bytes one behind another, then the index, compressed with zlib. For each member it holds
//   u32 length of the path, the path in UTF-8 with "/", u64 offset, u64 stored size, u64 size, i64 seconds since 1970
// A member is compressed with zlib when its two sizes differ. Nothing in an archive is trusted: a damaged one is
// refused or gives no member, and the log says why.
#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "files/streams.h"

namespace library {

struct ArchiveHead {
    static constexpr int CurrentVersion = 8;  // the only one that can be read
    int version = 0, kind = 0;
    uint64_t indexOffset = 0, storedIndexSize = 0, indexSize = 0;
};
std::optional<ArchiveHead> ReadArchiveHead(const platform::File& file);  // nothing when it is no archive

class PackArchive {
public:
    struct Member {
        std::string path;  // within the archive, as it was packed
        uint64_t offset = 0, storedSize = 0, size = 0;
        int64_t modified = 0;  // seconds since 1970
        bool Compressed() const { return storedSize != size; }
    };

    // Null when there is no such file, or when it is no sound archive.
    static std::shared_ptr<const PackArchive> Open(std::string_view path);
    // Packs all files below a folder, those that gain by it compressed. The same files give the same archive.
    static int Write(std::string_view folder, std::string_view path);

    const Member* Find(std::string_view path) const;  // whatever its letter case; null when absent
    // The files and folders in a folder of the archive; "" is the whole. Nothing when there is no such folder.
    std::vector<platform::FolderEntry> List(std::string_view folder) const;

    // Nothing, and a line in the log, when the archive has changed since it was opened or its disk is gone.
    std::optional<std::vector<std::byte>> Load(const Member& member) const;
    std::shared_ptr<platform::File> OpenFile() const;  // itself; a member that isn't compressed lies there as it is

    // Lets the system read the whole file into its memory; another thread may read meanwhile.
    void ReadAhead() const;

private:
    std::string path;
    std::shared_ptr<platform::File> file;
    std::map<std::u32string, Member> members;  // by folded path
    bool ReadIndex();
    std::optional<std::vector<std::byte>> ReadStored(uint64_t offset, uint64_t size) const;
};

void EnableArchiveLookup(bool on);                     // off at first: only the disk
void SetArchiveExtension(std::string_view extension);  // without its dot
void SetDiskFilesFirst(bool first);                    // else the archives

// Opens an archive ahead of use and brings it into memory in the background. -1 when it can't be opened.
int LoadArchiveAhead(std::string_view path);
bool IsArchiveLoadedByPath(std::string_view path);  // it is there completely
void DropArchiveReference(std::string_view path);   // ends that

// Where a path lies in the archives.
struct ArchivePlace {
    std::shared_ptr<const PackArchive> archive;
    const PackArchive::Member* member = nullptr;
};
std::optional<ArchivePlace> FindInArchives(std::string_view path);
std::vector<platform::FolderEntry> ListInArchives(std::string_view folder);  // unsorted; a name may come twice
std::string FolderOfArchive(
    std::string_view path);                     // the folder that this file stands for; empty when it is no archive
bool IsHiddenByArchive(std::string_view path);  // what is written there would not be found

}  // namespace library
