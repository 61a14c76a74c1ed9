// Makes corrupted Ogg files pass their checksum tests.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

namespace support {

// Recomputes the checksum of every page.
inline void SealOggPages(std::span<std::byte> file) {
    constexpr size_t Head = 27, SumAt = 22;
    const auto byte = [&](size_t at) { return uint32_t(file[at]); };
    for (size_t at = 0; at + Head <= file.size();) {
        if (byte(at) != 'O' || byte(at + 1) != 'g' || byte(at + 2) != 'g' || byte(at + 3) != 'S') {
            ++at;
            continue;
        }
        const size_t parts = byte(at + 26);
        size_t size = Head + parts;
        if (at + size > file.size()) return;
        for (size_t i = 0; i < parts; ++i) size += byte(at + Head + i);
        if (at + size > file.size()) return;
        for (size_t i = 0; i < 4; ++i) file[at + SumAt + i] = std::byte(0);
        uint32_t sum = 0;
        for (size_t i = 0; i < size; ++i) {
            sum ^= byte(at + i) << 24;
            for (int bit = 0; bit < 8; ++bit) sum = sum << 1 ^ (sum >> 31 ? 0x04C11DB7 : 0);
        }
        for (size_t i = 0; i < 4; ++i) file[at + SumAt + i] = std::byte(sum >> (8 * i));
        at += size;
    }
}

}  // namespace support
