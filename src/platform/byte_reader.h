// Reads numbers and blocks sequentially from a byte buffer. After a read past the end, no bytes are left and all later
// reads fail, so you can finish parsing and then check `Ok` once.
#pragma once
#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

namespace platform {

static_assert(std::endian::native == std::endian::little, "numbers are copied without swapping bytes");

template <class Number = uint32_t>
Number ReadLittleEndian(const void* bytes, size_t count = sizeof(Number)) {
    Number number{};
    std::memcpy(&number, bytes, count);
    return number;
}

class ByteReader {
public:
    explicit ByteReader(std::span<const uint8_t> bytes) : first(bytes.data()), next(first), end(first + bytes.size()) {}
    explicit ByteReader(std::span<const std::byte> bytes)
        : ByteReader(std::span(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size())) {}

    bool Ok() const { return ok; }
    size_t Remaining() const { return size_t(end - next); }
    size_t Position() const { return size_t(next - first); }
    void Seek(size_t to) {
        ok = ok && to <= size_t(end - first);
        next = ok ? first + to : end;
    }

    // Returns the next `count` bytes without copying them, or an empty span if too few are left.
    std::span<const uint8_t> Take(size_t count) {
        if (count > Remaining()) return Fail(), std::span<const uint8_t>();
        next += count;
        return {next - count, count};
    }
    void Copy(void* to, size_t count) {  // like Take, but copies; `to` is unchanged if too few bytes are left
        if (count > Remaining()) return Fail();
        if (count) std::memcpy(to, next, count);
        next += count;
    }
    std::span<const uint8_t> TakeRest() { return Take(Remaining()); }
    void Skip(size_t count) { Take(count); }
    void Fail() { ok = false, next = end; }

    // Reads a little-endian number. Returns 0 past the end.
    template <class Number>
    Number Read() {
        const auto taken = Take(sizeof(Number));
        return taken.empty() ? Number{} : ReadLittleEndian<Number>(taken.data());
    }
    template <class Number>
    Number ReadBigEndian() {
        Number number = Read<Number>();
        std::ranges::reverse(std::as_writable_bytes(std::span(&number, 1)));
        return number;
    }

    bool StartsWith(std::string_view text) const {
        return size_t(end - first) >= text.size() && !std::memcmp(first, text.data(), text.size());
    }

private:
    const uint8_t *first, *next, *end;
    bool ok = true;
};

}  // namespace platform
