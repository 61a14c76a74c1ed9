#include "library/graphics/draw_3d.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "library/core/limits.h"
#include "library/core/log.h"
#include "library/graphics/mesh.h"
#include "library/graphics/state.h"
#include "library/window/window.h"

namespace library {

struct VertexBuffer {
    static constexpr HandleType Type = HandleType::VertexBuffer;
    MeshBuffer data;
};
struct IndexBuffer {
    static constexpr HandleType Type = HandleType::IndexBuffer;
    MeshBuffer data;
    std::optional<uint32_t> highest;  // cached highest index; empty after the indices change
};

constexpr size_t MaxLights = 6;  // hardware/shaders/mesh.glsl
static struct {
    int defaultLight = 0;
    std::array<Light, MaxLights> lights;  // used by the last draw
    MeshBuffer vertices, indices;         // scratch buffers for lists that have no buffers; they never shrink
} state3D;

const Scene& GetScene() {
    static const Scene defaultScene;
    return graphics.settings.scene ? *graphics.settings.scene : defaultScene;
}
void ChangeScene(const std::function<void(Scene&)>& change) {
    const auto changed = std::make_shared<Scene>(GetScene());
    change(*changed);
    graphics.settings.scene = changed;
}

// ---- The camera ----

static ShadowMap* FindRenderedMap() { return LookupHandle<ShadowMap>(graphics.settings.screen); }

// Returns the transform to light space, in which the map's region spans -1 to 1 in x and y, and 0 to 1 in z.
static Matrix4D GetShadowView(const ShadowMap& map) {
    const VectorD z = Normalize(map.direction), side = Cross(VectorD{0, 1, 0}, z);
    const VectorD x = Normalize(Dot(side, side) > 1e-7 ? side : Cross(VectorD{1, 0, 0}, z)), y = Cross(z, x);
    VectorD low = {1e300, 1e300, 1e300}, high = {-1e300, -1e300, -1e300};
    for (int i = 0; i < 8; ++i) {
        const VectorD corner = {i & 1 ? map.highest.x : map.lowest.x, i & 2 ? map.highest.y : map.lowest.y,
                                i & 4 ? map.highest.z : map.lowest.z};
        const VectorD p = {Dot(corner, x), Dot(corner, y), Dot(corner, z)};
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    const auto scale = [](double size, double from, double to) { return size / std::max(to - from, 1e-6); };
    const double sx = scale(2, low.x, high.x), sy = scale(2, low.y, high.y), sz = scale(1, low.z, high.z);
    return {{{{x.x * sx, y.x * sy, z.x * sz, 0},
              {x.y * sx, y.y * sy, z.y * sz, 0},
              {x.z * sx, y.z * sy, z.z * sz, 0},
              {-(low.x + high.x) / 2 * sx, -(low.y + high.y) / 2 * sy, -low.z * sz, 1}}}};
}

static Camera MakeDefaultCamera() {
    const double width = graphics.targetSize.width, height = graphics.targetSize.height;
    const double distance = height / 2 / 0.57735026;  // the tangent of half the field of view
    const VectorD eye = {width / 2, height / 2, -distance};
    return {.view = BuildLookAtMatrix(eye, eye + VectorD{0, 0, 1}, {0, 1, 0}),
            .viewport = BuildViewportMatrix(width / 2, height / 2, width, height),
            .projection = {.nearest = distance * .1, .farthest = distance + 20000}};
}

Camera GetCamera() {
    Camera camera = GetScene().camera ? *GetScene().camera : MakeDefaultCamera();
    if (const ShadowMap* map = FindRenderedMap()) {  // a shadow map is rendered from the light's point of view
        camera.view = GetShadowView(*map);
        camera.viewport =
            BuildViewportMatrix(map->size.width / 2., map->size.height / 2., map->size.width, map->size.height);
        camera.projection = {.kind = Projection::Direct};
    }
    return camera;
}
void SetCamera(const Camera& camera) {
    ChangeScene([&](Scene& scene) { scene.camera = camera; });
}
void ResetCamera() {
    if (GetScene().camera) ChangeScene([](Scene& scene) { scene.camera.reset(); });
}

void SetCameraPosTargetUp(const VectorD& eye, const VectorD& target, const VectorD& up) {
    Camera camera = GetCamera();
    camera.view = BuildLookAtMatrix(eye, target, up);
    SetCamera(camera);
}
void SetCameraScreenCenter(double x, double y) {
    Camera camera = GetCamera();
    camera.viewport = BuildViewportMatrix(x, y, graphics.targetSize.width, graphics.targetSize.height);
    SetCamera(camera);
}

// The view matrix applies the inverse of these rotations: about y, then x, then z.
CameraAngles ComputeCameraAngles() {
    const auto v = GetCamera().view.rows;
    const double ahead = std::hypot(v[0][2], v[2][2]);
    if (ahead < 1e-8) {
        const double down = v[1][2] < 0 ? 1 : -1;
        return {0, down * std::numbers::pi / 2, std::atan2(-v[0][1], down * v[2][1])};
    }
    const double up = v[1][1] < 0 ? -1 : 1;  // -1 if the camera has pitched past vertical and is upside down
    return {std::atan2(up * v[0][2], up * v[2][2]), std::atan2(0 - v[1][2], up * ahead),
            std::atan2(up * v[1][0], up * v[1][1])};
}

static Matrix4D GetProjectionMatrix(const Projection& p) {
    const double aspect = double(graphics.targetSize.height) / std::max(graphics.targetSize.width, 1) * p.pixelAspect;
    return p.kind == Projection::Direct        ? p.matrix
           : p.kind == Projection::Perspective ? BuildPerspectiveMatrix(p.fieldOfView, p.nearest, p.farthest, aspect)
                                               : BuildOrthoMatrix(p.height, p.nearest, p.farthest, aspect);
}
static Matrix4D GetCameraToScreen(const Camera& camera) {
    return MultiplyMatrix(GetProjectionMatrix(camera.projection), camera.viewport);
}
Matrix4D GetCameraToScreen() { return GetCameraToScreen(GetCamera()); }

// Returns the transform from pixels to clip space.
static Matrix4D GetScreenToClipSpace(Size size) {
    return {{{{2. / size.width, 0, 0, 0}, {0, -2. / size.height, 0, 0}, {0, 0, 1, 0}, {-1, 1, 0, 1}}}};
}
Matrix4D GetCameraToClipSpace() {
    return MultiplyMatrix(GetCameraToScreen(), GetScreenToClipSpace(graphics.targetSize));
}
static Matrix4D GetWorldToScreen() {
    const Camera camera = GetCamera();
    return MultiplyMatrix(MultiplyMatrix(camera.world, camera.view), GetCameraToScreen(camera));
}

VectorD ProjectWorldToScreenD(const VectorD& point) {
    const auto [x, y, z, w] = TransformVector(point, GetWorldToScreen());
    return {x / w, y / w, z / w};
}
std::optional<VectorD> ProjectScreenToWorldD(const VectorD& point) {
    const auto inverse = InvertMatrix(GetWorldToScreen());
    if (!inverse) return {};
    const auto [x, y, z, w] = TransformVector(point, *inverse);
    return VectorD{x / w, y / w, z / w};
}

// A box is certain to be invisible if all its corners are outside the same frustum plane.
static bool IsHidden(std::span<const VectorD, 8> corners, const Matrix4D& toScreen) {
    const Rect& area = graphics.settings.area;
    if (area.IsEmpty()) return false;  // no area to test against, e.g. on a shadow map
    int outsidePlanes = 63;
    for (const VectorD& corner : corners) {
        const auto [x, y, z, w] = TransformVector(corner, toScreen);
        outsidePlanes &= (x < area.left * w) | (x > area.right * w) << 1 | (y < area.top * w) << 2 |
                         (y > area.bottom * w) << 3 | (z < 0) << 4 | (z > w) << 5;
    }
    return outsidePlanes != 0;
}
bool IsBoxOutsideViewFrustum(std::span<const VectorD, 8> corners) { return IsHidden(corners, GetWorldToScreen()); }
bool IsBoxHidden(const VectorD& lowest, const VectorD& highest, const Matrix4D& toScreen) {
    std::array<VectorD, 8> corners;
    for (int i = 0; i < 8; ++i)
        corners[size_t(i)] = {i & 1 ? highest.x : lowest.x, i & 2 ? highest.y : lowest.y, i & 4 ? highest.z : lowest.z};
    return IsHidden(corners, toScreen);
}

// ---- Lights, fog and shadows ----

int MakeLight(const Light& light) {
    const int handle = AllocateHandle(HandleType::Light);
    if (handle >= 0) *LookupHandle<Light>(handle) = light;
    return handle;
}
int GetDefaultLight() { return state3D.defaultLight; }
void DiscardAllLights() {
    DeleteHandlesOfType(HandleType::Light, [](int light) { return light == state3D.defaultLight; });
}
void EnableLighting(bool enabled) {
    ChangeScene([&](Scene& scene) { scene.lighting = enabled; });
}
void SetFog(const Fog& fog) {
    ChangeScene([&](Scene& scene) { scene.fog = fog; });
}

Result<int> MakeShadowMap(Size size) {
    if (size.width <= 0 || size.height <= 0) return Report({"A shadow map's width and height must be positive"});
    const int handle = AllocateHandle(HandleType::ShadowMap);
    if (handle < 0) return GetHandleError(HandleType::ShadowMap);
    LookupHandle<ShadowMap>(handle)->size = size;
    return handle;
}
void BindShadowMap(int slot, int map) {
    if (slot >= 0 && size_t(slot) < GetScene().shadowMaps.size())
        ChangeScene([&](Scene& scene) { scene.shadowMaps[size_t(slot)] = map; });
}
void ClearShadowMap(int map) {
    if (ShadowMap* data = LookupHandle<ShadowMap>(map)) data->texture = std::make_shared<ShadowTexture>();
}

void Start3D() {
    StartHandles<Light>(4096, "Light");
    StartHandles<VertexBuffer>(32768, "VertexBuffer");
    StartHandles<IndexBuffer>(32768, "IndexBuffer");
    StartHandles<ShadowMap>(8192, "ShadowMap");
    state3D.defaultLight = MakeLight({.kind = Light::Directional, .direction = Normalize(VectorD{1, -1, 1})});
}
void End3D() {
    for (const HandleType type :
         {HandleType::Light, HandleType::VertexBuffer, HandleType::IndexBuffer, HandleType::ShadowMap})
        EndHandles(type);
    state3D = {};
}

// ---- Draws ----

bool CanDraw3D() { return graphics.backEnd && graphics.backEnd->renderMesh; }
int CountMatrices() {
    return CanDraw3D() && graphics.backEnd->countMatrices ? graphics.backEnd->countMatrices() : MaxMatrices;
}

static void CollectLights(SceneView& view) {
    size_t count = 0;
    for (const Light::Kind kind : {Light::Directional, Light::Spot, Light::Point})
        ForEachHandle<Light>([&](int, const Light& light) {
            if (!light.enabled || light.kind != kind || count == MaxLights) return;
            state3D.lights[count++] = light;
            ++view.lightCounts[size_t(Light::Directional - kind)];
        });
    view.lights = std::span(state3D.lights).first(count);
}

static void CollectShadows(SceneView& view) {
    const std::array<int, 3>& maps = GetScene().shadowMaps;
    if (maps == std::array<int, 3>{}) return;
    const auto toWorld = InvertMatrix(view.view);
    if (!toWorld) return;
    static constexpr Matrix4D toUv = {{{{.5, 0, 0, 0}, {0, -.5, 0, 0}, {0, 0, 1, 0}, {.5, .5, 0, 1}}}};
    for (size_t i = 0; i < view.shadows.size(); ++i) {
        ShadowMap* map = LookupHandle<ShadowMap>(maps[i]);
        if (!map || !map->texture) continue;
        view.shadows[i] = map;
        view.toShadow[i] = MultiplyMatrix(MultiplyMatrix(*toWorld, GetShadowView(*map)), toUv);
    }
}

static void UpdateMovies(const Material& material) {
    for (const MaterialTexture* slot : {&material.texture, &material.layer, &material.normalMap, &material.specularMap,
                                        &material.toonRamp, &material.toonSpecularRamp, &material.sphereMap})
        LookupForReading(slot->handle);
    for (const int texture : material.customTextures) LookupForReading(texture);
}

void RenderMesh(const MeshDraw& mesh, const Material& material) {
    ShadowMap* shadowMap = FindRenderedMap();
    if (!CanDraw3D() || mesh.count <= 0 || (!shadowMap && graphics.settings.area.IsEmpty())) return;
    if (shadowMap && mesh.outline > 0) return;  // an outline encloses its model and would put all of it in shadow
    if (shadowMap && !shadowMap->texture)
        ClearShadowMap(graphics.settings.screen);  // the caller has overwritten the struct
    WaitWhileInactive();
    UpdateMovies(material);
    const Scene& scene = GetScene();
    const Camera camera = GetCamera();
    const Matrix4D screenToClipSpace = GetScreenToClipSpace(shadowMap ? shadowMap->size : graphics.targetSize);
    SceneView view = {.view = camera.view,
                      .toClipSpace = mesh.screenSpace ? screenToClipSpace
                                                      : MultiplyMatrix(GetCameraToScreen(camera), screenToClipSpace),
                      .lighting = scene.lighting,
                      .fog = scene.fog,
                      .shadowTarget = shadowMap,
                      .extraTargets = FindExtraTargets()};
    if (!shadowMap && !mesh.screenSpace && material.kind != Material::Unlit && scene.lighting)
        CollectLights(view), CollectShadows(view);
    graphics.backEnd->renderMesh(mesh, material, view);
}

static MeshBuffer* CopyToScratch(MeshBuffer& buffer, std::span<const std::byte> content) {
    if (buffer.bytes.size() < content.size()) buffer.bytes.resize(std::max(content.size(), buffer.bytes.size() * 2));
    buffer.Write(0, content);
    return &buffer;
}

template <class Element>
static std::span<const Element> ElementsOf(const MeshBuffer& buffer) {
    return {reinterpret_cast<const Element*>(buffer.bytes.data()), buffer.bytes.size() / sizeof(Element)};
}
static uint32_t FindHighest(std::span<const uint32_t> indices) {
    uint32_t highest = 0;
    for (const uint32_t index : indices) highest = std::max(highest, index);
    return highest;
}

void DrawVertices3D(const VertexList3D& list, const Material& material) {
    if (!CanDraw3D()) return;
    VertexBuffer* vertices = LookupHandle<VertexBuffer>(list.vertexBuffer);
    IndexBuffer* indices = LookupHandle<IndexBuffer>(list.indexBuffer);
    if ((list.vertexBuffer > 0 && !vertices) || (list.indexBuffer > 0 && !indices)) return;

    const size_t vertexCount = vertices ? ElementsOf<Vertex3D>(vertices->data).size() : list.vertices.size();
    const std::span<const uint32_t> indexValues = indices ? ElementsOf<uint32_t>(indices->data) : list.indices;
    const bool indexed = indices || !indexValues.empty();
    const size_t all = indexed ? indexValues.size() : vertexCount;
    if (list.first < 0 || size_t(list.first) > all) return;
    const size_t first = size_t(list.first), count = list.count < 0 ? all - first : size_t(list.count);
    if (count == 0 || count > all - first) return;
    if (indexed) {
        // Buffers persist between draws, so each is scanned only once.
        if (indices && !indices->highest) indices->highest = FindHighest(indexValues);
        const bool allValid = indices && *indices->highest < vertexCount;
        if (!allValid && FindHighest(indexValues.subspan(first, count)) >= vertexCount) return;
    }

    const Camera camera = list.screenSpace ? Camera() : GetCamera();
    const Matrix4D matrix = MultiplyMatrix(camera.world, camera.view);
    MeshDraw mesh = {
        .vertices = vertices ? &vertices->data : CopyToScratch(state3D.vertices, std::as_bytes(list.vertices)),
        .first = int(first),
        .count = int(count),
        .primitive = list.primitive,
        .matrices = {&matrix, 1},
        .screenSpace = list.screenSpace,
        .textureTransform = &list.textureTransform};
    if (indexed) mesh.indices = indices ? &indices->data : CopyToScratch(state3D.indices, std::as_bytes(list.indices));
    RenderMesh(mesh, material);
}

template <class Buffer, class Element>
static Result<int> MakeBuffer(int count) {
    if (count <= 0 || count > limits::MeshElements) return Report({"The buffer's element count is out of range"});
    const int handle = AllocateHandle(Buffer::Type);
    if (handle < 0) return GetHandleError(Buffer::Type);
    const std::vector<Element> elements(static_cast<size_t>(count));
    const auto bytes = std::as_bytes(std::span(elements));
    LookupHandle<Buffer>(handle)->data.bytes.assign(bytes.begin(), bytes.end());
    return handle;
}
template <class Element>
static Result<void> Write(MeshBuffer* buffer, int first, std::span<const Element> elements) {
    if (!buffer) return Report({"The buffer does not exist"});
    if (!buffer->Has(first, elements.size(), sizeof(Element)))
        return Report({"The range to write is outside the buffer"});
    buffer->Write(size_t(first) * sizeof(Element), std::as_bytes(elements));
    return {};
}

Result<int> MakeVertexBuffer(int count) { return MakeBuffer<VertexBuffer, Vertex3D>(count); }
Result<int> MakeIndexBuffer(int count) { return MakeBuffer<IndexBuffer, uint32_t>(count); }
Result<void> WriteVertices(int buffer, int first, std::span<const Vertex3D> vertices) {
    VertexBuffer* data = LookupHandle<VertexBuffer>(buffer);
    return Write(data ? &data->data : nullptr, first, vertices);
}
Result<void> WriteIndices(int buffer, int first, std::span<const uint32_t> indices) {
    IndexBuffer* data = LookupHandle<IndexBuffer>(buffer);
    if (data) data->highest.reset();
    return Write(data ? &data->data : nullptr, first, indices);
}

}  // namespace library
