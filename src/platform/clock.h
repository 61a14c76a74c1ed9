// Time: a monotonic clock, precise sleeps, and wall-clock time for file names and logs.
#pragma once
#include <cstdint>

namespace platform {

int64_t NowNanoseconds();  // monotonic; measured from a fixed point before the program started

// These sleep, then spin for the last fraction of a millisecond so that they return on time.
void SleepUntil(int64_t nanoseconds);
void SleepFor(int64_t nanoseconds);

// For tests that play whole games. After this call, only the calling thread's waits advance the clock, and they return
// immediately.
void FreezeClock();
// Like FreezeClock, but the clock also keeps running while the program works, so timeouts still expire.
void SkipWaits();

struct LocalTime {
    int year, month, day, hour, minute, second;  // month and day start at 1
};
LocalTime ToLocalTime(int64_t seconds);  // seconds since 1970
LocalTime GetLocalTime();

}  // namespace platform
