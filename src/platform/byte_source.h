// Anything that can be read like an open file: what decoders take their bytes from.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

namespace platform {

class ByteSource {
public:
    virtual ~ByteSource() = default;
    virtual int64_t Tell() const = 0;
    virtual void Seek(int64_t offset, int origin) = 0;    // from the start 0, here 1, the end 2; stays in the content
    virtual size_t Read(std::span<std::byte> bytes) = 0;  // less than asked at the end
    virtual int64_t Size() const = 0;
};

}  // namespace platform
