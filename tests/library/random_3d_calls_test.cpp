// Calls the 3D functions with random arguments. No call may overflow, access memory out of bounds or hang.
#include "library/graphics/filters.h"
#include "library/graphics/shaders.h"
#include "library/model/models.h"
#include "tests/library/graphics/graphics_test.h"
#include "tests/library/random_calls.h"

using namespace library;

namespace {

struct World {
    std::vector<int> textures, maps, buffers, lights, models;
    Numbers any{0};
    int One(const std::vector<int>& handles) {
        return handles.empty() || !any.Below(30) ? any.Int() : handles[size_t(any.Below(int(handles.size())))];
    }
    void Keep(std::vector<int>& handles, const Result<int>& handle) {
        if (!handle) return;
        if (handles.size() == 6) DeleteHandle(handles[0]), handles.erase(handles.begin());
        handles.push_back(*handle);
    }
};

VectorD AnyVector(Numbers& any) { return {any.Real(), any.Real(), any.Real()}; }
ColorF AnyColors(Numbers& any) { return {any.Float(), any.Float(), any.Float(), any.Float()}; }
Matrix4D AnyMatrix(Numbers& any) {
    Matrix4D matrix;
    for (int i = any.Below(6); i > 0; --i) matrix.rows[size_t(any.Below(4))][size_t(any.Below(4))] = any.Real();
    return matrix;
}

MaterialTexture AnyPicture(World& w, Numbers& any) {
    if (any.Bool()) return {};
    return {.handle = w.One(any.Below(5) ? w.textures : w.maps),
            .blend = TextureBlend(any.Below(4)),
            .filter = MaterialTexture::Filter(any.Below(3)),
            .u = MaterialTexture::Address(1 + any.Below(4)),
            .scale = any.PlaceF(),
            .samples = any.Int()};
}
// Most materials use few features, because each combination needs its own shader program.
Material AnyMaterial(World& w, Numbers& any) {
    Material material = {.ink = any.Ink(),
                         .kind = Material::Kind(any.Below(4)),
                         .diffuse = AnyColors(any),
                         .specular = AnyColors(any),
                         .ambient = AnyColors(any),
                         .power = any.Float(),
                         .texture = AnyPicture(w, any)};
    if (any.Below(4)) return material;
    material.layer = AnyPicture(w, any), material.normalMap = AnyPicture(w, any),
    material.toonRamp = AnyPicture(w, any);
    material.alphaTest = Comparison(1 + any.Below(8)), material.alphaReference = any.Int();
    material.cull = Material::Cull(any.Below(3)), material.wireframe = any.Bool(), material.depthBias = any.Int();
    material.outline = any.Float(), material.minOutlinePixels = any.Float(), material.premultiplied = any.Bool();
    material.onlyOutline = !any.Below(4);
    material.vertexShader = any.Int(), material.customConstants = {any.Int(), w.One(w.buffers)};
    return material;
}

std::vector<Vertex3D> AnyVertices(Numbers& any) {
    std::vector<Vertex3D> vertices(size_t(any.Below(12)));
    for (Vertex3D& vertex : vertices)
        vertex = {.position = Vector(AnyVector(any)), .normal = Vector(AnyVector(any)), .uv = any.PlaceF()};
    return vertices;
}
std::vector<uint32_t> AnyIndices(Numbers& any, size_t vertices) {
    std::vector<uint32_t> indices(size_t(any.Below(12)));
    for (uint32_t& index : indices)
        index = any.Below(50) ? uint32_t(any.Below(int(vertices) + 1)) : uint32_t(any.Int());
    return indices;
}

ModelBase AnyBase(World& w, Numbers& any) {
    ModelBase base = {.materials = {AnyMaterial(w, any), {}}, .materialOrder = any.Bool()};
    const auto below = [&any](size_t count) { return any.Below(60) ? any.Below(std::max(int(count), 1)) : any.Int(); };
    for (int i = any.Below(4); i >= 0; --i)
        base.frames.push_back({.parent = any.Below(int(base.frames.size()) + 1) - 1, .transform = AnyMatrix(any)});
    for (int i = any.Below(3); i > 0; --i) {
        ModelMeshBase mesh = {.frame = below(base.frames.size()), .material = below(2), .vertices = AnyVertices(any)};
        mesh.indices = AnyIndices(any, mesh.vertices.size() / 2);
        if (any.Bool()) {
            mesh.bones.resize(size_t(any.Below(5) ? 1 + any.Below(4) : 400));
            for (ModelBone& bone : mesh.bones) bone = {below(base.frames.size()), AnyMatrix(any)};
            mesh.weights.resize(mesh.vertices.size() * size_t(any.Below(12)));
            for (ModelWeight& weight : mesh.weights) weight = {any.Below(int(mesh.bones.size())), any.Float()};
        }
        base.meshes.push_back(std::move(mesh));
    }
    if (!base.meshes.empty() && any.Bool())
        base.shapes = {{{{.mesh = below(base.meshes.size()), .vertex = below(3), .offset = Vector(AnyVector(any))}}}};
    return base;
}

const Call<World> Calls[] = {
    {"cameras",
     [](World&, Numbers& any) {
         SetCameraPosTargetUp(AnyVector(any), AnyVector(any), AnyVector(any));
         if (any.Bool()) SetCameraScreenCenter(any.Real(), any.Real());
         Camera camera = GetCamera();
         camera.world = AnyMatrix(any);
         if (!any.Below(4))
             camera.projection = {.kind = Projection::Kind(any.Below(3)),
                                  .fieldOfView = any.Real(),
                                  .height = any.Real(),
                                  .nearest = any.Real(),
                                  .farthest = any.Real(),
                                  .matrix = AnyMatrix(any)};
         SetCamera(camera);
         ComputeCameraAngles();
         ProjectWorldToScreenD(AnyVector(any));
         ProjectScreenToWorldD(AnyVector(any));
     }},
    {"lights",
     [](World& w, Numbers& any) {
         const int light = any.Below(4) ? w.One(w.lights) : GetDefaultLight();
         if (!any.Below(9)) w.Keep(w.lights, MakeLight());
         if (Light* record = LookupHandle<Light>(light))
             *record = {.kind = Light::Kind(1 + any.Below(3)),
                        .enabled = any.Bool(),
                        .position = AnyVector(any),
                        .direction = AnyVector(any),
                        .diffuse = AnyColors(any),
                        .range = any.Float(),
                        .attenuation = {any.Float(), any.Float(), any.Float()},
                        .innerCone = any.Float(),
                        .outerCone = any.Float(),
                        .falloff = any.Float()};
         EnableLighting(any.Below(5));
     }},
    {"SetFog",
     [](World&, Numbers& any) {
         SetFog({!any.Below(4), Fog::Kind(1 + any.Below(3)), {}, any.Float(), any.Float(), any.Float()});
     }},
    {"DrawVertices3D",
     [](World& w, Numbers& any) {
         const auto vertices = AnyVertices(any);
         const auto indices = any.Bool() ? AnyIndices(any, vertices.size() / 2) : std::vector<uint32_t>();
         VertexList3D list = {.vertices = vertices,
                              .indices = indices,
                              .primitive = PrimitiveType(1 + any.Below(6)),
                              .pixels = !any.Below(5),
                              .textureTransform = Matrix4(AnyMatrix(any))};
         if (!any.Below(4)) list.vertexBuffer = w.One(w.buffers), list.indexBuffer = w.One(w.buffers);
         if (!any.Below(4)) list.first = any.Int(), list.count = any.Int();
         DrawVertices3D(list, AnyMaterial(w, any));
     }},
    {"buffers",
     [](World& w, Numbers& any) {
         const int count = any.Below(9) ? any.Below(40) : any.Int() / 5000;
         w.Keep(w.buffers, any.Bool() ? MakeVertexBuffer(count) : MakeIndexBuffer(count));
         (void)WriteVertices(w.One(w.buffers), any.Int(), AnyVertices(any));
         (void)WriteIndices(w.One(w.buffers), any.Int(), AnyIndices(any, 30));
         w.Keep(w.buffers, MakeShaderConstants(any.Int()));
         (void)WriteShaderConstants(w.One(w.buffers), any.Int(), std::as_bytes(std::span("sixteen bytes...")));
     }},
    {"shadows",
     [](World& w, Numbers& any) {
         if (!any.Below(4)) w.Keep(w.maps, MakeShadowMap({any.Int(), any.Int()}));
         const int map = w.One(w.maps);
         if (ShadowMap* record = LookupHandle<ShadowMap>(map)) {
             record->direction = AnyVector(any);
             record->lowest = AnyVector(any), record->highest = AnyVector(any), record->edge = any.Float();
             record->blur = any.Float();
         }
         BindShadowMap(any.Below(4), map);
         const DrawOn into(map);
         DrawVertices3D({.vertices = AnyVertices(any)}, AnyMaterial(w, any));
         DrawModel(w.One(w.models));
     }},
    {"models",
     [](World& w, Numbers& any) {
         if (!any.Below(3)) {
             const auto base = MakeModelBase(AnyBase(w, any));
             if (base) w.Keep(w.models, MakeModel(*base)), DeleteHandle(*base);
         }
         const int handle = w.One(w.models);
         if (Model* model = LookupHandle<Model>(handle)) {
             model->transform = AnyMatrix(any), model->appearance.opacity = any.Below(4) ? 1 : any.Float();
             for (float& rate : model->shapeRates) rate = any.Float();
             for (int i = any.Below(3) ? 0 : any.Below(9); i > 0; --i) model->instances.push_back(AnyMatrix(any));
         }
         DrawModel(handle, ModelPart(any.Below(3)));
         IsMeshTranslucent(handle, any.Int());
     }},
    {"screens",
     [](World& w, Numbers& any) {
         SetRenderTarget(any.Bool() ? BackScreen : w.One(w.textures));
         if (any.Bool()) SetDrawArea(any.Area());
         if (!any.Below(3)) (void)BindRenderTarget(any.Int(), w.One(w.textures), any.Below(7), any.Int());
         SetDepth(any.Below(3) ? std::nullopt : std::optional(any.Float()));
         ClearArea(any.Area());
         DrawBox(any.Area(), {}, any.Ink());
     }},
    {"SSAO",
     [](World& w, Numbers& any) {
         const SSAO filter = {any.Float(), any.Float(), any.Float(), any.Float(), {}, any.Float()};
         (void)FilterTexture(any.Bool() ? BackScreen : w.One(w.textures), filter, {.second = w.One(w.textures)});
     }},
    {"PresentFrame", [](World&, Numbers&) { PresentFrame(); }},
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
INSTANTIATE_TEST_SUITE_P(, Random3DCalls, testing::Values(Renderer::Software, Renderer::OpenGL3), NameOfWay);

}  // namespace

TEST_P(Random3DCalls, SurviveExtremeArguments) {
    World world;
    const int image = MakeTexture(60, 40, [](int x, int y) { return uint32_t(x * 7919 + y * 104729) * 2654435761u; });
    world.textures = {image, MakePart(image, {10, 10, 30, 30}).ValueOr(-1)};
    for (const bool cube : {false, true})
        if (const auto screen =
                MakeTexture(Size{64, 64}, {.format = TextureFormat::XRGB8, .renderTarget = true, .cube = cube}))
            world.textures.push_back(*screen);
    CallAtRandom<World>(Calls, world, 300);
}
