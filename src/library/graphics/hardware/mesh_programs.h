// Shader programs for 3D drawing. A `MeshProgramKey` describes what a draw needs: a value for each option
// (`MeshOption`) of `shaders/mesh*.glsl`, and any custom shaders. Each distinct key has its own program, which is
// linked on first use.
#pragma once
#include <array>
#include <compare>
#include <cstdint>

#include "library/graphics/hardware/device_state.h"

namespace library::hardware {

enum MeshOption : uint8_t {
    Directional,
    Spots,
    Points,
    Shadows,
    Bones,
    Toon,
    Instanced,  // the options up to here are always defined, even when 0
    Lit,
    VertexLit,
    Colored,
    ShadowTaps,
    Specular,
    Ambient,
    Outline,
    Textured,
    Opaque,
    Layered,
    NormalMapped,
    SpecularMapped,
    Sphere,
    ToonRamp,
    ToonSpecularRamp,
    Foggy,
    Masked,
    AlphaTested,
    Translucent,
    Discards,
    Tinted,
    Inverted,
    Quadruple,
    OpacityScaled,
    Faded,
    Premultiplied,
    AllVaryings,
    MeshOptionCount
};

struct MeshProgramKey {
    std::array<uint8_t, MeshOptionCount> options = {};
    int vertexShader = 0, pixelShader = 0;  // valid handles; 0 means the built-in shader
    void Set(MeshOption option, auto value) { options[option] = uint8_t(value); }
    auto operator<=>(const MeshProgramKey&) const = default;
};
gpu::Program* FindProgram(const MeshProgramKey& key);  // returns null if the GPU rejects the program
void ReleaseMeshPrograms();                            // call before closing the device

}  // namespace library::hardware
