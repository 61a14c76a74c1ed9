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

constexpr uint64_t HighestRatio = 1032;  // zlib's maximum compression ratio

template <class Number>
void Append(std::vector<std::byte>& bytes, Number number) {
    const auto raw = std::as_bytes(std::span(&number, 1));
    bytes.insert(bytes.end(), raw.begin(), raw.end());
}

std::optional<std::vector<std::byte>> Unpack(std::span<const std::byte> packed, uint64_t size) {
    if (size > limits::WholeFile || size > packed.size() * HighestRatio) return std::nullopt;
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

PackArchive::Opened OpenOrLog(const std::string& path, std::string_view keyText) {
    auto archive = PackArchive::Open(path, keyText);
    if (archive) return archive;
    return Report(Error{"The archive " + path + " can't be opened: " + archive.GetError().text});
}

// The archives that replace folders, for one set of ArchiveSettings. A lookup holds a reference to this object, so it
// stays valid even if the settings are replaced in the meantime.
class FolderArchives {
public:
    struct Known {
        std::shared_ptr<const PackArchive> archive;  // null if there is no usable archive
        std::optional<Error> error;                  // set if the archive exists but can't be opened
    };

    explicit FolderArchives(ArchiveSettings settings) : settings(std::move(settings)) {}
    const ArchiveSettings settings;

    // Looks for a folder's archive only once. While it is being opened, only lookups of the same folder block.
    const Known& Of(const std::string& folder) {
        Place& place = PlaceOf(folder);
        std::call_once(place.once, [&] { place.known = Look(folder + "." + settings.extension); });
        return place.known;
    }

private:
    struct Place {
        std::once_flag once;
        Known known;
    };
    Place& PlaceOf(const std::string& folder) {
        const std::lock_guard lock(mutex);
        return places[folder];  // references to map elements stay valid
    }
    Known Look(const std::string& path) const {
        if (!platform::FileExists(path) || (settings.isAllowed && !settings.isAllowed(path))) return {};
        auto archive = OpenOrLog(path, settings.keyText);
        return archive ? Known{.archive = *std::move(archive)} : Known{.error = archive.GetError()};
    }

    std::mutex mutex;
    std::map<std::string, Place> places;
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
    std::shared_ptr<FolderArchives> ofFolders = std::make_shared<FolderArchives>(ArchiveSettings{});
    std::map<std::string, PreloadedArchive> preloaded;
} archives [[gnu::init_priority(101)]];

std::shared_ptr<FolderArchives> GetFolderArchives() {
    const std::lock_guard lock(archives.mutex);
    return archives.ofFolders;
}

}  // namespace

static std::optional<ArchiveHeader> ReadHead(std::span<const std::byte> bytes) {
    platform::ByteReader reader(bytes);
    if (bytes.size() < ArchiveHeader::Size || !reader.StartsWith("DX")) return std::nullopt;
    reader.Seek(2);
    ArchiveHeader head = {.version = reader.Read<uint16_t>()};
    if (head.version != ArchiveHeader::CurrentVersion) return head;
    if (!std::ranges::equal(reader.Take(4), std::string_view("VARN"))) return std::nullopt;
    for (uint64_t* number : {&head.indexOffset, &head.storedIndexSize, &head.indexSize})
        *number = reader.Read<uint64_t>();
    head.fingerprint = reader.Read<Cipher::Fingerprint>();
    head.kind = reader.Read<uint16_t>();
    head.salt = reader.Read<Salt>();
    return head;
}

static std::vector<std::byte> WriteHead(const ArchiveHeader& head) {
    std::vector<std::byte> bytes;
    for (const char c : {'D', 'X'}) Append(bytes, c);
    Append(bytes, uint16_t(head.version));
    for (const char c : {'V', 'A', 'R', 'N'}) Append(bytes, c);
    for (const uint64_t number : {head.indexOffset, head.storedIndexSize, head.indexSize}) Append(bytes, number);
    Append(bytes, head.fingerprint);
    Append(bytes, uint16_t(head.kind));
    Append(bytes, head.salt);
    return bytes;
}

