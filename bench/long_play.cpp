// Hours of the sample game, drawn in software as fast as it goes: the walk to the lamp on the pier, then anything,
// again and again from the title on. What the program holds and how long its frames take has to be the same in each
// hour.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <optional>
#include <string>
#include <vector>

#include "app/run_game.h"
#include "common.h"
#include "core/handles.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "player.h"
#include "state/game.h"

using namespace varn;

static constexpr int Minute = 60 * 60, Hour = 60 * Minute;  // frames

static long CountIn(const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), std::filesystem::directory_iterator());
}

static int CountHandles() {
    int count = 0;
    for (const auto& table : library::detail::handleTables)
        for (uint32_t slot = 0; slot <= table.mask; ++slot) count += table.slots[slot].handle != -1;
    return count;
}

static void Tell(double hours, std::vector<float>& frames) {
    long pages = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> pages >> resident;
    std::ranges::sort(frames);
    const auto at = [&](double part) { return frames[size_t(part * double(frames.size() - 1))]; };
    std::printf("%6.2f %9.1f %6ld %8ld %8d %11.3f %11.3f\n", hours, double(resident) / 256, CountIn("/proc/self/fd"),
                CountIn("/proc/self/task"), CountHandles(), at(0.5), at(0.99));
    std::fflush(stdout);
    frames.clear();
}

// Holds a key for a while, then another one or none.
static SamplePlayer PlayAnyhow(bench::Random& random, int frames) {
    constexpr int keys[] = {Key::Left, Key::Right, Key::Up, Key::Down, Key::Enter, Key::Enter, Key::Esc, 0};
    while (frames > 0) {
        const int key = keys[random() % std::size(keys)];
        const bool walks = key == Key::Left || key == Key::Right || key == Key::Up || key == Key::Down;
        for (int left = walks ? int(random() % 60) : 1; left >= 0; --left, --frames) co_yield key;
        for (int left = int(random() % 8); left >= 0; --left, --frames) co_yield 0;
    }
}

int main(int count, char** arguments) {
    const double hours = count == 3 ? std::atof(arguments[2]) : 0;
    if (hours <= 0) return std::fprintf(stderr, "Usage: %s GAME_FOLDER HOURS\n", arguments[0]), 2;
    std::string folder = std::filesystem::temp_directory_path() / "varn-long-play-XXXXXX";
    if (!mkdtemp(folder.data())) return 1;
    const std::filesystem::path home = folder;
    std::filesystem::copy(arguments[1], home, std::filesystem::copy_options::recursive);
    std::ofstream(home / "Game.ini") << "SoftModeFlag=1\n";
    platform::SetProgramPath((home / "varn").string());
    platform::StepClock();

    bench::Random random;
    std::optional<SamplePlayer> player;
    std::vector<float> frames;  // milliseconds of the processor, so that a busy machine counts for nothing
    std::clock_t before = 0;
    int64_t played = 0;
    int rounds = 0;
    bool walks = false;
    std::printf("%6s %9s %6s %8s %8s %11s %11s\n", "hours", "MiB", "files", "threads", "handles", "ms: half",
                "99 of 100");
    const int result = RunGame({(home / "varn").string()}, [&](Game& game) {
        if (played++) frames.push_back(float(std::clock() - before) * 1000 / CLOCKS_PER_SEC);
        const bool ends = double(played) >= hours * Hour;
        if (ends) game.now.outcome = Outcome::Ends;
        if (ends || played % Hour == 0 || played == 10 * Minute) Tell(double(played) / Hour, frames);
        if (!player || player->Done()) {
            if (player && !walks) game.now.outcome = Outcome::ToTitle;  // to the title
            walks = !walks;
            player.emplace(walks ? PlayWalk(game, SampleWalk, [](const std::string&) {})
                                 : PlayAnyhow(random, 20 * Minute));
            rounds += walks;
        }
        InputDevices devices;
        devices.active = true;
        if (const int key = player->NextKey()) devices.keys[size_t(key)] = 1;
        before = std::clock();
        return devices;
    });
    std::printf("%d times from the title on\n", rounds);
    std::filesystem::remove_all(home);
    return result;
}
