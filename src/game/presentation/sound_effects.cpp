#include "game/presentation/sound_effects.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <utility>

#include "library/sound/sound.h"

namespace varn {

void SoundEffects::StopNow(int tag) {
    const auto matchesTag = [tag](const auto& each) { return tag == -1 || each.tag == tag; };
    std::erase_if(effects, matchesTag);
    std::erase_if(stops, matchesTag);
}

void SoundEffects::Update(int frameStep) {
    const auto due = [this] { return std::ranges::find(stops, 0, &Stop::delay); };
    while (due() != stops.end()) StopNow(due()->tag);

    std::erase_if(effects, [](const Effect& each) { return each.started && !library::IsSoundPlaying(each.handle); });
    std::ranges::stable_partition(effects, [](const Effect& each) { return each.started || each.delay > 0; });
    constexpr int MaxInstances = 3;
    std::map<SoundKey, int> instances;
    for (Effect& each : std::views::reverse(effects))
        if (each.delay == 0 && each.tag <= 0 && ++instances[each.key] > MaxInstances) each.handle = {};
    std::erase_if(effects, [](const Effect& each) { return each.handle < 0; });

    for (Effect& each : effects) {
        if (each.delay == 0 && !std::exchange(each.started, true)) library::PlaySound(each.handle);
        each.delay = std::max(each.delay - frameStep, 0);
    }
    for (Stop& each : stops) each.delay = std::max(each.delay - frameStep, 0);
}

int SoundEffects::Count(int tag) const {
    return int(std::ranges::count_if(effects, [tag](const Effect& each) { return tag == -1 || each.tag == tag; }));
}

}  // namespace varn
