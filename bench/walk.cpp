// The sample game played from the title to the lamp on the pier, drawn in software on one core: how long its frames
// take from one to the next. Time is stepped, so nothing sleeps.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <memory>
#include <vector>

#include "app/run_game.h"
#include "common.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "player.h"
#include "state/game.h"

int main(int count, char** arguments) {
    using namespace varn;
    using Clock = std::chrono::steady_clock;
    if (count != 2) return std::fprintf(stderr, "Usage: %s GAME_FOLDER\n", arguments[0]), 2;
    const std::filesystem::path home = std::filesystem::temp_directory_path() / "varn-walk";
    std::filesystem::remove_all(home);
    std::filesystem::copy(arguments[1], home, std::filesystem::copy_options::recursive);
    std::ofstream(home / "Game.ini") << "SoftModeFlag=1\n";
    platform::SetProgramPath((home / "varn").string());
    platform::StepClock();
    bench::useOneCore();

    std::shared_ptr<SamplePlayer> player;
    std::vector<double> frames;  // milliseconds
    Clock::time_point before;
    int map = -2, played = 0;  // before this frame
    bool failed = false;
    const int result = RunGame({(home / "varn").string()}, [&](Game& game) {
        if (!player)
            player = std::make_shared<SamplePlayer>(PlayWalk(game, SampleWalk, [&](const std::string& fault) {
                std::fputs(fault.c_str(), stderr);
                failed |= !fault.empty();
            }));
        const auto now = Clock::now();
        const bool loaded = map != game.state.map.id || game.state.system.playFrames != played + 1;
        map = game.state.map.id;
        played = game.state.system.playFrames;
        if (!loaded) frames.push_back(std::chrono::duration<double, std::milli>(now - before).count());
        InputDevices devices;
        devices.active = true;
        if (const int key = player->NextKey()) devices.keys[size_t(key)] = 1;
        if (player->Done()) game.now.outcome = Outcome::Ends;
        before = Clock::now();
        return devices;
    });
    std::filesystem::remove_all(home);
    if (result || failed || frames.empty()) return 1;
    std::ranges::sort(frames);
    const auto at = [&](double part) { return frames[size_t(part * double(frames.size() - 1))]; };
    std::printf(
        "%zu frames in software on one core, milliseconds: half below %.2f, 99 of 100 below %.2f, longest %.2f\n",
        frames.size(), at(0.5), at(0.99), at(1));
}
