// Interpolation between two values, and shaking. Progress is counted in frames, and the current value is computed on
// demand.
#pragma once
#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "library/core/geometry.h"

namespace varn {

struct Progress {
    int remaining = 0, total = 0;  // in frames; finished when `remaining` is 0 or less

    void Advance(int frames = 1) {
        if (remaining > 0) remaining = std::max(0, remaining - frames);
    }
    bool operator==(const Progress&) const = default;
};

template <class T>
struct Tween {
    T target{}, start{};

    // Returns the interpolated value. For integers, the distance from the target is truncated towards zero.
    T At(Progress time) const {
        if (time.remaining <= 0 || start == target) return target;
        if (time.remaining >= time.total) return start;
        if constexpr (std::is_integral_v<T>)
            return T(target + (int64_t{start} - target) * time.remaining / time.total);
        else
            return target + (start - target) * time.remaining / time.total;
    }
    bool operator==(const Tween&) const = default;
};

// A tween with its own timer.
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

// A shake. Each swing goes out to one side and back, and the next goes to the other side.
struct Shake {
    static constexpr int Endless = 100000;
    library::Point amplitude;  // pixels
    int swings = 0;            // remaining swings; Endless or more means forever
    int halfSwing = 0;         // duration of half a swing, in frames
    int countdown = 0;  // frames left in the current swing; there is no movement until this is below 2 x `halfSwing`

    void Update() {  // advances by one frame
        if (swings < 1 || --countdown > 0) return;
        swings += swings >= Endless && swings % 2 == 0 ? 1 : -1;
        countdown = 2 * halfSwing;
    }
    library::Point Now() const {  // returns the offset; on the way out, fractions of a pixel are rounded up
        if (swings < 1 || halfSwing < 1) return {};
        const int64_t halfSwing = this->halfSwing, left = std::min<int64_t>(countdown, 2 * halfSwing);
        const auto offsetAt = [&](int64_t maxOffset) {
            const int distance = int(left < halfSwing ? maxOffset * left / halfSwing
                                                      : maxOffset - maxOffset * (left - halfSwing) / halfSwing);
            return swings % 2 ? distance : -distance;
        };
        return {offsetAt(amplitude.x), offsetAt(amplitude.y)};
    }
    bool operator==(const Shake&) const = default;
};

}  // namespace varn
