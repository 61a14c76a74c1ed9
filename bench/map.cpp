// A map of 100 x 75 cells with 1000 constantly moving characters, at 640 x 480. Reports the CPU time per frame and the
// share of one core used at 60 fps. Drawing is clipped to one pixel, so the driver fills nothing.
#include <cstdlib>

#include "clock.h"
#include "common.h"
#include "gpu.h"

#define GL_GLEXT_PROTOTYPES
#include <SDL.h>
#include <SDL_opengl.h>

#include <memory>

#include "game/data/error_report.h"
#include "game/play/map/map_change.h"
#include "game/play/map/map_view.h"
#include "game/play/map/people.h"
#include "game/presentation/images.h"
#include "game/presentation/screen_effects.h"
#include "game/state/game.h"
#include "library/graphics/drawing.h"
#include "library/graphics/hardware/command_queue.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/window/window.h"

namespace {

using namespace varn;

constexpr int Width = 100, Height = 75, Walkers = 1000, Tile = 32, ViewWidth = 640, ViewHeight = 480;

std::vector<uint32_t> MakeTestPixels(int width, int height) {
    std::vector<uint32_t> pixels(size_t(width * height));
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = (i % 7 ? 0xFF000000u : 0u) | uint32_t(i * 2654435761u) >> 8;
    return pixels;
}

struct World {
    const RenderWindow window{{ViewWidth, ViewHeight}};
    Game game;
    GameData& data = game.data;

    World() {
        AddImage("Tiles.png", 8 * Tile, 8 * Tile);
        AddImage("People.png", 6 * 24, 4 * 32);
        TileSet tiles;
        tiles.images[0] = "Tiles.png";
        tiles.flags.assign(TileSet::BaseTiles + 64, 0);
        tiles.flags[TileSet::BaseTiles + 1] = TileSet::AllClosed;
        tiles.flags[TileSet::BaseTiles + 2] = TileSet::AboveRowsAbove;
        data.tileSets = {std::make_shared<const TileSet>(tiles)};
        game.now.system.tables.resize(24);
        auto& maps = game.now.system.Edit(sys::Maps);
        maps.fields = AssignFieldIndices({{"File", true}, {"Music"}, {"Ambience"}, {"Loops"}});
        maps.entries = {{"", {-1, -1, 0}, {""}}};

        MapData map;
        map.width = Width;
        map.height = Height;
        for (auto& layer : map.layers) layer.assign(Width * Height, MapData::EmptyCell);
        bench::Random random;
        for (int cell = 0; cell < Width * Height; ++cell) {
            map.layers[0][size_t(cell)] = random() % 16 ? 0 : 1;  // some walls
            if (random() % 8 == 0) map.layers[1][size_t(cell)] = 2;
        }
        for (int id = 0; id < Walkers; ++id) {
            EventPage page = {.graphic = "People.png"};
            page.route.kind = MoveRoute::Random;
            page.route.frequency = 0;
            map.events.push_back(std::make_shared<const MapEvent>(
                MapEvent{id, "", int(random() % Width), int(random() % Height), {page}}));
        }
        game.state.people->hero = Player(data.basic);
        OpenMap(game, 0, map);
        game.state.map.x.viewPosition = 40 * Tile * 4;
        game.state.map.y.viewPosition = 30 * Tile * 4;
    }
    ~World() {
        game.now.screen.map = {};
        game.images = {};
    }
    void AddImage(const char* name, int width, int height) {
        auto pixels = MakeTestPixels(width, height);
        library::ImageView image{library::ARGB32, width, height, width * 4, reinterpret_cast<uint8_t*>(pixels.data())};
        game.images->images[name] = std::make_shared<const Texture>(
            Texture{library::OwnedHandle(library::MakeTexture(image).ValueOr(-1)), {width, height}});
    }
    void Update() {
        game.state.people->Update(game);
        game.state.people->hero.UpdateMovement(game);
        game.state.people->hero.UpdateInput(game);
        game.now.screen.map->UpdateScroll(game);
    }
    void Draw() {
        ClipToOnePixel();
        library::ClearScreen();
        game.now.screen.map->DrawPanorama(game, MapInk(game));
        game.now.screen.map->DrawGround(game, MapInk(game));
        game.now.screen.map->DrawCharacters(game, MapInk(game));
        game.now.screen.map->DrawFog(game, MapInk(game));
    }
};

// Draws the same number of tiles and about as many characters, without any depth sorting.
struct Sdl {
    SDL_Window* window = SDL_CreateWindow("sdl", 0, 0, ViewWidth, ViewHeight, SDL_WINDOW_OPENGL);
    SDL_Renderer* renderer;
    SDL_Texture* textures[2];

