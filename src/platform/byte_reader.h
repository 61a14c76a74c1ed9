// Numbers and blocks from the bytes of a file, in order. The first read beyond the end makes all later reads fail:
// parse on, then ask `Ok`.
#pragma once
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

namespace library {

template <class Number = uint32_t>
Number ReadLittleEndian(const uint8_t* bytes, int count) {
    Number number = 0;
    std::memcpy(&number, bytes, size_t(count));
    return number;
}

class ByteReader {
public:
    explicit ByteReader(std::span<const uint8_t> bytes) : bytes(bytes) {}

    bool Ok() const { return ok; }
    size_t Left() const { return bytes.size() - position; }
    size_t Position() const { return position; }
    void Seek(size_t to) { ok = ok && to <= bytes.size(), position = ok ? to : bytes.size(); }

    // The next bytes, none when there are too few. They stay in the file's memory.
    std::span<const uint8_t> Take(size_t count) {
        if (count > Left()) ok = false;
        if (!ok) return {};
        position += count;
        return bytes.subspan(position - count, count);
    }
    std::span<const uint8_t> TakeRest() { return Take(Left()); }
    void Skip(size_t count) { Take(count); }

    // Little-endian; 0 after the end.
    template <class Number>
    Number Read() {
        Number number{};
        if (const auto taken = Take(sizeof number); !taken.empty()) std::memcpy(&number, taken.data(), sizeof number);
        return number;
    }

    bool StartsWith(std::string_view text) const {
        return bytes.size() >= text.size() && !std::memcmp(bytes.data(), text.data(), text.size());
    }

private:
    std::span<const uint8_t> bytes;
    size_t position = 0;
    bool ok = true;
};

}  // namespace library
