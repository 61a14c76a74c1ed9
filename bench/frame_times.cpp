// The duration of each frame at normal playing speed, on one core. There are three scenarios: the sample game from the
// title screen to the lamp on the pier, with the software renderer; the same on the GPU, with an empty shader cache;
// and a gallery in which every scene shows 30 large pictures. Each is played three times, identically, and the minimum
// time of each frame is used, because other load on the machine affects different frames in each run.
//   frame_times GAME_FOLDER [PICTURE.png]    writes a plot to PICTURE.png
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <optional>
#include <thread>
#include <vector>

#include "clock.h"
#include "common.h"
#include "games.h"
#include "library/font/font.h"
#include "library/graphics/drawing.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/window/window.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "platform/window.h"
#include "player.h"

namespace {

using namespace varn;

struct Instant {
    double wallTime, cpuTime;  // in seconds

    // Returns the smaller of the two differences. It excludes both the time that other programs used the core and the
    // work this one did while waiting for the window.
    float MillisecondsSince(const Instant& before) const {
        return float(std::min(wallTime - before.wallTime, cpuTime - before.cpuTime) * 1e3);
    }
};

struct Scenario {
    const char* name;
    double frameBudget;  // in milliseconds
    bool onGpu = false;
    std::vector<float> frameTimes = {};   // in milliseconds
    std::vector<size_t> mapChanges = {};  // frames in which a map was entered

