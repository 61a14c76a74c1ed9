#include "library/files/streams.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "library/core/log.h"
#include "library/files/archive.h"
#include "platform/files.h"
#include "platform/system.h"

namespace library {
namespace {

// Base class of all streams. Keeps the position within the stream's bounds.
class SizedStream : public StreamSource {
public:
    explicit SizedStream(int64_t size) : size(size) {}
    int64_t Tell() const override { return position; }
    void Seek(int64_t offset, int origin) override {
        const int64_t base = origin == 0 ? 0 : origin == 1 ? position : size;
        position = base + std::clamp(offset, -base, size - base);
    }
    bool AtEnd() const override { return position == size; }
    int64_t Size() const override { return size; }

protected:
    std::span<std::byte> ClipToEnd(std::span<std::byte> target) const {
        return target.first(size_t(std::min(int64_t(target.size()), size - position)));
    }
    const int64_t size;
    int64_t position = 0;
};

class MemoryStream final : public SizedStream {
public:
    explicit MemoryStream(std::span<const std::byte> bytes) : SizedStream(int64_t(bytes.size())), bytes(bytes) {}
    explicit MemoryStream(std::shared_ptr<const std::vector<std::byte>> content)
        : SizedStream(int64_t(content->size())), ownedBytes(std::move(content)), bytes(*ownedBytes) {}
    size_t Read(std::span<std::byte> target) override {
        target = ClipToEnd(target);
        std::copy_n(bytes.begin() + position, target.size(), target.begin());
        position += int64_t(target.size());
        return target.size();
    }

private:
    const std::shared_ptr<const std::vector<std::byte>> ownedBytes;
    const std::span<const std::byte> bytes;
};

// A file, or a part of one.
class DiskStream final : public SizedStream {
public:
    DiskStream(std::shared_ptr<platform::File> file, int64_t start, int64_t size)
        : SizedStream(size), file(std::move(file)), start(start) {}
    size_t Read(std::span<std::byte> target) override {
        const size_t count = file->ReadAt(start + position, ClipToEnd(target));
        position += int64_t(count);
        return count;
    }

private:
    const std::shared_ptr<platform::File> file;
    const int64_t start;
};

Result<std::unique_ptr<StreamSource>> OpenMember(const ArchiveLocation& location) {
    const auto& [archive, member] = location;
    if (!archive->IsStoredPlain(*member)) {
        auto content = archive->Load(*member);
        if (!content) return content.GetError();
        return OpenMemoryStream(std::make_shared<const std::vector<std::byte>>(*std::move(content)));
    }
    auto file = archive->OpenFile();
    if (!file) return file.GetError();
    return std::make_unique<DiskStream>(*std::move(file), int64_t(member->offset), int64_t(member->size));
}

// Explains why a file that isn't in any archive can't be opened on disk. `entry` is its folder entry, if it has one.
Error GetOpenError(std::string_view path, const std::optional<platform::FolderEntry>& entry) {
    if (entry) return {entry->isFolder ? "It is a folder" : "The file can't be opened"};
    return FindArchiveError(path).value_or(Error{"There is no such file"});
}

std::string FileNameOf(std::string_view path) { return std::string(path.substr(path.find_last_of("/\\") + 1)); }

std::optional<platform::FolderEntry> FindArchived(const std::string& path) {
    const auto location = FindInArchives(path);
    if (!location) return std::nullopt;
    const auto& member = *location->member;
    return platform::FolderEntry{FileNameOf(member.path), false, int64_t(member.size), member.modified};
}

std::optional<platform::FolderEntry> FindArchivedFolder(std::string path) {
    while (path.ends_with('/') || path.ends_with('\\')) path.pop_back();
    const auto entries = ListInArchives(path);
    if (entries.empty()) return std::nullopt;
    return platform::FolderEntry{FileNameOf(path), true, 0,
                                 std::ranges::max(entries, {}, &platform::FolderEntry::modified).modified};
}

// Merges a folder's entries on disk with its entries in archives.
std::vector<platform::FolderEntry> MergeArchived(const std::string& path, std::vector<platform::FolderEntry> onDisk) {
    auto found = ListInArchives(path);
    for (const auto& entry : onDisk)
        if (const std::string folder = FolderOfArchive(path + "/" + entry.name); !folder.empty())
            found.push_back({FileNameOf(folder), true, 0, entry.modified});
    if (found.empty()) return onDisk;
    std::ranges::move(onDisk, std::back_inserter(found));
    const auto name = [](const platform::FolderEntry& entry) { return platform::FoldName(entry.name); };
    std::ranges::stable_sort(found, {}, name);
    const auto duplicates = std::ranges::unique(found, {}, name);
    found.erase(duplicates.begin(), duplicates.end());
    return found;
}

template <class T>
Result<T> Logged(Result<T> written) {
    if (!written) (void)Report({"Write failed: " + written.GetError().text});
    return written;
}

Error HiddenFileError(std::string_view path) {
    return {std::string(path) + ": The file is in an archive, which takes precedence over the disk"};
}

// Checks whether an untrusted path may be written to.
Result<void> CheckWritable(const platform::Folder& folder, std::string_view path) {
    if (IsHiddenByArchive(folder.Path() + std::string(path))) return HiddenFileError(path);
    if (const auto old = folder.OpenFile(path); old && IsKeyFile(*old))
        return Error{std::string(path) + " is the key file for the game's archives"};
    return {};
}

struct {
    std::mutex mutex;
    std::shared_ptr<platform::File> file;
} keyFile [[gnu::init_priority(101)]];

}  // namespace

bool SetFolder(std::string_view path) {
    const bool entered = platform::EnterFolder(path);
    if (!entered) (void)Report({std::string(path) + ": There is no such folder"});
    return entered;
}
std::string ProgramFolder() { return platform::ProgramFolder(); }

bool IsKeyFile(const platform::File& file) {
    const std::lock_guard lock(keyFile.mutex);
    return keyFile.file && keyFile.file->IsSameAs(file);
}

Result<std::string> ReadKeyFile(std::string_view path) {
    auto file = platform::File::Open(path);
    const auto bytes = file ? file->ReadWhole() : GetOpenError(path, platform::FindEntry(path));
    if (!bytes) return Error{"The key file " + std::string(path) + " can't be read: " + bytes.GetError().text};
    std::string text(reinterpret_cast<const char*>(bytes->data()), bytes->size());
    text.resize(text.find_last_not_of("\r\n") + 1);
    if (text.empty()) return Error{"The key file " + std::string(path) + " is empty"};
    const std::lock_guard lock(keyFile.mutex);
    keyFile.file = std::move(file);
    return text;
}

Result<std::unique_ptr<StreamSource>> OpenFileStream(std::string_view path) {
    if (const auto location = FindInArchives(path)) return OpenMember(*location);
    auto file = platform::File::Open(path);
    if (!file) return GetOpenError(path, platform::FindEntry(path));
    const int64_t size = file->Size();
    return std::make_unique<DiskStream>(std::move(file), 0, size);
}

std::unique_ptr<StreamSource> OpenMemoryStream(std::span<const std::byte> bytes) {
    return std::make_unique<MemoryStream>(bytes);
}
std::unique_ptr<StreamSource> OpenMemoryStream(std::shared_ptr<const std::vector<std::byte>> bytes) {
    return std::make_unique<MemoryStream>(std::move(bytes));
}

Result<std::vector<std::byte>> LoadWholeFile(std::string_view path) {
    if (const auto location = FindInArchives(path)) return location->archive->Load(*location->member);
    const auto file = platform::File::Open(path);
    return file ? file->ReadWhole() : GetOpenError(path, platform::FindEntry(path));
}

Result<std::vector<std::byte>> LoadWholeFile(const platform::Folder& folder, std::string_view path) {
    const std::string fullPath = folder.Path() + std::string(path);
    if (const auto location = FindInArchives(fullPath)) return location->archive->Load(*location->member);
    const auto file = folder.OpenFile(path);
    if (!file) return GetOpenError(fullPath, folder.Find(path));
    if (IsKeyFile(*file)) return Error{"Access denied: this is the key file for the game's archives"};
    return file->ReadWhole();
}

static std::optional<std::vector<std::byte>> LogUnlessMissing(Result<std::vector<std::byte>> bytes,
                                                              std::string_view path) {
    if (bytes) return *std::move(bytes);
    if (FindEntry(path) || FindArchiveError(path)) LogFormat("%s: %s", path, bytes.GetError().text);
    return std::nullopt;
}
std::optional<std::vector<std::byte>> LoadOptionalFile(std::string_view path) {
    return LogUnlessMissing(LoadWholeFile(path), path);
}
std::optional<std::vector<std::byte>> LoadOptionalFile(const platform::Folder& folder, std::string_view path) {
    return LogUnlessMissing(LoadWholeFile(folder, path), folder.Path() + std::string(path));
}

int64_t GetFileSize(std::string_view path) {
    if (const auto location = FindInArchives(path)) return int64_t(location->member->size);
    const auto entry = platform::FindEntry(path);
    return entry && !entry->isFolder ? entry->size : -1;
}

std::optional<platform::FolderEntry> FindEntry(std::string_view path) {
    if (auto entry = FindArchived(std::string(path))) return entry;
    if (auto entry = platform::FindEntry(path)) return entry;
    return FindArchivedFolder(std::string(path));
}

std::optional<platform::FolderEntry> FindEntry(const platform::Folder& folder, std::string_view path) {
    const std::string fullPath = folder.Path() + std::string(path);
    if (auto entry = FindArchived(fullPath)) return entry;
    if (auto entry = folder.Find(path)) return entry;
    return FindArchivedFolder(fullPath);
}

std::vector<platform::FolderEntry> ListFolder(std::string_view path) {
    return MergeArchived(std::string(path.empty() ? "." : path), platform::ListFolder(path));
}

std::vector<platform::FolderEntry> ListFolder(const platform::Folder& folder, std::string_view path) {
    return MergeArchived(folder.Path() + std::string(path), folder.List(path));
}

Result<void> WriteWholeFile(const platform::Folder& folder, std::string_view path, std::span<const std::byte> bytes) {
    const auto allowed = CheckWritable(folder, path);
    return Logged(allowed ? folder.Write(path, bytes) : allowed);
}

Result<platform::UnfinishedFile> BeginWriteWholeFile(const platform::Folder& folder, std::string_view path,
                                                     std::span<const std::byte> bytes) {
    const auto allowed = CheckWritable(folder, path);
    return Logged(allowed ? folder.BeginWrite(path, bytes) : allowed.GetError());
}

Result<void> AppendToFile(const platform::Folder& folder, std::string_view path, std::span<const std::byte> bytes) {
    const auto allowed = CheckWritable(folder, path);
    return Logged(allowed ? folder.Append(path, bytes) : allowed);
}

Result<void> WriteWholeFile(std::string_view path, std::span<const std::byte> bytes) {
    return Logged(IsHiddenByArchive(path) ? HiddenFileError(path) : platform::WriteFile(path, bytes));
}

}  // namespace library
