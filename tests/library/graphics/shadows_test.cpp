// Tests the rendered output of meshes and shadows, and how they interact with 2D drawing.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "graphics_test.h"
#include "library/graphics/draw_3d.h"
#include "library/graphics/filters.h"
#include "library/graphics/shaders.h"
#include "tests/support/reference_image.h"

namespace library {
namespace {

struct Mesh {
    std::vector<Vertex3D> vertices;
    std::vector<uint32_t> indices;
    VertexList3D List() const { return {.vertices = vertices, .indices = indices}; }
};

// Creates a box whose six faces each have their own normal.
Mesh MakeBox(const VectorD& low, const VectorD& high) {
    Mesh box;
    for (int axis = 0; axis < 3; ++axis)
        for (const bool far : {false, true}) {
            const uint32_t first = uint32_t(box.vertices.size());
            for (int i = 0; i < 4; ++i) {
                std::array<bool, 3> isHigh = {};
                isHigh[size_t(axis)] = far, isHigh[size_t(axis + 1) % 3] = i & 1, isHigh[size_t(axis + 2) % 3] = i & 2;
                std::array<float, 3> normal = {};
                normal[size_t(axis)] = far ? 1.f : -1.f;
                const VectorD p = {isHigh[0] ? high.x : low.x, isHigh[1] ? high.y : low.y, isHigh[2] ? high.z : low.z};
                box.vertices.push_back(
                    {.position = Vector(p), .normal = {normal[0], normal[1], normal[2]}, .uv = {i & 1, i >> 1}});
            }
            const std::array<uint32_t, 6> corners =
                far ? std::array<uint32_t, 6>{0, 1, 2, 2, 1, 3} : std::array<uint32_t, 6>{0, 2, 1, 1, 2, 3};
            for (const uint32_t corner : corners) box.indices.push_back(first + corner);
        }
    return box;
}

Mesh MakeBall(const VectorD& center, double radius) {
    Mesh ball;
    constexpr uint32_t Rings = 24, Segments = 48;
    for (uint32_t ring = 0; ring <= Rings; ++ring)
        for (uint32_t i = 0; i <= Segments; ++i) {
            const double polarAngle = std::numbers::pi * ring / Rings, azimuth = 2 * std::numbers::pi * i / Segments;
            const VectorD normal = {std::sin(polarAngle) * std::cos(azimuth), std::cos(polarAngle),
                                    std::sin(polarAngle) * std::sin(azimuth)};
            ball.vertices.push_back({.position = Vector(center + normal * radius),
                                     .normal = Vector(normal),
                                     .uv = {double(i) / Segments, double(ring) / Rings}});
            const uint32_t a = ring * (Segments + 1) + i, b = a + Segments + 1;
            if (ring < Rings && i < Segments) ball.indices.insert(ball.indices.end(), {a, a + 1, b, b, a + 1, b + 1});
        }
    return ball;
}

class Rendered3D : public DeviceTest {};
INSTANTIATE_TEST_SUITE_P(, Rendered3D, GpuRenderers, RendererName);

TEST_P(Rendered3D, FrontFacesAreClockwise) {
    const std::vector<Vertex3D> corners = {
        {.position = {60, 40, 0}}, {.position = {60, 100, 0}}, {.position = {120, 40, 0}}};
    const std::vector<uint32_t> front = {0, 1, 2}, back = {0, 2, 1};
    for (const Material::Cull cull : {Material::None, Material::Back, Material::Front})
        for (const bool isFront : {true, false}) {
            ClearScreen();
            DrawVertices3D({.vertices = corners, .indices = isFront ? front : back},
                           {.kind = Material::Unlit, .cull = cull});
            EXPECT_EQ(PixelAt(70, 60) != 0, cull != (isFront ? Material::Front : Material::Back));
        }
}

TEST_P(Rendered3D, TheFirstTriangleIsLit) {
    const std::vector<Vertex3D> corners = {
        {.position = {60, 40, 0}}, {.position = {60, 100, 0}}, {.position = {120, 40, 0}}};
    DrawVertices3D({.vertices = corners});
    EXPECT_GT(PixelAt(70, 60) & 0xFF, 100);
}

TEST_P(Rendered3D, DepthDeterminesVisibility) {
    // Draw order doesn't matter. Clearing an area also clears its depth, and 2D draws cover everything.
    const auto draw = [](const Mesh& mesh, const ColorF& color) {
        DrawVertices3D(mesh.List(), {.kind = Material::Unlit, .diffuse = color});
    };
    ClearScreen();
    draw(MakeBox({60, 40, 0}, {100, 80, 80}), {1, 0, 0, 1});
    draw(MakeBox({-40, -40, 90}, {200, 160, 95}), {0, 0, 1, 1});
    EXPECT_EQ(PixelAt(80, 60), 0xFF0000);
    EXPECT_EQ(PixelAt(50, 60), 0x0000FF);
    ClearArea({70, 50, 90, 70});
    DrawBox({0, 0, 10, 10}, {1, 2, 3});
    draw(MakeBox({-40, -40, 95}, {200, 160, 99}), {0, 1, 0, 1});
    DrawBox({80, 50, 90, 70}, {1, 2, 3});
    EXPECT_EQ(PixelAt(75, 60), 0x00FF00);
    EXPECT_EQ(PixelAt(85, 60), 0x010203);
    EXPECT_EQ(PixelAt(65, 60), 0xFF0000);
}

// The render state of a mesh must not leak into the textures and boxes drawn after it.
TEST_P(Rendered3D, MeshStateDoesNotAffectLater2DDraws) {
    const int image = MakeTexture(20, 20, [](int x, int) { return x < 10 ? 0xFFFF0000 : 0xFF00FF00; });
    SetDrawArea({0, 0, 40, 40});
    DrawVertices3D(MakeBox({-40, -40, -90}, {200, 160, -80}).List(), {.kind = Material::Unlit, .wireframe = true});
    DrawVertices3D(MakeBox({-40, -40, -90}, {200, 160, -80}).List(), {.ink = {.blend = Blend::Add}});
    SetDrawArea({0, 0, Width, Height});
    DrawTexture(image, {10, 10});
    DrawTexture(image, {60, 10}, {}, {.x = true});  // flipping reverses the winding order
    DrawBox({100, 10, 120, 30}, {1, 2, 3});
    EXPECT_EQ(PixelAt(12, 20), 0xFF0000);
    EXPECT_EQ(PixelAt(62, 20), 0x00FF00);
    EXPECT_EQ(PixelAt(110, 20), 0x010203);
}

TEST_P(Rendered3D, SetDepthTests2DDrawsAgainstTheScene) {
    // A wall that is near on the left and far on the right.
    std::vector<Vertex3D> corners(4);
    for (int i = 0; i < 4; ++i)
        corners[size_t(i)].position = {i > 1 ? 160.f : 0, i % 2 ? 120.f : 0, i > 1 ? 50.f : -50};
    DrawVertices3D({.vertices = corners, .primitive = PrimitiveType::TriangleStrip},
                   {.kind = Material::Unlit, .diffuse = {1, 0, 0, 1}, .cull = Material::None});
    const auto depthAt = [](double z) { return float(ProjectWorldToScreenD({80, 60, z}).z); };
    const int image = MakeTexture(Width, 20, [](int x, int) { return x > 100 && x < 120 ? 0x00FFFFFF : 0xFF0000FF; });
    SetDepth(depthAt(0));
    DrawTexture(image, {0, 30});
    DrawBox({0, 50, 160, 70}, {0, 255, 0}, {.blend = Blend::Add});
    SetDepth(depthAt(12));  // visible through the texture's transparent pixels
    DrawBox({0, 30, 160, 50}, {255, 255, 255});
    SetDepth();
    DrawBox({0, 70, 160, 90}, {0, 255, 0});

    const Image rendered = ReadScreen();
    const struct {
        int x, y;
        uint32_t color;
    } samples[] = {{40, 40, 0xFF0000}, {90, 40, 0x0000FF},  {110, 40, 0xFFFFFF}, {140, 40, 0x0000FF},
                   {40, 60, 0xFF0000}, {120, 60, 0xFFFF00}, {40, 80, 0x00FF00},  {140, 80, 0x00FF00}};
    for (const auto& [x, y, color] : samples)
        EXPECT_EQ(rendered.Row<uint32_t>(y)[x] & 0xFFFFFF, color) << x << ", " << y;
}

// A floor pixel is dark if and only if its ray to the light hits the box.
TEST_P(Rendered3D, ShadowsFallWhereTheLightIsBlocked) {
    const VectorD low = {60, 0, 40}, high = {90, 30, 70}, lightDirection = {1, -1.5, .5};
    const Mesh floor = MakeBox({0, -1, 0}, {160, 0, 120}), box = MakeBox(low, high);
    LookupHandle<Light>(GetDefaultLight())->direction = lightDirection;
    SetCameraPosTargetUp({80, 150, -60}, {80, 0, 60});
    const int map = *MakeShadowMap({1024, 1024});
    ShadowMap& record = *LookupHandle<ShadowMap>(map);
    record.direction = lightDirection, record.lowest = {0, -1, 0}, record.highest = {160, 40, 120};
    {
        const DrawOn shadows(map);
        DrawVertices3D(floor.List()), DrawVertices3D(box.List());
    }
    BindShadowMap(0, map);
    DrawVertices3D(floor.List());

    const auto isInShadow = [&](const VectorD& p) {  // ray-box intersection by the slab method
        double from = 0, to = 1e9;
        const auto clipToSlab = [&](double at, double step, double a, double b) {
            const double first = (a - at) / step, last = (b - at) / step;
            from = std::max(from, std::min(first, last)), to = std::min(to, std::max(first, last));
        };
        clipToSlab(p.x, -lightDirection.x, low.x, high.x), clipToSlab(p.y, -lightDirection.y, low.y, high.y),
            clipToSlab(p.z, -lightDirection.z, low.z, high.z);
        return from < to;
    };
    const Image screen = ReadScreen();
    std::array<int, 2> pixelCounts = {};
    for (int y = 1; y < Height - 1; ++y)
        for (int x = 1; x < Width - 1; ++x) {
            const auto floorAt = [](double x, double y) {  // where the pixel's ray meets y = 0
                const VectorD a = *ProjectScreenToWorldD({x, y, 0}), b = *ProjectScreenToWorldD({x, y, .5});
                return a + (b - a) * (a.y / (a.y - b.y));
            };
            int shadowed = 0, inside = 0;
            for (int i = 0; i < 9; ++i) {
                const VectorD p = floorAt(x - .5 + i % 3, y - .5 + i / 3);
                shadowed += isInShadow(p);
                inside += p.x > 1 && p.x < 159 && p.z > 1 && p.z < 119;
            }
            if (inside < 9 || (shadowed && shadowed < 9)) continue;  // skip the edges of the floor and the shadow
            const bool dark = (screen.Row<uint32_t>(y)[x] & 0xFF) < 40;
            ASSERT_EQ(dark, shadowed == 9) << x << " " << y;
            ++pixelCounts[dark];
        }
    EXPECT_GT(pixelCounts[0], 3000);
    EXPECT_GT(pixelCounts[1], 300);
}

// Blur widens a shadow's edge without moving it or darkening the lit area.
TEST_P(Rendered3D, BlurSoftensShadowEdges) {
    const Mesh wall = MakeBox({0, 0, 0}, {160, 120, 1}), board = MakeBox({-99, 0, -21}, {60, 120, -20});
    const int map = *MakeShadowMap({128, 128});
    ShadowMap& record = *LookupHandle<ShadowMap>(map);
    record.direction = LookupHandle<Light>(GetDefaultLight())->direction = {1, 0, 1};
    record.lowest = {-20, -20, -30}, record.highest = {180, 140, 10};
    BindShadowMap(0, map);
    for (const bool shadowed : {true, false}) {
        SetRenderTarget(map);  // clears the map, as DrawOn does
        if (shadowed) DrawVertices3D(board.List());
        // Resizing the screen must not erase the map.
        EXPECT_TRUE(ChangeScreenMode({Width + 1, Height}) && ChangeScreenMode({Width, Height}));
        SetRenderTarget(BackScreen);
        DrawVertices3D(wall.List());
        EXPECT_EQ((PixelAt(40, 60) & 0xFF) < 40, shadowed);
    }
    std::array<int, 2> penumbra = {}, totalLight = {}, brightest = {};
    for (const size_t blurred : {0u, 1u}) {
        record.blur = blurred ? 8 : 0;
        {
            const DrawOn shadows(map);
            record.texture = nullptr;  // as when the whole struct is assigned
            DrawVertices3D(wall.List()), DrawVertices3D(board.List());
        }
        DrawVertices3D(wall.List());
        const Image rendered = ReadScreen();
        brightest[blurred] = rendered.At(140, 60)[0];
        for (int x = 20; x < 140; ++x) {
            const int value = rendered.At(x, 60)[0];
            const bool inPenumbra = value > 5 && value < brightest[blurred] - 5;
            EXPECT_TRUE(!inPenumbra || value > rendered.At(x - 1, 60)[0] + 5) << "a step at " << x;
            penumbra[blurred] += inPenumbra, totalLight[blurred] += value;
        }
    }
    EXPECT_GT(penumbra[1], penumbra[0] + 3);
    EXPECT_EQ(brightest[1], brightest[0]);
    EXPECT_NEAR(totalLight[1], totalLight[0], brightest[0]);
}

// The lit side of a ball looks the same with and without a shadow map.
TEST_P(Rendered3D, CurvedSurfacesHaveNoShadowAcne) {
    const Mesh ball = MakeBall({80, 60, 0}, 45);
    const VectorD lightDirection = {1, -1.2, .8};
    LookupHandle<Light>(GetDefaultLight())->direction = lightDirection;
    const int map = *MakeShadowMap({512, 512});
    ShadowMap& record = *LookupHandle<ShadowMap>(map);
    record.direction = lightDirection, record.lowest = {30, 10, -50}, record.highest = {130, 110, 50};
    {
        const DrawOn shadows(map);
        DrawVertices3D(ball.List());
    }
    std::array<Image, 2> rendered;
    for (const int shadowed : {0, 1}) {
        BindShadowMap(0, shadowed ? map : 0);
        ClearScreen();
        DrawVertices3D(ball.List());
        rendered[size_t(shadowed)] = ReadScreen();
    }
    int lit = 0;
    for (int y = 0; y < Height; ++y)
        for (int x = 0; x < Width; ++x) {
            lit += rendered[0].At(x, y)[0] > 60;
            ASSERT_NEAR(rendered[0].At(x, y)[0], rendered[1].At(x, y)[0], 8) << x << " " << y;
        }
    EXPECT_GT(lit, 2000);
}

// Creases are darker than open areas, and a flat surface is unchanged.
TEST_P(Rendered3D, AmbientOcclusionDarkensCreases) {
    if (GetParam() == Renderer::OpenGL2) return;
    SetCameraPosTargetUp({80, 90, -80}, {80, 10, 60});
    const Material white = {.kind = Material::Unlit};
    const Mesh floor = MakeBox({-400, -1, -100}, {600, 0, 700}), box = MakeBox({50, 0, 60}, {110, 60, 100});
    const SSAO filter = {.radius = 15, .bias = .4f, .strength = 2, .farthest = 5000};
    const auto at = [](const VectorD& p) {
        const VectorD pixel = ProjectWorldToScreenD(p);
        return int(PixelAt(int(pixel.x), int(pixel.y)) & 0xFF);
    };
    DrawVertices3D(floor.List(), white);
    EXPECT_TRUE(FilterTexture(BackScreen, filter));
    for (int x = 20; x <= 140; x += 5) ASSERT_EQ(at({double(x), 0, 40}), 255);
    DrawVertices3D(box.List(), white);
    EXPECT_TRUE(FilterTexture(BackScreen, filter));
    const int crease = at({80, .5, 59}), floorMiddle = at({80, 0, 20}), boxMiddle = at({80, 35, 60});
    EXPECT_LT(crease, 200);
    EXPECT_GT(floorMiddle, 250);
    EXPECT_GT(boxMiddle, 250);
    SetRenderTarget(*MakeTexture({8, 8}, {.renderTarget = true}));
    EXPECT_FALSE(FilterTexture(GetDrawSettings().screen, filter));  // this target has had no 3D draws
}

TEST_P(Rendered3D, AmbientOcclusionIsTheSameOnEveryKindOfRenderTarget) {
    if (GetParam() == Renderer::OpenGL2) return;
    const SSAO filter = {.radius = 15, .bias = .4f, .strength = 2, .farthest = 5000};
    constexpr Size size = {2 * Width, 2 * Height};  // larger than the screen, whose default camera therefore differs
    const TextureOptions options = {.format = TextureFormat::XRGB8, .renderTarget = true};
    const int whole = *MakeTexture(size, options);
    const int part =
        *MakePart(*MakeTexture({3 * Width, 3 * Height}, options), {30, 50, 30 + 2 * Width, 50 + 2 * Height});
    const int multisampled = *MakeTexture(size, {.format = options.format, .renderTarget = true, .samples = 4});
    std::vector<Image> images;
    for (const int target : {whole, part, multisampled}) {
        const DrawOn screen(target);
        SetCameraPosTargetUp({80, 140, -60}, {80, 0, 60});  // everything in view is white
        for (const Mesh& mesh : {MakeBox({-400, -1, -100}, {600, 0, 700}), MakeBox({50, 0, 60}, {110, 60, 100})})
            DrawVertices3D(mesh.List(), {.kind = Material::Unlit});
        // A multisampled depth buffer can't be read, so that target uses the depth buffer of `whole`.
        EXPECT_TRUE(FilterTexture(target, filter, {.second = target == multisampled ? whole : 0}));
        const VectorD crease = ProjectWorldToScreenD({80, .5, 59});
        EXPECT_LT(GetPixel(target, {int(crease.x), int(crease.y)})->red, 200);
        images.push_back(ReadScreen(size));
    }
    ExpectEqual(images[0], images[1]);
    ExpectEqual(images[0], images[2]);
}

TEST_P(Rendered3D, DrawOnInheritsAndRestoresTheScene) {
    const VectorD lightDirection = {1, -1.2, .8};
    *LookupHandle<Light>(GetDefaultLight()) = {.kind = Light::Directional, .direction = lightDirection};
    const std::array meshes = {MakeBox({-400, -10, -200}, {400, 0, 1500}), MakeBox({-30, 0, 0}, {30, 60, 40})};
    const int map = *MakeShadowMap({256, 256});
    ShadowMap& record = *LookupHandle<ShadowMap>(map);
    record.direction = lightDirection, record.lowest = {-30, 0, 0}, record.highest = {130, 60, 120};
    {
        const DrawOn shadow(map);
        DrawVertices3D(meshes[1].List());
    }
    const int normals = *MakeTexture({Width, Height}, {.format = TextureFormat::XRGB8, .renderTarget = true});
    const int shader = *MakeShader(ShaderKind::Pixel, R"(
        void main() {
            result = finish(shade(baseColor()));
            result1 = vec4(normalize(normal) * 0.5 + 0.5, 1.0);
        })");
    const auto render = [&] {
        FillTexture(normals, {});
        ClearScreen();
        for (const Mesh& mesh : meshes) DrawVertices3D(mesh.List(), {.pixelShader = shader});
        std::vector<Color> pixels;
        for (const int screen : {BackScreen, normals})
            for (int y = 0; y < Height; y += 2)
                for (int x = 0; x < Width; x += 2) pixels.push_back(*GetPixel(screen, {x, y}));
        return pixels;
    };
    SetCameraPosTargetUp({0, 120, -230}, {0, 20, 40});
    SetFog({.enabled = true, .color = {170, 190, 230}, .start = 250, .end = 1200});
    BindShadowMap(0, map);
    EXPECT_TRUE(BindRenderTarget(1, normals));
    const Camera camera = GetCamera();
    const auto before = render();
    const std::pair<const char*, void (*)()> changes[] = {
        {"camera",
         [] {
             SetCameraPosTargetUp({0, 90, -230}, {0, 20, 40});
         }},
        {"fog", [] { SetFog({}); }},
        {"lighting", [] { EnableLighting(false); }},
        {"shadow map", [] { BindShadowMap(0, 0); }},
        {"additional render target", [] { EXPECT_TRUE(BindRenderTarget(1, 0)); }},
    };
    for (const auto& [name, change] : changes) {
        SCOPED_TRACE(name);
        {
            const DrawOn again(BackScreen);
            SetCamera(camera);
            EXPECT_EQ(render(), before);
            change();
            EXPECT_NE(render(), before);
        }
        EXPECT_EQ(render(), before);
    }
}

// Balls with each lit shading model on a floor in fog, with 2D draws behind and in front of them.
TEST_P(Rendered3D, MatchesTheReferenceImage) {
    EXPECT_TRUE(ChangeScreenMode({320, 240}));
    const int tiles = MakeTexture(64, 64, [](int x, int y) { return (x < 32) == (y < 32) ? 0xFF907050 : 0xFFD0C0A0; });
    const int sky = MakeTexture(
        64, 64, [](int x, int y) { return 0xFF203040 + uint32_t(y < 30 ? 0xA0A0B0 - y * 0x010102 : x / 2); });
    const VectorD lightDirection = {1, -1.2, .8};
    *LookupHandle<Light>(GetDefaultLight()) = {.kind = Light::Directional, .direction = lightDirection};
    const auto ball = [](double x, double z) { return MakeBall({x, 30, z}, 30); };
    const std::array balls = {ball(-75, 0), ball(0, 0), ball(75, 0), ball(-40, 120), ball(60, 160)};
    const ColorF specular = {.6f, .6f, .6f, 1}, dim = {.3f, .3f, .3f, 1};
    const Material materials[] = {
        {.diffuse = {1, .3f, .2f, 1}, .specular = specular, .ambient = dim},
        {.kind = Material::Toon, .diffuse = {.3f, .6f, 1, 1}, .specular = specular, .ambient = dim, .power = 8},
        {.diffuse = {.8f, 1, .9f, .35f}, .specular = {1, 1, 1, 1}, .ambient = dim, .power = 60},
        {.diffuse = {.9f, .8f, .2f, 1}, .ambient = dim, .texture = {.handle = tiles, .scale = {8, 4}}},
        {.kind = Material::ToonSphere, .ambient = dim, .sphereMap = {.handle = sky}},
    };
    const Mesh floor = MakeBox({-400, -10, -200}, {400, 0, 1500});

    const int map = *MakeShadowMap({1024, 1024});
    ShadowMap& record = *LookupHandle<ShadowMap>(map);
    record.direction = lightDirection, record.lowest = {-120, 0, -60}, record.highest = {220, 60, 300};
    {
        const DrawOn shadows(map);
        for (size_t i = 0; i < balls.size(); ++i) DrawVertices3D(balls[i].List(), materials[i]);
    }
    BindShadowMap(0, map);
    for (int y = 0; y < 240; ++y) DrawBox({0, y, 320, y + 1}, {uint8_t(90 + y / 2), uint8_t(140 + y / 3), 230});
    SetCameraPosTargetUp({0, 120, -230}, {0, 20, 40});
    SetFog({.enabled = true, .color = {170, 190, 230}, .start = 250, .end = 1200});
    DrawVertices3D(floor.List(), {.ambient = dim, .texture = {.handle = tiles, .scale = {24, 12}}});
    for (const size_t i : {4, 3, 1, 0, 2}) DrawVertices3D(balls[i].List(), materials[i]);
    DrawBox({10, 200, 310, 230}, {0, 0, 0}, {.opacity = 140});
    DrawBoxOutline({10, 200, 310, 230}, {255, 255, 255});
    support::ExpectMatchesReference("scene_3d", ReadScreen({320, 240}));
}

}  // namespace
}  // namespace library
