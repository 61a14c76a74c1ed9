#include "library/graphics/draw_3d.h"

#include <cmath>
#include <numbers>
#include <random>

#include "graphics_test.h"
#include "recorded_meshes.h"

namespace library {
namespace {

constexpr double Pi = std::numbers::pi;

class Draw3D : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(OpenGraphics(Renderer::Software));
        EXPECT_TRUE(ChangeScreenMode({640, 480}));
        recorder.emplace();
    }
    void TearDown() override {
        recorder.reset();
        CloseGraphics();
    }
    std::vector<RecordedMesh>& draws = MeshRecorder::draws;

private:
    std::optional<MeshRecorder> recorder;
};

void ExpectNear(const VectorD& a, const VectorD& b, double limit) {
    EXPECT_NEAR(a.x, b.x, limit);
    EXPECT_NEAR(a.y, b.y, limit);
    EXPECT_NEAR(a.z, b.z, limit);
}

VectorD RandomVector(std::mt19937& random, double size) {
    std::uniform_real_distribution<double> number(-size, size);
    const double x = number(random), y = number(random), z = number(random);
    return {x, y, z};
}

TEST_F(Draw3D, DefaultCameraMapsWorldUnitsToPixels) {
    const Camera camera = GetCamera();
    const auto& view = camera.view.rows;
    ExpectNear({-view[3][0], -view[3][1], -view[3][2]}, {320, 240, -415.692}, .001);
    EXPECT_NEAR(camera.projection.nearest, 41.569, .001);
    EXPECT_NEAR(camera.projection.farthest, 20415.69, .01);
    for (const VectorD& p : {VectorD{0, 0, 0}, {320, 240, 0}, {639, 1, 0}})
        ExpectNear(ProjectWorldToScreenD(p), {p.x, 480 - p.y, ProjectWorldToScreenD(p).z}, 1e-4);

    SetCameraPosTargetUp({0, 300, -200}, {10, 0, 0});
    SetCameraScreenCenter(100, 50);
    ExpectNear(ProjectWorldToScreenD({10, 0, 0}), {100, 50, ProjectWorldToScreenD({10, 0, 0}).z}, 1e-9);
    {
        const DrawOn elsewhere(BackScreen);
        EXPECT_EQ(GetCamera().view, camera.view);
    }
    ExpectNear(ProjectWorldToScreenD({10, 0, 0}), {100, 50, ProjectWorldToScreenD({10, 0, 0}).z}, 1e-9);
}

TEST_F(Draw3D, ScreenToWorldReversesWorldToScreen) {
    std::mt19937 random(1);
    for (int i = 0; i < 1000; ++i) {
        const VectorD eye = RandomVector(random, 500), target = RandomVector(random, 500);
        SetCameraPosTargetUp(eye, target);
        const VectorD point = target + (target - eye) * .3;
        const auto unprojected = ProjectScreenToWorldD(ProjectWorldToScreenD(point));
        ASSERT_TRUE(unprojected);
        ExpectNear(*unprojected, point, 1e-4);
    }
    Camera singular = GetCamera();
    singular.view.rows[0] = {};
    SetCamera(singular);
    EXPECT_FALSE(ProjectScreenToWorldD({1, 2, 0}));
}

