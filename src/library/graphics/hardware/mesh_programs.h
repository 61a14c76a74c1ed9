// The programs that draw in space. What a draw needs is a task: a number for each word that the shader files
// `shaders/space*.glsl` ask for, and maybe shaders of the program's own. Each task has its program, linked on first
// use.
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
    Copied,  // the shaders want to know these in any case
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
    int vertexShader = 0, pixelShader = 0;  // live handles; 0: the library's
    void Do(Word word, auto value) { words[word] = uint8_t(value); }
    auto operator<=>(const Task&) const = default;
};
gpu::Program* FindProgram(const Task& task);  // null when the device refuses it
void ForgetMeshPrograms();                    // before the device ends

}  // namespace library::hardware
