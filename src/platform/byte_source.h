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
    virtual int Seek(int64_t offset, int origin) = 0;     // 0 start, 1 current, 2 end; clamped to the content; 0 done
    virtual size_t Read(std::span<std::byte> bytes) = 0;  // less than asked at the end
    virtual int64_t Size() const = 0;
};

}  // namespace platform
