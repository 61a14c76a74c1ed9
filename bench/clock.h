// Clocks for the benchmarks. All times are in seconds.
//
// This header is separate from common.h because first_frame.cpp, which is preloaded into other programs, can't use
// Google Benchmark.
#pragma once
#include <time.h>

namespace bench {

inline double ReadClock(clockid_t clock) {
    timespec time;
    clock_gettime(clock, &time);
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}

inline double WallTime() { return ReadClock(CLOCK_MONOTONIC); }  // comparable between processes

// CPU time, which is hardly affected by other load. The process's includes the threads of a software OpenGL driver.
inline double ThreadCpuTime() { return ReadClock(CLOCK_THREAD_CPUTIME_ID); }
inline double ProcessCpuTime() { return ReadClock(CLOCK_PROCESS_CPUTIME_ID); }

}  // namespace bench
