#include <minizip/unzip.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "platform/media/parts.h"

namespace platform {
namespace {

// Presents a file in memory through the zip reader's I/O callbacks.
struct Memory {
    std::span<const std::byte> bytes;
    uint64_t position = 0;

    static Memory& From(void* stream) { return *static_cast<Memory*>(stream); }
    static unsigned long Read(void*, void* stream, void* buffer, unsigned long size) {
        Memory& memory = From(stream);
        const size_t count = std::min<size_t>(size, memory.bytes.size() - memory.position);
        if (count) std::memcpy(buffer, memory.bytes.data() + memory.position, count);
        memory.position += count;
        return count;
    }
    static long Seek(void*, void* stream, ZPOS64_T offset, int origin) {
        Memory& memory = From(stream);
        const uint64_t start = origin == ZLIB_FILEFUNC_SEEK_CUR   ? memory.position
                               : origin == ZLIB_FILEFUNC_SEEK_END ? memory.bytes.size()
                                                                  : 0;
        if (start + offset > memory.bytes.size()) return -1;
        memory.position = start + offset;
        return 0;
    }
};

struct CloseZip {
    void operator()(void* zip) const { unzClose(zip); }
};

}  // namespace

std::optional<std::vector<ZipEntry>> ReadZipFile(std::span<const std::byte> file, int64_t maximumSize,
                                                 std::stop_token stop) {
    constexpr unsigned long Utf8Flag = 0x800, EncryptedFlag = 1, Unix = 3;
    Memory memory{file};
    zlib_filefunc64_def functions{};
    functions.opaque = &memory;
    functions.zopen64_file = [](void* opaque, const void*, int) { return opaque; };
    functions.zread_file = Memory::Read;
    functions.ztell64_file = [](void*, void* stream) -> ZPOS64_T { return Memory::From(stream).position; };
    functions.zseek64_file = Memory::Seek;
    functions.zclose_file = [](void*, void*) { return 0; };
    functions.zerror_file = [](void*, void*) { return 0; };
    const std::unique_ptr<void, CloseZip> zip(unzOpen2_64("", &functions));
    if (!zip) return {};

    std::vector<ZipEntry> entries;
    int result = unzGoToFirstFile(zip.get());
    for (; result == UNZ_OK; result = unzGoToNextFile(zip.get())) {
        unz_file_info64 info;
        char name[4096];
        if (unzGetCurrentFileInfo64(zip.get(), &info, name, sizeof name, nullptr, 0, nullptr, 0) != UNZ_OK ||
            info.size_filename >= sizeof name || (info.flag & EncryptedFlag) ||
            info.uncompressed_size > uint64_t(std::max<int64_t>(maximumSize, 0)) ||
            unzOpenCurrentFile(zip.get()) != UNZ_OK)
            return {};
        maximumSize -= int64_t(info.uncompressed_size);
        ZipEntry entry{name, (info.flag & Utf8Flag) != 0, info.version >> 8 == Unix,
                       std::vector<std::byte>(info.uncompressed_size)};
        size_t done = 0;
        while (done < entry.bytes.size()) {
            if (stop.stop_requested()) return {};
            const size_t piece = std::min<size_t>(entry.bytes.size() - done, 1 << 20);
            const int count = unzReadCurrentFile(zip.get(), &entry.bytes[done], unsigned(piece));
            if (count <= 0) break;
            done += size_t(count);
        }
        // Closing the entry verifies its checksum.
        if (unzCloseCurrentFile(zip.get()) != UNZ_OK || done < entry.bytes.size()) return {};
        entries.push_back(std::move(entry));
    }
    return result == UNZ_END_OF_LIST_OF_FILE ? std::optional(std::move(entries)) : std::nullopt;
}

}  // namespace platform
