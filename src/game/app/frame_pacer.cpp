#include "game/app/frame_pacer.h"

#include <algorithm>
#include <utility>

namespace varn {

FramePacer::Frame FramePacer::Next(int64_t now, float drawRate) {
    next = std::max(next + (hurried ? std::exchange(hurried, 0) : period), now - MostBehind * period);
    credit += std::min(drawRate, 0.5f);
    const bool draws = now < next + period || credit >= 1;
    if (draws) credit = 0;
    return {next, draws};
}

}  // namespace varn
