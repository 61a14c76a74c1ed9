// Tests the rendered output of models on the GPU.
#include <cmath>
#include <numbers>

#include "library/graphics/hardware/device_state.h"
#include "library/model/models.h"
#include "tests/library/graphics/graphics_test.h"
#include "tests/support/reference_image.h"

namespace library {
namespace {

class Figures : public DeviceTest {
protected:
    void SetUp() override {
        DeviceTest::SetUp();
        StartModels();
        EXPECT_TRUE(ChangeScreenMode({320, 240}));
        LookupHandle<Light>(GetDefaultLight())->direction = {1, -1, 1.5};
    }
    void TearDown() override {
        EndModels();
        DeviceTest::TearDown();
    }
};

Matrix4D Translation(double x, double y, double z) {
    return {{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {x, y, z, 1}}}};
}
Matrix4D RotationAboutZ(double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    return {{{{c, s, 0, 0}, {-s, c, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}}};
}

// Returns the transforms of the model's frames relative to the model, assuming that they form a single chain.
std::vector<Matrix4D> GetFrameTransforms(const Model& model) {
    std::vector<Matrix4D> transforms;
    for (const ModelFrame& frame : model.frames)
        transforms.push_back(transforms.empty() ? frame.transform : MultiplyMatrix(frame.transform, transforms.back()));
    return transforms;
}

// Creates a surface of revolution from y = 0 to `height`. `radius` takes the fraction of the height, 0 to 1.
ModelMeshBase Revolve(double height, auto radius) {
    ModelMeshBase mesh;
    constexpr int Rings = 24, Segments = 32;
    for (int ring = 0; ring <= Rings; ++ring)
        for (int i = 0; i <= Segments; ++i) {
            const double fraction = double(ring) / Rings, angle = 2 * std::numbers::pi * i / Segments;
            const double slope =
                (radius(std::min(fraction + .01, 1.)) - radius(std::max(fraction - .01, 0.))) / (.02 * height);
            const double x = std::cos(angle), z = std::sin(angle);
            mesh.vertices.push_back(
                {.position = Vector(VectorD{x * radius(fraction), height * fraction, z * radius(fraction)}),
                 .normal = Vector(Normalize(VectorD{x, -slope, z}))});
            const uint32_t a = uint32_t(ring * (Segments + 1) + i), b = a + Segments + 1;
            if (ring < Rings && i < Segments)
                for (const uint32_t corner : {a, b, a + 1, a + 1, b, b + 1}) mesh.indices.push_back(corner);
        }
    return mesh;
}

// Creates a body that bends in the middle, with a head attached to its upper half.
ModelBase MakeFigure(int weightsPerVertex) {
    ModelBase base = {.frames = {{},
                                 {.parent = 0, .transform = Translation(0, 40, 0)},
                                 {.parent = 1, .transform = Translation(0, 42, 0)}}};
    const auto round = [](double fraction) { return std::sqrt(std::max(fraction * (1 - fraction), 0.)) * 2; };
    base.meshes = {
        Revolve(80, [&](double fraction) { return 16 * std::pow(round(fraction), .5) * (1.2 - fraction * .5); }),
        Revolve(30, [&](double fraction) { return 15 * round(fraction); })};
    ModelMeshBase &body = base.meshes[0], &head = base.meshes[1];
    head.frame = 2, head.material = 1;
    body.bones = {{}, {.frame = 1, .toFrame = Translation(0, -40, 0)}};
    for (const Vertex3D& vertex : body.vertices) {
        const float upper = std::clamp((vertex.position.y - 25) / 30, 0.f, 1.f);
        const size_t first = body.weights.size();
        body.weights.resize(first + size_t(weightsPerVertex));
        body.weights[first] = {0, 1 - upper}, body.weights[first + size_t(weightsPerVertex) - 1] = {1, upper};
    }
    const Material material = {.kind = Material::Toon,
                               .diffuse = {.9f, .4f, .3f, 1},
                               .ambient = {1, 1, 1, 1},
                               .outline = .4f,
                               .minOutlinePixels = 1.5f};
    base.materials = {material, material};
    base.materials[1].diffuse = {1, .85f, .7f, 1};
    ModelShapeBase belly;
    for (size_t i = 0; i < body.vertices.size(); ++i) {
        const Vector p = body.vertices[i].position;
        const float out = std::max(0.f, 1 - std::abs(p.y - 25) / 20) * .8f;
        belly.offsets.push_back({.vertex = int(i), .offset = {p.x * out, 0, p.z * out}});
    }
    base.shapes = {belly};
    return base;
}
INSTANTIATE_TEST_SUITE_P(, Figures, GpuRenderers, RendererName);

TEST_P(Figures, MatchTheReferenceImage) {
    const int base = *MakeModelBase(MakeFigure(2));
    std::array<int, 3> figures;
    for (size_t i = 0; i < 3; ++i) {
        figures[i] = *MakeModel(base);
        LookupHandle<Model>(figures[i])->transform = Translation(70 + double(i) * 90, 70, 0);
    }
    Model &bent = *LookupHandle<Model>(figures[0]), &round = *LookupHandle<Model>(figures[1]);
    bent.frames[1].transform = MultiplyMatrix(RotationAboutZ(.7), bent.frames[1].transform);
    round.shapeRates = {1}, round.appearance.diffuse = {.5f, 1, .6f, 1};
    LookupHandle<Model>(figures[2])->appearance.opacity = .5f;
    for (int i = 0; i < 8; ++i)
        DrawBox({0, i * 30, 320, i * 30 + 30}, i % 2 ? Color{90, 140, 180} : Color{200, 210, 190});
    for (const int figure : figures) DrawModel(figure);
    support::ExpectMatchesReference("figures", ReadScreen({320, 240}));
}

// Covers both GPU and CPU skinning.
TEST_P(Figures, SkinningIsTheSameForAnyNumberOfWeights) {
    std::array<Image, 3> rendered;
    for (const size_t i : {0, 1, 2}) {
        const int figure = *MakeModel(*MakeModelBase(MakeFigure(std::array{3, 7, 11}[i])));
        Model& model = *LookupHandle<Model>(figure);
        model.transform = Translation(160, 60, 0), model.shapeRates = {.7f};
        model.frames[1].transform = MultiplyMatrix(RotationAboutZ(-.8), model.frames[1].transform);
        ClearScreen();
        DrawModel(figure);
        rendered[i] = ReadScreen({320, 240});
    }
    for (const size_t other : {1, 2}) {
        int different = 0;  // rounding can change pixels at the edges of toon steps and outlines
        for (int y = 0; y < 240; ++y)
            for (int x = 0; x < 320; ++x)
                different += std::abs(int(rendered[0].At(x, y)[2]) - int(rendered[other].At(x, y)[2])) > 2;
        EXPECT_LE(different, 20);
    }
}

// If the lighting shaders exceed the GPU's limits, figures look the same except that lighting is computed per vertex.
TEST_P(Figures, CanBeLitAndSkinnedOnTheCpu) {
    std::array<Image, 2> rendered;
    for (const bool limited : {false, true}) {
        TearDown();
        hardware::LimitPrograms(limited);
        SetUp();
        ModelBase base = MakeFigure(3);
        for (Material& material : base.materials) material.kind = Material::Plain;
        const int figure = *MakeModel(*MakeModelBase(std::move(base)));
        Model& model = *LookupHandle<Model>(figure);
        model.frames[1].transform = MultiplyMatrix(RotationAboutZ(-.8), model.frames[1].transform);
        const std::vector<Matrix4D> transforms = GetFrameTransforms(model);
        for (const double x : {90, 200})
            for (const Matrix4D& transform : transforms)
                model.instances.push_back(MultiplyMatrix(transform, Translation(x, 60, 0)));
        ClearScreen();
        DrawModel(figure);
        rendered[limited] = ReadScreen({320, 240});
    }
    hardware::LimitPrograms(false);
    int drawn = 0, changed = 0, different = 0;
    for (int y = 0; y < 240; ++y)
        for (int x = 0; x < 320; ++x) {
            drawn += rendered[0].At(x, y)[2] > 0;
            const int difference = std::abs(int(rendered[0].At(x, y)[2]) - int(rendered[1].At(x, y)[2]));
            changed += difference > 0, different += difference > 12;
        }
    EXPECT_GT(drawn, 5000);
    EXPECT_GT(changed, 0);  // shows that the fallback was used
    EXPECT_LE(different, drawn / 100);
}

TEST_P(Figures, OutlineWidthDoesNotDependOnScale) {
    const struct {
        float outline, minPixels;
        int visibleWidth;  // in pixels; at the figure's centre, one world unit is one pixel
    } cases[] = {{6, 0, 6}, {.01f, 4, 4}};
    for (const auto& c : cases)
        for (const double size : {.1, 1., 10.}) {
            SCOPED_TRACE(testing::Message() << c.outline << " " << size);
            const Material material = {.kind = Material::Toon,
                                       .diffuse = {1, 0, 0, 1},
                                       .ambient = {1, 1, 1, 1},
                                       .outline = c.outline,
                                       .minOutlinePixels = c.minPixels,
                                       .outlineColor = {0, 0, 1, 1}};
            const int figure =
                *MakeModel(*MakeModelBase({.frames = {{}},
                                           .materials = {material},
                                           .meshes = {Revolve(200 / size, [=](double) { return 60 / size; })}}));
            LookupHandle<Model>(figure)->transform = {
                {{{size, 0, 0, 0}, {0, size, 0, 0}, {0, 0, size, 0}, {160, 20, 0, 1}}}};
            ClearScreen();
            DrawModel(figure);
            const Image screen = ReadScreen({320, 240});
            int blue = 0;
            for (int x = 0; x < 160; ++x) blue += screen.At(x, 120)[0] > 128;
            EXPECT_NEAR(blue, c.visibleWidth, 1);
        }
}

TEST_P(Figures, VertexColorsCanBeTranslucent) {
    ModelMeshBase mesh = {.indices = {0, 1, 2}};
    for (const Vector& corner : {Vector{0, 0, 0}, {0, 480, 0}, {640, 0, 0}})
        mesh.vertices.push_back({.position = corner, .diffuse = 0x80FFFFFF});
    DrawBox({0, 0, 320, 240}, {0, 0, 200});
    DrawModel(*MakeModel(*MakeModelBase({.frames = {{}}, .materials = {{.kind = Material::Unlit}}, .meshes = {mesh}})));
    EXPECT_NEAR(ReadScreen({320, 240}).At(160, 120)[2], 128, 1);
}

TEST_P(Figures, InstancesLookLikeSingleDraws) {
    const int base =
        *MakeModelBase({.frames = {{}}, .materials = {{}}, .meshes = {Revolve(3, [](double) { return 1.; })}});
    const int figure = *MakeModel(base);
    Model& model = *LookupHandle<Model>(figure);
    std::array<Image, 2> rendered;
    for (const bool instanced : {false, true}) {
        ClearScreen();
        for (int i = 0; i < 3000; ++i) {
            const Matrix4D transform = Translation(i % 60 * 5 + 10, i / 60 * 4 + 20, i % 7);
            if (instanced) {
                model.instances.push_back(transform);
            } else {
                model.transform = transform;
                DrawModel(figure);
            }
        }
        if (instanced) DrawModel(figure);
        rendered[instanced] = ReadScreen({320, 240});
    }
    ExpectEqual(rendered[0], rendered[1]);
    int pixels = 0;
    for (int y = 0; y < 240; ++y)
        for (int x = 0; x < 320; ++x) pixels += rendered[0].At(x, y)[2] > 50;
    EXPECT_GT(pixels, 9000);
}

}  // namespace
}  // namespace library
