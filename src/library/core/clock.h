// The library's time, from a steady clock. Serves every thread.
#pragma once
#include <cstdint>

namespace DoRir {

int GetMillisecondTime();  // since the program started, 31 bits: compare differences
int64_t GetMicrosecondTime();

}  // namespace DoRir
