// A seekable byte stream. Decoders read their input through this interface.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

namespace platform {

class ByteSource {
public:
    virtual ~ByteSource() = default;
    virtual int64_t Tell() const = 0;
    // `origin` is 0 for the start, 1 for the current position or 2 for the end. The position is clamped to the content.
    virtual void Seek(int64_t offset, int origin) = 0;
    virtual size_t Read(std::span<std::byte> bytes) = 0;  // returns the number of bytes read; fewer at the end
    virtual int64_t Size() const = 0;
};

}  // namespace platform
