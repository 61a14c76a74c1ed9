#include "library/model/models.h"

#include "library/model/skinning.h"
#include "tests/library/graphics/graphics_test.h"
#include "tests/library/graphics/recorded_meshes.h"

namespace library {
namespace {

class Models : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(OpenGraphics(Renderer::Software));
        recorder.emplace();
        StartModels();
    }
    void TearDown() override {
        EndModels();
        recorder.reset();
        CloseGraphics();
    }
    std::vector<RecordedMesh>& draws = MeshRecorder::draws;

private:
    std::optional<MeshRecorder> recorder;
};

Matrix4D Translation(double x, double y, double z) {
    return {{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {x, y, z, 1}}}};
}
// One triangle in the middle of the screen.
ModelMeshBase MakeMesh(int frame = 0, int material = 0) {
    std::vector<Vertex3D> vertices(3);
    for (int i = 0; i < 3; ++i) vertices[size_t(i)].position = {80.f + float(i % 2) * 10, 60.f + float(i / 2) * 10, 0};
    return {.frame = frame, .material = material, .vertices = std::move(vertices), .indices = {0, 1, 2}};
}
ModelBase MakeBase() { return {.frames = {{}}, .materials = {{}}, .meshes = {MakeMesh()}}; }

TEST_F(Models, AreRejectedIfAnIndexIsOutOfRange) {
    const struct {
        const char* name;
        std::function<void(ModelBase& base)> change;
        bool isValid = false;
    } cases[] = {
        {"nothing wrong", [](ModelBase&) {}, true},
        {"no vertices", [](ModelBase& b) { b.meshes[0].vertices.clear(), b.meshes[0].indices.clear(); }, true},
        {"nothing at all", [](ModelBase& b) { b = {}; }, true},
        {"parent", [](ModelBase& b) { b.frames.push_back({.parent = 1}); }},
        {"frame", [](ModelBase& b) { b.meshes[0].frame = 1; }},
        {"material", [](ModelBase& b) { b.meshes[0].material = -1; }},
        {"vertex", [](ModelBase& b) { b.meshes[0].indices[1] = 3; }},
        {"bone", [](ModelBase& b) { b.meshes[0].weights.resize(3); }},
        {"frame of a bone", [](ModelBase& b) { b.meshes[0].bones = {{.frame = 2}}; }},
        {"too few weights", [](ModelBase& b) { b.meshes[0].bones = {{}}, b.meshes[0].weights.resize(4); }},
        {"mesh of a shape", [](ModelBase& b) { b.shapes = {{{{.mesh = 1}}}}; }},
        {"vertex of a shape", [](ModelBase& b) { b.shapes = {{{{.vertex = 3}}}}; }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ModelBase base = MakeBase();
        c.change(base);
        const auto handle = MakeModelBase(std::move(base));
        EXPECT_EQ(bool(handle), c.isValid);
        if (handle) DrawModel(MakeModel(*handle).ValueOr(-1));
    }
}

TEST_F(Models, DrawOpaqueMeshesFirst) {
    ModelBase base = {.frames = {{}},
                      .materials = {{.depthBias = 0}, {.depthBias = 1}, {.depthBias = 2}, {.depthBias = 3}}};
    for (const int material : {3, 2, 1, 0}) base.meshes.push_back(MakeMesh(0, material));
    base.materials[3].ink.opacity = 128;
    base.meshes[0].drawnLast = true;
    base.materials[1].texture.translucent = true;
    const struct {
        bool materialOrder;
        ModelPart part;
        std::vector<int> order;  // material indices
    } cases[] = {
        {false, ModelPart::All, {2, 0, 1, 3}},   {false, ModelPart::Opaque, {2, 0}},
        {false, ModelPart::Translucent, {1, 3}}, {true, ModelPart::All, {0, 1, 2, 3}},
        {true, ModelPart::Translucent, {}},
    };
    for (const auto& c : cases) {
        base.materialOrder = c.materialOrder;
        const int model = *MakeModel(*MakeModelBase(base));
        draws.clear();
        DrawModel(model, c.part);
        std::vector<int> order;
        for (const RecordedMesh& draw : draws) order.push_back(draw.material.depthBias);
        EXPECT_EQ(order, c.order);
        EXPECT_EQ(IsMeshTranslucent(model, 0), true);
        EXPECT_EQ(IsMeshTranslucent(model, 1), false);
        EXPECT_FALSE(IsMeshTranslucent(model, 4));
    }
}

TEST_F(Models, AppearancesAreMultipliedDownTheHierarchy) {
    ModelBase base = {.frames = {{.transform = Translation(1, 0, 0)}, {.parent = 0, .transform = Translation(0, 2, 0)}},
                      .materials = {{.diffuse = {1, .5f, 1, 1}}},
                      .meshes = {MakeMesh(1)}};
    const int handle = *MakeModel(*MakeModelBase(base));
    Model& model = *LookupHandle<Model>(handle);
    model.transform = Translation(0, 0, 3);
    model.appearance.diffuse = {.5f, 1, 1, 1}, model.appearance.opacity = .5f;
    model.frames[0].appearance.diffuse = {1, .5f, 1, 1}, model.frames[1].appearance.opacity = .5f;
    model.meshes[0].appearance.diffuse = {1, 1, .25f, 1}, model.meshes[0].ink = Ink{.blend = Blend::Add};
    DrawModel(handle);
    ASSERT_EQ(draws.size(), 1);
    EXPECT_EQ(draws[0].material.diffuse, (ColorF{.5f, .25f, .25f, 1}));
    EXPECT_EQ(draws[0].material.ink.blend, Blend::Add);
    EXPECT_EQ(draws[0].opacity, .25f);
    EXPECT_EQ(draws[0].matrices[0], MultiplyMatrix(Translation(1, 2, 3), GetCamera().view));

    const auto isDrawn = [&] {
        draws.clear();
        DrawModel(handle);
        return !draws.empty();
    };
    model.frames[0].appearance.visible = false;
    EXPECT_FALSE(isDrawn());
    model.frames[0].appearance.visible = true, model.appearance.diffuse.alpha = 0;
    EXPECT_FALSE(isDrawn());
    model.appearance.diffuse.alpha = 1, model.transform = Translation(5000, 0, 0);  // far off screen
    EXPECT_FALSE(isDrawn());
    model.materials[0].vertexShader = 1;  // may move the mesh into view
    EXPECT_TRUE(isDrawn());
    model.transform = {}, model.meshes.clear();
    EXPECT_FALSE(isDrawn());
}

TEST_F(Models, ShapesAndBonesMoveTheirVertices) {
    ModelBase base = MakeBase();
    base.frames.push_back({.transform = Translation(0, 7, 0)});
    base.shapes = {{{{.vertex = 1, .offset = {4, 0, 0}}}}, {{{.vertex = 1, .offset = {0, 8, 0}}}}};
    base.meshes[0].bones = {{}, {.frame = 1}};
    for (const float secondWeight : {0.f, .5f, 1.f}) {
        base.meshes[0].weights.push_back({0, 1 - secondWeight});
        base.meshes[0].weights.push_back({1, secondWeight});
    }
    // With more than eight weights per vertex, skinning runs on the CPU.
    ModelBase manyWeights = base;
    manyWeights.meshes[0].weights.clear();
    for (size_t i = 0; i < 3; ++i) {
        manyWeights.meshes[0].weights.push_back(base.meshes[0].weights[i * 2]);
        manyWeights.meshes[0].weights.resize(manyWeights.meshes[0].weights.size() + 7);
        manyWeights.meshes[0].weights.push_back(base.meshes[0].weights[i * 2 + 1]);
    }
    std::vector<Vector> positions[2];  // in camera space
    for (const bool onCpu : {false, true}) {
        const int handle = *MakeModel(*MakeModelBase(onCpu ? manyWeights : base));
        Model& model = *LookupHandle<Model>(handle);
        draws.clear();
        DrawModel(handle);
        model.shapeRates = {.5f, 5e-8f};
        DrawModel(handle);
        ASSERT_EQ(draws.size(), 2);
        EXPECT_EQ(draws[1].weights, onCpu ? 0 : 4);
        EXPECT_EQ(draws[1].matrices.size(), onCpu ? 1 : 2);
        if (!onCpu) {
            EXPECT_EQ(draws[0].vertices[1].position, (Vector{90, 60, 0}));
            EXPECT_EQ(draws[1].vertices[1].position, (Vector{92, 60, 0}));
            SkinVertices(base.meshes[0], draws[1].matrices, draws[1].vertices);
        }
        for (const Vertex3D& vertex : draws[1].vertices) positions[onCpu].push_back(vertex.position);
    }
    EXPECT_EQ(positions[0], positions[1]);
    const auto eye = GetCamera().view.rows[3];
    EXPECT_EQ(positions[0][1], (Vector{float(92 + eye[0]), float(63.5 + eye[1]), float(eye[2])}));
}

TEST_F(Models, InstancesAreDrawnInBatches) {
    ModelBase base = MakeBase();
    const int handle = *MakeModel(*MakeModelBase(base));
    std::vector<Matrix4D>& instances = LookupHandle<Model>(handle)->instances;
    for (int i = 0; i < 1000; ++i) instances.push_back(Translation(i, 0, 0));
    DrawModel(handle);
    ASSERT_EQ(draws.size(), 3);
    EXPECT_EQ(draws[0].instances, 340);
    EXPECT_EQ(draws[2].instances, 320);
    EXPECT_EQ(draws[2].matrices[0], MultiplyMatrix(Translation(680, 0, 0), GetCamera().view));
    EXPECT_TRUE(instances.empty());
}

TEST_F(Models, DistantOutlinesKeepAMinimumWidth) {
    ModelBase base = MakeBase();
    base.materials[0].kind = Material::Toon, base.materials[0].outline = .5f;
    const int handle = *MakeModel(*MakeModelBase(base));
    const auto widthAt = [&](double distance) {
        draws.clear();
        LookupHandle<Model>(handle)->transform = Translation(0, 0, distance);
        DrawModel(handle);
        EXPECT_EQ(draws.size(), 2);
        const double onScreen = ProjectWorldToScreenD({0, 0, distance}).x;
        return std::abs(ProjectWorldToScreenD({draws.back().outline, 0, distance}).x - onScreen);
    };
    EXPECT_NEAR(widthAt(5000), 1.125, 1e-4);
    EXPECT_NEAR(widthAt(100), 1.125, 1e-4);
    EXPECT_GT(widthAt(-80), 1.5);

    // A distant instance doesn't thicken the outline of a near one, and an origin beside the camera keeps the width.
    Model& model = *LookupHandle<Model>(handle);
    const double camera = -GetCamera().view.rows[3][2];
    std::vector manyInstances(1000, Translation(0, 0, 5000));  // needs several draws
    manyInstances[1] = Translation(0, 0, -80);
    for (const std::vector<Matrix4D>& instances : {manyInstances, {Translation(0, 0, camera)}}) {
        model.instances = instances;
        DrawModel(handle);
        EXPECT_EQ(draws.back().outline, .5f);
    }
}

// In a shadow map, an outline would cast a shadow on its own model.
TEST_F(Models, OutlinesAreSeparateDrawsAndCastNoShadow) {
    const int map = *MakeShadowMap({64, 64});
    const struct {
        Material::Kind kind;
        bool onlyOutline;
        int screen;
        std::vector<float> outlines;  // outline width of each draw; 0 means the model itself
    } cases[] = {{Material::Toon, false, BackScreen, {0, 2}}, {Material::Toon, false, map, {0}},
                 {Material::Toon, true, BackScreen, {2}},     {Material::Toon, true, map, {}},
                 {Material::Plain, false, BackScreen, {0}},   {Material::Plain, true, BackScreen, {}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ModelBase base = MakeBase();
        base.materials = {{.kind = c.kind, .outline = 2, .onlyOutline = c.onlyOutline}};
        const int model = *MakeModel(*MakeModelBase(base));
        const DrawOn screen(c.screen);
        draws.clear();
        DrawModel(model);
        std::vector<float> outlines;
        for (const RecordedMesh& draw : draws) outlines.push_back(draw.outline);
        EXPECT_EQ(outlines, c.outlines);
    }
}

TEST_F(Models, OutliveTheirBase) {
    const int image = MakeTexture(2, 2, [](int, int) { return 0xFFFFFFFF; });
    ModelBase base = MakeBase();
    base.textures = {image};
    const int baseHandle = *MakeModelBase(base), model = *MakeModel(baseHandle);
    DeleteHandle(baseHandle);
    EXPECT_FALSE(MakeModel(baseHandle));
    DrawModel(model);
    EXPECT_EQ(draws.size(), 1);
    EXPECT_TRUE(GetTextureSize(image));
    DeleteHandle(model);
    EXPECT_FALSE(GetTextureSize(image));
}

TEST_F(Models, RampsAreRecreatedAfterBeingReleased) {
    for (const int ramp : {-1, -2}) {
        const int texture = GetRampTexture(ramp);
        EXPECT_EQ(texture, GetRampTexture(ramp));
        const Image pixels = *ReadTexture(texture);
        EXPECT_EQ(pixels.Row<uint32_t>(7)[70] & 0xFFFFFF, ramp == -1 ? 0x555555 : 0x464646);
        ReleaseAllTextures();
        EXPECT_TRUE(GetTextureSize(GetRampTexture(ramp)));
    }
    EXPECT_EQ(GetRampTexture(0), -1);
}

}  // namespace
}  // namespace library
