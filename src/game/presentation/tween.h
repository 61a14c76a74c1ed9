// Values on their way from one to another. The way is counted in frames; a value is worked out when it is asked for.
#pragma once
#include <algorithm>
#include <cstdint>
#include <type_traits>

namespace varn {

struct Progress {
    int left = 0, total = 0;  // frames; over when none is left
    bool operator==(const Progress&) const = default;
};

template <class T>
struct Tween {
    T target{}, start{};

    // Whole numbers are cut toward zero, on the difference.
    T At(Progress time) const {
        if (time.left <= 0) return target;
        const int total = std::max(time.total, 1);
        if constexpr (std::is_integral_v<T>)
            return T(target + (int64_t{start} - target) * time.left / total);
        else
            return target + (start - target) * time.left / total;
    }
    bool operator==(const Tween&) const = default;
};

}  // namespace varn
