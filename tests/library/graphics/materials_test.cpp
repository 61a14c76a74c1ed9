// Compares the pixels of a rendered wall with the shading formulas evaluated on the CPU. The default camera maps the
// plane z = 0 one to one onto the screen, so a pixel's position on the wall is known.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "graphics_test.h"
#include "library/graphics/draw_3d.h"
#include "library/graphics/hardware/device_state.h"

namespace library {
namespace {

using Three = VectorD;
Three Times(const Three& a, const Three& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }
Three ColorOf(const ColorF& c) { return {c.red, c.green, c.blue}; }
Three Map(const Three& v, auto change) { return {change(v.x), change(v.y), change(v.z)}; }
double Strongest(const Three& v) { return std::max({v.x, v.y, v.z}); }
Three Full(const Three& v) {
    const double high = Strongest(v);
    return high - std::min({v.x, v.y, v.z}) < 1e-5 ? Three{1, 1, 1} : v * (1 / high);
}
double Cut(double value) { return std::clamp(value, 0., 1.); }
Three Steps(double value) {
    const double step = std::min(std::floor(value * 4), 3.) / 3;
    return {step, step, step};
}
Three BlendColors(TextureBlend how, const Three& below, const Three& above, double alpha) {
    switch (how) {
        case TextureBlend::Add: return below + above;
        case TextureBlend::Multiply: return Times(below, above);
        case TextureBlend::Multiply2x: return Times(below, above) * 2;
        default: return below * (1 - alpha) + above * alpha;
    }
}

struct Wall {
    std::vector<Light> lights;
    Fog fog;
    Material material;
    // Solid-colour textures.
    struct Picture {
        MaterialTexture Material::*texture;
        Color color;
        TextureBlend blend = TextureBlend::Over;
    };
    std::vector<Picture> pictures;
    Color below = {40, 80, 120};  // background colour
};

// Returns the expected colour at `position`, blended with the background, or nothing if the pixel is discarded.
std::optional<Three> Paint(const Wall& wall, const Three& position) {
    const auto image = [&](MaterialTexture Material::*texture) -> const Wall::Picture* {
        const auto found = std::ranges::find(wall.pictures, texture, &Wall::Picture::texture);
        return found == wall.pictures.end() ? nullptr : &*found;
    };
    const auto colorOf = [](const Wall::Picture& p) {
        return Three{double(p.color.red), double(p.color.green), double(p.color.blue)} * (1 / 255.);
    };
    const auto apply = [&](Three& color, MaterialTexture Material::*texture) {
        if (const auto* p = image(texture)) color = BlendColors(p->blend, color, colorOf(*p), p->color.alpha / 255.);
    };
    const Material& s = wall.material;
    Three t = {1, 1, 1}, n = {0, 0, -1};
    double alpha = s.diffuse.alpha * s.ink.opacity / 255;
    if (const auto* p = image(&Material::texture)) t = colorOf(*p), alpha *= s.ink.opaque ? 1 : p->color.alpha / 255.;
    apply(t, &Material::layer);
    if (const auto* p = image(&Material::normalMap)) {  // tangent: x, binormal: y
        const Three bump = colorOf(*p) * 2 - Three{1, 1, 1};
        n = Normalize(Three{bump.x, bump.y, -bump.z});
    }
    const Three D = ColorOf(s.diffuse), S = ColorOf(s.specular), v = Normalize(position * -1);
    Three around = ColorOf(s.emissive), light, high, all, c;
    for (const Light& l : wall.lights) {
        Three w = Normalize(l.direction);
        double k = 1;
        if (l.kind != Light::Directional) {
            const Three eye = {Width / 2., Height / 2., -(Height / 2 / 0.57735026)},
                        way = position - (l.position - eye);
            const double d = std::sqrt(Dot(way, way));
            if (l.kind == Light::Spot) {
                const double outer = std::cos(l.outerCone / 2), inner = std::cos(l.innerCone / 2);
                const double fading = std::abs(inner - outer) < 1e-7 ? 1e-5 : inner - outer;
                k = std::pow(Cut((Dot(w, way * (1 / d)) - outer) / fading), l.falloff);
            }
            w = way * (1 / d);
            k *= d > l.range ? 0 : 1 / (l.attenuation[0] + l.attenuation[1] * d + l.attenuation[2] * d * d);
        }
        const double facing = std::max(-Dot(w, n), 0.) * k;
        around = around + Times(ColorOf(s.ambient), ColorOf(l.ambient)) * k;
        light = light + ColorOf(l.diffuse) * facing, all = all + ColorOf(l.diffuse);
        high = high + ColorOf(l.specular) * (std::pow(std::max(Dot(Normalize(v - w), n), 0.), s.power) * k);
    }
    const auto upToOne = [](double value) { return std::min(value, 1.); };
    switch (s.kind) {
        case Material::Plain: c = Times(t, Map(Times(D, light) + around, upToOne)) + Times(high, S); break;
        case Material::Toon:
            c = Times(Times(t, D), Full(light));
            image(&Material::toonRamp) ? apply(c, &Material::toonRamp)
                                       : void(c = Times(c, Steps(Strongest(light + around))));
            c = c + Times(Times(Steps(Strongest(high)), S), Full(high));
            break;
        case Material::ToonSphere:
            c = Times(t, Map(Times(D, all) + around, upToOne));
            apply(c, &Material::sphereMap), apply(c, &Material::toonRamp);
            c = c + Times(high, S);
            break;
        case Material::Unlit: c = Times(t, D);
    }

    const double beyond = std::floor(alpha * 255 + .5) - s.alphaReference;
    const int passes = int(s.alphaTest) - 1;
    if (!(passes & (beyond < 0 ? 1 : beyond == 0 ? 2 : 4))) return {};
    const Three below = Three{double(wall.below.red), double(wall.below.green), double(wall.below.blue)} * (1 / 255.);
    const Blend blend = s.ink.blend;
    if (blend == Blend::Inverted) c = Three{1, 1, 1} - c;
    c = {Cut(c.x * s.ink.tint[0] / 255 + s.added[0] / 255.), Cut(c.y * s.ink.tint[1] / 255 + s.added[1] / 255.),
         Cut(c.z * s.ink.tint[2] / 255 + s.added[2] / 255.)};
    if (wall.fog.enabled && s.kind != Material::Unlit) {
        const Fog& fog = wall.fog;
        const double thick = fog.density * position.z;
        const double f = fog.kind == Fog::Linear        ? Cut((fog.end - position.z) / (fog.end - fog.start))
                         : fog.kind == Fog::Exponential ? std::exp(-thick)
                                                        : std::exp(-thick * thick);
        Three far = Three{double(fog.color.red), double(fog.color.green), double(fog.color.blue)} * (1 / 255.);
        if (blend == Blend::Add || blend == Blend::Subtract) far = {};
        if (blend == Blend::Multiply || blend == Blend::Fade) far = {1, 1, 1};
        c = c * f + far * (1 - f);
    }
    switch (blend) {
        case Blend::Copy:
        case Blend::Replace: return c;
        case Blend::Add: return Map(below + c * alpha, Cut);
        case Blend::Subtract: return Map(below - c * alpha, Cut);
        case Blend::Multiply: return Times(below, c);
        case Blend::Fade: return Times(below, Three{1, 1, 1} + (c - Three{1, 1, 1}) * alpha);
        default: return c * alpha + below * (1 - alpha);
    }
}

class Walls : public DeviceTest {
protected:
    void Check(Wall wall, int line = __builtin_LINE()) {
        SCOPED_TRACE(line);
        DiscardAllLights();
        LookupHandle<Light>(GetDefaultLight())->enabled = false;
        for (const Light& light : wall.lights) MakeLight(light);
        SetFog(wall.fog);
        std::vector<int> textures;
        for (const Wall::Picture& p : wall.pictures) {
            textures.push_back(MakeTexture(2, 2, [&](int, int) { return ToARGB(p.color); }));
            wall.material.*p.texture = {.handle = textures.back(), .blend = p.blend};
        }
        ClearScreen();
        DrawBox({0, 0, Width, Height}, wall.below);
        std::vector<Vertex3D> corners(4);
        for (size_t i = 0; i < 4; ++i)
            corners[i] = {.position = {i % 2 ? float(Width) : 0, i < 2 ? float(Height) : 0, 0},
                          .normal = {0, 0, -1},
                          .tangent = {1, 0, 0},
                          .binormal = {0, 1, 0},
                          .uv = {i % 2, i / 2}};
        DrawVertices3D({.vertices = corners, .primitive = PrimitiveType::TriangleStrip}, wall.material);

        const Image screen = ReadScreen();
        int worst = 0;
        for (int y = 0; y < Height; y += 3)
            for (int x = y % 2; x < Width; x += 3) {
                // Position in camera space, where x = y = 0 is the centre of the screen.
                const Three position = {x + .5 - Width / 2., Height / 2. - y - .5, Height / 2 / 0.57735026};
                const auto wanted = Paint(wall, position);
                const Color is = FromARGB(screen.Row<uint32_t>(y)[x]);
                const std::array<double, 3> color =
                    wanted ? std::array{wanted->x * 255, wanted->y * 255, wanted->z * 255}
                           : std::array<double, 3>{double(wall.below.red), double(wall.below.green),
                                                   double(wall.below.blue)};
                const std::array seen = {is.red, is.green, is.blue};
                for (size_t i = 0; i < 3; ++i) worst = std::max(worst, int(std::abs(seen[i] - color[i]) + .499));
            }
        EXPECT_LE(worst, 1) << std::hex << screen.Row<uint32_t>(60)[80];
        for (const int texture : textures) DeleteHandle(texture);
    }
};

const Light Lamp = {.position = {50, 70, -40}, .diffuse = {1, .8f, .5f, 1}, .attenuation = {.5f, .01f, .0002f}};
const Light Sun = {.kind = Light::Directional, .direction = {.3, -.4, 1}, .diffuse = {.5f, .6f, .7f, 1}};
const Light Beam = {.kind = Light::Spot,
                    .position = {100, 50, -60},
                    .direction = {.2, 0, 1},
                    .specular = {.5f, 1, .5f, 1},
                    .attenuation = {1},
                    .innerCone = .5f,
                    .outerCone = 1.2f,
                    .falloff = 1.5f};
const Material Glossy = {.diffuse = {.8f, .7f, .9f, 1},
                         .specular = {.6f, .5f, .4f, 1},
                         .ambient = {.5f, .5f, .5f, 1},
                         .emissive = {.05f, .1f, 0, 1}};
Material With(Material material, auto change) {
    change(material);
    return material;
}
INSTANTIATE_TEST_SUITE_P(, Walls, AllDevices, NameOfWay);

TEST_P(Walls, LightingMatchesTheFormulas) {
    Light near = Lamp;
    near.range = 60;
    Light sharp = Beam;
    sharp.innerCone = sharp.outerCone;
    const struct {
        const char* name;
        std::vector<Light> lights;
    } cases[] = {{"none", {}},     {"sun", {Sun}},   {"lamp", {Lamp}},
                 {"near", {near}}, {"beam", {Beam}}, {"all", {Sun, Beam, Lamp, Sun, Lamp, Beam}}};
    for (const auto& c : cases)
        for (const Material::Kind kind : {Material::Plain, Material::Toon, Material::ToonSphere, Material::Unlit}) {
            if (kind == Material::Toon) continue;  // its steps are discontinuous; tested below
            SCOPED_TRACE(testing::Message() << c.name << " " << int(kind));
            Check({.lights = c.lights, .material = With(Glossy, [&](Material& s) { s.kind = kind; })});
        }
}

// If the lighting shaders exceed the GPU's limits, vertices are lit on the CPU.
TEST_P(Walls, CanBeLitOnTheCpu) {
    hardware::LimitPrograms(true);
    const auto flat = [](Material::Kind kind) {
        return With(Glossy, [kind](Material& s) { s.kind = kind, s.specular = {}; });
    };
    for (const Material::Kind kind : {Material::Plain, Material::Toon, Material::ToonSphere}) {
        SCOPED_TRACE(int(kind));
        Check({.lights = {Sun}, .material = flat(kind), .pictures = {{&Material::texture, {100, 200, 150}}}});
        Check({.lights = {Sun},
               .fog = {.enabled = true, .color = {200, 100, 50}, .start = 50, .end = 200},
               .material = flat(kind)});
    }
    Check({.lights = {Sun, Sun},
           .material = flat(Material::Toon),
           .pictures = {{&Material::toonRamp, {200, 100, 50}, TextureBlend::Multiply}}});
    hardware::LimitPrograms(false);
}

TEST_P(Walls, FadeIntoFog) {
    for (const Fog& fog : {Fog{.enabled = true, .color = {200, 100, 50}, .start = 50, .end = 200},
                           Fog{.enabled = true, .kind = Fog::Exponential, .density = .01f},
                           Fog{.enabled = true, .kind = Fog::SquaredExponential, .density = .006f}})
        for (const Blend blend : {Blend::Mix, Blend::Add, Blend::Multiply})
            Check({.lights = {Sun}, .fog = fog, .material = With(Glossy, [&](Material& s) { s.ink.blend = blend; })});
}

TEST_P(Walls, TextureLayersCombineInEveryBlendMode) {
    const Color red = {200, 100, 50, 180}, grey = {140, 120, 100, 128};
    for (const TextureBlend blend :
         {TextureBlend::Over, TextureBlend::Add, TextureBlend::Multiply, TextureBlend::Multiply2x}) {
        SCOPED_TRACE(int(blend));
        Check({.lights = {Sun},
               .material = Glossy,
               .pictures = {{&Material::texture, {100, 200, 150}}, {&Material::layer, red, blend}}});
        Check({.lights = {Sun},
               .material = With(Glossy, [](Material& s) { s.kind = Material::ToonSphere; }),
               .pictures = {{&Material::toonRamp, red, blend}, {&Material::sphereMap, grey, blend}}});
        Check({.lights = {Sun},
               .material = With(Glossy, [](Material& s) { s.kind = Material::Toon, s.specular = {}; }),
               .pictures = {{&Material::toonRamp, red, blend}}});
    }
    Check({.lights = {Sun, Lamp}, .material = Glossy, .pictures = {{&Material::normalMap, {160, 90, 230}}}});
}

TEST_P(Walls, BlendAccordingToTheirInk) {
    for (const Blend blend : {Blend::Copy, Blend::Mix, Blend::Add, Blend::Subtract, Blend::Multiply, Blend::Inverted,
                              Blend::Fade, Blend::Replace})
        for (const int opacity : {255, 100}) {
            SCOPED_TRACE(testing::Message() << int(blend) << " " << opacity);
            Check({.lights = {Sun},
                   .material = With(Glossy,
                                    [&](Material& s) {
                                        s.ink = {.blend = blend, .opacity = opacity, .tint = {255, 200, 100}};
                                        s.added = {20, -30, 0};
                                    }),
                   .pictures = {{&Material::texture, {250, 200, 150, 200}}}});
        }
    for (const int opacity : {255, 100})
        Check({.material = {.ink = {.opacity = opacity, .opaque = true}, .kind = Material::Unlit},
               .pictures = {{&Material::texture, {250, 200, 150, 0}}}});
    for (int test = 1; test <= 8; ++test)
        for (const int alpha : {99, 100, 101})
            Check({.material = With(Glossy,
                                    [&](Material& s) {
                                        s.kind = Material::Unlit;
                                        s.alphaTest = Comparison(test), s.alphaReference = 100;
                                    }),
                   .pictures = {{&Material::texture, {250, 200, 150, uint8_t(alpha)}}}});
}

TEST_P(Walls, DrawOnTargetsWithPremultipliedAlpha) {
    const int source = MakeTexture(1, 1, [](int, int) { return 0x80C86432u; });
    const int target = MakeTexture({1, 1}, {.renderTarget = true}).ValueOr(-1);
    const Vertex3D triangle[] = {{.position = {0, 0, 0}}, {.position = {2, 0, 0}}, {.position = {0, 2, 0}}};
    const DrawOn screen(target);
    for (const Blend blend : {Blend::Copy, Blend::Mix, Blend::Add, Blend::Replace, Blend::Over}) {
        ClearScreen();
        DrawVertices3D(
            {.vertices = triangle, .pixels = true},
            {.ink = {.blend = blend}, .kind = Material::Unlit, .texture = {.handle = source}, .premultiplied = true});
        EXPECT_EQ(ReadScreen({1, 1}).Row<uint32_t>(0)[0], 0x80643219u) << int(blend);
    }
}

// Includes light beyond the end of a ramp texture's range, and the edge of a sphere map.
TEST_P(Walls, AreBrightestWhereTheLightIsStrongest) {
    const struct {
        MaterialTexture Material::*ramp;
        Material::Kind kind;
        Vector normal = {0, 0, -1};
    } cases[] = {{&Material::toonRamp, Material::Toon},
                 {&Material::toonRamp, Material::ToonSphere},
                 {&Material::sphereMap, Material::ToonSphere, {1, 0, 0}},
                 {&Material::toonSpecularRamp, Material::Toon}};
    for (const bool onCpu : {false, true}) {
        TearDown();
        hardware::LimitPrograms(onCpu);
        SetUp();
        const int ramp = MakeTexture(64, 64, [](int x, int) { return 0xFF000000 + uint32_t(x * 4 + 3) * 0x010101; });
        for (const auto& c : cases)
            for (const float strength : {1.f, 1.3f, 2.6f}) {
                SCOPED_TRACE(testing::Message() << onCpu << " " << &c - cases << " " << strength);
                const ColorF light = {strength, strength, strength, 1};
                *LookupHandle<Light>(GetDefaultLight()) = {
                    .kind = Light::Directional, .diffuse = light, .specular = light};
                std::vector<Vertex3D> corners(4);
                for (size_t i = 0; i < 4; ++i)
                    corners[i] = {.position = {i % 2 ? float(Width) : 0, i < 2 ? float(Height) : 0, 0},
                                  .normal = c.normal};
                Material material = {.kind = c.kind};
                if (c.ramp == &Material::toonSpecularRamp) material.specular = {1, 1, 1, 1};
                material.*c.ramp = {.handle = ramp, .blend = TextureBlend::Multiply};
                ClearScreen();
                DrawVertices3D({.vertices = corners, .primitive = PrimitiveType::TriangleStrip}, material);
                EXPECT_GE(PixelAt(80, 60) & 0xFF, 250);
            }
    }
    hardware::LimitPrograms(false);
}

// With more anisotropic samples, stripes that run to the horizon stay distinct at a greater distance.
TEST_P(Walls, AnisotropicFilteringKeepsGrazingAnglesSharp) {
    const int stripes = *MakeTexture({64, 64}, {.format = TextureFormat::XRGB8, .renderTarget = true, .levels = 0});
    {
        const DrawOn image(stripes);
        for (int x = 0; x < 64; x += 8) DrawBox({x, 0, x + 4, 64}, {255, 255, 255});
    }
    std::vector<Vertex3D> corners(4);
    for (size_t i = 0; i < 4; ++i)
        corners[i] = {.position = {i % 2 ? 2000.f : -2000, 0, i < 2 ? 2000.f : -50}, .uv = {i % 2 * 40, i / 2 * 200}};
    SetCameraPosTargetUp({80, 10, -100}, {80, 10, 0});
    const auto contrast = [&](int samples) {  // summed over all rows
        ClearScreen();
        DrawVertices3D({.vertices = corners, .primitive = PrimitiveType::TriangleStrip},
                       {.kind = Material::Unlit,
                        .texture = {.handle = stripes, .filter = MaterialTexture::Anisotropic, .samples = samples},
                        .cull = Material::None});
        const Image screen = ReadScreen();
        int sum = 0;
        for (int y = Height / 2 + 1; y < Height; ++y) {
            const auto [darkest, brightest] = std::ranges::minmax(std::span(screen.Row<uint32_t>(y), Width));
            sum += int(brightest & 0xFF) - int(darkest & 0xFF);
        }
        return sum;
    };
    EXPECT_LT(contrast(1) * 2, contrast(16));
}

TEST_P(Walls, CanShowACellOfASpriteSheet) {
    const int sheet = MakeTexture(40, 40, [](int x, int y) { return x < 20 || y < 20 ? 0xFF00FF00 : 0xFFFF0000 + x; });
    const int cell = *MakePart(sheet, {20, 20, 40, 40});
    std::vector<Vertex3D> corners(4);
    for (size_t i = 0; i < 4; ++i)
        corners[i] = {.position = {i % 2 ? 20.f : 0, i < 2 ? 20.f : 0, 0}, .uv = {i % 2, i / 2}};
    DrawVertices3D({.vertices = corners, .primitive = PrimitiveType::TriangleStrip, .pixels = true},
                   {.ink = {.smooth = false}, .kind = Material::Unlit, .texture = {cell}, .cull = Material::None});
    const Image screen = ReadScreen();
    for (int x = 0; x < 20; ++x) EXPECT_EQ(screen.Row<uint32_t>(10)[x] & 0xFFFFFF, uint32_t(0xFF0000 + 20 + x));
}

}  // namespace
}  // namespace library