TEST_F(Draw3D, CameraAnglesReproduceTheViewMatrix) {
    const auto toViewMatrix = [](const CameraAngles& a) {
        const double y = -a.horizontal, x = -a.vertical, z = -a.twist;
        const Matrix4D aboutY = {
            {{{std::cos(y), 0, -std::sin(y), 0}, {0, 1, 0, 0}, {std::sin(y), 0, std::cos(y), 0}, {0, 0, 0, 1}}}};
        const Matrix4D aboutX = {
            {{{1, 0, 0, 0}, {0, std::cos(x), std::sin(x), 0}, {0, -std::sin(x), std::cos(x), 0}, {0, 0, 0, 1}}}};
        const Matrix4D aboutZ = {
            {{{std::cos(z), std::sin(z), 0, 0}, {-std::sin(z), std::cos(z), 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}}};
        return MultiplyMatrix(MultiplyMatrix(aboutY, aboutX), aboutZ);
    };
    const auto check = [&](const VectorD& ahead, const VectorD& up) {
        SetCameraPosTargetUp({}, ahead, up);
        const Matrix4D view = GetCamera().view, recomputed = toViewMatrix(ComputeCameraAngles());
        for (size_t r = 0; r < 3; ++r)
            for (size_t c = 0; c < 3; ++c) ASSERT_NEAR(view.rows[r][c], recomputed.rows[r][c], 1e-12);
    };
    std::mt19937 random(2);
    for (int i = 0; i < 20000; ++i) check(RandomVector(random, 1), RandomVector(random, 1));
    check({0, -1, 0}, {0, 0, 1});
    EXPECT_DOUBLE_EQ(ComputeCameraAngles().vertical, Pi / 2);  // looks down
    check({0, 1, 0}, {1, 0, 1});
    EXPECT_DOUBLE_EQ(ComputeCameraAngles().vertical, -Pi / 2);
}

TEST_F(Draw3D, FrustumTestCullsOnlyInvisibleBoxes) {
    std::mt19937 random(3);
    std::uniform_real_distribution<double> fraction(0, 1);
    SetCameraPosTargetUp({0, 0, -300}, {0, 0, 0});
    SetDrawArea({100, 50, 400, 300});
    int hidden = 0;
    for (int i = 0; i < 1000; ++i) {
        const VectorD corner = RandomVector(random, 600), size = RandomVector(random, 150);
        const auto pointInBox = [&](double x, double y, double z) {
            return corner + VectorD{size.x * x, size.y * y, size.z * z};
        };
        std::array<VectorD, 8> corners;
        for (int c = 0; c < 8; ++c) corners[size_t(c)] = pointInBox(c & 1, c >> 1 & 1, c >> 2);
        const bool isHidden = IsBoxOutsideViewFrustum(corners);
        hidden += isHidden;
        for (int p = 0; p < 1000 && isHidden; ++p) {
            const VectorD at = ProjectWorldToScreenD(pointInBox(fraction(random), fraction(random), fraction(random)));
            const bool isVisible = at.z > 0 && at.z < 1 && at.x > 100 && at.x < 400 && at.y > 50 && at.y < 300;
            ASSERT_FALSE(isVisible);
        }
    }
    EXPECT_GT(hidden, 300);
    EXPECT_LT(hidden, 990);
    SetDrawArea({});
    EXPECT_FALSE(IsBoxOutsideViewFrustum(std::array<VectorD, 8>{}));
}

TEST_F(Draw3D, UsesAtMostSixLightsOrderedByKind) {
    const std::vector<Vertex3D> triangle(3);
    LookupHandle<Light>(GetDefaultLight())->diffuse = {.5f, 0, 0, 1};
    const int disabledLight = MakeLight({.enabled = false});
    for (const Light::Kind kind : {Light::Point, Light::Spot, Light::Point, Light::Point, Light::Directional})
        MakeLight({.kind = kind});
    DrawVertices3D({.vertices = triangle});
    LookupHandle<Light>(disabledLight)->enabled = true;
    DrawVertices3D({.vertices = triangle});
    DiscardAllLights();
    DrawVertices3D({.vertices = triangle});
    DrawVertices3D({.vertices = triangle}, {.kind = Material::Unlit});
    ASSERT_EQ(draws.size(), 4);
    EXPECT_EQ(draws[0].view.lightCounts, (std::array{2, 1, 3}));
    EXPECT_EQ(draws[0].lights[0].diffuse.red, .5f);
    EXPECT_EQ(draws[1].view.lightCounts, (std::array{2, 1, 3}));
    EXPECT_EQ(draws[2].view.lightCounts, (std::array{1, 0, 0}));
    EXPECT_TRUE(draws[3].lights.empty());
}

TEST_F(Draw3D, MoviesAreUpdatedInEveryTextureSlot) {
    static int updates;
    SetMovieHooks({.update = [](int) { ++updates; }});
    const int movie = MakeTexture(2, 2, [](int, int) { return 0u; });
    int& movieNumber = LookupHandle<Texture>(movie)->image->movie;
    movieNumber = 0;
    const std::vector<Vertex3D> triangle(3);
    const Material materials[] = {
        {.texture = {movie}},     {.layer = {movie}},          {.normalMap = {movie}},
        {.specularMap = {movie}}, {.toonRamp = {movie}},       {.toonSpecularRamp = {movie}},
        {.sphereMap = {movie}},   {.customTextures = {movie}}, {.customTextures = {0, 0, 0, movie}}};
    for (const Material& material : materials) {
        updates = 0;
        DrawVertices3D({.vertices = triangle}, material);
        EXPECT_EQ(updates, 1) << &material - materials;
    }
    movieNumber = -1;
    SetMovieHooks({});
}

TEST_F(Draw3D, VertexListsAreDrawnOnlyIfTheirRangeAndIndicesAreValid) {
    std::vector<Vertex3D> square(4);
    for (size_t i = 0; i < 4; ++i) square[i].position.x = float(i);
    const std::vector<uint32_t> indices = {0, 1, 2, 0, 2, 3}, invalidIndices = {0, 1, 4};
    const int vertexBuffer = *MakeVertexBuffer(4), indexBuffer = *MakeIndexBuffer(6);
    EXPECT_TRUE(WriteVertices(vertexBuffer, 0, square));
    EXPECT_TRUE(WriteIndices(indexBuffer, 0, indices));
    EXPECT_FALSE(WriteIndices(indexBuffer, 4, invalidIndices));
    EXPECT_FALSE(WriteVertices(vertexBuffer, -1, square));
    EXPECT_FALSE(MakeVertexBuffer(0));

    const struct {
        VertexList3D list;
        int count;  // 0 means nothing is drawn
    } cases[] = {
        {{.vertices = square}, 4},
        {{.vertices = square, .first = 1, .count = 3}, 3},
        {{.vertices = square, .indices = indices}, 6},
        {{.vertices = square, .indices = indices, .first = 3}, 3},
        {{.vertices = square, .indices = indices, .first = 3, .count = 4}, 0},
        {{.vertices = square, .indices = indices, .first = 7}, 0},
        {{.vertices = square, .indices = invalidIndices}, 0},
        {{.vertices = square, .indices = invalidIndices, .count = 2}, 2},
        {{.vertexBuffer = vertexBuffer, .indexBuffer = indexBuffer}, 6},
        {{.vertices = std::span(square).first(3), .indexBuffer = indexBuffer}, 0},
        {{.vertices = std::span(square).first(3), .indexBuffer = indexBuffer, .count = 3}, 3},
        {{.vertices = square, .indexBuffer = vertexBuffer}, 0},
        {{}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        draws.clear();
        DrawVertices3D(c.list);
        ASSERT_EQ(draws.size(), c.count > 0);
        if (c.count) {
            EXPECT_EQ(draws[0].count, c.count);
        }
        if (c.count && !c.list.indices.empty()) {
            EXPECT_EQ(draws[0].indices[0], c.list.indices[size_t(c.list.first)]);
        }
    }
}

TEST_F(Draw3D, ShadowMapsAreRenderedFromTheLightsViewpoint) {
    const std::vector<Vertex3D> triangle(3);
    const int handle = *MakeShadowMap({256, 128});
    ShadowMap& map = *LookupHandle<ShadowMap>(handle);
    map.direction = {1, -2, .5};
    map.lowest = {0, 0, 0}, map.highest = {100, 20, 300};
    SetCameraPosTargetUp({50, 100, -200}, {50, 0, 100});
    const Matrix4D view = GetCamera().view;
    BindShadowMap(1, handle);
    {
        const DrawOn shadow(handle);
        DrawVertices3D({.vertices = triangle});
        const std::array<VectorD, 8> corners = {};
        EXPECT_FALSE(IsBoxOutsideViewFrustum(corners));
    }
    DrawVertices3D({.vertices = triangle});
    ASSERT_EQ(draws.size(), 2);
    EXPECT_EQ(draws[0].view.shadowTarget, &map);
    EXPECT_TRUE(draws[0].lights.empty());
    EXPECT_EQ(draws[1].view.shadowTarget, nullptr);
    EXPECT_EQ(draws[1].view.view, view);
    EXPECT_EQ(draws[1].view.shadows, (std::array<ShadowMap*, 3>{nullptr, &map, nullptr}));

    VectorD low = {9, 9, 9}, high = {-9, -9, -9};
    for (int i = 0; i < 8; ++i) {
        const VectorD corner = {i & 1 ? 100. : 0, i & 2 ? 20. : 0, i & 4 ? 300. : 0};
        const auto clipPosition =
            TransformVector(corner, MultiplyMatrix(draws[0].view.view, draws[0].view.toClipSpace));
        low = {std::min(low.x, clipPosition[0]), std::min(low.y, clipPosition[1]), std::min(low.z, clipPosition[2])};
        high = {std::max(high.x, clipPosition[0]), std::max(high.y, clipPosition[1]),
                std::max(high.z, clipPosition[2])};
        // The second draw must look the corner up at the same position in the shadow map.
        const auto shadowMapPosition = TransformVector(corner, MultiplyMatrix(view, draws[1].view.toShadow[1]));
        ExpectNear({shadowMapPosition[0], shadowMapPosition[1], shadowMapPosition[2]},
                   {(clipPosition[0] + 1) / 2, (1 - clipPosition[1]) / 2, clipPosition[2]}, 1e-9);
    }
    ExpectNear(low, {-1, -1, 0}, 1e-9);
    ExpectNear(high, {1, 1, 1}, 1e-9);

    ReleaseAllTextures();
    EXPECT_FALSE(LookupHandle<ShadowMap>(handle));
}

}  // namespace
}  // namespace library
