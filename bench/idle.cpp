// CPU usage of the whole program while the player is reading: on the title screen, and while a message waits for input.
// Measured with the software renderer and with OpenGL. Without a GPU, the latter includes the driver's rendering.
//   idle GAME_FOLDER
#include <cstdio>
#include <optional>
#include <vector>

#include "clock.h"
#include "game/state/game.h"
#include "games.h"
#include "platform/system.h"
#include "player.h"

namespace {

using namespace varn;

class CpuMeter {
public:
    static constexpr int StartFrame = 120, EndFrame = StartFrame + 600;

    // Counts a frame. When the measurement is complete, prints the result and returns false.
    bool ContinueMeasuring(const char* label) {
        if (frames == StartFrame) startTime = bench::WallTime(), startCpuTime = bench::ProcessCpuTime();
        if (frames++ < EndFrame) return true;
        const double cpuTime = bench::ProcessCpuTime() - startCpuTime, time = bench::WallTime() - startTime;
        std::printf("%-32s %5.2f %% of one core\n", label, 100 * cpuTime / time);
        std::fflush(stdout);
        frames = 0;
        return false;
    }

private:
    int frames = 0;
    double startTime = 0, startCpuTime = 0;
};

int Play(const char* folder, bool inSoftware) {
    // The start of the playthrough, up to Mira's question.
    const std::vector<PlaythroughSection> sections(SamplePlaythrough.begin(), SamplePlaythrough.begin() + 2);
    std::optional<SamplePlayer> player;
    CpuMeter cpuMeter;
    bool failed = false;
    const int result = bench::GameCopy(folder, inSoftware).Play([&](Game& game) {
        InputDevices devices;
        devices.active = true;
        if (!player) {
            if (!cpuMeter.ContinueMeasuring(inSoftware ? "title, software" : "title, GPU"))
                player.emplace(
                    PlaySections(game, sections, [&](const std::string& error) { failed |= !error.empty(); }));
        } else if (!player->Done()) {
            if (const Key key = player->NextKey(); key != Key::None) devices.keys[key] = true;
        } else if (failed || !cpuMeter.ContinueMeasuring(inSoftware ? "message, software" : "message, GPU")) {
            game.now.outcome = Outcome::Quit;
        }
        return devices;
    });
    return result || failed;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::fprintf(stderr, "Usage: %s GAME_FOLDER\n", *arguments), 2;
    platform::UseHugePages();
    platform::AssumeGpu();
    return Play(arguments[1], true) || Play(arguments[1], false);
}
