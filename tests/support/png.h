// Makes corrupted PNG files pass their checksum tests.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

namespace support {

// Recomputes the checksum of every chunk.
inline void FixPngChecksums(std::span<std::byte> file) {
    constexpr size_t Signature = 8, ChunkOverhead = 12;  // length, type and CRC
    const auto byte = [&](size_t at) { return uint32_t(file[at]); };
    if (file.size() < Signature || byte(1) != 'P' || byte(2) != 'N' || byte(3) != 'G') return;
    for (size_t at = Signature; at + ChunkOverhead <= file.size();) {
        const size_t size = byte(at) << 24 | byte(at + 1) << 16 | byte(at + 2) << 8 | byte(at + 3);
        if (size > file.size() - at - ChunkOverhead) return;
        const size_t crcOffset = at + ChunkOverhead - 4 + size;
        uint32_t crc = ~0u;
        for (size_t i = at + 4; i < crcOffset; ++i) {
            crc ^= byte(i);
            for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
        }
        for (size_t i = 0; i < 4; ++i) file[crcOffset + i] = std::byte(~crc >> (24 - 8 * i));
        at += ChunkOverhead + size;
    }
}

}  // namespace support
