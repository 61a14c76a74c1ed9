#include "files/streams.h"

#include <algorithm>

#include "platform/files.h"

namespace DoRir {
namespace {

class MemoryStream final : public StreamSource {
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

}  // namespace

std::unique_ptr<StreamSource> OpenFileStream(std::string_view path) {
    auto file = platform::File::Open(path);
    return file ? std::make_unique<DiskStream>(std::move(file)) : nullptr;
}

std::unique_ptr<StreamSource> OpenMemoryStream(std::span<const std::byte> bytes) {
    return std::make_unique<MemoryStream>(bytes);
}

std::optional<std::vector<std::byte>> LoadWholeFile(std::string_view path) {
    const auto stream = OpenFileStream(path);
    if (!stream) return std::nullopt;
    std::vector<std::byte> bytes(size_t(stream->Size()));
    bytes.resize(stream->Read(bytes));
    return bytes;
}

int64_t GetFileSizeByPath(std::string_view path) {
    const auto stream = OpenFileStream(path);
    return stream ? stream->Size() : -1;
}

int WriteWholeFile(std::string_view path, std::span<const std::byte> bytes) {
    return platform::WriteFile(path, bytes) ? 0 : -1;
}

}  // namespace DoRir
