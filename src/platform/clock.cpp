#include "platform/clock.h"

#include <time.h>

namespace platform {
namespace {

constexpr int64_t Billion = 1'000'000'000, SpinTime = 300'000;  // a sleep may end later than asked by about that much

LocalTime Split(time_t seconds) {
    tm t{};
    localtime_r(&seconds, &t);
    return {t.tm_year + 1900, t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec};
}

}  // namespace

int64_t NowNanoseconds() {
    timespec t;
    clock_gettime(CLOCK_MONOTONIC, &t);
    return t.tv_sec * Billion + t.tv_nsec;
}

void SleepUntil(int64_t nanoseconds) {
    const int64_t until = nanoseconds - SpinTime;
    if (NowNanoseconds() < until) {
        const timespec t{until / Billion, until % Billion};
        while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &t, nullptr) != 0) {
        }
    }
    while (NowNanoseconds() < nanoseconds) {
    }
}

void SleepFor(int64_t nanoseconds) { SleepUntil(NowNanoseconds() + nanoseconds); }

LocalTime GetLocalTime() { return Split(time(nullptr)); }
LocalTime ToLocalTime(int64_t secondsSince1970) { return Split(time_t(secondsSince1970)); }

}  // namespace platform
