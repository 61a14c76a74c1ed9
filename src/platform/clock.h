// Time: a steady clock that never goes back, exact waits, and the wall clock for file names and logs.
#pragma once
#include <cstdint>

namespace platform {

int64_t NowNanoseconds();  // steady, since some fixed moment before the program started

// Sleeps, and spins through the last part of a millisecond, so that it returns on time.
void SleepUntil(int64_t nanoseconds);
void SleepFor(int64_t nanoseconds);

// For tests that play whole games: from now on time stands still, and only the waits of the thread that asked for this
// move it on, without sleeping.
void StepClock();
// The same, but time also passes while the program works: whatever has patience for so long loses it.
void SkipWaits();

struct LocalTime {
    int year, month, day, hour, minute, second;  // month and day from 1
};
LocalTime ToLocalTime(int64_t seconds);  // since 1970
LocalTime GetLocalTime();

}  // namespace platform