    Sdl() {
        SDL_SetHint(SDL_HINT_RENDER_DRIVER, "opengl");
        SDL_SetHint(SDL_HINT_RENDER_BATCHING, "1");
        renderer = SDL_CreateRenderer(window, -1, SDL_RENDERER_ACCELERATED);
        for (auto& texture : textures) {
            texture = SDL_CreateTexture(renderer, SDL_PIXELFORMAT_ARGB8888, SDL_TEXTUREACCESS_STATIC, 256, 256);
            SDL_UpdateTexture(texture, nullptr, MakeTestPixels(256, 256).data(), 256 * 4);
            SDL_SetTextureBlendMode(texture, SDL_BLENDMODE_BLEND);
        }
    }
    ~Sdl() { SDL_DestroyRenderer(renderer), SDL_DestroyWindow(window); }
    void Draw() {
        ClipToOnePixel();  // SDL's clipping doesn't apply to the clear, which would take longer than the rest
        SDL_RenderClear(renderer);
        const auto draw = [&](int texture, int count) {
            for (int i = 0; i < count; ++i) {
                const SDL_Rect from{i % 8 * Tile, 0, Tile, Tile};
                const SDL_FRect to{float(i % 20 * Tile), float(i / 20 % 15 * Tile), Tile, Tile};
                SDL_RenderCopyF(renderer, textures[texture], &from, &to);
            }
        };
        draw(0, 20 * 15 * 9 / 8);
        draw(1, Walkers * 300 / (Width * Height));
        SDL_RenderFlush(renderer);
    }
};

template <class Frame>
void Measure(benchmark::State& state, Frame frame) {
    for (int i = 0; i < 30; ++i) frame();
    const double start = bench::ThreadCpuTime();
    for (auto _ : state) frame();
    const double timePerFrame = (bench::ThreadCpuTime() - start) / double(state.iterations());
    bench::SetRate(state, "frames/s", 1);
    state.counters["us per frame"] = timePerFrame * 1e6;
    state.counters["% of a core"] = timePerFrame * 60 * 100;
}

void Add(const char* name, void (*frame)(World&)) {
    benchmark::RegisterBenchmark(name, [frame](benchmark::State& state) {
        const auto world = std::make_unique<World>();
        Measure(state, [&] { frame(*world); });
    });
}

}  // namespace

int main(int argc, char** argv) {
    KeepFreedMemory();
    if (SDL_Init(SDL_INIT_VIDEO)) return std::fprintf(stderr, "%s\n", SDL_GetError()), 1;
    Add("character movement/own", [](World& world) { world.Update(); });
    Add("map drawing/own", [](World& world) {
        world.Draw();
        library::hardware::Flush();
    });
    benchmark::RegisterBenchmark("map drawing/SDL2 renderer", [](benchmark::State& state) {
        Sdl sdl;
        Measure(state, [&] { sdl.Draw(); });
    });
    Add("movement and drawing/own", [](World& world) {
        world.Update();
        world.Draw();
        library::hardware::Flush();
    });
    return bench::RunBenchmarks(argc, argv);
}
