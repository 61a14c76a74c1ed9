// Makes corrupted PNG files pass their checksum tests.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

namespace support {

// Recomputes the checksum of every chunk.
inline void SealPngChunks(std::span<std::byte> file) {
    constexpr size_t Signature = 8, Frame = 12;  // Frame is a chunk's overhead: length, type and CRC
    const auto byte = [&](size_t at) { return uint32_t(file[at]); };
    if (file.size() < Signature || byte(1) != 'P' || byte(2) != 'N' || byte(3) != 'G') return;
    for (size_t at = Signature; at + Frame <= file.size();) {
        const size_t size = byte(at) << 24 | byte(at + 1) << 16 | byte(at + 2) << 8 | byte(at + 3);
        if (size > file.size() - at - Frame) return;
        const size_t sumAt = at + Frame - 4 + size;
        uint32_t sum = ~0u;
        for (size_t i = at + 4; i < sumAt; ++i) {
            sum ^= byte(i);
            for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
        }
        for (size_t i = 0; i < 4; ++i) file[sumAt + i] = std::byte(~sum >> (24 - 8 * i));
        at += Frame + size;
    }
}

}  // namespace support
