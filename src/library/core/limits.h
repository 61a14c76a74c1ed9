// How much the library takes from files and callers at most. Each limit has its reason beside it, and whoever makes
// room asks here: what lies beyond is refused with a message, or counts as the limit where that serves people better.
#pragma once
#include <cstdint>

namespace DoRir::limits {

// 1 GiB of 32-bit colours; a larger picture fits no graphics card.
constexpr int64_t ImagePixels = int64_t{16384} * 16384;

}  // namespace DoRir::limits
