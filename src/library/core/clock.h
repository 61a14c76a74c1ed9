// The library's time, from a steady clock. Serves every thread.
#pragma once
#include <cstdint>

namespace library {

// Since the program started.
int64_t GetMillisecondTime();
int64_t GetMicrosecondTime();

}  // namespace library