    // Measures the whole process, or with OpenGL only the game thread, since a GPU would do the driver threads' work.
    Instant Now() const { return {bench::WallTime(), onGpu ? bench::ThreadCpuTime() : bench::ProcessCpuTime()}; }
    void Add(size_t frame, float time) {
        if (frame == frameTimes.size()) frameTimes.push_back(time);
        frameTimes[frame] = std::min(frameTimes[frame], time);
    }
};
constexpr int Runs = 3;

// Times frames and paces them at 60 fps. The game's own clock is frozen (FreezeClock), so its waits take no time.
class Stopwatch {
public:
    explicit Stopwatch(Scenario& scenario) : scenario(scenario) {}
    void EndFrame(const Game& game) {
        if (map >= 0) {
            if (frames == scenario.frameTimes.size() && game.state.map.id != map) scenario.mapChanges.push_back(frames);
            scenario.Add(frames++, scenario.Now().MillisecondsSince(before));
        }
        map = game.state.map.id;
        next = std::max(next + std::chrono::microseconds(16667), std::chrono::steady_clock::now());
        std::this_thread::sleep_until(next);
    }
    void BeginFrame() { before = scenario.Now(); }
    size_t Frames() const { return frames; }

private:
    Scenario& scenario;
    size_t frames = 0;
    std::chrono::steady_clock::time_point next;
    Instant before = scenario.Now();
    int map = -1;  // the map before this frame; -1 at first, so that start-up is not counted as a frame
};

bool PlaySample(const char* folder, Scenario& scenario) {
    const bench::GameCopy copy(folder, !scenario.onGpu);  // a fresh copy, without the previous run's saves
    Stopwatch watch(scenario);
    std::optional<SamplePlayer> player;
    bool failed = false;
    const int result = copy.Play([&](Game& game) {
        watch.EndFrame(game);
        if (!player)
            player.emplace(PlaySections(game, SamplePlaythrough, [&](const std::string& error) {
                std::fputs(error.c_str(), stderr);
                failed |= !error.empty();
            }));
        InputDevices devices;
        devices.active = true;
        if (const Key key = player->NextKey(); key != Key::None) devices.keys[key] = true;
        if (player->Done()) game.now.outcome = Outcome::Quit;
        watch.BeginFrame();
        return devices;
    });
    return !result && !failed;
}

bool PlayGallery(const bench::GameCopy& copy, Scenario& scenario, size_t frames) {
    Stopwatch watch(scenario);
    return !copy.Play([&](Game& game) {
        watch.EndFrame(game);
        if (watch.Frames() == frames) game.now.outcome = Outcome::Quit;
        InputDevices devices;
        devices.active = true;
        watch.BeginFrame();
        return devices;
    });
}

void PrintSummary(const Scenario& scenario) {
    std::vector<float> sorted = scenario.frameTimes;
    std::ranges::sort(sorted);
    const auto percentile = [&](double fraction) { return sorted[size_t(fraction * double(sorted.size() - 1))]; };
    std::printf("%-22s %5zu frames, ms: median %.2f, 99th percentile %.2f, longest %.2f\n", scenario.name,
                sorted.size(), percentile(0.5), percentile(0.99), percentile(1));
    const auto overBudget = sorted.end() - std::ranges::upper_bound(sorted, float(scenario.frameBudget));
    bench::PrintMeasuredValue(library::FormatText("frames over %g ms: %s", scenario.frameBudget, scenario.name),
                              double(overBudget));
}

// Plots frame times. Each column shows the longest of a group of frames, and ticks below the axis mark map changes.
bool Plot(std::span<const Scenario> scenarios, const std::string& file) {
    using namespace library;
    constexpr int left = 50, width = 1000, height = 200, top = 40, gap = 70;
    constexpr float maxTime = 20;  // milliseconds
    constexpr Color backgroundColor = {255, 255, 255}, textColor = {40, 40, 40}, gridColor = {215, 215, 215},
                    barColor = {40, 110, 180}, overBudgetColor = {210, 50, 40};
    platform::UseHiddenDisplay();
    SelectRenderer(Renderer::Software);
    const Size size = {left + width + 20, int(scenarios.size()) * (height + gap)};
    if (!ChangeScreenMode(size) || !StartWindow() || !StartGraphics()) return false;
    StartFonts();
    SetRenderTarget(BackScreen);
    DrawBox(AreaAt({}, size), backgroundColor);
    int y = top;
    for (const Scenario& scenario : scenarios) {
        const auto heightOf = [&](float time) { return int(std::min(time, maxTime) / maxTime * height); };
        DrawText(scenario.name, {left, y - 26}, {.color = textColor});
        for (int time = 0; time <= int(maxTime); time += 4) {
            const int line = y + height - heightOf(float(time));
            DrawLine({left, line}, {left + width, line},
                     time == int(scenario.frameBudget) ? overBudgetColor : gridColor);
            DrawText(FormatText("%2d ms", time), {4, line - 8}, {.color = textColor});
        }
        const size_t count = scenario.frameTimes.size();
        for (size_t x = 0; x < size_t(width); ++x) {
            const size_t from = x * count / width, to = std::max((x + 1) * count / width, from + 1);
            const float longest = *std::max_element(scenario.frameTimes.begin() + ptrdiff_t(from),
                                                    scenario.frameTimes.begin() + ptrdiff_t(std::min(to, count)));
            DrawBox({left + int(x), y + height - std::max(heightOf(longest), 1), left + int(x) + 1, y + height},
                    longest > scenario.frameBudget ? overBudgetColor : barColor);
        }
        for (const size_t mapChange : scenario.mapChanges) {
            const int x = left + int(mapChange * width / count);
            DrawBox({x, y + height + 2, x + 2, y + height + 8}, textColor);
        }
        y += height + gap;
    }
    const bool saved = bool(SaveTexture(BackScreen, file));
    EndFonts();
    EndGraphics();
    EndWindow();
    return saved;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2 && count != 3) return std::fprintf(stderr, "Usage: %s GAME_FOLDER [PICTURE.png]\n", *arguments), 2;
    platform::UseHugePages();
    platform::AssumeGpu();
    setenv("MESA_SHADER_CACHE_DISABLE", "true", 1);
    bench::GameCopy gallery(arguments[1]);
    gallery.ReplaceWithGallery(120);
    platform::FreezeClock();
    bench::UseOneCore();
    Scenario scenarios[] = {{"sample game", 4}, {"sample game, GPU", 16.7, true}, {"scene changes", 16}};
    for (int run = 0; run < Runs; ++run)
        if (!PlaySample(arguments[1], scenarios[0]) || !PlaySample(arguments[1], scenarios[1]) ||
            !PlayGallery(gallery, scenarios[2], 1200))
            return 1;
    for (const Scenario& scenario : scenarios) PrintSummary(scenario);
    return count == 3 && !Plot(scenarios, arguments[2]);
}