std::optional<ArchiveHeader> ReadArchiveHeader(const platform::File& file) {
    std::array<std::byte, ArchiveHeader::Size> bytes;
    return ReadHead(std::span(bytes).first(file.ReadAt(0, bytes)));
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

PackArchive::Opened PackArchive::Checked(std::shared_ptr<PackArchive> archive, std::string_view keyText) {
    const ArchiveError error = archive->Read(keyText);
    if (error != ArchiveError::None) return Error{std::string(Describe(error))};
    return archive;
}

PackArchive::Opened PackArchive::Open(std::string_view path, std::string_view keyText) {
    auto archive = std::make_shared<PackArchive>();
    archive->path = path;
    archive->file = platform::File::Open(path);
    if (!archive->file) return Error{std::string(Describe(ArchiveError::NoFile))};
    return Checked(std::move(archive), keyText);
}

PackArchive::Opened PackArchive::Open(std::vector<std::byte> file, std::string_view keyText) {
    auto archive = std::make_shared<PackArchive>();
    archive->path = "in memory";
    archive->memory = std::move(file);
    return Checked(std::move(archive), keyText);
}

ArchiveError PackArchive::FindError(std::string_view path, std::string_view keyText) {
    PackArchive archive;
    archive.file = platform::File::Open(path);
    return archive.file ? archive.Read(keyText) : ArchiveError::NoFile;
}

std::optional<std::vector<std::byte>> PackArchive::ReadStored(uint64_t offset, uint64_t size,
                                                              std::span<const std::byte> associatedData) const {
    const uint64_t whole = Size(), overhead = cipher ? Cipher::Size : 0;
    if (size > limits::WholeFile || offset > whole || size > whole - offset || overhead > whole - offset - size)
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
    std::vector<std::byte> start(ArchiveHeader::Size);
    if (file)
        start.resize(file->ReadAt(0, start));
    else
        start.assign(memory.begin(), memory.begin() + ptrdiff_t(std::min(memory.size(), start.size())));
    const auto head = ReadHead(start);
    if (!head || head->version != ArchiveHeader::CurrentVersion) return ArchiveError::NoArchive;
    if (head->kind == ArchiveHeader::Encrypted) {
        if (keyText.empty()) return ArchiveError::NoKey;
        cipher = Cipher::Make(keyText, head->salt);
        if (!cipher) return ArchiveError::NoMemory;
        if (cipher->GetFingerprint() != head->fingerprint) return ArchiveError::WrongKey;
    }
    const auto packed = ReadStored(head->indexOffset, head->storedIndexSize, start);
    const auto index = packed ? Unpack(*packed, head->indexSize) : std::nullopt;
    return index && ReadIndex(*index) ? ArchiveError::None : ArchiveError::Corrupt;
}

bool PackArchive::ReadIndex(std::span<const std::byte> index) {
    const uint64_t whole = Size();
    for (platform::ByteReader reader(index); reader.Remaining();) {
        const auto name = reader.Take(reader.Read<uint32_t>());
        Member member = {.path = std::string(name.begin(), name.end())};
        for (uint64_t* number : {&member.offset, &member.storedSize, &member.size}) *number = reader.Read<uint64_t>();
        member.modified = reader.Read<int64_t>();
        if (!reader.Ok()) return false;
        if (member.offset > whole || member.storedSize > whole - member.offset) return false;
        members.emplace(platform::FoldName(member.path), member);
    }
    return true;
}

Result<int> PackArchive::Write(std::string_view folder, std::string_view path, std::string_view keyText) {
    ArchiveHeader head = {.version = ArchiveHeader::CurrentVersion};
    std::optional<Cipher> cipher;
    if (!keyText.empty()) {
        head.kind = ArchiveHeader::Encrypted;
        head.salt = MakeSalt();
        cipher = Cipher::Make(keyText, head.salt);
        if (!cipher) return Error{"Not enough memory to derive the key"};
        head.fingerprint = cipher->GetFingerprint();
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
        const std::string full = std::string(folder) + "/" + name;
        const auto file = platform::File::Open(full);
        const auto entry = platform::FindEntry(full);
        if (!file || !entry) return Error{full + ": The file can't be opened"};
        if (old && file->IsSameAs(*old)) continue;
        auto content = file->ReadWhole();
        if (!content) return Error{full + ": " + content.GetError().text};
        const auto [twin, isNew] = packedNames.try_emplace(platform::FoldName(name), name);
        if (!isNew) return Error{twin->second + " and " + name + " clash: file names in a game are case-insensitive"};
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
    head.indexOffset = archive.size();
    head.storedIndexSize = packed.size();
    head.indexSize = index.size();
    const std::vector<std::byte> start = WriteHead(head);
    std::ranges::copy(start, archive.begin());
    store(packed, start);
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
    std::u32string start = platform::FoldName(Normalize(folder));
    if (!start.empty()) start += U'/';
    const auto depth = std::ranges::count(start, U'/');
    std::vector<platform::FolderEntry> entries;
    for (auto at = members.lower_bound(start); at != members.end() && at->first.starts_with(start); ++at) {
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
    auto anew = std::make_shared<FolderArchives>(settings);
    const std::lock_guard lock(archives.mutex);
    archives.ofFolders.swap(anew);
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

// Calls look(archive state, path within the archive) for each parent folder of `path`, outermost first, until it
// returns true.
static void LookInArchives(FolderArchives& ofFolders, std::string_view path, auto look) {
    if (!ofFolders.settings.on) return;
    const std::string whole = Normalize(path);
    for (size_t slash = whole.find('/', 1); slash != whole.npos; slash = whole.find('/', slash + 1))
        if (look(ofFolders.Of(whole.substr(0, slash)), std::string_view(whole).substr(slash + 1))) return;
}

std::string FileKey(std::string_view path) {
    // Fold each component separately: a folder's name may be stored in CP932 and the names inside it in UTF-8.
    const std::string whole = Normalize(path);
    std::string key;
    for (size_t at = 0, end; at < whole.size(); at = end) {
        end = std::min(whole.find('/', at + 1), whole.size());
        for (const char32_t code : platform::FoldName(whole.substr(at, end - at))) platform::AppendCharCode(key, code);
    }
    return key;
}

static std::optional<ArchiveLocation> FindIn(FolderArchives& ofFolders, std::string_view path) {
    std::optional<ArchiveLocation> location;
    LookInArchives(ofFolders, path, [&](const FolderArchives::Known& known, std::string_view rest) {
        if (const auto* member = known.archive ? known.archive->Find(rest) : nullptr)
            location = {known.archive, member};
        return location.has_value();
    });
    return location;
}

std::optional<ArchiveLocation> FindInArchives(std::string_view path) {
    const auto ofFolders = GetFolderArchives();
    if (ofFolders->settings.diskFirst && platform::FileExists(path)) return std::nullopt;
    return FindIn(*ofFolders, path);
}

bool IsHiddenByArchive(std::string_view path) {
    const auto ofFolders = GetFolderArchives();
    return !ofFolders->settings.diskFirst && FindIn(*ofFolders, path);
}

std::optional<Error> FindArchiveError(std::string_view path) {
    std::optional<Error> error;
    LookInArchives(*GetFolderArchives(), path, [&](const FolderArchives::Known& known, std::string_view) {
        error = known.error;
        return error.has_value();
    });
    return error;
}

std::vector<platform::FolderEntry> ListInArchives(std::string_view folder) {
    std::vector<platform::FolderEntry> found;
    const auto take = [&](const FolderArchives::Known& known, std::string_view rest) {
        if (known.archive)
            std::ranges::move(known.archive->List(rest.substr(0, rest.rfind('/') + 1)), std::back_inserter(found));
        return false;
    };
    const auto ofFolders = GetFolderArchives();
    const std::string inside = std::string(folder) + "/";
    LookInArchives(*ofFolders, inside + "*", take);
    if (ofFolders->settings.diskFirst)
        std::erase_if(found, [&](const auto& entry) { return platform::FileExists(inside + entry.name); });
    return found;
}

std::string FolderOfArchive(std::string_view path) {
    const auto ofFolders = GetFolderArchives();
    if (!ofFolders->settings.on) return {};
    const std::u32string ending = platform::FoldName("." + ofFolders->settings.extension);
    const std::string folder(path.substr(0, path.rfind('.')));
    return platform::FoldName(path).ends_with(ending) && ofFolders->Of(Normalize(folder)).archive ? folder
                                                                                                  : std::string();
}

}  // namespace library
