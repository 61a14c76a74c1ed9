// The graphics device and what all draws need of it: quads here, meshes in space.cpp. Each sets all state that it
// needs, and the device tells its driver only what differs from the draw before.
//
// Draws don't go to the device at once: frame.h collects them, and lends the device to whoever wants to use it himself.
#pragma once
#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>
#include <type_traits>

#include "library/core/geometry.h"
#include "platform/gpu/device.h"

namespace library::hardware {

namespace gpu = platform::gpu;

// A program's own constants: a struct of floats that mirrors constants1 as its shader file names it.
class ShaderValues {
public:
    ShaderValues() = default;
    template <class Values>
    ShaderValues(const Values& values) {
        static_assert(std::is_trivially_copyable_v<Values> && sizeof values <= sizeof floats &&
                      sizeof values % 16 == 0);
        std::memcpy(floats.data(), &values, sizeof values);
    }
    bool operator==(const ShaderValues&) const = default;
    std::span<const std::byte> Bytes() const { return std::as_bytes(std::span(floats)); }

private:
    std::array<float, 24> floats = {};
};

// Everything that a draw needs beside its quads.
struct Paint {
    gpu::Program* program = nullptr;
    gpu::Program* lastStep = nullptr;  // draws the same quads once more, and what it gives is taken from the target
    gpu::Texture* texture = nullptr;
    gpu::Texture* second = nullptr;  // wipe image, colour plane of a movie, gamma table
    gpu::Texture* mask = nullptr;
    const gpu::BlendState* blend = nullptr;  // one of a table; null: the result is written as it is
    bool smooth = false;                     // sampling of both textures
    bool squeezed = false;                   // takes several samples, so that the longer side stays sharp
    bool exact = false;                      // opacities count in 1/255; else as in software, in 1/256
    Point corner;                            // of the target, from where its pixels are counted
    gpu::Texture* depth = nullptr;           // null: drawn over everything
    float z = 0;                             // else the quads' place in it
    ShaderValues values;
    bool operator==(const Paint&) const = default;
};

inline Size GetSurfaceSize(const gpu::Surface& surface) {
    const gpu::TextureDesc& desc = surface.texture->desc;
    return {std::max(desc.width >> surface.level, 1), std::max(desc.height >> surface.level, 1)};
}

bool OpenDeviceState(std::unique_ptr<gpu::Device> device);  // false: null, or it refuses what every draw needs
void CloseDeviceState();
gpu::Device* GetDevice();  // null before and after

// The program of a shader file (`shaders/`, without its ending), linked on first use. `keys`: words that the file asks
// for with #ifdef. Null when the device refuses it.
gpu::Program* FindProgram(std::string_view file, std::string_view keys = {});
// A new one of these sources, which may ask for the keys; here one may also be `NAME=3`. Null when the device refuses
// it; the log then calls it by `file` and the keys.
std::shared_ptr<gpu::Program> LinkProgram(std::string_view file, std::string_view keys, std::string_view vertex,
                                          std::string_view pixel);
void LimitPrograms(bool limited);  // for tests, before the first draw: no room for filters and light
bool AreProgramsLimited();

struct Corner {
    float x, y;  // in pixels of the target
    float u, v;  // in the texture, from 0 to 1
};
// A quad on its way to the device, in half the room of its four corners. An upright one gives its first and its third,
// clockwise. Any other takes two places: two corners in each.
struct Quad {
    std::array<Corner, 2> corners;
    uint32_t color;                           // strength, red, green, blue from the lowest byte up, as an ink has them
    enum : uint32_t { Free = 1, Added = 2 };  // Added: to the target, by a program that also mixes
    uint32_t kind = 0;
};
// Triangles wait as the device takes them. Their colours run from corner to corner.
struct Vertex {
    Corner corner;
    uint32_t color;
};
using Triangle = std::array<Vertex, 3>;

constexpr int MaxBatchQuads = 16384;
void SetBatchCapacity(int quads);  // for tests; at most MaxBatchQuads
int GetBatchCapacity();
// So many quads, up to the capacity; they replace the ones before. Returns the next one.
const Quad* SendQuads(const Quad* quads, int count);
void DrawQuads(const gpu::Surface& target, const Paint& paint, int first, int count);
void DrawTriangles(const gpu::Surface& target, const Paint& paint, std::span<const Triangle> triangles);  // any number

}  // namespace library::hardware
