#include "platform/clock.h"

#include <sys/prctl.h>
#include <time.h>

#include <algorithm>
#include <atomic>

namespace platform {
namespace {

constexpr int64_t NanosecondsPerSecond = 1'000'000'000, SpinTime = 60'000;  // a sleep can overshoot by about SpinTime

std::atomic<int64_t> frozenTime = -1;     // -1 while the clock runs
std::atomic<int64_t> skipped = 0;         // how far the clock is ahead of real time
thread_local bool advancesClock = false;  // this thread's waits advance the clock

int64_t ReadClock() {
    timespec t;
    clock_gettime(CLOCK_MONOTONIC, &t);
    return t.tv_sec * NanosecondsPerSecond + t.tv_nsec;
}

}  // namespace

int64_t NowNanoseconds() {
    const int64_t frozen = frozenTime;
    return frozen < 0 ? ReadClock() + skipped : frozen;
}

void SleepUntil(int64_t nanoseconds) {
    if (advancesClock) {
        if (frozenTime >= 0)
            frozenTime = std::max<int64_t>(frozenTime, nanoseconds);
        else
            skipped += std::max<int64_t>(nanoseconds - NowNanoseconds(), 0);
        return;
    }
    nanoseconds -=
        frozenTime >= 0 ? frozenTime - ReadClock() : skipped.load();  // other threads still wait in real time
    const int64_t spinStart = nanoseconds - SpinTime;
    // By default the kernel coalesces timers, which delays a wake-up by up to 50 microseconds.
    thread_local const int timerSlackResult [[maybe_unused]] = prctl(PR_SET_TIMERSLACK, 1);
    if (ReadClock() < spinStart) {
        const timespec t{spinStart / NanosecondsPerSecond, spinStart % NanosecondsPerSecond};
        while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &t, nullptr) != 0) {
        }
    }
    while (ReadClock() < nanoseconds) {
    }
}

void SleepFor(int64_t nanoseconds) { SleepUntil(NowNanoseconds() + nanoseconds); }

void FreezeClock() {
    frozenTime = NowNanoseconds();
    advancesClock = true;
}

void SkipWaits() { advancesClock = true; }

LocalTime ToLocalTime(int64_t seconds) {
    const time_t time = seconds;
    tm t{};
    localtime_r(&time, &t);
    return {t.tm_year + 1900, t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec};
}
LocalTime GetLocalTime() { return ToLocalTime(time(nullptr)); }

}  // namespace platform
