#include "game/app/frame_pacer.h"

#include <algorithm>
#include <utility>

namespace varn {

FramePacer::Frame FramePacer::Next(int64_t now, float drawRate) {
    next = std::max(next + (hurried ? std::exchange(hurried, 0) : period), now - MostBehind * period);
    credit += std::min(drawRate, 0.5f);
    const bool draws = now < next + period || credit >= 1;
    if (draws) credit = 0;
    return {next - ExpectedWork(), next, draws};
}

int64_t FramePacer::ExpectedWork() const {
    constexpr int64_t most = 12 * Millisecond;  // who needs longer is behind, and hurries anyway
    return std::min(*std::ranges::max_element(work) * 5 / 4 + Millisecond / 2, most);
}

void FramePacer::FollowDisplay(int64_t waited) {
    constexpr int64_t margin = 7 * Millisecond;  // before the refresh: drawing may take longer once
    constexpr int64_t step = Millisecond / 10;
    if (waited > step / 2) next += std::clamp(waited - margin, -step, step);
}

}  // namespace varn
