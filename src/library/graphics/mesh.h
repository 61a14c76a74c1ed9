// One draw in space: the seam between space.cpp, the models above and the ways to draw below.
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
struct OwnPrograms;
}
struct Texture;

// Vertices or indices. The device gets what has changed with the next draw.
struct MeshBuffer {
    std::vector<std::byte> bytes;
    size_t changedFrom = 0, changedTo = 0;  // equal: nothing
    std::shared_ptr<platform::gpu::Buffer> device;
    int deviceNumber = 0;  // another device needs it anew

    void Write(size_t first, std::span<const std::byte> from) {  // inside
        std::ranges::copy(from, bytes.begin() + ptrdiff_t(first));
        changedFrom = changedFrom == changedTo ? first : std::min(changedFrom, first);
        changedTo = std::max(changedTo, first + from.size());
    }
    // False: it ends before that.
    bool Has(int first, size_t count, size_t size = 1) const {
        const size_t all = bytes.size() / size;
        return first >= 0 && size_t(first) <= all && count <= all - size_t(first);
    }
};

struct Shader {
    static constexpr HandleType Type = HandleType::Shader;
    ShaderKind kind = ShaderKind::Vertex;
    std::string source;
    std::shared_ptr<hardware::OwnPrograms> programs;  // that the device has linked with it: they end with it
};
struct ShaderConstants {
    static constexpr HandleType Type = HandleType::ShaderConstantBuffer;
    static constexpr int Most = 16384;  // bytes, on all devices
    int size = 0;                       // bytes that the program may write; shaders that name more of them read zeros
    MeshBuffer data = {.bytes = std::vector<std::byte>(Most)};
};

constexpr int MostMatrices = 340;  // at once
int CountMatrices();               // the same on this device: old ones have room for fewer

struct MeshDraw {
    MeshBuffer *vertices = nullptr, *indices = nullptr;  // no indices: the vertices in their order
    int first = 0, count = 0;
    PrimitiveType primitive = PrimitiveType::Triangles;
    int weights = 0;                     // 0, 4 or 8 for each vertex: four bytes of bones, four floats, behind it
    std::span<const Matrix4D> matrices;  // into the camera's space: one for each copy, or all bones of each copy
    int copies = 1;
    bool pixels = false;
    bool opaque = false;  // but for what its picture lets through
    bool colored = true;  // some vertices are not white
    bool lit = false;     // their colours hold the light (hardware/vertex_light.h)
    const Matrix4* texturePlace = nullptr;
    float outline = 0, opacity = 1;  // outline above 0: its pass
};
void RenderMesh(const MeshDraw& mesh, const Surface& surface);

struct DrawSurface {
    Texture* texture = nullptr;
    int face = 0, level = 0;
};

// What the ways to draw need of the scene.
struct SceneView {
    Matrix4D view, toTarget;        // into the camera's space, then onto the whole target: x, y from -1 to 1
    std::span<const Light> lights;  // those that count: directional ones, spots, points
    std::array<int, 3> counts = {};
    bool lighting = true;
    Fog fog;
    std::array<ShadowMap*, 3> shadows = {};  // null: none
    std::array<Matrix4D, 3> toShadow;        // from the camera's space to a place in the map from 0 to 1, and depth
    ShadowMap* into = nullptr;               // the map that is drawn on
    std::span<const DrawSurface> furtherTargets;  // of the program's pixel shader
};

struct ShadowTexture {
    std::shared_ptr<platform::gpu::Texture> depth;  // null until something is drawn on it
    int deviceNumber = 0;
    bool fresh = true;  // to be cleared before
};

const Scene& GetScene();  // that draws obey
// They obey a changed copy from then on: a DrawOn may remember the one before.
void ChangeScene(const std::function<void(Scene&)>& change);
bool CanDraw3D();              // false in software drawing
Matrix4D GetCameraToScreen();  // from the camera's space to pixels
Matrix4D GetCameraToTarget();  // and onto the whole target: x, y from -1 to 1
// Surely not seen in the draw area. The matrix takes the box to pixels.
bool IsBoxHidden(const VectorD& lowest, const VectorD& highest, const Matrix4D& toScreen);

}  // namespace library
