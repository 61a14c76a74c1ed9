// How long each frame takes at the pace of a player, on one core: the sample game from the title to the lamp on the
// pier, drawn in software and by a graphics device whose driver has compiled nothing yet, and a gallery in which every
// scene brings 30 large pictures. All are played three times, frame for frame the same, and the least time of each
// frame counts: what else the machine does hits other frames each time.
//   walk GAME_FOLDER [PICTURE.png]    the picture gets the plot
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

// Milliseconds by the clock and of the processor. The lesser difference of the two leaves out what other programs took
// of the same processor, and what this one did while it waited for the window.
struct Instant {
    explicit Instant(clockid_t whose) : processor(Read(whose)) {}

    double clock = Read(CLOCK_MONOTONIC), processor;
    float Since(const Instant& before) const {
        return float(std::min(clock - before.clock, processor - before.processor));
    }

private:
    static double Read(clockid_t which) {
        timespec t;
        clock_gettime(which, &t);
        return double(t.tv_sec) * 1e3 + double(t.tv_nsec) * 1e-6;
    }
};

struct Course {
    const char* name;
    double allowed;  // milliseconds
    bool onDevice = false;
    std::vector<float> frames = {};   // the same
    std::vector<size_t> scenes = {};  // frames in which a map was entered

    // All that the program does; with a device only the game's thread, since a card would do what the others draw.
    Instant Now() const { return Instant(onDevice ? CLOCK_THREAD_CPUTIME_ID : CLOCK_PROCESS_CPUTIME_ID); }
    void Add(size_t frame, float time) {
        if (frame == frames.size()) frames.push_back(time);
        frames[frame] = std::min(frames[frame], time);
    }
};
constexpr int Runs = 3;

// The game's own clock stands in each frame, so that its waits take no time: the pace is kept here, between the frames.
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
    int map = -1;  // before this frame; the first one belongs to the start
};

bool PlaySample(const char* folder, Course& course) {
    const bench::GameCopy copy(folder, !course.onDevice);  // without the last run's saves
    Stopwatch watch(course);
    std::optional<SamplePlayer> player;
    bool failed = false;
    const int result = copy.Play([&](Game& game) {
        watch.EndFrame(game);
        if (!player)
            player.emplace(PlayWalk(game, SampleWalk, [&](const std::string& fault) {
                std::fputs(fault.c_str(), stderr);
                failed |= !fault.empty();
            }));
        InputDevices devices;
        devices.active = true;
        if (const Key key = player->NextKey(); key != Key::None) devices.keys[key] = true;
        if (player->Done()) game.now.outcome = Outcome::Ends;
        watch.BeginFrame();
        return devices;
    });
    return !result && !failed;
}

bool PlayGallery(const bench::GameCopy& copy, Course& course, size_t frames) {
    Stopwatch watch(course);
    return !copy.Play([&](Game& game) {
        watch.EndFrame(game);
        if (watch.Frames() == frames) game.now.outcome = Outcome::Ends;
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
    std::printf("%-22s %5zu frames, ms: half below %.2f, 99 of 100 below %.2f, longest %.2f\n", course.name,
                sorted.size(), at(0.5), at(0.99), at(1));
    const auto above = sorted.end() - std::ranges::upper_bound(sorted, float(course.allowed));
    bench::tellFigure(library::FormatText("frames above %g ms: %s", course.allowed, course.name), double(above));
}

// One column for some frames, as high as the longest of them; a tick below where a map was entered.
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
    SetDrawScreen(BackScreen);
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
    platform::AssumeGraphicsCard();
    setenv("MESA_SHADER_CACHE_DISABLE", "true", 1);
    bench::GameCopy gallery(arguments[1]);
    gallery.MakeGallery(120);
    platform::StepClock();
    bench::useOneCore();
    Course courses[] = {{"sample game", 4}, {"sample game, device", 16.7, true}, {"scene changes", 16}};
    for (int run = 0; run < Runs; ++run)
        if (!PlaySample(arguments[1], courses[0]) || !PlaySample(arguments[1], courses[1]) ||
            !PlayGallery(gallery, courses[2], 1200))
            return 1;
    for (const Course& course : courses) Tell(course);
    return count == 3 && !Plot(courses, arguments[2]);
}
