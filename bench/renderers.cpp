// Compares the three renderers by CPU time per frame at 1280 x 720, including the driver's threads if there is no GPU.
// Ratios are relative to the OpenGL 3 renderer. The OpenGL 2 renderer should reach 0.77, or 0.33 with Blend::Fade.
#include "clock.h"
#include "common.h"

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

struct SceneTextures {
    int tiles, sprite, screenSized, vgaSized;
};

int MakeTestTexture(int width, int height) {
    Image image = MakeImage(width, height, ARGB32);
    bench::Random random;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            image.Row<uint32_t>(y)[x] = uint32_t(x % 16 * y % 16 ? 255 - x % 3 * 60 : 0) << 24 | (random() & 0xFFFFFF);
    return MakeTexture(image).ValueOr(-1);
}

constexpr struct {
    const char* name;
    void (*draw)(const SceneTextures& textures);
} Workloads[] = {
    {"Three-layer map",
     [](const SceneTextures& textures) {
         for (int i = 0; i < 3 * Width / Tile * (Height / Tile + 1); ++i) {
             const int tileX = i % 13 * Tile, cell = i / 3;
             DrawPart(textures.tiles, {tileX, 0, tileX + Tile, Tile},
                      {cell % (Width / Tile) * Tile, cell / (Width / Tile) * Tile});
         }
     }},
    {"20,000 sprites",
     [](const SceneTextures& textures) {
         for (int i = 0; i < 20000; ++i)
             DrawTexture(textures.sprite, {i * 37 % (Width - Tile), i * 61 % (Height - Tile)});
     }},
    {"Full-screen image", [](const SceneTextures& textures) { DrawTexture(textures.screenSized, {}); }},
    {"Full-screen image, Fade blend",
     [](const SceneTextures& textures) { DrawTexture(textures.screenSized, {}, {.blend = Blend::Fade}); }},
    {"Rotated, scaled, smooth",
     [](const SceneTextures& textures) {
         DrawRotated(textures.vgaSized, {.at = {640, 360}, .angle = .3, .scale = {1.5, 1.5}}, {.smooth = true});
     }},
    {"Blur, 640 x 480",
     [](const SceneTextures& textures) {
         (void)FilterTexture(textures.vgaSized, Gauss{16, 400});
     }},
    {"Hue shift, 640 x 480",
     [](const SceneTextures& textures) { (void)FilterTexture(textures.vgaSized, Hsb{.hue = 10, .saturation = 5}); }},
};

void Measure(benchmark::State& state, Renderer renderer, const std::function<void(const SceneTextures&)>& draw) {
    platform::UseHiddenDisplay();
    SelectRenderer(renderer);
    if (!ChangeScreenMode({Width, Height})) std::abort();
    if (!StartWindow() || !StartGraphics() || UsesGpu() != (renderer != Renderer::Software)) {
        state.SkipWithError("the renderer failed to start");
    } else {
        SetRenderTarget(BackScreen);
        const SceneTextures textures = {MakeTestTexture(13 * Tile, Tile), MakeTestTexture(Tile, Tile),
                                        MakeTestTexture(Width, Height), MakeTestTexture(640, 480)};
        const auto frame = [&] {
            draw(textures);
            benchmark::DoNotOptimize(ReadTexture(BackScreen, Rect{0, 0, 1, 1}));  // waits for drawing to finish
        };
        frame();
        for (auto _ : state) {
            const double start = bench::ProcessCpuTime();
            frame();
            state.SetIterationTime(bench::ProcessCpuTime() - start);
        }
        bench::SetRate(state, "frames/s", 1);
    }
    EndGraphics();
    EndWindow();
}

}  // namespace

int main(int argc, char** argv) {
    setenv("LP_NUM_THREADS", "2", 0);  // threads of the software OpenGL driver
    using enum Renderer;
    constexpr std::pair<const char*, Renderer> renderers[] = {
        {"OpenGL 3", OpenGL3}, {"own OpenGL 2", OpenGL2}, {"own software", Software}};
    for (const auto& workload : Workloads)
        for (const auto& [name, renderer] : renderers)
            benchmark::RegisterBenchmark(
                (std::string(workload.name) + "/" + name).c_str(),
                [&workload, renderer](benchmark::State& state) { Measure(state, renderer, workload.draw); })
                ->UseManualTime();
    return bench::RunBenchmarks(argc, argv);
}
