#include "files/streams.h"

#include <algorithm>

#include "files/archive.h"
#include "platform/files.h"

namespace DoRir {
namespace {

class MemoryStream : public StreamSource {
public:
    explicit MemoryStream(std::span<const std::byte> bytes) : bytes(bytes) {}
    int64_t Tell() const override { return int64_t(position); }
    int Seek(int64_t offset, int origin) override {
        const int64_t base = origin == 0 ? 0 : origin == 1 ? Tell() : Size();
        position = size_t(std::clamp<int64_t>(base + offset, 0, Size()));
        return 0;
    }
    size_t Read(std::span<std::byte> target) override {
        const size_t count = std::min(target.size(), bytes.size() - position);
        std::copy_n(bytes.begin() + ptrdiff_t(position), count, target.begin());
        position += count;
        return count;
    }
    bool AtEnd() const override { return position == bytes.size(); }
    int64_t Size() const override { return int64_t(bytes.size()); }

private:
    std::span<const std::byte> bytes;
    size_t position = 0;
};

class DiskStream final : public StreamSource {
public:
    explicit DiskStream(std::shared_ptr<platform::File> file) : file(std::move(file)) {}
    int64_t Tell() const override { return position; }
    int Seek(int64_t offset, int origin) override {
        const int64_t base = origin == 0 ? 0 : origin == 1 ? position : Size();
        position = std::clamp<int64_t>(base + offset, 0, Size());
        return 0;
    }
    size_t Read(std::span<std::byte> target) override {
        const size_t count = file->ReadAt(position, target);
        position += int64_t(count);
        return count;
    }
    bool AtEnd() const override { return position >= Size(); }
    int64_t Size() const override { return file->Size(); }

private:
    std::shared_ptr<platform::File> file;
    int64_t position = 0;
};

class OwnedStream final : public MemoryStream {
public:
    explicit OwnedStream(std::shared_ptr<const std::vector<std::byte>> bytes)
        : MemoryStream(*bytes), bytes(std::move(bytes)) {}

private:
    std::shared_ptr<const std::vector<std::byte>> bytes;
};

// A member of an archive: in place when it is stored as it is, else unpacked once.
class MemberStream final : public MemoryStream {
public:
    explicit MemberStream(ArchivePlace place) : MemoryStream(place.archive->Stored(*place.member)), place(place) {}
    MemberStream(ArchivePlace place, std::vector<std::byte> content)
        : MemoryStream(content), place(place), unpacked(std::move(content)) {}

private:
    ArchivePlace place;
    std::vector<std::byte> unpacked;
};

std::unique_ptr<StreamSource> OpenMember(const ArchivePlace& place) {
    if (!place.member->Compressed()) return std::make_unique<MemberStream>(place);
    auto content = place.archive->Load(*place.member);
    return content ? std::make_unique<MemberStream>(place, std::move(*content)) : nullptr;
}

}  // namespace

std::unique_ptr<StreamSource> OpenFileStream(std::string_view path) {
    if (const auto place = FindInArchives(path)) return OpenMember(*place);
    auto file = platform::File::Open(path);
    return file ? std::make_unique<DiskStream>(std::move(file)) : nullptr;
}

std::unique_ptr<StreamSource> OpenMemoryStream(std::span<const std::byte> bytes) {
    return std::make_unique<MemoryStream>(bytes);
}
std::unique_ptr<StreamSource> OpenMemoryStream(std::shared_ptr<const std::vector<std::byte>> bytes) {
    return std::make_unique<OwnedStream>(std::move(bytes));
}

std::optional<std::vector<std::byte>> LoadWholeFile(std::string_view path) {
    if (const auto place = FindInArchives(path)) return place->archive->Load(*place->member);
    const auto file = platform::File::Open(path);
    if (!file) return std::nullopt;
    std::vector<std::byte> bytes(size_t(file->Size()));
    if (file->ReadAt(0, bytes) < bytes.size()) return std::nullopt;  // the disk fails: half a file is none
    return bytes;
}

int64_t GetFileSizeByPath(std::string_view path) {
    if (const auto place = FindInArchives(path)) return int64_t(place->member->size);
    const auto entry = platform::FindEntry(path);
    return entry && !entry->isFolder ? entry->size : -1;
}

int WriteWholeFile(std::string_view path, std::span<const std::byte> bytes) {
    return platform::WriteFile(path, bytes) ? 0 : -1;
}

}  // namespace DoRir
