// Archives: one file that stands for a folder of a game, "Data.varn" for "Data/". Games are played from them without
// being unpacked: a path is looked up in the archives of its folders, outermost first, then on the disk.
//
// Layout, little-endian. The head has 64 bytes:
//   0  "DX"     2  u16 version, 8     4  "VARN"
//   8  u64 offset of the index     16  u64 its stored size     24  u64 its size
//   32  14 bytes, the mark of the key     46  u16 kind: 0, or 300 under a key     48  16 bytes, the key's salt
// Then the members' bytes one behind another, then the index, compressed with zlib. For each member it holds
//   u32 length of the path, the path in UTF-8 with "/", u64 offset, u64 stored size, u64 size, i64 seconds since 1970
// A member is compressed with zlib when its two sizes differ. Under a key each member and the index is sealed
// (cipher.h) and 16 bytes longer than its stored size; its number is its offset, and the head stands beside the index.
// Nothing in an archive is trusted: a damaged one is refused or gives no member, and tells why.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "library/core/result.h"
#include "library/files/cipher.h"
#include "library/files/streams.h"

namespace library {

struct ArchiveHead {
    static constexpr size_t Size = 64;        // of it in the file
    static constexpr int CurrentVersion = 8;  // the only one that can be read
    enum Kind { Plain = 0, UnderKey = 300 };
    int version = 0, kind = 0;
    uint64_t indexOffset = 0, storedIndexSize = 0, indexSize = 0;
    Cipher::Mark mark{};
    Salt salt{};
};
std::optional<ArchiveHead> ReadArchiveHead(const platform::File& file);  // nothing when it is no archive

enum class ArchiveFault { None, NoFile, NoArchive, NoKey, WrongKey, Damaged, NoMemory };

class PackArchive {
public:
    struct Member {
        std::string path;  // within the archive, as it was packed
        uint64_t offset = 0, storedSize = 0, size = 0;
        int64_t modified = 0;  // seconds since 1970
        bool Compressed() const { return storedSize != size; }
    };

    using Opened = Result<std::shared_ptr<const PackArchive>>;  // never null
    static Opened Open(std::string_view path, std::string_view keyText = {});
    static Opened Open(std::vector<std::byte> file, std::string_view keyText = {});
    static ArchiveFault FindFault(std::string_view path, std::string_view keyText = {});  // why Open gives none
    // Packs all files below a folder, those that gain by it compressed, and tells how many. Hidden ones and the archive
    // itself stay out. The same files give the same archive, unless it is under a key: an empty text is none.
    static Result<int> Write(std::string_view folder, std::string_view path, std::string_view keyText = {});

    const Member* Find(std::string_view path) const;  // whatever its letter case; null when absent
    std::vector<std::string> Names() const;           // of all files, with their folders, sorted
    // The files and folders in a folder of the archive; "" is the whole. Nothing when there is no such folder.
    std::vector<platform::FolderEntry> List(std::string_view folder) const;

    // A fault when the member is damaged, the archive has changed since it was opened, or its disk is gone.
    Result<std::vector<std::byte>> Load(const Member& member) const;
    bool IsStoredPlain(const Member& member) const;            // in the file as it is
    Result<std::shared_ptr<platform::File>> OpenFile() const;  // itself, as long as it has not changed

    // Lets the system read the whole file into its memory; another thread may read meanwhile.
    void ReadAhead(const std::stop_token& stop) const;

private:
    std::string path;
    std::shared_ptr<platform::File> file;  // null: the bytes are in memory
    std::vector<std::byte> memory;
    std::optional<Cipher> cipher;
    std::map<std::u32string, Member> members;  // by folded path

    uint64_t Size() const { return file ? uint64_t(file->Size()) : memory.size(); }
    ArchiveFault Read(std::string_view keyText);
    bool ReadIndex(std::span<const std::byte> index);
    // What Write has stored at this offset; nothing when it is another one now.
    std::optional<std::vector<std::byte>> ReadStored(uint64_t offset, uint64_t size,
                                                     std::span<const std::byte> beside = {}) const;
    static Opened Checked(std::shared_ptr<PackArchive> archive, std::string_view keyText);
};

struct ArchiveSettings {
    bool on = false;                 // else files come from the disk alone
    std::string extension = "varn";  // without its dot
    std::string keyText = {};        // for those that are under a key
    bool diskFirst = false;          // else the archives go before the disk
    // Whether the archive of this path may stand for its folder; without it, each may. Any thread asks.
    std::function<bool(const std::string& path)> isAllowed = {};
};
void SetArchiveSettings(const ArchiveSettings& settings);  // from then on archives are looked for anew

// Opens an archive ahead of use and brings it into memory in the background. False when it can't be opened.
bool LoadArchiveAhead(std::string_view path);
bool IsArchiveLoadedByPath(std::string_view path);  // it is there completely
void DropArchiveReference(std::string_view path);   // ends that

// Where a path lies in the archives.
struct ArchivePlace {
    std::shared_ptr<const PackArchive> archive;
    const PackArchive::Member* member = nullptr;
};
std::optional<ArchivePlace> FindInArchives(std::string_view path);
std::optional<Fault> FindClosedArchive(std::string_view path);  // that may hold it, and why it can't be opened
std::vector<platform::FolderEntry> ListInArchives(std::string_view folder);  // unsorted; a name may come twice
std::string FolderOfArchive(std::string_view path);  // that this file stands for; empty when it is no archive
bool IsHiddenByArchive(std::string_view path);       // what is written there would not be found

}  // namespace library
