// Limits the CPU time per input, so that a hang is a finding but a busy machine is not. libFuzzer's own timeout uses
// wall-clock time.
#pragma once
#include <signal.h>
#include <sys/time.h>

#include <cstdlib>

namespace fuzz {

// Aborts the process if it uses 5 seconds of CPU time during this object's lifetime. Create one for each input.
class TimeLimit {
public:
    TimeLimit() {
        static const bool installed [[maybe_unused]] = (signal(SIGPROF, [](int) { std::abort(); }), true);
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
