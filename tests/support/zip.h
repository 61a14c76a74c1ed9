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
    std::string file, list;
    const auto put = [](std::string& to, std::initializer_list<std::pair<size_t, int>> numbers) {
        for (const auto& [number, bytes] : numbers)
            for (int i = 0; i < bytes; ++i) to += char(number >> 8 * i);
    };
    for (const auto& [name, text] : entries) {
        uint32_t sum = ~0u;
        for (const char c : text) {
            sum ^= uint8_t(c);
            for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320u : 0);
        }
        const size_t at = file.size();
        const auto common = [&](std::string& to) {
            put(to, {{20, 2},
                     {0, 2},
                     {0, 2},
                     {0, 4},
                     {~sum, 4},
                     {text.size(), 4},
                     {text.size(), 4},
                     {name.size(), 2},
                     {0, 2}});
        };
        put(file, {{0x04034B50, 4}});
        common(file);
        file += name + text;
        put(list, {{0x02014B50, 4}, {3 << 8 | 20, 2}});
        common(list);
        put(list, {{0, 2}, {0, 2}, {0, 2}, {0, 4}, {at, 4}});
        list += name;
    }
    const size_t at = file.size();
    file += list;
    put(file, {{0x06054B50, 4}, {0, 4}, {entries.size(), 2}, {entries.size(), 2}, {list.size(), 4}, {at, 4}, {0, 2}});
    return file;
}

}  // namespace support
