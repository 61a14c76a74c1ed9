// The graphics device and all state that it holds. Nobody else sets device state: a draw names its Paint, and the
// device is told only what differs from the draw before.
//
// Draws don't go to the device at once: frame.h collects them. Whoever uses the device directly calls Flush() there
// first.
#pragma once
#include <array>
#include <memory>
#include <string_view>

#include "core/geometry.h"
#include "platform/gpu/device.h"

namespace library::hardware {

namespace gpu = platform::gpu;

// Everything that a draw needs beside its vertices.
struct Paint {
    gpu::Program* program = nullptr;
    gpu::Texture* texture = nullptr;
    gpu::Texture* second = nullptr;  // rule image, colour plane of a movie, gamma table
    gpu::Texture* mask = nullptr;
    const gpu::BlendState* blend = nullptr;  // one of a table; null: the result is written as it is
    bool smooth = false;                     // sampling of both textures
    Point corner;                            // of the target, from where its pixels are counted
    std::array<float, 24> values = {};       // the program's own, six times four
    bool operator==(const Paint&) const = default;
};

int OpenDeviceState(std::unique_ptr<gpu::Device> device);  // -1: null, or the device refuses what every draw needs
void CloseDeviceState();
gpu::Device* GetDevice();  // null before and after

// The program of a shader file (`shaders/`, without its ending), linked on first use. `keys`: words that the file asks
// for with #ifdef. Null when the device refuses it.
gpu::Program* FindProgram(std::string_view file, std::string_view keys = {});

// Corners of quads, clockwise: place in pixels of the target, and in the texture from 0 to 1.
struct Vertex {
    float x, y, u, v;
    uint32_t color;  // 0xAARRGGBB
};
using Quad = std::array<Vertex, 4>;

constexpr int MaxBatchQuads = 16384;
void SetBatchCapacity(int quads);  // for tests; at most MaxBatchQuads
int GetBatchCapacity();
void SendQuads(const Quad* quads, int count);  // up to the capacity; they replace the ones before
void DrawQuads(gpu::Texture& target, const Paint& paint, int first, int count);

}  // namespace library::hardware
