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

using Vec3 = VectorD;
Vec3 Multiply(const Vec3& a, const Vec3& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }
Vec3 ColorOf(const ColorF& c) { return {c.red, c.green, c.blue}; }
Vec3 Map(const Vec3& v, auto change) { return {change(v.x), change(v.y), change(v.z)}; }
double MaxChannel(const Vec3& v) { return std::max({v.x, v.y, v.z}); }
Vec3 ScaleToFullBrightness(const Vec3& v) {
    const double high = MaxChannel(v);
    return high - std::min({v.x, v.y, v.z}) < 1e-5 ? Vec3{1, 1, 1} : v * (1 / high);
}
double Clamp01(double value) { return std::clamp(value, 0., 1.); }
Vec3 Quantize(double value) {
    const double step = std::min(std::floor(value * 4), 3.) / 3;
    return {step, step, step};
}
Vec3 BlendColors(TextureBlend blend, const Vec3& background, const Vec3& above, double alpha) {
    switch (blend) {
        case TextureBlend::Add: return background + above;
        case TextureBlend::Multiply: return Multiply(background, above);
        case TextureBlend::Multiply2x: return Multiply(background, above) * 2;
        default: return background * (1 - alpha) + above * alpha;
    }
}

struct Wall {
    std::vector<Light> lights;
    Fog fog;
    Material material;
    struct SolidTexture {
        MaterialTexture Material::*texture;
        Color color;
        TextureBlend blend = TextureBlend::Over;
    };
    std::vector<SolidTexture> textures;
    Color background = {40, 80, 120};
};

