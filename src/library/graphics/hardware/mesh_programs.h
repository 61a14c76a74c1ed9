// Shader programs for 3D drawing. A `Task` describes what a draw needs: a value for each option (`Word`) of
// `shaders/mesh*.glsl`, and any custom shaders. Each distinct task has its own program, which is linked on first use.
#pragma once
#include <array>
#include <compare>
#include <cstdint>

#include "library/graphics/hardware/device_state.h"

namespace library::hardware {

enum Word : uint8_t {
    Directional,
    Spots,
    Points,
    Shadows,
    Bones,
    Toon,
    Copied,  // the options up to here are always defined, even when 0
    Lit,
    VertexLit,
    Colored,
    ShadowTaps,
    Specular,
    Glowing,
    Outline,
    Textured,
    Opaque,
    Layered,
    Bumped,
    Shiny,
    Sphere,
    ToonMap,
    ToonShineMap,
    Foggy,
    Masked,
    Tested,
    Translucent,
    Discards,
    Tinted,
    Inverted,
    Quadruple,
    Strong,
    Faded,
    Premultiplied,
    Whole,
    WordCount
};

struct Task {
    std::array<uint8_t, WordCount> words = {};
    int vertexShader = 0, pixelShader = 0;  // valid handles; 0 means the built-in shader
    void Do(Word word, auto value) { words[word] = uint8_t(value); }
    auto operator<=>(const Task&) const = default;
};
gpu::Program* FindProgram(const Task& task);  // returns null if the GPU rejects the program
void ForgetMeshPrograms();                    // call before closing the device

}  // namespace library::hardware
