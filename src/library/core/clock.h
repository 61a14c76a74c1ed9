// The library's time source, a monotonic clock. Thread-safe.
#pragma once
#include <cstdint>

namespace library {

// Both return the time elapsed since the program started.
int64_t GetMillisecondTime();
int64_t GetMicrosecondTime();

}  // namespace library
