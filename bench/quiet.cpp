// CPU usage of the whole program while the player is reading: on the title screen, and while a message waits for input.
// Measured with the software renderer and with OpenGL. Without a GPU, the latter includes the driver's rendering.
//   quiet GAME_FOLDER
#include <chrono>
#include <cstdio>
#include <ctime>
#include <optional>
#include <vector>

#include "game/state/game.h"
#include "games.h"
#include "platform/system.h"
#include "player.h"

namespace {

using namespace varn;

class Rest {
public:
    static constexpr int Begins = 120, Ends = Begins + 600;  // frames

    // Counts a frame. When the measurement is complete, prints the result and returns false.
    bool GoesOn(const char* where) {
        if (frames == Begins) clock = std::chrono::steady_clock::now(), cpu = std::clock();
        if (frames++ < Ends) return true;
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - clock;
        std::printf("%-32s %5.2f %% of one core\n", where,
                    100 * double(std::clock() - cpu) / CLOCKS_PER_SEC / time.count());
        std::fflush(stdout);
        frames = 0;
        return false;
    }

private:
    int frames = 0;
    std::chrono::steady_clock::time_point clock;
    std::clock_t cpu = 0;
};

int Play(const char* folder, bool inSoftware) {
    // The start of the playthrough, up to Mira's question.
    const std::vector<Stretch> walk(SampleWalk.begin(), SampleWalk.begin() + 2);
    std::optional<SamplePlayer> player;
    Rest rest;
    bool failed = false;
    const int result = bench::GameCopy(folder, inSoftware).Play([&](Game& game) {
        InputDevices devices;
        devices.active = true;
        if (!player) {
            if (!rest.GoesOn(inSoftware ? "title, software" : "title, GPU"))
                player.emplace(PlayWalk(game, walk, [&](const std::string& error) { failed |= !error.empty(); }));
        } else if (!player->Done()) {
            if (const Key key = player->NextKey(); key != Key::None) devices.keys[key] = true;
        } else if (failed || !rest.GoesOn(inSoftware ? "message, software" : "message, GPU")) {
            game.now.outcome = Outcome::Quit;
        }
        return devices;
    });
    return result || failed;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::fprintf(stderr, "Usage: %s GAME_FOLDER\n", *arguments), 2;
    platform::UseLargePages();
    platform::AssumeGpu();
    return Play(arguments[1], true) || Play(arguments[1], false);
}
