// A single 3D draw: the interface between draw_3d.cpp, the model module above it and the renderers below it.
#pragma once
#include <algorithm>
#include <cstddef>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "library/graphics/draw_3d.h"
#include "library/graphics/shaders.h"

namespace platform::gpu {
struct Buffer;
struct Texture;
}  // namespace platform::gpu

namespace library {

namespace hardware {
struct CustomPrograms;
}
struct Texture;

// Vertex or index data. Changes are uploaded to the GPU on the next draw.
struct MeshBuffer {
    std::vector<std::byte> bytes;
    size_t changedFrom = 0, changedTo = 0;  // byte range to upload; empty if they are equal
    std::shared_ptr<platform::gpu::Buffer> gpuBuffer;
    int deviceNumber = 0;  // identifies the device; a new device needs a new upload

    void Write(size_t first, std::span<const std::byte> from) {  // the range must be inside the buffer
        std::ranges::copy(from, bytes.begin() + ptrdiff_t(first));
        changedFrom = changedFrom == changedTo ? first : std::min(changedFrom, first);
        changedTo = std::max(changedTo, first + from.size());
    }
    // Returns whether the buffer contains `count` elements of `size` bytes, starting at element `first`.
    bool Has(int first, size_t count, size_t size = 1) const {
        const size_t all = bytes.size() / size;
        return first >= 0 && size_t(first) <= all && count <= all - size_t(first);
    }
};

struct Shader {
    static constexpr HandleType Type = HandleType::Shader;
    ShaderKind kind = ShaderKind::Vertex;
    std::string source;
    std::shared_ptr<hardware::CustomPrograms> programs;  // shader programs linked with this shader, released with it
};
struct ShaderConstants {
    static constexpr HandleType Type = HandleType::ShaderConstantBuffer;
    static constexpr int MaxSize = 16384;  // in bytes, on all devices
    int size = 0;                          // writable size in bytes; shaders read zeros beyond it
    MeshBuffer data = {.bytes = std::vector<std::byte>(MaxSize)};
};

constexpr int MaxMatrices = 340;  // per draw call
int CountMatrices();              // returns the current GPU's limit, which is lower on old ones

struct MeshDraw {
    MeshBuffer *vertices = nullptr, *indices = nullptr;  // null `indices` means an unindexed draw
    int first = 0, count = 0;
    PrimitiveType primitive = PrimitiveType::Triangles;
    // Bone weights per vertex: 0, 4 or 8. Each group of four follows its vertex as four index bytes and four floats.
    int weights = 0;
    std::span<const Matrix4D> matrices;  // to camera space: one per instance, or one per bone of each instance
    int instances = 1;
    bool screenSpace = false;
    bool opaque = false;  // the mesh is opaque wherever its texture is
    bool colored = true;  // some vertices are not white
    bool prelit = false;  // the vertex colours already include lighting (hardware/vertex_light.h)
    const Matrix4* textureTransform = nullptr;
    float outline = 0, opacity = 1;  // an `outline` above 0 makes this the outline pass
};
void RenderMesh(const MeshDraw& mesh, const Material& material);

struct DrawSurface {
    Texture* texture = nullptr;
    int face = 0, level = 0;
};

// The scene data that the renderers need.
struct SceneView {
    Matrix4D view, toClipSpace;     // world to camera space, and camera to clip space (x, y from -1 to 1)
    std::span<const Light> lights;  // the active lights: directional, then spot, then point
    std::array<int, 3> lightCounts = {};
    bool lighting = true;
    Fog fog;
    std::array<ShadowMap*, 3> shadows = {};     // null for an empty slot
    std::array<Matrix4D, 3> toShadow;           // camera space to map coordinates (0 to 1) and depth
    ShadowMap* shadowTarget = nullptr;          // the shadow map being rendered
    std::span<const DrawSurface> extraTargets;  // for a custom pixel shader; empty slots have no texture
};

struct ShadowTexture {
    std::shared_ptr<platform::gpu::Texture> depth;  // null until the map is first rendered
    int deviceNumber = 0;
    bool needsClear = true;
};

const Scene& GetScene();  // returns the current scene
// Replaces the current scene with a modified copy, because a DrawOn may still refer to the original.
void ChangeScene(const std::function<void(Scene&)>& change);
bool CanDraw3D();                 // returns false in the software renderer
Matrix4D GetCameraToScreen();     // returns the transform from camera space to pixels
Matrix4D GetCameraToClipSpace();  // returns the transform from camera space to clip space (x, y from -1 to 1)
// Returns true only if the box is certain to be invisible in the draw area. `toScreen` transforms it to pixels.
bool IsBoxHidden(const VectorD& lowest, const VectorD& highest, const Matrix4D& toScreen);

}  // namespace library
