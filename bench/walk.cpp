// The duration of each frame at normal playing speed, on one core. There are three scenarios: the sample game from the
// title screen to the lamp on the pier, with the software renderer; the same on the GPU, with an empty shader cache;
// and a gallery in which every scene shows 30 large pictures. Each is played three times, identically, and the minimum
// time of each frame is used, because other load on the machine affects different frames in each run.
//   walk GAME_FOLDER [PICTURE.png]    writes a plot to PICTURE.png
#include <time.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <optional>
#include <thread>
#include <vector>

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

// A point in wall-clock and CPU time, in milliseconds. Since() returns the smaller of the two differences, which
// excludes both the time that other programs used the core and the work this one did while waiting for the window.
struct Instant {
    explicit Instant(clockid_t whose) : cpu(Read(whose)) {}

    double clock = Read(CLOCK_MONOTONIC), cpu;
    float Since(const Instant& before) const { return float(std::min(clock - before.clock, cpu - before.cpu)); }

private:
    static double Read(clockid_t which) {
        timespec t;
        clock_gettime(which, &t);
        return double(t.tv_sec) * 1e3 + double(t.tv_nsec) * 1e-6;
    }
};

struct Course {
    const char* name;
    double allowed;  // frame budget, in milliseconds
    bool onDevice = false;
    std::vector<float> frames = {};   // duration of each frame, in milliseconds
    std::vector<size_t> scenes = {};  // frames in which a map was entered

    // Measures the whole process, or with OpenGL only the game thread, since a GPU would do the driver threads' work.
    Instant Now() const { return Instant(onDevice ? CLOCK_THREAD_CPUTIME_ID : CLOCK_PROCESS_CPUTIME_ID); }
    void Add(size_t frame, float time) {
        if (frame == frames.size()) frames.push_back(time);
        frames[frame] = std::min(frames[frame], time);
    }
};
constexpr int Runs = 3;

// Times frames and paces them at 60 fps. The game's own clock is frozen (StepClock), so its waits take no time.
class Stopwatch {
public:
    explicit Stopwatch(Course& course) : course(course) {}
    void EndFrame(const Game& game) {
        if (map >= 0) {
            if (frames == course.frames.size() && game.state.map.id != map) course.scenes.push_back(frames);
            course.Add(frames++, course.Now().Since(before));
        }
        map = game.state.map.id;
        next = std::max(next + std::chrono::microseconds(16667), std::chrono::steady_clock::now());
        std::this_thread::sleep_until(next);
    }
    void BeginFrame() { before = course.Now(); }
    size_t Frames() const { return frames; }

private:
    Course& course;
    size_t frames = 0;
    std::chrono::steady_clock::time_point next;
    Instant before = course.Now();
    int map = -1;  // the map before this frame; -1 at first, so that start-up is not counted as a frame
};

bool PlaySample(const char* folder, Course& course) {
    const bench::GameCopy copy(folder, !course.onDevice);  // a fresh copy, without the previous run's saves
    Stopwatch watch(course);
    std::optional<SamplePlayer> player;
    bool failed = false;
    const int result = copy.Play([&](Game& game) {
        watch.EndFrame(game);
        if (!player)
            player.emplace(PlayWalk(game, SampleWalk, [&](const std::string& error) {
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

bool PlayGallery(const bench::GameCopy& copy, Course& course, size_t frames) {
    Stopwatch watch(course);
    return !copy.Play([&](Game& game) {
        watch.EndFrame(game);
        if (watch.Frames() == frames) game.now.outcome = Outcome::Quit;
        InputDevices devices;
        devices.active = true;
        watch.BeginFrame();
        return devices;
    });
}

void Tell(const Course& course) {
    std::vector<float> sorted = course.frames;
    std::ranges::sort(sorted);
    const auto at = [&](double part) { return sorted[size_t(part * double(sorted.size() - 1))]; };
    std::printf("%-22s %5zu frames, ms: median %.2f, 99th percentile %.2f, longest %.2f\n", course.name, sorted.size(),
                at(0.5), at(0.99), at(1));
    const auto above = sorted.end() - std::ranges::upper_bound(sorted, float(course.allowed));
    bench::tellFigure(library::FormatText("frames over %g ms: %s", course.allowed, course.name), double(above));
}

// Plots frame times. Each column shows the longest of a group of frames, and ticks below the axis mark map changes.
bool Plot(std::span<const Course> courses, const std::string& file) {
    using namespace library;
    constexpr int left = 50, width = 1000, height = 200, top = 40, gap = 70;
    constexpr float most = 20;  // milliseconds
    constexpr Color paper = {255, 255, 255}, ink = {40, 40, 40}, grid = {215, 215, 215}, bar = {40, 110, 180},
                    tooLong = {210, 50, 40};
    platform::UseHiddenDisplay();
    SelectRenderer(Renderer::Software);
    const Size size = {left + width + 20, int(courses.size()) * (height + gap)};
    if (!ChangeScreenMode(size) || !StartWindow() || !StartGraphics()) return false;
    StartFonts();
    SetRenderTarget(BackScreen);
    DrawBox(AreaAt({}, size), paper);
    int y = top;
    for (const Course& course : courses) {
        const auto heightOf = [&](float time) { return int(std::min(time, most) / most * height); };
        DrawText(course.name, {left, y - 26}, {.color = ink});
        for (int time = 0; time <= int(most); time += 4) {
            const int line = y + height - heightOf(float(time));
            DrawLine({left, line}, {left + width, line}, time == int(course.allowed) ? tooLong : grid);
            DrawText(FormatText("%2d ms", time), {4, line - 8}, {.color = ink});
        }
        const size_t count = course.frames.size();
        for (size_t x = 0; x < size_t(width); ++x) {
            const size_t from = x * count / width, to = std::max((x + 1) * count / width, from + 1);
            const float longest = *std::max_element(course.frames.begin() + ptrdiff_t(from),
                                                    course.frames.begin() + ptrdiff_t(std::min(to, count)));
            DrawBox({left + int(x), y + height - std::max(heightOf(longest), 1), left + int(x) + 1, y + height},
                    longest > course.allowed ? tooLong : bar);
        }
        for (const size_t scene : course.scenes) {
            const int x = left + int(scene * width / count);
            DrawBox({x, y + height + 2, x + 2, y + height + 8}, ink);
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
    platform::UseLargePages();
    platform::AssumeGpu();
    setenv("MESA_SHADER_CACHE_DISABLE", "true", 1);
    bench::GameCopy gallery(arguments[1]);
    gallery.MakeGallery(120);
    platform::StepClock();
    bench::useOneCore();
    Course courses[] = {{"sample game", 4}, {"sample game, GPU", 16.7, true}, {"scene changes", 16}};
    for (int run = 0; run < Runs; ++run)
        if (!PlaySample(arguments[1], courses[0]) || !PlaySample(arguments[1], courses[1]) ||
            !PlayGallery(gallery, courses[2], 1200))
            return 1;
    for (const Course& course : courses) Tell(course);
    return count == 3 && !Plot(courses, arguments[2]);
}
