#include "core/clock.h"

#include "platform/clock.h"

namespace DoRir {

static const int64_t start = platform::NowNanoseconds();

int GetMillisecondTime() { return int((platform::NowNanoseconds() - start) / 1'000'000 & 0x7FFFFFFF); }
int64_t GetMicrosecondTime() { return (platform::NowNanoseconds() - start) / 1000; }

}  // namespace DoRir
