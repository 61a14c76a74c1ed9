// The ways to draw beside each other: the processor's time for a frame of 1280 x 720 pixels, with all that a driver's
// threads take where there is no card. Ratios are to the device for new cards; the one for old cards should reach 0.77,
// and 0.33 for what fades.
#include "common.h"

#include <time.h>

#include <cmath>
#include <cstdlib>
#include <functional>
#include <string>

#include "library/graphics/drawing.h"
#include "library/graphics/filters.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/window/window.h"
#include "platform/window.h"

namespace {

using namespace library;

constexpr int Width = 1280, Height = 720, Tile = 32;

struct World {
    int tiles, sprite, whole, half;
};

int MakePicture(int width, int height) {
    Image image = MakeImage(width, height, ARGB32);
    bench::Random random;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            image.Row<uint32_t>(y)[x] = uint32_t(x % 16 * y % 16 ? 255 - x % 3 * 60 : 0) << 24 | (random() & 0xFFFFFF);
    return MakeTexture(image).Or(-1);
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
         for (int i = 0; i < 20000; ++i) DrawTexture(world.sprite, {i * 37 % (Width - Tile), i * 61 % (Height - Tile)});
     }},
    {"Whole picture", [](const World& world) { DrawTexture(world.whole, {}); }},
    {"Whole picture that fades", [](const World& world) { DrawTexture(world.whole, {}, {.blend = Blend::Fade}); }},
    {"Turned, scaled, smooth",
     [](const World& world) {
         DrawRotated(world.half, {.at = {640, 360}, .angle = .3, .scale = {1.5, 1.5}}, {.smooth = true});
     }},
    {"Blur of 640 x 480",
     [](const World& world) {
         (void)FilterTexture(world.half, Gauss{16, 400});
     }},
    {"Hue of 640 x 480", [](const World& world) { (void)FilterTexture(world.half, Hsb{.hue = 10, .saturation = 5}); }},
};

double ProcessorTime() {
    timespec t;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &t);
    return double(t.tv_sec) + double(t.tv_nsec) * 1e-9;
}

void Measure(benchmark::State& state, Renderer renderer, const std::function<void(const World&)>& draw) {
    platform::UseHiddenDisplay();
    SelectRenderer(renderer);
    if (!ChangeScreenMode({Width, Height})) std::abort();
    if (!StartWindow() || !StartGraphics() || DrawsOnDevice() != (renderer != Renderer::Software)) {
        state.SkipWithError("doesn't open");
    } else {
        SetDrawScreen(BackScreen);
        const World world = {MakePicture(13 * Tile, Tile), MakePicture(Tile, Tile), MakePicture(Width, Height),
                             MakePicture(640, 480)};
        const auto frame = [&] {
            draw(world);
            benchmark::DoNotOptimize(ReadTexture(BackScreen, Rect{0, 0, 1, 1}));  // waits until it is drawn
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
    using enum Renderer;
    constexpr std::pair<const char*, Renderer> ways[] = {
        {"new cards", OpenGL3}, {"own old cards", OpenGL2}, {"own software", Software}};
    for (const auto& work : Works)
        for (const auto& [name, renderer] : ways)
            benchmark::RegisterBenchmark((std::string(work.name) + "/" + name).c_str(), [&work, renderer](
                                                                                            benchmark::State& state) {
                Measure(state, renderer, work.draw);
            })->UseManualTime();
    return bench::run(argc, argv);
}
