// Fuzzes the archive reader. The input is a complete archive or, if its first byte is 0, the contents of an index,
// which is then compressed and given a valid header.
#include <libdeflate.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <string>

#include "library/files/archive.h"
#include "tests/fuzz/time_limit.h"

static std::string MakeArchive(const std::byte* data, size_t size) {
    std::string file(64, '\0');
    const auto compressor = libdeflate_alloc_compressor(1);
    std::string index(libdeflate_zlib_compress_bound(compressor, size), '\0');
    index.resize(libdeflate_zlib_compress(compressor, data, size, index.data(), index.size()));
    libdeflate_free_compressor(compressor);
    std::memcpy(file.data(), "DX\10\0VARN", 8);
    const uint64_t numbers[] = {64, index.size(), size};
    std::memcpy(file.data() + 8, numbers, sizeof numbers);
    return file + index;
}

extern "C" int LLVMFuzzerTestOneInput(const std::byte* data, size_t size) {
    const fuzz::TimeLimit limit;
    static const std::string path = "/dev/shm/fuzz" + std::to_string(getpid()) + ".varn";
    const std::string file = size && data[0] == std::byte(0) ? MakeArchive(data + 1, size - 1)
                                                             : std::string(reinterpret_cast<const char*>(data), size);
    std::ofstream(path, std::ios::binary) << file;
    if (const auto archive = library::PackArchive::Open(path))
        for (const char* name : {"a", "b/c", "BasicData/Game.dat"})
            if (const auto* member = (*archive)->Find(name)) (void)(*archive)->Load(*member);
    unlink(path.c_str());
    return 0;
}
