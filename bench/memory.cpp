// Memory and resource usage on the title screen, on the map and after hours of random play at full speed, when usage
// should be the same as after the first few minutes. Then measures a game with 1000 maps, before and after visiting
// all of them.
//   memory GAME_FOLDER [HOURS]
#include <array>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>

#include "clock.h"
#include "common.h"
#include "games.h"
#include "library/core/handles.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "player.h"

namespace {

using namespace varn;

constexpr int Minute = 60 * 60, Hour = 60 * Minute;  // frames

// Returns the proportional set size (private memory plus a share of shared memory) in MiB, excluding driver files.
double MemoryUsage() {
    double kilobytes = 0;
    bool isDriverFile = false;
    std::ifstream maps("/proc/self/smaps");
    for (std::string line; std::getline(maps, line);) {
        std::istringstream words(line);
        std::string firstWord;
        words >> firstWord;
        if (!firstWord.ends_with(':')) {  // a new mapping: "7f00-7f20 r-xp 0 08:01 17 /usr/lib/..."
            isDriverFile = false;
            for (const char* name : {"/dri/", "_dri.so", "libLLVM", "libgallium", "libGL", "libEGL", "nvidia"})
                isDriverFile |= line.find(name) != line.npos;
        } else if (double size = 0; firstWord == "Pss:" && !isDriverFile && words >> size) {
            kilobytes += size;
        }
    }
    return kilobytes / 1024;
}

long CountEntries(const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), std::filesystem::directory_iterator());
}

int CountHandles() {
    int count = 0;
    for (const auto& table : library::detail::handleTables)
        for (uint32_t slot = 0; slot <= table.mask; ++slot) count += table.slots[slot].handle != -1;
    return count;
}

// A histogram of frame times. Uses CPU time, so that other load on the machine has little effect.
class FrameTimes {
public:
    void Begin() { start = bench::ProcessCpuTime(); }
    void End() {
        const size_t bucket = size_t((bench::ProcessCpuTime() - start) / BucketWidth);
        ++counts[std::min(bucket, counts.size() - 1)];
    }
    double Percentile(double fraction) const {  // in milliseconds
        int total = 0, cumulative = 0;
        for (const int count : counts) total += count;
        size_t bucket = 0;
        while (bucket < counts.size() && cumulative < fraction * total) cumulative += counts[bucket++];
        return double(bucket) * BucketWidth * 1e3;
    }

private:
    static constexpr double BucketWidth = 1e-5;  // seconds
    std::array<int, 5000> counts = {};
    double start = 0;
};

void PrintMeasurements(const char* label, FrameTimes& frameTimes) {
    std::printf("%-28s %8.1f %8ld %8ld %8d %8.2f %8.2f\n", label, MemoryUsage(), CountEntries("/proc/self/fd"),
                CountEntries("/proc/self/task"), CountHandles(), frameTimes.Percentile(0.5),
                frameTimes.Percentile(0.99));
    std::fflush(stdout);
    frameTimes = {};
}

// Plays randomly: holds a key for a while, then another key or none.
SamplePlayer PlayRandomly(bench::Random& random, int frames) {
    constexpr Key keys[] = {Key::Left, Key::Right, Key::Up, Key::Down, Key::Enter, Key::Enter, Key::Escape, Key::None};
    while (frames > 0) {
        const Key key = keys[random() % std::size(keys)];
        const bool isDirection = key == Key::Left || key == Key::Right || key == Key::Up || key == Key::Down;
        for (int left = isDirection ? int(random() % 60) : 1; left >= 0; --left, --frames) co_yield key;
        for (int left = int(random() % 8); left >= 0; --left, --frames) co_yield Key::None;
    }
}

// Repeatedly plays from the title screen to the lamp on the pier, then plays randomly and returns to the title screen.
int PlayForHours(const bench::GameCopy& copy, double hours) {
    bench::Random random;
    std::optional<SamplePlayer> player;
    FrameTimes frameTimes;
    int64_t frameCount = 0;
    bool isScripted = false;
    return copy.Play([&](Game& game) {
        if (frameCount++) frameTimes.End();
        const bool isLastFrame = double(frameCount) >= hours * Hour;
        if (frameCount == 2) PrintMeasurements("title", frameTimes);
        if (frameCount == 20 * 60) PrintMeasurements("map", frameTimes);
        if (frameCount == 10 * Minute) PrintMeasurements("10 minutes", frameTimes);
        if (isLastFrame || frameCount % Hour == 0)
            PrintMeasurements(library::FormatText("%.1f hours", double(frameCount) / Hour).c_str(), frameTimes);
        if (!player || player->Done()) {
            if (player && !isScripted) game.now.outcome = Outcome::ReturnToTitle;
            isScripted = !isScripted;
            player.emplace(isScripted ? PlaySections(game, SamplePlaythrough, [](const std::string&) {})
                                      : PlayRandomly(random, 20 * Minute));
        }
        if (isLastFrame) game.now.outcome = Outcome::Quit;
        InputDevices devices;
        devices.active = true;
        if (const Key key = player->NextKey(); key != Key::None) devices.keys[key] = true;
        frameTimes.Begin();
        return devices;
    });
}

int VisitMaps(const bench::GameCopy& copy, int maps) {
    constexpr int framesPerMap = 10;
    FrameTimes frameTimes;
    int frameCount = 0;
    return copy.Play([&](Game& game) {
        if (frameCount++) frameTimes.End();
        if (frameCount == 2) PrintMeasurements("large game: title", frameTimes);
        if (frameCount == 20 * 60) PrintMeasurements("large game: map", frameTimes);
        const int visitFrame = frameCount - 20 * 60;
        if (visitFrame > 0 && visitFrame % framesPerMap == 0)
            game.now.transfer = MapTransfer{.map = visitFrame / framesPerMap % maps, .x = 10, .y = 10};
        if (visitFrame == maps * framesPerMap) {
            PrintMeasurements("large game: all maps visited", frameTimes);
            game.now.outcome = Outcome::Quit;
        }
        InputDevices devices;
        devices.active = true;
        devices.keys[Key::Enter] = frameCount % 8 == 0;  // dismisses any message
        frameTimes.Begin();
        return devices;
    });
}

}  // namespace

int main(int count, char** arguments) {
    const double hours = count == 3 ? std::atof(arguments[2]) : 1;
    if (count < 2 || count > 3 || hours <= 0)
        return std::fprintf(stderr, "Usage: %s GAME_FOLDER [HOURS]\n", arguments[0]), 2;
    platform::UseHugePages();
    constexpr int maps = 1000;
    const bench::GameCopy sample(arguments[1]);
    bench::GameCopy large(arguments[1]);
    large.AddMaps(maps);
    platform::FreezeClock();
    std::printf("%-28s %8s %8s %8s %8s %8s %8s\n", "", "MiB", "files", "threads", "handles", "p50 ms", "p99 ms");
    return PlayForHours(sample, hours) || VisitMaps(large, maps);
}
