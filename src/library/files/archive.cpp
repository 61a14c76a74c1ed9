#include "files/archive.h"

#include <libdeflate.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <thread>

#include "core/log.h"
#include "platform/byte_reader.h"
#include "platform/files.h"

namespace library {
namespace {

constexpr size_t HeadSize = 64;
constexpr uint64_t HighestRatio = 1032;  // zlib never shrinks by more

template <class Number>
void Append(std::vector<std::byte>& bytes, Number number) {
    const auto raw = std::as_bytes(std::span(&number, 1));
    bytes.insert(bytes.end(), raw.begin(), raw.end());
}

std::optional<std::vector<std::byte>> Unpack(std::span<const std::byte> packed, uint64_t size) {
    if (size > packed.size() * HighestRatio) return std::nullopt;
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
        if (entry.isFolder)
            CollectFiles(folder, prefix + entry.name + "/", found);
        else
            found.push_back(prefix + entry.name);
    }
}

// The archives that stand for folders. Whether a folder has one is asked once.
class Archives {
public:
    std::mutex mutex;
    bool on = false, diskFirst = false;
    std::string extension = "varn";

    std::shared_ptr<const PackArchive> OfFolder(const std::string& folder) {
        const std::lock_guard lock(mutex);
        const auto [known, isNew] = opened.try_emplace(folder);
        if (isNew) known->second = PackArchive::Open(folder + "." + extension);
        return known->second;
    }
    void Forget() { opened.clear(); }

    // An archive that comes into memory on a thread of its own.
    struct Ahead {
        std::shared_ptr<const PackArchive> archive;
        std::atomic<bool> loaded = false;
        std::jthread thread;
        explicit Ahead(std::shared_ptr<const PackArchive> opened)
            : archive(std::move(opened)), thread([this] {
                  archive->ReadAhead();
                  loaded = true;
              }) {}
    };
    std::map<std::string, Ahead> ahead;

private:
    std::map<std::string, std::shared_ptr<const PackArchive>> opened;
};

Archives& TheArchives() {
    static Archives archives;
    return archives;
}

}  // namespace

std::optional<ArchiveHead> ReadArchiveHead(const platform::File& file) {
    std::array<std::byte, HeadSize> bytes;
    if (file.ReadAt(0, bytes) < HeadSize) return std::nullopt;
    platform::ByteReader reader(bytes);
    if (!reader.StartsWith("DX")) return std::nullopt;
    reader.Seek(2);
    ArchiveHead head = {.version = reader.Read<uint16_t>()};
    if (head.version != ArchiveHead::CurrentVersion) return head;
    if (!std::ranges::equal(reader.Take(4), std::string_view("VARN"))) return std::nullopt;
    for (uint64_t* number : {&head.indexOffset, &head.storedIndexSize, &head.indexSize})
        *number = reader.Read<uint64_t>();
    reader.Seek(46);
    head.kind = reader.Read<uint16_t>();
    return head;
}

std::shared_ptr<const PackArchive> PackArchive::Open(std::string_view path) {
    auto archive = std::make_shared<PackArchive>();
    archive->path = path;
    archive->file = platform::File::Open(path);
    if (!archive->file) return nullptr;
    if (archive->ReadIndex()) return archive;
    LogFormat("%s is no archive of this program, or it is damaged.", path);
    return nullptr;
}

std::optional<std::vector<std::byte>> PackArchive::ReadStored(uint64_t offset, uint64_t size) const {
    const auto whole = uint64_t(file->Size());
    if (offset > whole || size > whole - offset) return std::nullopt;
    std::vector<std::byte> bytes(size);
    if (file->ReadAt(int64_t(offset), bytes) < size) return std::nullopt;
    return bytes;
}

