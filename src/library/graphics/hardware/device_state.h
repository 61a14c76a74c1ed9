// The GPU device and the resources shared by all draws. Quads are drawn here and meshes in draw_3d.cpp. Each draw sets
// all the state it needs, and the device passes only the changes on to the driver.
//
// Draws are not submitted immediately: command_queue.h queues them, and provides BeginDirect for code that uses the
// device directly.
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

// The constants of one shader program: a struct of floats that matches constants1 in its shader file.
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

// All the state that a draw needs apart from its quads.
struct Paint {
    gpu::Program* program = nullptr;
    gpu::Program* subtractPass = nullptr;  // optional second pass whose output is subtracted from the target
    gpu::Texture* texture = nullptr;
    gpu::Texture* second = nullptr;          // the second texture, or another input of a filter, e.g. a lookup table
    gpu::Texture* mask = nullptr;            // the full-screen mask, or a filter's third input
    const gpu::BlendState* blend = nullptr;  // points into a table; null disables blending
    bool smooth = false;                     // linear filtering for `texture` and `second`
    bool anisotropic = false;                // keeps the less minified axis sharp
    bool exactOpacity = false;               // opacity unit is 1/255, not the software renderer's 1/256
    Point origin;                            // origin of the target's pixel coordinates
    gpu::Texture* depth = nullptr;           // null disables the depth test
    float z = 0;                             // depth of the quads, if there is a depth buffer
    ShaderValues values;
    bool operator==(const Paint&) const = default;
};

inline Size GetSurfaceSize(const gpu::Surface& surface) {
    const gpu::TextureDesc& desc = surface.texture->desc;
    return {std::max(desc.width >> surface.level, 1), std::max(desc.height >> surface.level, 1)};
}

inline bool HasNoAlpha(const gpu::Texture& texture) {
    return texture.desc.format == gpu::Format::BGRX8 || texture.desc.format == gpu::Format::B5G6R5;
}

// Returns false if `device` is null or can't create the resources that every draw needs.
bool OpenDeviceState(std::unique_ptr<gpu::Device> device);
void CloseDeviceState();
gpu::Device* GetDevice();  // returns null while no device is open

// Returns the shader program for a file in `shaders/` (named without its extension), linking it on first use. `defines`
// is a space-separated list of macros to define. Returns null if the GPU rejects the program.
gpu::Program* FindProgram(std::string_view file, std::string_view defines = {});
// Links a new shader program from these sources. A macro may also have a value, as in `NAME=3`. If the GPU rejects the
// program, logs the error under `file` and `defines` and returns null.
std::shared_ptr<gpu::Program> LinkProgram(std::string_view file, std::string_view defines, std::string_view vertex,
                                          std::string_view pixel);
// For tests: simulates a GPU that is too limited for the filter and lighting shaders. Call it before the first draw.
void LimitPrograms(bool limited);
bool AreProgramsLimited();

struct Corner {
    float x, y;  // in target pixels
    float u, v;  // texture coordinates, 0 to 1
};
// A queued quad, in half the space of its four vertices. An axis-aligned quad stores only its first and third corners
// (counting clockwise). Any other quad is marked `Arbitrary` and takes two entries, with two corners in each.
struct Quad {
    std::array<Corner, 2> corners;
    uint32_t color;  // opacity, red, green, blue from the lowest byte up, as in an Ink
    // Additive quads are drawn by a shader that also does alpha blending.
    enum : uint32_t { Arbitrary = 1, Additive = 2 };
    uint32_t kind = 0;
};
// Triangles are queued in the GPU's vertex format. Their colours are interpolated between the vertices.
struct Vertex {
    Corner corner;
    uint32_t color;
};
using Triangle = std::array<Vertex, 3>;

constexpr int MaxBatchQuads = 16384;
void SetBatchCapacity(int quads);  // for tests; at most MaxBatchQuads
int GetBatchCapacity();
// Uploads `count` quads, at most the batch capacity, replacing the previous ones. Returns a pointer to the next quad.
const Quad* UploadQuads(const Quad* quads, int count);
void DrawQuads(const gpu::Surface& target, const Paint& paint, int first, int count);
// Draws any number of triangles, regardless of the batch capacity.
void DrawTriangles(const gpu::Surface& target, const Paint& paint, std::span<const Triangle> triangles);

}  // namespace library::hardware