// Returns the expected colour at `position`, blended with the background, or nothing if the pixel is discarded.
std::optional<Vec3> ExpectedColor(const Wall& wall, const Vec3& position) {
    const auto findTexture = [&](MaterialTexture Material::*texture) -> const Wall::SolidTexture* {
        const auto found = std::ranges::find(wall.textures, texture, &Wall::SolidTexture::texture);
        return found == wall.textures.end() ? nullptr : &*found;
    };
    const auto colorOf = [](const Wall::SolidTexture& p) {
        return Vec3{double(p.color.red), double(p.color.green), double(p.color.blue)} * (1 / 255.);
    };
    const auto apply = [&](Vec3& color, MaterialTexture Material::*texture) {
        if (const auto* p = findTexture(texture))
            color = BlendColors(p->blend, color, colorOf(*p), p->color.alpha / 255.);
    };
    const Material& material = wall.material;
    Vec3 textureColor = {1, 1, 1}, normal = {0, 0, -1};
    double alpha = material.diffuse.alpha * material.ink.opacity / 255;
    if (const auto* p = findTexture(&Material::texture))
        textureColor = colorOf(*p), alpha *= material.ink.opaque ? 1 : p->color.alpha / 255.;
    apply(textureColor, &Material::layer);
    if (const auto* p = findTexture(&Material::normalMap)) {  // tangent: x, binormal: y
        const Vec3 bump = colorOf(*p) * 2 - Vec3{1, 1, 1};
        normal = Normalize(Vec3{bump.x, bump.y, -bump.z});
    }
    const Vec3 diffuse = ColorOf(material.diffuse), specular = ColorOf(material.specular),
               toCamera = Normalize(position * -1);
    Vec3 ambient = ColorOf(material.emissive), diffuseLight, specularLight, totalDiffuse, result;
    for (const Light& l : wall.lights) {
        Vec3 lightDirection = Normalize(l.direction);
        double intensity = 1;
        if (l.kind != Light::Directional) {
            const Vec3 eye = {Width / 2., Height / 2., -(Height / 2 / 0.57735026)},
                       fromLight = position - (l.position - eye);
            const double distance = std::sqrt(Dot(fromLight, fromLight));
            if (l.kind == Light::Spot) {
                const double outer = std::cos(l.outerCone / 2), inner = std::cos(l.innerCone / 2);
                const double coneRange = std::abs(inner - outer) < 1e-7 ? 1e-5 : inner - outer;
                intensity =
                    std::pow(Clamp01((Dot(lightDirection, fromLight * (1 / distance)) - outer) / coneRange), l.falloff);
            }
            lightDirection = fromLight * (1 / distance);
            intensity *=
                distance > l.range
                    ? 0
                    : 1 / (l.attenuation[0] + l.attenuation[1] * distance + l.attenuation[2] * distance * distance);
        }
        const double facing = std::max(-Dot(lightDirection, normal), 0.) * intensity;
        ambient = ambient + Multiply(ColorOf(material.ambient), ColorOf(l.ambient)) * intensity;
        diffuseLight = diffuseLight + ColorOf(l.diffuse) * facing, totalDiffuse = totalDiffuse + ColorOf(l.diffuse);
        specularLight =
            specularLight +
            ColorOf(l.specular) *
                (std::pow(std::max(Dot(Normalize(toCamera - lightDirection), normal), 0.), material.power) * intensity);
    }
    const auto upToOne = [](double value) { return std::min(value, 1.); };
    switch (material.kind) {
        case Material::Plain:
            result = Multiply(textureColor, Map(Multiply(diffuse, diffuseLight) + ambient, upToOne)) +
                     Multiply(specularLight, specular);
            break;
        case Material::Toon:
            result = Multiply(Multiply(textureColor, diffuse), ScaleToFullBrightness(diffuseLight));
            findTexture(&Material::toonRamp)
                ? apply(result, &Material::toonRamp)
                : void(result = Multiply(result, Quantize(MaxChannel(diffuseLight + ambient))));
            result = result + Multiply(Multiply(Quantize(MaxChannel(specularLight)), specular),
                                       ScaleToFullBrightness(specularLight));
            break;
        case Material::ToonSphere:
            result = Multiply(textureColor, Map(Multiply(diffuse, totalDiffuse) + ambient, upToOne));
            apply(result, &Material::sphereMap), apply(result, &Material::toonRamp);
            result = result + Multiply(specularLight, specular);
            break;
        case Material::Unlit: result = Multiply(textureColor, diffuse);
    }

    const double alphaDifference = std::floor(alpha * 255 + .5) - material.alphaReference;
    const int passMask = int(material.alphaTest) - 1;
    if (!(passMask & (alphaDifference < 0 ? 1 : alphaDifference == 0 ? 2 : 4))) return {};
    const Vec3 background =
        Vec3{double(wall.background.red), double(wall.background.green), double(wall.background.blue)} * (1 / 255.);
    const Blend blend = material.ink.blend;
    if (blend == Blend::Inverted) result = Vec3{1, 1, 1} - result;
    result = {Clamp01(result.x * material.ink.tint[0] / 255 + material.added[0] / 255.),
              Clamp01(result.y * material.ink.tint[1] / 255 + material.added[1] / 255.),
              Clamp01(result.z * material.ink.tint[2] / 255 + material.added[2] / 255.)};
    if (wall.fog.enabled && material.kind != Material::Unlit) {
        const Fog& fog = wall.fog;
        const double fogDepth = fog.density * position.z;
        const double visibility = fog.kind == Fog::Linear ? Clamp01((fog.end - position.z) / (fog.end - fog.start))
                                  : fog.kind == Fog::Exponential ? std::exp(-fogDepth)
                                                                 : std::exp(-fogDepth * fogDepth);
        Vec3 fogColor = Vec3{double(fog.color.red), double(fog.color.green), double(fog.color.blue)} * (1 / 255.);
        if (blend == Blend::Add || blend == Blend::Subtract) fogColor = {};
        if (blend == Blend::Multiply || blend == Blend::Fade) fogColor = {1, 1, 1};
        result = result * visibility + fogColor * (1 - visibility);
    }
    switch (blend) {
        case Blend::Copy:
        case Blend::Replace: return result;
        case Blend::Add: return Map(background + result * alpha, Clamp01);
        case Blend::Subtract: return Map(background - result * alpha, Clamp01);
        case Blend::Multiply: return Multiply(background, result);
        case Blend::Fade: return Multiply(background, Vec3{1, 1, 1} + (result - Vec3{1, 1, 1}) * alpha);
        default: return result * alpha + background * (1 - alpha);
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
        for (const Wall::SolidTexture& p : wall.textures) {
            textures.push_back(MakeTexture(2, 2, [&](int, int) { return ToARGB(p.color); }));
            wall.material.*p.texture = {.handle = textures.back(), .blend = p.blend};
        }
        ClearScreen();
        DrawBox({0, 0, Width, Height}, wall.background);
        DrawVertices3D({.vertices = MakeFullScreenQuad(), .primitive = PrimitiveType::TriangleStrip}, wall.material);

        const Image screen = ReadScreen();
        int largest = 0;
        for (int y = 0; y < Height; y += 3)
            for (int x = y % 2; x < Width; x += 3) {
                // Position in camera space, where x = y = 0 is the centre of the screen.
                const Vec3 position = {x + .5 - Width / 2., Height / 2. - y - .5, Height / 2 / 0.57735026};
                const auto expected = ExpectedColor(wall, position);
                const Color actual = FromARGB(screen.Row<uint32_t>(y)[x]);
                const std::array<double, 3> color =
                    expected ? std::array{expected->x * 255, expected->y * 255, expected->z * 255}
                             : std::array<double, 3>{double(wall.background.red), double(wall.background.green),
                                                     double(wall.background.blue)};
                const std::array actualChannels = {actual.red, actual.green, actual.blue};
                for (size_t i = 0; i < 3; ++i)
                    largest = std::max(largest, int(std::abs(actualChannels[i] - color[i]) + .499));
            }
        EXPECT_LE(largest, 1) << std::hex << screen.Row<uint32_t>(60)[80];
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
INSTANTIATE_TEST_SUITE_P(, Walls, GpuRenderers, RendererName);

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
        Check({.lights = {Sun}, .material = flat(kind), .textures = {{&Material::texture, {100, 200, 150}}}});
        Check({.lights = {Sun},
               .fog = {.enabled = true, .color = {200, 100, 50}, .start = 50, .end = 200},
               .material = flat(kind)});
    }
    Check({.lights = {Sun, Sun},
           .material = flat(Material::Toon),
           .textures = {{&Material::toonRamp, {200, 100, 50}, TextureBlend::Multiply}}});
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
               .textures = {{&Material::texture, {100, 200, 150}}, {&Material::layer, red, blend}}});
        Check({.lights = {Sun},
               .material = With(Glossy, [](Material& s) { s.kind = Material::ToonSphere; }),
               .textures = {{&Material::toonRamp, red, blend}, {&Material::sphereMap, grey, blend}}});
        Check({.lights = {Sun},
               .material = With(Glossy, [](Material& s) { s.kind = Material::Toon, s.specular = {}; }),
               .textures = {{&Material::toonRamp, red, blend}}});
    }
    Check({.lights = {Sun, Lamp}, .material = Glossy, .textures = {{&Material::normalMap, {160, 90, 230}}}});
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
                   .textures = {{&Material::texture, {250, 200, 150, 200}}}});
        }
    for (const int opacity : {255, 100})
        Check({.material = {.ink = {.opacity = opacity, .opaque = true}, .kind = Material::Unlit},
               .textures = {{&Material::texture, {250, 200, 150, 0}}}});
    for (int test = 1; test <= 8; ++test)
        for (const int alpha : {99, 100, 101})
            Check({.material = With(Glossy,
                                    [&](Material& s) {
                                        s.kind = Material::Unlit;
                                        s.alphaTest = Comparison(test), s.alphaReference = 100;
                                    }),
                   .textures = {{&Material::texture, {250, 200, 150, uint8_t(alpha)}}}});
}

