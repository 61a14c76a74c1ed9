// A standstill is a finding, but a machine that has other work is none: the time that an input may take is the
// processor's. libFuzzer's own limit goes by the clock.
#pragma once
#include <signal.h>
#include <sys/time.h>

#include <cstdlib>

namespace fuzz {

// Lives as long as the reader works on one input.
class TimeLimit {
public:
    TimeLimit() {
        static const bool told [[maybe_unused]] = (signal(SIGPROF, [](int) { std::abort(); }), true);
        Set(5);
    }
    ~TimeLimit() { Set(0); }

private:
    static void Set(time_t seconds) {
        const itimerval timer = {{}, {seconds, 0}};
        setitimer(ITIMER_PROF, &timer, nullptr);
    }
};

}  // namespace fuzz