bool PackArchive::ReadIndex() {
    const auto head = ReadArchiveHead(*file);
    if (!head || head->version != ArchiveHead::CurrentVersion) return false;
    const auto packed = ReadStored(head->indexOffset, head->storedIndexSize);
    const auto index = packed ? Unpack(*packed, head->indexSize) : std::nullopt;
    if (!index) return false;
    const auto whole = uint64_t(file->Size());
    for (platform::ByteReader reader(*index); reader.Left();) {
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

int PackArchive::Write(std::string_view folder, std::string_view path) {
    std::vector<std::string> files;
    CollectFiles(std::string(folder), "", files);
    std::vector<std::byte> archive(HeadSize), index;
    for (const std::string& name : files) {
        const std::string full = std::string(folder) + "/" + name;
        const auto file = platform::File::Open(full);
        if (!file) return -1;
        std::vector<std::byte> content(size_t(file->Size()));
        if (file->ReadAt(0, content) != content.size()) return -1;
        const std::vector<std::byte> packed = Pack(content);
        const bool gains = packed.size() < content.size() - content.size() / 16;
        const std::vector<std::byte>& stored = gains ? packed : content;
        Append(index, uint32_t(name.size()));
        const auto nameBytes = std::as_bytes(std::span(name));
        index.insert(index.end(), nameBytes.begin(), nameBytes.end());
        Append(index, uint64_t(archive.size()));
        Append(index, uint64_t(stored.size()));
        Append(index, uint64_t(content.size()));
        Append(index, platform::FindEntry(full)->modified);
        archive.insert(archive.end(), stored.begin(), stored.end());
    }
    const std::vector<std::byte> packed = Pack(index);
    std::vector<std::byte> head;
    for (const char c : {'D', 'X'}) Append(head, c);
    Append(head, uint16_t(ArchiveHead::CurrentVersion));
    for (const char c : {'V', 'A', 'R', 'N'}) Append(head, c);
    for (const size_t number : {archive.size(), packed.size(), index.size()}) Append(head, uint64_t(number));
    std::ranges::copy(head, archive.begin());
    archive.insert(archive.end(), packed.begin(), packed.end());
    return platform::WriteFile(path, archive) ? 0 : -1;
}

const PackArchive::Member* PackArchive::Find(std::string_view path) const {
    for (const std::string_view spelling : {path, platform::CutPathEnd(path)})
        if (const auto found = members.find(platform::FoldName(Normalize(spelling))); found != members.end())
            return &found->second;
    return nullptr;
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

std::shared_ptr<platform::File> PackArchive::OpenFile() const {
    if (!file->HasChanged()) return file;
    LogFormat("%s has changed while the program runs, and can't be read any more.", path);
    return nullptr;
}

std::optional<std::vector<std::byte>> PackArchive::Load(const Member& member) const {
    if (!OpenFile()) return std::nullopt;
    auto bytes = ReadStored(member.offset, member.storedSize);
    if (bytes && member.Compressed()) bytes = Unpack(*bytes, member.size);
    if (!bytes) LogFormat("%s in %s can't be read.", member.path, path);
    return bytes;
}

void PackArchive::ReadAhead() const {
    std::vector<std::byte> piece(1 << 20);
    for (int64_t at = 0; file->ReadAt(at, piece) == piece.size();) at += int64_t(piece.size());
}

void EnableArchiveLookup(bool on) {
    Archives& archives = TheArchives();
    const std::lock_guard lock(archives.mutex);
    archives.on = on;
    archives.Forget();
}

void SetArchiveExtension(std::string_view extension) {
    Archives& archives = TheArchives();
    const std::lock_guard lock(archives.mutex);
    archives.extension = extension;
    archives.Forget();
}

void SetDiskFilesFirst(bool first) {
    Archives& archives = TheArchives();
    const std::lock_guard lock(archives.mutex);
    archives.diskFirst = first;
}

int LoadArchiveAhead(std::string_view path) {
    Archives& archives = TheArchives();
    auto archive = PackArchive::Open(path);
    if (!archive) return -1;
    const std::lock_guard lock(archives.mutex);
    archives.ahead.try_emplace(std::string(path), std::move(archive));
    return 0;
}

bool IsArchiveLoadedByPath(std::string_view path) {
    Archives& archives = TheArchives();
    const std::lock_guard lock(archives.mutex);
    const auto found = archives.ahead.find(std::string(path));
    return found != archives.ahead.end() && found->second.loaded;
}

void DropArchiveReference(std::string_view path) {
    Archives& archives = TheArchives();
    const std::lock_guard lock(archives.mutex);
    archives.ahead.erase(std::string(path));
}

// Calls `look` with each archive that stands for a folder above the path, outermost first, and with the path in it,
// until it finds something.
static void LookInArchives(std::string_view path, auto look) {
    Archives& archives = TheArchives();
    {
        const std::lock_guard lock(archives.mutex);
        if (!archives.on) return;
    }
    const std::string whole = Normalize(path);
    for (size_t slash = whole.find('/', 1); slash != whole.npos; slash = whole.find('/', slash + 1)) {
        const auto archive = archives.OfFolder(whole.substr(0, slash));
        if (archive && look(archive, std::string_view(whole).substr(slash + 1))) return;
    }
}

static bool AreDiskFilesFirst() {
    Archives& archives = TheArchives();
    const std::lock_guard lock(archives.mutex);
    return archives.diskFirst;
}

std::optional<ArchivePlace> FindInArchives(std::string_view path) {
    std::optional<ArchivePlace> place;
    if (AreDiskFilesFirst() && platform::FileExists(path)) return place;
    LookInArchives(path, [&](const auto& archive, std::string_view rest) {
        if (const auto* member = archive->Find(rest)) place = {archive, member};
        return place.has_value();
    });
    return place;
}

bool IsHiddenByArchive(std::string_view path) { return !AreDiskFilesFirst() && FindInArchives(path); }

std::vector<platform::FolderEntry> ListInArchives(std::string_view folder) {
    std::vector<platform::FolderEntry> found;
    const auto take = [&](const auto& archive, std::string_view rest) {
        std::ranges::move(archive->List(rest.substr(0, rest.rfind('/') + 1)), std::back_inserter(found));
        return false;
    };
    LookInArchives(std::string(folder) + "/*", take);
    return found;
}

std::string FolderOfArchive(std::string_view path) {
    Archives& archives = TheArchives();
    std::u32string ending;
    {
        const std::lock_guard lock(archives.mutex);
        if (!archives.on) return {};
        ending = platform::FoldName("." + archives.extension);
    }
    const std::string folder(path.substr(0, path.rfind('.')));
    return platform::FoldName(path).ends_with(ending) && archives.OfFolder(Normalize(folder)) ? folder : std::string();
}

}  // namespace library
