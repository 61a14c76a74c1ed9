// A 3D scene: the camera orbits a ring of lit boxes that cast shadows. Press Escape to quit.
#include <cmath>
#include <vector>

#include "library/core/clock.h"
#include "library/font/font.h"
#include "library/graphics/draw_3d.h"
#include "library/graphics/drawing.h"
#include "library/graphics/frames.h"
#include "library/graphics/screens.h"
#include "library/graphics/textures.h"
#include "library/input/input.h"
#include "library/library.h"
#include "library/window/window.h"

using namespace library;

struct Mesh {
    std::vector<Vertex3D> vertices;
    std::vector<uint32_t> indices;  // three per triangle, clockwise when seen from the front

    // Adds a rectangular face that extends from `corner` along `right` and `up`. `outward` is the direction it faces.
    void AddFace(const Vector& corner, const Vector& right, const Vector& up, const Vector& outward) {
        const auto first = uint32_t(vertices.size());
        const Vector normal = Normalize(outward);
        vertices.push_back({.position = corner + up, .normal = normal, .uv = {0, 0}});
        vertices.push_back({.position = corner + up + right, .normal = normal, .uv = {1, 0}});
        vertices.push_back({.position = corner, .normal = normal, .uv = {0, 1}});
        vertices.push_back({.position = corner + right, .normal = normal, .uv = {1, 1}});
        for (const uint32_t i : {0, 1, 2, 2, 1, 3}) indices.push_back(first + i);
    }
    void AddBox(const Vector& minCorner, const Vector& size) {
        const Vector x = {size.x, 0, 0}, y = {0, size.y, 0}, z = {0, 0, size.z};
        AddFace(minCorner, x, y, z * -1);
        AddFace(minCorner + x, z, y, x);
        AddFace(minCorner + x + z, x * -1, y, z);
        AddFace(minCorner + z, z * -1, y, x * -1);
        AddFace(minCorner + y, x, z, y);
    }
};

static int DrawBricks() {
    const int texture =
        MakeTexture({64, 64}, {.format = TextureFormat::XRGB8, .renderTarget = true, .levels = 0}).ValueOr(-1);
    const DrawOn here(texture);
    DrawBox({0, 0, 64, 64}, {200, 190, 170});
    for (int y = 0; y < 4; ++y)
        for (int x = -16 * (y % 2); x < 64; x += 32) DrawBox({x + 1, y * 16 + 1, x + 31, y * 16 + 15}, {170, 80, 60});
    return texture;
}

int main() {
    SetMainWindowTitle("Boxes");
    if (!ChangeScreenMode({960, 540}) || !StartLibrary()) return 1;

    Mesh boxes, ground;
    for (int i = 0; i < 7; ++i) {
        const double angle = i * .9;
        boxes.AddBox({float(300 * std::cos(angle)) - 50, 0, float(300 * std::sin(angle)) - 50},
                     {100, float(60 + i * 30), 100});
    }
    ground.AddFace({-700, 0, -700}, {1400, 0, 0}, {0, 0, 1400}, {0, 1, 0});
    const Material bricks = {.ambient = {1, 1, 1, 1}, .texture = {.handle = DrawBricks()}};
    const Material grass = {.diffuse = {.4f, .7f, .4f, 1}, .ambient = {.5f, .8f, .5f, 1}};

    const VectorD sunlight = {.5, -1, .6};
    LookupHandle<Light>(GetDefaultLight())->direction = sunlight;
    const int shadows = MakeShadowMap({1024, 1024}).ValueOr(-1);
    if (ShadowMap* map = LookupHandle<ShadowMap>(shadows)) {
        map->direction = sunlight;
        map->lowest = {-700, -10, -700}, map->highest = {700, 300, 700};
    }

    while (NextFrame() && !IsKeyDown(Key::Escape)) {
        {
            const DrawOn here(shadows);
            DrawVertices3D({.vertices = boxes.vertices, .indices = boxes.indices}, bricks);
        }
        ClearScreen();
        const double angle = double(GetMillisecondTime()) / 3000;
        SetCameraPosTargetUp({900 * std::cos(angle), 500, 900 * std::sin(angle)}, {0, 60, 0});
        BindShadowMap(0, shadows);
        DrawVertices3D({.vertices = ground.vertices, .indices = ground.indices}, grass);
        DrawVertices3D({.vertices = boxes.vertices, .indices = boxes.indices}, bricks);
        DrawText(UsesGpu() ? "Seven boxes" : "3D drawing needs OpenGL", {20, 20});
    }
}
