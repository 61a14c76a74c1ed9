// The ways to draw beside each other: the processor's time for a frame of 1280 x 720 pixels, with all that a driver's
// threads take where there is no card. Ratios are to the device for new cards; the one for old cards should reach 0.77,
// and 0.33 for what fades.
#include "common.h"

#include <time.h>

#include <cmath>
#include <cstdlib>
#include <functional>
#include <string>

#include "graphics/drawing.h"
#include "graphics/filters.h"
#include "graphics/graphs.h"
#include "graphics/screens.h"
#include "platform/window.h"
#include "window/window.h"

namespace {

using namespace library;

constexpr int Width = 1280, Height = 720, Tile = 32;

struct World {
    int tiles, sprite, whole, half;
};

int MakePicture(int width, int height) {
    BaseImage image = MakeBaseImage(width, height, ARGB32);
    bench::Random random;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            image.Row<uint32_t>(y)[x] = uint32_t(x % 16 * y % 16 ? 255 - x % 3 * 60 : 0) << 24 | (random() & 0xFFFFFF);
    return MakeGraph(image).Or(-1);
}

constexpr struct {
    const char* name;
    void (*draw)(const World& world);
} Works[] = {
    {"Map of three layers",
     [](const World& world) {
         for (int i = 0; i < 3 * Width / Tile * (Height / Tile + 1); ++i) {
             const int part = i % 13 * Tile, cell = i / 3;
             DrawPart(world.tiles, {part, 0, part + Tile, Tile},
                      {cell % (Width / Tile) * Tile, cell / (Width / Tile) * Tile});
         }
     }},
    {"20,000 sprites",
     [](const World& world) {
         for (int i = 0; i < 20000; ++i) DrawGraph(world.sprite, {i * 37 % (Width - Tile), i * 61 % (Height - Tile)});
     }},
    {"Whole picture", [](const World& world) { DrawGraph(world.whole, {}); }},
    {"Whole picture that fades", [](const World& world) { DrawGraph(world.whole, {}, {.blend = Blend::Fade}); }},
    {"Turned, scaled, smooth",
     [](const World& world) {
         DrawTurned(world.half, {.at = {640, 360}, .angle = .3, .scale = {1.5, 1.5}}, {.smooth = true});
     }},
    {"Blur of 640 x 480",
     [](const World& world) {
         (void)ApplyGraphFilter(world.half, Gauss{16, 400});
     }},
    {"Hue of 640 x 480",
     [](const World& world) { (void)ApplyGraphFilter(world.half, Hsb{.hue = 10, .saturation = 5}); }},
};

double ProcessorTime() {
    timespec t;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &t);
    return double(t.tv_sec) + double(t.tv_nsec) * 1e-9;
}

void Measure(benchmark::State& state, GraphicsApiType api, const std::function<void(const World&)>& draw) {
    platform::UseHiddenDisplay();
    SelectGraphicsApi(api);
    if (!ChangeScreenMode({Width, Height})) std::abort();
    if (!StartWindow() || !StartGraphics() || IsGpuRenderingActive() != (api != GraphicsApiType::Software)) {
        state.SkipWithError("doesn't open");
    } else {
        SetDrawScreen(BackScreen);
        const World world = {MakePicture(13 * Tile, Tile), MakePicture(Tile, Tile), MakePicture(Width, Height),
                             MakePicture(640, 480)};
        const auto frame = [&] {
            draw(world);
            benchmark::DoNotOptimize(ReadGraph(BackScreen, Rect{0, 0, 1, 1}));  // waits until it is drawn
        };
        frame();
        for (auto _ : state) {
            const double start = ProcessorTime();
            frame();
            state.SetIterationTime(ProcessorTime() - start);
        }
        bench::rate(state, "frames/s", 1);
    }
    EndGraphics();
    EndWindow();
}

}  // namespace

int main(int argc, char** argv) {
    setenv("LP_NUM_THREADS", "2", 0);  // of the driver that draws on the processor
    using enum GraphicsApiType;
    constexpr std::pair<const char*, GraphicsApiType> ways[] = {
        {"new cards", Direct3D11}, {"own old cards", Direct3D9}, {"own software", Software}};
    for (const auto& work : Works)
        for (const auto& [name, api] : ways)
            benchmark::RegisterBenchmark((std::string(work.name) + "/" + name).c_str(), [&work,
                                                                                         api](benchmark::State& state) {
                Measure(state, api, work.draw);
            })->UseManualTime();
    return bench::run(argc, argv);
}
