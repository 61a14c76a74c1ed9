// Calls the 3D functions with random arguments. No call may overflow, access memory out of bounds or hang.
#include "library/graphics/filters.h"
#include "library/graphics/shaders.h"
#include "library/model/models.h"
#include "tests/library/graphics/graphics_test.h"
#include "tests/library/random_calls.h"

using namespace library;

namespace {

struct Resources {
    std::vector<int> textures, shadowMaps, buffers, lights, models;
    RandomValues random{0};
    int Pick(const std::vector<int>& handles) {
        return handles.empty() || !random.Below(30) ? random.Int() : handles[size_t(random.Below(int(handles.size())))];
    }
    void Keep(std::vector<int>& handles, const Result<int>& handle) {
        if (!handle) return;
        if (handles.size() == 6) DeleteHandle(handles[0]), handles.erase(handles.begin());
        handles.push_back(*handle);
    }
};

VectorD RandomVector(RandomValues& random) { return {random.Real(), random.Real(), random.Real()}; }
ColorF RandomColorF(RandomValues& random) { return {random.Float(), random.Float(), random.Float(), random.Float()}; }
Matrix4D RandomMatrix(RandomValues& random) {
    Matrix4D matrix;
    for (int i = random.Below(6); i > 0; --i)
        matrix.rows[size_t(random.Below(4))][size_t(random.Below(4))] = random.Real();
    return matrix;
}

MaterialTexture RandomMaterialTexture(Resources& r, RandomValues& random) {
    if (random.Bool()) return {};
    return {.handle = r.Pick(random.Below(5) ? r.textures : r.shadowMaps),
            .blend = TextureBlend(random.Below(4)),
            .filter = MaterialTexture::Filter(random.Below(3)),
            .u = MaterialTexture::Address(1 + random.Below(4)),
            .scale = random.PositionF(),
            .samples = random.Int()};
}
// Most materials use few features, because each combination needs its own shader program.
Material RandomMaterial(Resources& r, RandomValues& random) {
    Material material = {.ink = random.Ink(),
                         .kind = Material::Kind(random.Below(4)),
                         .diffuse = RandomColorF(random),
                         .specular = RandomColorF(random),
                         .ambient = RandomColorF(random),
                         .power = random.Float(),
                         .texture = RandomMaterialTexture(r, random)};
    if (random.Below(4)) return material;
    material.layer = RandomMaterialTexture(r, random), material.normalMap = RandomMaterialTexture(r, random),
    material.toonRamp = RandomMaterialTexture(r, random);
    material.alphaTest = Comparison(1 + random.Below(8)), material.alphaReference = random.Int();
    material.cull = Material::Cull(random.Below(3)), material.wireframe = random.Bool(),
    material.depthBias = random.Int();
    material.outline = random.Float(), material.minOutlinePixels = random.Float(),
    material.premultiplied = random.Bool();
    material.onlyOutline = !random.Below(4);
    material.vertexShader = random.Int(), material.customConstants = {random.Int(), r.Pick(r.buffers)};
    return material;
}

std::vector<Vertex3D> RandomVertices(RandomValues& random) {
    std::vector<Vertex3D> vertices(size_t(random.Below(12)));
    for (Vertex3D& vertex : vertices)
        vertex = {
            .position = Vector(RandomVector(random)), .normal = Vector(RandomVector(random)), .uv = random.PositionF()};
    return vertices;
}
std::vector<uint32_t> RandomIndices(RandomValues& random, size_t vertices) {
    std::vector<uint32_t> indices(size_t(random.Below(12)));
    for (uint32_t& index : indices)
        index = random.Below(50) ? uint32_t(random.Below(int(vertices) + 1)) : uint32_t(random.Int());
    return indices;
}

ModelBase RandomModelBase(Resources& r, RandomValues& random) {
    ModelBase base = {.materials = {RandomMaterial(r, random), {}}, .materialOrder = random.Bool()};
    const auto below = [&random](size_t count) {
        return random.Below(60) ? random.Below(std::max(int(count), 1)) : random.Int();
    };
    for (int i = random.Below(4); i >= 0; --i)
        base.frames.push_back(
            {.parent = random.Below(int(base.frames.size()) + 1) - 1, .transform = RandomMatrix(random)});
    for (int i = random.Below(3); i > 0; --i) {
        ModelMeshBase mesh = {
            .frame = below(base.frames.size()), .material = below(2), .vertices = RandomVertices(random)};
        mesh.indices = RandomIndices(random, mesh.vertices.size() / 2);
        if (random.Bool()) {
            mesh.bones.resize(size_t(random.Below(5) ? 1 + random.Below(4) : 400));
            for (ModelBone& bone : mesh.bones) bone = {below(base.frames.size()), RandomMatrix(random)};
            mesh.weights.resize(mesh.vertices.size() * size_t(random.Below(12)));
            for (ModelWeight& weight : mesh.weights) weight = {random.Below(int(mesh.bones.size())), random.Float()};
        }
        base.meshes.push_back(std::move(mesh));
    }
    if (!base.meshes.empty() && random.Bool())
        base.shapes = {
            {{{.mesh = below(base.meshes.size()), .vertex = below(3), .offset = Vector(RandomVector(random))}}}};
    return base;
}

const Call<Resources> Calls[] = {
    {"cameras",
     [](Resources&, RandomValues& random) {
         SetCameraPosTargetUp(RandomVector(random), RandomVector(random), RandomVector(random));
         if (random.Bool()) SetCameraScreenCenter(random.Real(), random.Real());
         Camera camera = GetCamera();
         camera.world = RandomMatrix(random);
         if (!random.Below(4))
             camera.projection = {.kind = Projection::Kind(random.Below(3)),
                                  .fieldOfView = random.Real(),
                                  .height = random.Real(),
                                  .nearest = random.Real(),
                                  .farthest = random.Real(),
                                  .matrix = RandomMatrix(random)};
         SetCamera(camera);
         ComputeCameraAngles();
         ProjectWorldToScreenD(RandomVector(random));
         ProjectScreenToWorldD(RandomVector(random));
     }},
    {"lights",
     [](Resources& r, RandomValues& random) {
         const int light = random.Below(4) ? r.Pick(r.lights) : GetDefaultLight();
         if (!random.Below(9)) r.Keep(r.lights, MakeLight());
         if (Light* record = LookupHandle<Light>(light))
             *record = {.kind = Light::Kind(1 + random.Below(3)),
                        .enabled = random.Bool(),
                        .position = RandomVector(random),
                        .direction = RandomVector(random),
                        .diffuse = RandomColorF(random),
                        .range = random.Float(),
                        .attenuation = {random.Float(), random.Float(), random.Float()},
                        .innerCone = random.Float(),
                        .outerCone = random.Float(),
                        .falloff = random.Float()};
         EnableLighting(random.Below(5));
     }},
    {"SetFog",
     [](Resources&, RandomValues& random) {
         SetFog({!random.Below(4), Fog::Kind(1 + random.Below(3)), {}, random.Float(), random.Float(), random.Float()});
     }},
    {"DrawVertices3D",
     [](Resources& r, RandomValues& random) {
         const auto vertices = RandomVertices(random);
         const auto indices = random.Bool() ? RandomIndices(random, vertices.size() / 2) : std::vector<uint32_t>();
         VertexList3D list = {.vertices = vertices,
                              .indices = indices,
                              .primitive = PrimitiveType(1 + random.Below(6)),
                              .screenSpace = !random.Below(5),
                              .textureTransform = Matrix4(RandomMatrix(random))};
         if (!random.Below(4)) list.vertexBuffer = r.Pick(r.buffers), list.indexBuffer = r.Pick(r.buffers);
         if (!random.Below(4)) list.first = random.Int(), list.count = random.Int();
         DrawVertices3D(list, RandomMaterial(r, random));
     }},
    {"buffers",
     [](Resources& r, RandomValues& random) {
         const int count = random.Below(9) ? random.Below(40) : random.Int() / 5000;
         r.Keep(r.buffers, random.Bool() ? MakeVertexBuffer(count) : MakeIndexBuffer(count));
         (void)WriteVertices(r.Pick(r.buffers), random.Int(), RandomVertices(random));
         (void)WriteIndices(r.Pick(r.buffers), random.Int(), RandomIndices(random, 30));
         r.Keep(r.buffers, MakeShaderConstants(random.Int()));
         (void)WriteShaderConstants(r.Pick(r.buffers), random.Int(), std::as_bytes(std::span("sixteen bytes...")));
     }},
    {"shadows",
     [](Resources& r, RandomValues& random) {
         if (!random.Below(4)) r.Keep(r.shadowMaps, MakeShadowMap({random.Int(), random.Int()}));
         const int map = r.Pick(r.shadowMaps);
         if (ShadowMap* record = LookupHandle<ShadowMap>(map)) {
             record->direction = RandomVector(random);
             record->lowest = RandomVector(random), record->highest = RandomVector(random),
             record->fadeDepth = random.Float();
             record->blur = random.Float();
         }
         BindShadowMap(random.Below(4), map);
         const DrawOn into(map);
         DrawVertices3D({.vertices = RandomVertices(random)}, RandomMaterial(r, random));
         DrawModel(r.Pick(r.models));
     }},
    {"models",
     [](Resources& r, RandomValues& random) {
         if (!random.Below(3)) {
             const auto base = MakeModelBase(RandomModelBase(r, random));
             if (base) r.Keep(r.models, MakeModel(*base)), DeleteHandle(*base);
         }
         const int handle = r.Pick(r.models);
         if (Model* model = LookupHandle<Model>(handle)) {
             model->transform = RandomMatrix(random), model->appearance.opacity = random.Below(4) ? 1 : random.Float();
             for (float& rate : model->shapeRates) rate = random.Float();
             for (int i = random.Below(3) ? 0 : random.Below(9); i > 0; --i)
                 model->instances.push_back(RandomMatrix(random));
         }
         DrawModel(handle, ModelPart(random.Below(3)));
         IsMeshTranslucent(handle, random.Int());
     }},
    {"screens",
     [](Resources& r, RandomValues& random) {
         SetRenderTarget(random.Bool() ? BackScreen : r.Pick(r.textures));
         if (random.Bool()) SetDrawArea(random.Area());
         if (!random.Below(3)) (void)BindRenderTarget(random.Int(), r.Pick(r.textures), random.Below(7), random.Int());
         SetDepth(random.Below(3) ? std::nullopt : std::optional(random.Float()));
         ClearArea(random.Area());
         DrawBox(random.Area(), {}, random.Ink());
     }},
    {"SSAO",
     [](Resources& r, RandomValues& random) {
         const SSAO filter = {random.Float(), random.Float(), random.Float(), random.Float(), {}, random.Float()};
         (void)FilterTexture(random.Bool() ? BackScreen : r.Pick(r.textures), filter, {.second = r.Pick(r.textures)});
     }},
    {"PresentFrame", [](Resources&, RandomValues&) { PresentFrame(); }},
};

class Random3DCalls : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override {
        ASSERT_TRUE(OpenGraphics(GetParam()));
        StartModels();
    }
    void TearDown() override {
        EndModels();
        CloseGraphics();
    }
};
INSTANTIATE_TEST_SUITE_P(, Random3DCalls, testing::Values(Renderer::Software, Renderer::OpenGL3), RendererName);

}  // namespace

TEST_P(Random3DCalls, SurviveExtremeArguments) {
    Resources resources;
    const int image = MakeTexture(60, 40, TranslucentNoise);
    resources.textures = {image, MakePart(image, {10, 10, 30, 30}).ValueOr(-1)};
    for (const bool cube : {false, true})
        if (const auto screen =
                MakeTexture(Size{64, 64}, {.format = TextureFormat::XRGB8, .renderTarget = true, .cube = cube}))
            resources.textures.push_back(*screen);
    MakeRandomCalls<Resources>(Calls, resources, 300);
}
