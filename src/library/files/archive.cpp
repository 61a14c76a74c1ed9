#include "library/files/archive.h"

#include <libdeflate.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <thread>

#include "library/core/limits.h"
#include "library/core/log.h"
#include "platform/byte_reader.h"
#include "platform/files.h"
#include "platform/utf8.h"

namespace library {
namespace {

constexpr uint64_t MaxDeflateRatio = 1032;  // the most bytes that one deflated byte can expand to

template <class Number>
void Append(std::vector<std::byte>& bytes, Number number) {
    const auto raw = std::as_bytes(std::span(&number, 1));
    bytes.insert(bytes.end(), raw.begin(), raw.end());
}

std::optional<std::vector<std::byte>> Unpack(std::span<const std::byte> packed, uint64_t size) {
    if (size > limits::WholeFile || size > packed.size() * MaxDeflateRatio) return std::nullopt;
    std::vector<std::byte> result(size);
    const std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> unpacker(
        libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    if (libdeflate_zlib_decompress(unpacker.get(), packed.data(), packed.size(), result.data(), size, nullptr) !=
        LIBDEFLATE_SUCCESS)
        return std::nullopt;
    return result;
}

std::vector<std::byte> Pack(std::span<const std::byte> bytes) {
    const std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> packer(
        libdeflate_alloc_compressor(9), libdeflate_free_compressor);
    std::vector<std::byte> result(libdeflate_zlib_compress_bound(packer.get(), bytes.size()));
    result.resize(libdeflate_zlib_compress(packer.get(), bytes.data(), bytes.size(), result.data(), result.size()));
    return result;
}

// "Data\\Map/./Town.mps" -> "Data/Map/Town.mps"
std::string Normalize(std::string_view path) {
    std::string result;
    for (size_t at = 0; at <= path.size();) {
        const size_t end = std::min(path.find_first_of("/\\", at), path.size());
        const std::string_view part = path.substr(at, end - at);
        if (part == ".." && !result.empty() && !result.ends_with("../")) {
            result.pop_back();
            result.resize(result.rfind('/') + 1);
        } else if ((!part.empty() && part != ".") || (at == 0 && end == 0)) {
            result.append(part) += '/';
        }
        at = end + 1;
    }
    if (!result.empty()) result.pop_back();
    return result;
}

void CollectFiles(const std::string& folder, const std::string& prefix, std::vector<std::string>& found) {
    for (const auto& entry : platform::ListFolder(folder + "/" + prefix)) {
        if (entry.name.starts_with('.')) continue;  // skip hidden entries such as .git
        if (entry.isFolder)
            CollectFiles(folder, prefix + entry.name + "/", found);
        else
            found.push_back(prefix + entry.name);
    }
}

PackArchive::OpenResult OpenOrLog(const std::string& path, std::string_view keyText) {
    auto archive = PackArchive::Open(path, keyText);
    if (archive) return archive;
    return Report(Error{"The archive " + path + " can't be opened: " + archive.GetError().text});
}

// The archives that replace folders, for one set of ArchiveSettings. A lookup holds a reference to this object, so it
// stays valid even if the settings are replaced in the meantime.
class FolderArchives {
public:
    struct CachedArchive {
        std::shared_ptr<const PackArchive> archive;  // null if there is no usable archive
        std::optional<Error> error;                  // set if the archive exists but can't be opened
    };

    explicit FolderArchives(ArchiveSettings settings) : settings(std::move(settings)) {}
    const ArchiveSettings settings;

    // Looks for a folder's archive only once. While it is being opened, only lookups of the same folder block.
    const CachedArchive& Find(const std::string& folder) {
        CacheEntry& entry = GetCacheEntry(folder);
        std::call_once(entry.once, [&] { entry.cached = OpenArchive(folder + "." + settings.extension); });
        return entry.cached;
    }

private:
    struct CacheEntry {
        std::once_flag once;
        CachedArchive cached;
    };
    CacheEntry& GetCacheEntry(const std::string& folder) {
        const std::lock_guard lock(mutex);
        return cache[folder];  // references to map elements stay valid
    }
    CachedArchive OpenArchive(const std::string& path) const {
        if (!platform::FileExists(path) || (settings.isAllowed && !settings.isAllowed(path))) return {};
        auto archive = OpenOrLog(path, settings.keyText);
        return archive ? CachedArchive{.archive = *std::move(archive)} : CachedArchive{.error = archive.GetError()};
    }

    std::mutex mutex;
    std::map<std::string, CacheEntry> cache;
};

// An archive that is being preloaded on its own thread.
struct PreloadedArchive {
    std::shared_ptr<const PackArchive> archive;
    std::atomic<bool> loaded = false;
    std::jthread thread;
    explicit PreloadedArchive(std::shared_ptr<const PackArchive> opened)
        : archive(std::move(opened)), thread([this](const std::stop_token& stop) {
              archive->Preload(stop);
              loaded = true;
          }) {}
};

// Constructed before any thread or program global, so it outlives the globals, whose destructors may still save files.
struct {
    std::mutex mutex;
    std::shared_ptr<FolderArchives> folderArchives = std::make_shared<FolderArchives>(ArchiveSettings{});
    std::map<std::string, PreloadedArchive> preloaded;
} archives [[gnu::init_priority(101)]];

std::shared_ptr<FolderArchives> GetFolderArchives() {
    const std::lock_guard lock(archives.mutex);
    return archives.folderArchives;
}

}  // namespace

static std::optional<ArchiveHeader> ParseArchiveHeader(std::span<const std::byte> bytes) {
    platform::ByteReader reader(bytes);
    if (bytes.size() < ArchiveHeader::Size || !reader.StartsWith("DX")) return std::nullopt;
    reader.Seek(2);
    ArchiveHeader header = {.version = reader.Read<uint16_t>()};
    if (header.version != ArchiveHeader::CurrentVersion) return header;
    if (!std::ranges::equal(reader.Take(4), std::string_view("VARN"))) return std::nullopt;
    for (uint64_t* number : {&header.indexOffset, &header.storedIndexSize, &header.indexSize})
        *number = reader.Read<uint64_t>();
    header.fingerprint = reader.Read<Cipher::Fingerprint>();
    header.kind = reader.Read<uint16_t>();
    header.salt = reader.Read<Salt>();
    return header;
}

static std::vector<std::byte> SerializeArchiveHeader(const ArchiveHeader& header) {
    std::vector<std::byte> bytes;
    for (const char c : {'D', 'X'}) Append(bytes, c);
    Append(bytes, uint16_t(header.version));
    for (const char c : {'V', 'A', 'R', 'N'}) Append(bytes, c);
    for (const uint64_t number : {header.indexOffset, header.storedIndexSize, header.indexSize}) Append(bytes, number);
    Append(bytes, header.fingerprint);
    Append(bytes, uint16_t(header.kind));
    Append(bytes, header.salt);
    return bytes;
}

std::optional<ArchiveHeader> ReadArchiveHeader(const platform::File& file) {
    std::array<std::byte, ArchiveHeader::Size> bytes;
    return ParseArchiveHeader(std::span(bytes).first(file.ReadAt(0, bytes)));
}

static std::string_view Describe(ArchiveError error) {
    switch (error) {
        case ArchiveError::None: break;
        case ArchiveError::NoFile: return "there is no such file";
        case ArchiveError::NoArchive: return "it is not an archive in a supported format";
        case ArchiveError::NoKey: return "it is encrypted and no key was given";
        case ArchiveError::WrongKey: return "it is encrypted with a different key";
        case ArchiveError::Corrupt: return "it is corrupt";
        case ArchiveError::NoMemory: return "there is not enough memory to derive the key";
    }
    return "no error";
}

PackArchive::OpenResult PackArchive::ReadAndValidate(std::shared_ptr<PackArchive> archive, std::string_view keyText) {
    const ArchiveError error = archive->Read(keyText);
    if (error != ArchiveError::None) return Error{std::string(Describe(error))};
    return archive;
}

PackArchive::OpenResult PackArchive::Open(std::string_view path, std::string_view keyText) {
    auto archive = std::make_shared<PackArchive>();
    archive->path = path;
    archive->file = platform::File::Open(path);
    if (!archive->file) return Error{std::string(Describe(ArchiveError::NoFile))};
    return ReadAndValidate(std::move(archive), keyText);
}

PackArchive::OpenResult PackArchive::Open(std::vector<std::byte> file, std::string_view keyText) {
    auto archive = std::make_shared<PackArchive>();
    archive->path = "in memory";
    archive->memory = std::move(file);
    return ReadAndValidate(std::move(archive), keyText);
}

ArchiveError PackArchive::FindError(std::string_view path, std::string_view keyText) {
    PackArchive archive;
    archive.file = platform::File::Open(path);
    return archive.file ? archive.Read(keyText) : ArchiveError::NoFile;
}

std::optional<std::vector<std::byte>> PackArchive::ReadStored(uint64_t offset, uint64_t size,
                                                              std::span<const std::byte> associatedData) const {
    const uint64_t archiveSize = Size(), overhead = cipher ? Cipher::Overhead : 0;
    if (size > limits::WholeFile || offset > archiveSize || size > archiveSize - offset ||
        overhead > archiveSize - offset - size)
        return std::nullopt;
    std::vector<std::byte> bytes;
    if (file) {
        bytes.resize(size + overhead);
        if (file->ReadAt(int64_t(offset), bytes) < bytes.size()) return std::nullopt;
    } else {
        const auto start = memory.begin() + ptrdiff_t(offset);
        bytes.assign(start, start + ptrdiff_t(size + overhead));
    }
    if (cipher && !cipher->Decrypt(bytes, offset, associatedData)) return std::nullopt;
    return bytes;
}

ArchiveError PackArchive::Read(std::string_view keyText) {
    std::vector<std::byte> headerBytes(ArchiveHeader::Size);
    if (file)
        headerBytes.resize(file->ReadAt(0, headerBytes));
    else
        headerBytes.assign(memory.begin(), memory.begin() + ptrdiff_t(std::min(memory.size(), headerBytes.size())));
    const auto header = ParseArchiveHeader(headerBytes);
    if (!header || header->version != ArchiveHeader::CurrentVersion) return ArchiveError::NoArchive;
    if (header->kind == ArchiveHeader::Encrypted) {
        if (keyText.empty()) return ArchiveError::NoKey;
        cipher = Cipher::Make(keyText, header->salt);
        if (!cipher) return ArchiveError::NoMemory;
        if (cipher->GetFingerprint() != header->fingerprint) return ArchiveError::WrongKey;
    }
    const auto packed = ReadStored(header->indexOffset, header->storedIndexSize, headerBytes);
    const auto index = packed ? Unpack(*packed, header->indexSize) : std::nullopt;
    return index && ReadIndex(*index) ? ArchiveError::None : ArchiveError::Corrupt;
}

bool PackArchive::ReadIndex(std::span<const std::byte> index) {
    const uint64_t archiveSize = Size();
    for (platform::ByteReader reader(index); reader.Remaining();) {
        const auto name = reader.Take(reader.Read<uint32_t>());
        Member member = {.path = std::string(name.begin(), name.end())};
        for (uint64_t* number : {&member.offset, &member.storedSize, &member.size}) *number = reader.Read<uint64_t>();
        member.modified = reader.Read<int64_t>();
        if (!reader.Ok()) return false;
        if (member.offset > archiveSize || member.storedSize > archiveSize - member.offset) return false;
        members.emplace(platform::FoldName(member.path), member);
    }
    return true;
}

Result<int> PackArchive::Write(std::string_view folder, std::string_view path, std::string_view keyText) {
    ArchiveHeader header = {.version = ArchiveHeader::CurrentVersion};
    std::optional<Cipher> cipher;
    if (!keyText.empty()) {
        header.kind = ArchiveHeader::Encrypted;
        header.salt = MakeSalt();
        cipher = Cipher::Make(keyText, header.salt);
        if (!cipher) return Error{"Not enough memory to derive the key"};
        header.fingerprint = cipher->GetFingerprint();
    }
    std::vector<std::string> files;
    CollectFiles(std::string(folder), "", files);
    const auto old = platform::File::Open(path);        // the previous archive may be inside the folder
    std::map<std::u32string, std::string> packedNames;  // keyed by case-folded name
    std::vector<std::byte> archive(ArchiveHeader::Size), index;
    const auto store = [&](std::vector<std::byte>& block, std::span<const std::byte> associatedData) {
        if (cipher) cipher->Encrypt(block, archive.size(), associatedData);
        archive.insert(archive.end(), block.begin(), block.end());
    };
    for (const std::string& name : files) {
        const std::string fullPath = std::string(folder) + "/" + name;
        const auto file = platform::File::Open(fullPath);
        const auto entry = platform::FindEntry(fullPath);
        if (!file || !entry) return Error{fullPath + ": The file can't be opened"};
        if (old && file->IsSameAs(*old)) continue;
        auto content = file->ReadWhole();
        if (!content) return Error{fullPath + ": " + content.GetError().text};
        const auto [existing, isNew] = packedNames.try_emplace(platform::FoldName(name), name);
        if (!isNew)
            return Error{existing->second + " and " + name + " clash: file names in a game are case-insensitive"};
        const size_t size = content->size();
        if (std::vector<std::byte> packed = Pack(*content); packed.size() < size - size / 16)
            content = std::move(packed);
        Append(index, uint32_t(name.size()));
        const auto nameBytes = std::as_bytes(std::span(name));
        index.insert(index.end(), nameBytes.begin(), nameBytes.end());
        Append(index, uint64_t(archive.size()));
        Append(index, uint64_t(content->size()));
        Append(index, uint64_t(size));
        Append(index, entry->modified);
        store(*content, {});
    }
    std::vector<std::byte> packed = Pack(index);
    header.indexOffset = archive.size();
    header.storedIndexSize = packed.size();
    header.indexSize = index.size();
    const std::vector<std::byte> headerBytes = SerializeArchiveHeader(header);
    std::ranges::copy(headerBytes, archive.begin());
    store(packed, headerBytes);
    if (const auto written = platform::WriteFile(path, archive); !written) return written.GetError();
    return int(packedNames.size());
}

const PackArchive::Member* PackArchive::Find(std::string_view path) const {
    for (const std::string_view spelling : {path, platform::TrimPathEnd(path)})
        if (const auto found = members.find(platform::FoldName(Normalize(spelling))); found != members.end())
            return &found->second;
    return nullptr;
}

std::vector<std::string> PackArchive::Names() const {
    std::vector<std::string> names;
    for (const auto& [folded, member] : members) names.push_back(member.path);
    return names;
}

std::vector<platform::FolderEntry> PackArchive::List(std::string_view folder) const {
    std::u32string prefix = platform::FoldName(Normalize(folder));
    if (!prefix.empty()) prefix += U'/';
    const auto depth = std::ranges::count(prefix, U'/');
    std::vector<platform::FolderEntry> entries;
    for (auto at = members.lower_bound(prefix); at != members.end() && at->first.starts_with(prefix); ++at) {
        const Member& member = at->second;
        std::string_view name = member.path;
        for (auto i = depth; i > 0; --i) name.remove_prefix(name.find('/') + 1);
        const size_t slash = name.find('/');
        name = name.substr(0, slash);
        if (slash == name.npos)
            entries.push_back({std::string(name), false, int64_t(member.size), member.modified});
        else if (entries.empty() || !entries.back().isFolder || entries.back().name != name)
            entries.push_back({std::string(name), true, 0, member.modified});
        else
            entries.back().modified = std::max(entries.back().modified, member.modified);
    }
    return entries;
}

bool PackArchive::IsStoredPlain(const Member& member) const { return file && !cipher && !member.Compressed(); }

Result<std::shared_ptr<platform::File>> PackArchive::OpenFile() const {
    if (file && file->HasChanged()) return Error{"The archive " + path + " has changed since it was opened"};
    return file;
}

Result<std::vector<std::byte>> PackArchive::Load(const Member& member) const {
    if (const auto open = OpenFile(); !open) return open.GetError();
    auto bytes = ReadStored(member.offset, member.storedSize);
    if (bytes && member.Compressed()) bytes = Unpack(*bytes, member.size);
    if (!bytes) return Error{"The file is corrupt in the archive " + path};
    return *std::move(bytes);
}

void PackArchive::Preload(const std::stop_token& stop) const {
    std::vector<std::byte> piece(1 << 20);
    if (!file) return;
    for (int64_t at = 0; !stop.stop_requested(); at += int64_t(piece.size()))
        if (file->ReadAt(at, piece) < piece.size()) return;
}

void SetArchiveSettings(const ArchiveSettings& settings) {
    auto replacement = std::make_shared<FolderArchives>(settings);
    const std::lock_guard lock(archives.mutex);
    archives.folderArchives.swap(replacement);
}

bool PreloadArchive(std::string_view path) {
    const std::string name(path);
    auto archive = OpenOrLog(name, GetFolderArchives()->settings.keyText);
    if (!archive) return false;
    const std::lock_guard lock(archives.mutex);
    archives.preloaded.try_emplace(name, *std::move(archive));
    return true;
}

bool IsArchivePreloaded(std::string_view path) {
    const std::lock_guard lock(archives.mutex);
    const auto found = archives.preloaded.find(std::string(path));
    return found != archives.preloaded.end() && found->second.loaded;
}

void ReleaseArchive(std::string_view path) {
    const std::lock_guard lock(archives.mutex);
    archives.preloaded.erase(std::string(path));
}

// Calls visit(cached archive, path within the archive) for each parent folder of `path`, outermost first, until it
// returns true.
static void VisitParentArchives(FolderArchives& folderArchives, std::string_view path, auto visit) {
    if (!folderArchives.settings.on) return;
    const std::string normalized = Normalize(path);
    for (size_t slash = normalized.find('/', 1); slash != normalized.npos; slash = normalized.find('/', slash + 1))
        if (visit(folderArchives.Find(normalized.substr(0, slash)), std::string_view(normalized).substr(slash + 1)))
            return;
}

std::string FileKey(std::string_view path) {
    // Fold each component separately: a folder's name may be stored in CP932 and the names inside it in UTF-8.
    const std::string normalized = Normalize(path);
    std::string key;
    for (size_t at = 0, end; at < normalized.size(); at = end) {
        end = std::min(normalized.find('/', at + 1), normalized.size());
        for (const char32_t code : platform::FoldName(normalized.substr(at, end - at)))
            platform::AppendCharCode(key, code);
    }
    return key;
}

static std::optional<ArchiveLocation> FindIn(FolderArchives& folderArchives, std::string_view path) {
    std::optional<ArchiveLocation> location;
    VisitParentArchives(folderArchives, path, [&](const FolderArchives::CachedArchive& cached, std::string_view rest) {
        if (const auto* member = cached.archive ? cached.archive->Find(rest) : nullptr)
            location = {cached.archive, member};
        return location.has_value();
    });
    return location;
}

std::optional<ArchiveLocation> FindInArchives(std::string_view path) {
    const auto folderArchives = GetFolderArchives();
    if (folderArchives->settings.diskFirst && platform::FileExists(path)) return std::nullopt;
    return FindIn(*folderArchives, path);
}

bool IsHiddenByArchive(std::string_view path) {
    const auto folderArchives = GetFolderArchives();
    return !folderArchives->settings.diskFirst && FindIn(*folderArchives, path);
}

std::optional<Error> FindArchiveError(std::string_view path) {
    std::optional<Error> error;
    VisitParentArchives(*GetFolderArchives(), path, [&](const FolderArchives::CachedArchive& cached, std::string_view) {
        error = cached.error;
        return error.has_value();
    });
    return error;
}

std::vector<platform::FolderEntry> ListInArchives(std::string_view folder) {
    std::vector<platform::FolderEntry> found;
    const auto collect = [&](const FolderArchives::CachedArchive& cached, std::string_view rest) {
        if (cached.archive)
            std::ranges::move(cached.archive->List(rest.substr(0, rest.rfind('/') + 1)), std::back_inserter(found));
        return false;
    };
    const auto folderArchives = GetFolderArchives();
    const std::string prefix = std::string(folder) + "/";
    VisitParentArchives(*folderArchives, prefix + "*", collect);
    if (folderArchives->settings.diskFirst)
        std::erase_if(found, [&](const auto& entry) { return platform::FileExists(prefix + entry.name); });
    return found;
}

std::string FolderOfArchive(std::string_view path) {
    const auto folderArchives = GetFolderArchives();
    if (!folderArchives->settings.on) return {};
    const std::u32string ending = platform::FoldName("." + folderArchives->settings.extension);
    const std::string folder(path.substr(0, path.rfind('.')));
    return platform::FoldName(path).ends_with(ending) && folderArchives->Find(Normalize(folder)).archive
               ? folder
               : std::string();
}

}  // namespace library
