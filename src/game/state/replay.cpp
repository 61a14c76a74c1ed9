#include "game/state/replay.h"

#include "game/messages/messages.h"
#include "library/core/text.h"

namespace varn {

void Replay::Record(uint8_t bits) {
    if (bits == pendingBits && ++pendingRun < MaxRunLength) return;
    if (pendingRun) entries.push_back({uint8_t(pendingRun), pendingBits});
    pendingRun = bits == pendingBits ? 0 : 1;
    pendingBits = bits;
}

Replay::PlayedFrame Replay::Step(int randomState) {
    constexpr int FirstVerifiedEntry = 10;
    std::string report;
    ++playFrame;
    for (; playIndex < int(entries.size()); ++playIndex) {
        Entry& entry = entries[size_t(playIndex)];
        if (entry.code == VerifiedSeedCode && playIndex >= FirstVerifiedEntry && entry.value != randomState)
            report = Localize("Random Seed differs Saved=%d Current=%d", entry.value, randomState);
        if (entry.code == 0 || entry.code >= FirstSeedCode) continue;
        --entry.code;
        return {uint8_t(entry.value), report};
    }
    stopRequested = true;
    if (!report.empty()) report += '\n';
    return {0, report + Localize("Replay Completed")};
}

void Fields(SaveReader& a, Replay& replay) {
    uint8_t hasEntries = 0;
    a(hasEntries);
    if (hasEntries != 1) return;
    int count = 0;
    a(count);
    Replay read;
    for (int i = 0; i < count && a.Ok(); ++i) {
        Replay::Entry entry;
        uint8_t bits = 0;
        a(entry.code);
        if (entry.code < Replay::FirstSeedCode)
            a(bits), entry.value = bits;
        else
            a(entry.value);
        read.entries.push_back(entry);
    }
    if (a.Ok()) replay = std::move(read);
}

}  // namespace varn
