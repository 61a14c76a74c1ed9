// Archives. An archive is a single file that replaces one of a game's folders, such as "Data.varn" for "Data/". Games
// run directly from archives, without unpacking them. Once archives are enabled (SetArchiveSettings), a path is by
// default looked up in the archives of its parent folders, outermost first, and then on disk.
//
// File format (little-endian). The header is 64 bytes:
//    0  "DX"
//    2  u16 version: 8
//    4  "VARN"
//    8  u64 offset of the index
//   16  u64 stored size of the index
//   24  u64 uncompressed size of the index
//   32  14 bytes: key fingerprint (Cipher::Fingerprint)
//   46  u16 kind: 0 for plain, 300 for encrypted
//   48  16 bytes: salt for the key
// The members' data follows back to back, and then the index, compressed with zlib. For each member the index holds:
//   u32 path length, the path (UTF-8, separated by "/"), u64 offset, u64 stored size, u64 uncompressed size,
//   i64 modification time in seconds since 1970
// A member is compressed with zlib if its two sizes differ. In an encrypted archive, each member and the index are
// encrypted separately (cipher.h) and take up 16 bytes more than their stored size. Each uses its offset as the nonce,
// and the index has the header as its associated data.
//
// Nothing in an archive is trusted. If it is corrupt, opening it or loading the affected member fails with an error.
// The exception is the data of a member that is neither compressed nor encrypted, which has no checksum.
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

struct ArchiveHeader {
    static constexpr size_t Size = 64;        // bytes in the file
    static constexpr int CurrentVersion = 8;  // the only supported version
    enum Kind { Plain = 0, Encrypted = 300 };
    int version = 0, kind = 0;
    uint64_t indexOffset = 0, storedIndexSize = 0, indexSize = 0;
    Cipher::Fingerprint fingerprint{};
    Salt salt{};
};
std::optional<ArchiveHeader> ReadArchiveHeader(const platform::File& file);  // returns nothing if it isn't an archive

enum class ArchiveError { None, NoFile, NoArchive, NoKey, WrongKey, Corrupt, NoMemory };

class PackArchive {
public:
    struct Member {
        std::string path;  // within the archive, spelled as when it was packed
        uint64_t offset = 0, storedSize = 0, size = 0;
        int64_t modified = 0;  // seconds since 1970
        bool Compressed() const { return storedSize != size; }
    };

    using OpenResult = Result<std::shared_ptr<const PackArchive>>;  // never null
    static OpenResult Open(std::string_view path, std::string_view keyText = {});
    static OpenResult Open(std::vector<std::byte> file, std::string_view keyText = {});
    static ArchiveError FindError(std::string_view path, std::string_view keyText = {});  // returns why Open would fail
    // Packs all files in a folder and its subfolders, and returns the file count. Files are compressed where that saves
    // enough space. Hidden files and the archive itself are skipped. A non-empty `keyText` encrypts the archive.
    // Without encryption, the same files and modification times always produce the same archive.
    static Result<int> Write(std::string_view folder, std::string_view path, std::string_view keyText = {});

    const Member* Find(std::string_view path) const;  // case-insensitive; returns null if not found
    std::vector<std::string> Names() const;           // returns the paths of all files, sorted
    // Lists the files and subfolders of a folder in the archive; "" is the root. Empty if the folder doesn't exist.
    std::vector<platform::FolderEntry> List(std::string_view folder) const;

    // Reads a member. Fails if it is corrupt, if the archive's size has changed since opening, or on a read error.
    Result<std::vector<std::byte>> Load(const Member& member) const;
    bool IsStoredPlain(const Member& member) const;  // true if it is on disk, uncompressed and unencrypted
    // Returns the archive's file, or null for an archive in memory. Fails if the file's size has changed.
    Result<std::shared_ptr<platform::File>> OpenFile() const;

    // Reads the whole file into the operating system's cache. Other threads can use the archive in the meantime.
    void Preload(const std::stop_token& stop) const;

private:
    std::string path;
    std::shared_ptr<platform::File> file;  // null if the archive is in `memory`
    std::vector<std::byte> memory;
    std::optional<Cipher> cipher;
    std::map<std::u32string, Member> members;  // keyed by case-folded path

    uint64_t Size() const { return file ? uint64_t(file->Size()) : memory.size(); }
    ArchiveError Read(std::string_view keyText);
    bool ReadIndex(std::span<const std::byte> index);
    // Reads and decrypts the block stored at this offset. Returns nothing if it is unreadable or fails authentication.
    std::optional<std::vector<std::byte>> ReadStored(uint64_t offset, uint64_t size,
                                                     std::span<const std::byte> associatedData = {}) const;
    static OpenResult ReadAndValidate(std::shared_ptr<PackArchive> archive, std::string_view keyText);
};

struct ArchiveSettings {
    bool on = false;                 // if false, files are read only from disk
    std::string extension = "varn";  // without the dot
    std::string keyText = {};        // the key for encrypted archives
    bool diskFirst = false;          // if true, files on disk take precedence over archives
    // Decides whether the archive at `path` may be used. If unset, all archives may. Can be called on any thread.
    std::function<bool(const std::string& path)> isAllowed = {};
};
void SetArchiveSettings(const ArchiveSettings& settings);  // also discards the results of earlier archive searches

// Opens an archive and preloads it into the system's file cache in the background. Returns false if it can't be opened.
bool PreloadArchive(std::string_view path);
bool IsArchivePreloaded(std::string_view path);  // returns true once preloading has finished
void ReleaseArchive(std::string_view path);      // stops preloading and releases the archive

// The location of a file in an archive.
struct ArchiveLocation {
    std::shared_ptr<const PackArchive> archive;
    const PackArchive::Member* member = nullptr;
};
std::optional<ArchiveLocation> FindInArchives(std::string_view path);
// Returns the error of an archive that might contain the path but can't be opened, if there is one.
std::optional<Error> FindArchiveError(std::string_view path);
std::vector<platform::FolderEntry> ListInArchives(std::string_view folder);  // unsorted; may contain duplicates
std::string FolderOfArchive(std::string_view path);  // returns the folder that an archive replaces, or "" if none
bool IsHiddenByArchive(std::string_view path);       // true if a packed file would hide a file written to this path

}  // namespace library
