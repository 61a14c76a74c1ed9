// Memory and resource usage on the title screen, on the map and after hours of random play at full speed, when usage
// should be the same as after the first few minutes. Then measures a game with 1000 maps, before and after visiting
// all of them.
//   memory GAME_FOLDER [HOURS]
#include <array>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>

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
double OwnMemory() {
    double kilobytes = 0;
    bool isDrivers = false;
    std::ifstream maps("/proc/self/smaps");
    for (std::string line; std::getline(maps, line);) {
        std::istringstream words(line);
        std::string first;
        words >> first;
        if (!first.ends_with(':')) {  // a new mapping: "7f00-7f20 r-xp 0 08:01 17 /usr/lib/..."
            isDrivers = false;
            for (const char* name : {"/dri/", "_dri.so", "libLLVM", "libgallium", "libGL", "libEGL", "nvidia"})
                isDrivers |= line.find(name) != line.npos;
        } else if (double part = 0; first == "Pss:" && !isDrivers && words >> part) {
            kilobytes += part;
        }
    }
    return kilobytes / 1024;
}

long CountIn(const char* folder) {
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
    void Begin() { before = std::clock(); }
    void End() {
        const size_t time = size_t(double(std::clock() - before) / CLOCKS_PER_SEC / Step);
        ++counts[std::min(time, counts.size() - 1)];
    }
    double Below(double part) const {  // returns the time in ms that this fraction of the frames stays below
        int all = 0, sum = 0;
        for (const int count : counts) all += count;
        size_t time = 0;
        while (time < counts.size() && sum < part * all) sum += counts[time++];
        return double(time) * Step * 1e3;
    }

private:
    static constexpr double Step = 1e-5;  // seconds
    std::array<int, 5000> counts = {};
    std::clock_t before = 0;
};

void Tell(const char* when, FrameTimes& frames) {
    std::printf("%-28s %8.1f %8ld %8ld %8d %8.2f %8.2f\n", when, OwnMemory(), CountIn("/proc/self/fd"),
                CountIn("/proc/self/task"), CountHandles(), frames.Below(0.5), frames.Below(0.99));
    std::fflush(stdout);
    frames = {};
}

// Plays randomly: holds a key for a while, then another key or none.
SamplePlayer PlayAnyhow(bench::Random& random, int frames) {
    constexpr Key keys[] = {Key::Left, Key::Right, Key::Up, Key::Down, Key::Enter, Key::Enter, Key::Escape, Key::None};
    while (frames > 0) {
        const Key key = keys[random() % std::size(keys)];
        const bool walks = key == Key::Left || key == Key::Right || key == Key::Up || key == Key::Down;
        for (int left = walks ? int(random() % 60) : 1; left >= 0; --left, --frames) co_yield key;
        for (int left = int(random() % 8); left >= 0; --left, --frames) co_yield Key::None;
    }
}

// Repeatedly plays from the title screen to the lamp on the pier, then plays randomly and returns to the title screen.
int PlayLong(const bench::GameCopy& copy, double hours) {
    bench::Random random;
    std::optional<SamplePlayer> player;
    FrameTimes frames;
    int64_t played = 0;
    bool walks = false;
    return copy.Play([&](Game& game) {
        if (played++) frames.End();
        const bool ends = double(played) >= hours * Hour;
        if (played == 2) Tell("title", frames);
        if (played == 20 * 60) Tell("map", frames);
        if (played == 10 * Minute) Tell("10 minutes", frames);
        if (ends || played % Hour == 0) Tell(library::FormatText("%.1f hours", double(played) / Hour).c_str(), frames);
        if (!player || player->Done()) {
            if (player && !walks) game.now.outcome = Outcome::ReturnToTitle;
            walks = !walks;
            player.emplace(walks ? PlayWalk(game, SampleWalk, [](const std::string&) {})
                                 : PlayAnyhow(random, 20 * Minute));
        }
        if (ends) game.now.outcome = Outcome::Quit;
        InputDevices devices;
        devices.active = true;
        if (const Key key = player->NextKey(); key != Key::None) devices.keys[key] = true;
        frames.Begin();
        return devices;
    });
}

int VisitMaps(const bench::GameCopy& copy, int maps) {
    constexpr int stay = 10;  // frames
    FrameTimes frames;
    int played = 0;
    return copy.Play([&](Game& game) {
        if (played++) frames.End();
        if (played == 2) Tell("large game: title", frames);
        if (played == 20 * 60) Tell("large game: map", frames);
        const int visit = played - 20 * 60;
        if (visit > 0 && visit % stay == 0)
            game.now.transfer = MapTransfer{.map = visit / stay % maps, .x = 10, .y = 10};
        if (visit == maps * stay) {
            Tell("large game: all maps visited", frames);
            game.now.outcome = Outcome::Quit;
        }
        InputDevices devices;
        devices.active = true;
        devices.keys[Key::Enter] = played % 8 == 0;  // dismisses any message
        frames.Begin();
        return devices;
    });
}

}  // namespace

int main(int count, char** arguments) {
    const double hours = count == 3 ? std::atof(arguments[2]) : 1;
    if (count < 2 || count > 3 || hours <= 0)
        return std::fprintf(stderr, "Usage: %s GAME_FOLDER [HOURS]\n", arguments[0]), 2;
    platform::UseLargePages();
    constexpr int maps = 1000;
    const bench::GameCopy sample(arguments[1]);
    bench::GameCopy large(arguments[1]);
    large.AddMaps(maps);
    platform::StepClock();
    std::printf("%-28s %8s %8s %8s %8s %8s %8s\n", "", "MiB", "files", "threads", "handles", "p50 ms", "p99 ms");
    return PlayLong(sample, hours) || VisitMaps(large, maps);
}
