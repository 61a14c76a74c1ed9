// Makes corrupted Ogg files pass their checksum tests.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

namespace support {

// Recomputes the checksum of every page.
inline void FixOggChecksums(std::span<std::byte> file) {
    constexpr size_t HeaderSize = 27, ChecksumOffset = 22;
    const auto byte = [&](size_t at) { return uint32_t(file[at]); };
    for (size_t at = 0; at + HeaderSize <= file.size();) {
        if (byte(at) != 'O' || byte(at + 1) != 'g' || byte(at + 2) != 'g' || byte(at + 3) != 'S') {
            ++at;
            continue;
        }
        const size_t segmentCount = byte(at + 26);
        size_t size = HeaderSize + segmentCount;
        if (at + size > file.size()) return;
        for (size_t i = 0; i < segmentCount; ++i) size += byte(at + HeaderSize + i);
        if (at + size > file.size()) return;
        for (size_t i = 0; i < 4; ++i) file[at + ChecksumOffset + i] = std::byte(0);
        uint32_t crc = 0;
        for (size_t i = 0; i < size; ++i) {
            crc ^= byte(at + i) << 24;
            for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc >> 31 ? 0x04C11DB7 : 0);
        }
        for (size_t i = 0; i < 4; ++i) file[at + ChecksumOffset + i] = std::byte(crc >> (8 * i));
        at += size;
    }
}

}  // namespace support
