// Zip files for tests.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

namespace support {

// Returns a zip file with uncompressed entries. Like `zip` on Linux, it doesn't state the encoding of the names.
inline std::string MakeZip(const std::vector<std::pair<std::string, std::string>>& entries) {
    std::string file, centralDirectory;
    const auto put = [](std::string& to, std::initializer_list<std::pair<size_t, int>> numbers) {
        for (const auto& [number, bytes] : numbers)
            for (int i = 0; i < bytes; ++i) to += char(number >> 8 * i);
    };
    for (const auto& [name, text] : entries) {
        uint32_t crc = ~0u;
        for (const char c : text) {
            crc ^= uint8_t(c);
            for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320u : 0);
        }
        const size_t offset = file.size();
        const auto putSharedFields = [&](std::string& to) {
            put(to, {{20, 2},
                     {0, 2},
                     {0, 2},
                     {0, 4},
                     {~crc, 4},
                     {text.size(), 4},
                     {text.size(), 4},
                     {name.size(), 2},
                     {0, 2}});
        };
        put(file, {{0x04034B50, 4}});
        putSharedFields(file);
        file += name + text;
        put(centralDirectory, {{0x02014B50, 4}, {3 << 8 | 20, 2}});
        putSharedFields(centralDirectory);
        put(centralDirectory, {{0, 2}, {0, 2}, {0, 2}, {0, 4}, {offset, 4}});
        centralDirectory += name;
    }
    const size_t offset = file.size();
    file += centralDirectory;
    put(file, {{0x06054B50, 4},
               {0, 4},
               {entries.size(), 2},
               {entries.size(), 2},
               {centralDirectory.size(), 4},
               {offset, 4},
               {0, 2}});
    return file;
}

}  // namespace support