TEST_P(Walls, DrawOnTargetsWithPremultipliedAlpha) {
    const int source = MakeTexture(1, 1, [](int, int) { return 0x80C86432u; });
    const int target = MakeTexture({1, 1}, {.renderTarget = true}).ValueOr(-1);
    const Vertex3D triangle[] = {{.position = {0, 0, 0}}, {.position = {2, 0, 0}}, {.position = {0, 2, 0}}};
    const DrawOn screen(target);
    for (const Blend blend : {Blend::Copy, Blend::Mix, Blend::Add, Blend::Replace, Blend::Over}) {
        ClearScreen();
        DrawVertices3D(
            {.vertices = triangle, .screenSpace = true},
            {.ink = {.blend = blend}, .kind = Material::Unlit, .texture = {.handle = source}, .premultiplied = true});
        EXPECT_EQ(ReadScreen({1, 1}).Row<uint32_t>(0)[0], 0x80643219u) << int(blend);
    }
}

TEST_P(Walls, CanBeBrighterThanWhiteOnFloatTargets) {
    const int target = *MakeTexture({1, 1}, {.format = TextureFormat::RGBA16F, .renderTarget = true});
    const Vertex3D triangle[] = {{.position = {0, 0, 0}}, {.position = {2, 0, 0}}, {.position = {0, 2, 0}}};
    const DrawOn screen(target);
    for (const Blend blend : {Blend::Copy, Blend::Mix, Blend::Replace})
        for (const bool premultiplied : {false, true}) {
            ClearScreen();
            DrawVertices3D({.vertices = triangle, .screenSpace = true}, {.ink = {.blend = blend},
                                                                         .kind = Material::Unlit,
                                                                         .diffuse = {3, 1, 1, 1},
                                                                         .premultiplied = premultiplied});
            EXPECT_EQ(GetPixelF(*ReadTexture(target), {0, 0})->red, 3) << int(blend) << " " << premultiplied;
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
                auto corners = MakeFullScreenQuad();
                for (Vertex3D& corner : corners) corner.normal = c.normal;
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
    DrawVertices3D({.vertices = corners, .primitive = PrimitiveType::TriangleStrip, .screenSpace = true},
                   {.ink = {.smooth = false}, .kind = Material::Unlit, .texture = {cell}, .cull = Material::None});
    const Image screen = ReadScreen();
    for (int x = 0; x < 20; ++x) EXPECT_EQ(screen.Row<uint32_t>(10)[x] & 0xFFFFFF, uint32_t(0xFF0000 + 20 + x));
}

}  // namespace
}  // namespace library
