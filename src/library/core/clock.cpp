#include "library/core/clock.h"

#include "platform/clock.h"

namespace library {

static int64_t GetNanosecondTime() {
    static const int64_t start = platform::NowNanoseconds();
    return platform::NowNanoseconds() - start;
}
// Starts the clock before `main`, unless the constructor of another global has already read it.
[[maybe_unused]] static const int64_t firstReading = GetNanosecondTime();

int64_t GetMillisecondTime() { return GetNanosecondTime() / 1'000'000; }
int64_t GetMicrosecondTime() { return GetNanosecondTime() / 1000; }

}  // namespace library
