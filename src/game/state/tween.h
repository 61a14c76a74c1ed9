// Values on their way from one to another, and what swings. The way is counted in frames; a value is worked out when it
// is asked for.
#pragma once
#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "library/core/geometry.h"

namespace varn {

struct Progress {
    int left = 0, total = 0;  // frames; over when none is left

    void Pass(int frames = 1) {
        if (left > 0) left = std::max(0, left - frames);
    }
    bool operator==(const Progress&) const = default;
};

template <class T>
struct Tween {
    T target{}, start{};

    // Whole numbers are cut toward zero, on the difference.
    T At(Progress time) const {
        if (time.left <= 0 || start == target) return target;
        if (time.left >= time.total) return start;
        if constexpr (std::is_integral_v<T>)
            return T(target + (int64_t{start} - target) * time.left / time.total);
        else
            return target + (start - target) * time.left / time.total;
    }
    bool operator==(const Tween&) const = default;
};

// One that keeps its own time.
template <class T>
struct Timed {
    Tween<T> value;
    Progress time;

    T Now() const { return value.At(time); }
    void GoTo(T target, int frames) {
        value = {target, Now()};
        time = {frames, frames};
    }
    bool operator==(const Timed&) const = default;
};

// Each swing goes out to one side and back; the next one goes to the other.
struct Shake {
    static constexpr int Endless = 100000;
    library::Point reach;  // pixels
    int swings = 0;        // left; from Endless on without end
    int half = 0;          // frames of half a swing
    int countdown = 0;     // of the one that runs; it stands still until less than twice `half` is left

    void Update() {  // one frame
        if (swings < 1 || --countdown > 0) return;
        swings += swings >= Endless && swings % 2 == 0 ? 1 : -1;
        countdown = 2 * half;
    }
    library::Point Now() const {  // on the way out, parts of pixels count as whole ones
        if (swings < 1 || half < 1) return {};
        const int64_t half = this->half, left = std::min<int64_t>(countdown, 2 * half);
        const auto place = [&](int64_t widest) {
            const int away = int(left < half ? widest * left / half : widest - widest * (left - half) / half);
            return swings % 2 ? away : -away;
        };
        return {place(reach.x), place(reach.y)};
    }
    bool operator==(const Shake&) const = default;
};

}  // namespace varn
