// Compares the three renderers by CPU time per frame at 1280 x 720, including the driver's threads if there is no GPU.
// Ratios are relative to the OpenGL 3 renderer. The OpenGL 2 renderer should reach 0.77, or 0.33 with Blend::Fade.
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
    return MakeTexture(image).ValueOr(-1);
}

constexpr struct {
    const char* name;
    void (*draw)(const World& world);
} Works[] = {
    {"Three-layer map",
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
    {"Full-screen image", [](const World& world) { DrawTexture(world.whole, {}); }},
    {"Full-screen image, Fade blend", [](const World& world) { DrawTexture(world.whole, {}, {.blend = Blend::Fade}); }},
    {"Rotated, scaled, smooth",
     [](const World& world) {
         DrawRotated(world.half, {.at = {640, 360}, .angle = .3, .scale = {1.5, 1.5}}, {.smooth = true});
     }},
    {"Blur, 640 x 480",
     [](const World& world) {
         (void)FilterTexture(world.half, Gauss{16, 400});
     }},
    {"Hue shift, 640 x 480",
     [](const World& world) { (void)FilterTexture(world.half, Hsb{.hue = 10, .saturation = 5}); }},
};

double CpuTime() {
    timespec t;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &t);
    return double(t.tv_sec) + double(t.tv_nsec) * 1e-9;
}

void Measure(benchmark::State& state, Renderer renderer, const std::function<void(const World&)>& draw) {
    platform::UseHiddenDisplay();
    SelectRenderer(renderer);
    if (!ChangeScreenMode({Width, Height})) std::abort();
    if (!StartWindow() || !StartGraphics() || UsesGpu() != (renderer != Renderer::Software)) {
        state.SkipWithError("the renderer failed to start");
    } else {
        SetRenderTarget(BackScreen);
        const World world = {MakePicture(13 * Tile, Tile), MakePicture(Tile, Tile), MakePicture(Width, Height),
                             MakePicture(640, 480)};
        const auto frame = [&] {
            draw(world);
            benchmark::DoNotOptimize(ReadTexture(BackScreen, Rect{0, 0, 1, 1}));  // waits for drawing to finish
        };
        frame();
        for (auto _ : state) {
            const double start = CpuTime();
            frame();
            state.SetIterationTime(CpuTime() - start);
        }
        bench::rate(state, "frames/s", 1);
    }
    EndGraphics();
    EndWindow();
}

}  // namespace

int main(int argc, char** argv) {
    setenv("LP_NUM_THREADS", "2", 0);  // threads of the software OpenGL driver
    using enum Renderer;
    constexpr std::pair<const char*, Renderer> ways[] = {
        {"OpenGL 3", OpenGL3}, {"own OpenGL 2", OpenGL2}, {"own software", Software}};
    for (const auto& work : Works)
        for (const auto& [name, renderer] : ways)
            benchmark::RegisterBenchmark((std::string(work.name) + "/" + name).c_str(), [&work, renderer](
                                                                                            benchmark::State& state) {
                Measure(state, renderer, work.draw);
            })->UseManualTime();
    return bench::run(argc, argv);
}
