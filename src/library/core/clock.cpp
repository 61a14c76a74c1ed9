#include "library/core/clock.h"

#include "platform/clock.h"

namespace library {

static const int64_t start = platform::NowNanoseconds();

int64_t GetMillisecondTime() { return (platform::NowNanoseconds() - start) / 1'000'000; }
int64_t GetMicrosecondTime() { return (platform::NowNanoseconds() - start) / 1000; }

}  // namespace library
