// 20000 triangles with per-vertex colours, drawn with OpenGL at 1280 x 720 and compared with SDL's renderer.
// "submission" clips drawing to one pixel, which leaves the time to submit the triangles and the driver's work without
// filling. "whole frame" is the time of complete frames.
#include <cstdlib>

#include "common.h"
#include "gpu.h"

#include <SDL.h>

#include <memory>

#include "library/graphics/drawing.h"
#include "library/graphics/hardware/command_queue.h"
#include "library/graphics/screens.h"
#include "library/window/window.h"

namespace {

constexpr int W = 1280, H = 720, Size = 32, Count = 20000;

template <class Vertex>
std::vector<Vertex> MakeVertices(auto makeVertex) {
    bench::Random random;
    std::vector<Vertex> vertices;
    for (int i = 0; i < Count; ++i) {
        const int x = int(random() % (W - Size)), y = int(random() % (H - Size));
        for (int corner = 0; corner < 3; ++corner)
            vertices.push_back(makeVertex(float(x + int(random() % Size)), float(y + int(random() % Size)), random()));
    }
    return vertices;
}

struct Sdl {
    SDL_Window* window = SDL_CreateWindow("sdl", 0, 0, W, H, SDL_WINDOW_OPENGL);
    SDL_Renderer* renderer;
    const std::vector<SDL_Vertex> vertices = MakeVertices<SDL_Vertex>([](float x, float y, uint32_t color) {
        return SDL_Vertex{{x, y}, {Uint8(color), Uint8(color >> 8), Uint8(color >> 16), Uint8(color >> 24)}, {}};
    });
    Sdl() {
        SDL_SetHint(SDL_HINT_RENDER_DRIVER, "opengl");
        renderer = SDL_CreateRenderer(window, -1, SDL_RENDERER_ACCELERATED);
        SDL_SetRenderDrawBlendMode(renderer, SDL_BLENDMODE_BLEND);
    }
    ~Sdl() { SDL_DestroyRenderer(renderer), SDL_DestroyWindow(window); }
    void Draw(bool clipped) {
        ClipToOnePixel(clipped);  // SDL's clipping doesn't apply to the clear
        SDL_RenderClear(renderer);
        SDL_RenderGeometry(renderer, nullptr, vertices.data(), int(vertices.size()), nullptr, 0);
        SDL_RenderFlush(renderer);
    }
    void Present() { SDL_RenderPresent(renderer); }
};

struct Own {
    const RenderWindow window{{W, H}};
    const std::vector<library::ScreenVertex> vertices =
        MakeVertices<library::ScreenVertex>([](float x, float y, uint32_t color) {
            return library::ScreenVertex{
                {x, y}, {}, {uint8_t(color), uint8_t(color >> 8), uint8_t(color >> 16), uint8_t(color >> 24)}};
        });
    int frame = 0;
    void Draw(bool clipped) {
        ClipToOnePixel(clipped);
        library::ClearScreen();
        // Make each frame different, because identical frames are skipped.
        library::DrawBox({0, 0, 1, 1}, library::FromARGB(uint32_t(++frame)));
        library::DrawVertices(0, vertices);
        library::hardware::Flush();
    }
    void Present() { library::PresentFrame(); }
};

template <class Painter>
void Measure(benchmark::State& state, bool clipped) {
    const auto painter = std::make_unique<Painter>();
    const auto frame = [&] {
        painter->Draw(clipped);
        clipped ? glFinish() : painter->Present();
    };
    for (int i = 0; i < 3; ++i) frame();
    for (auto _ : state) frame();
    bench::SetRate(state, clipped ? "Mtriangle/s" : "frames/s", clipped ? Count / 1e6 : 1);
}

}  // namespace

int main(int argc, char** argv) {
    KeepFreedMemory();
    if (SDL_Init(SDL_INIT_VIDEO)) return std::fprintf(stderr, "%s\n", SDL_GetError()), 1;
    for (const bool clipped : {true, false}) {
        const std::string workload = clipped ? "triangles, submission/" : "triangles, whole frame/";
        benchmark::RegisterBenchmark((workload + "SDL2 renderer").c_str(), Measure<Sdl>, clipped)->UseRealTime();
        benchmark::RegisterBenchmark((workload + "own").c_str(), Measure<Own>, clipped)->UseRealTime();
    }
    return bench::RunBenchmarks(argc, argv);
}
