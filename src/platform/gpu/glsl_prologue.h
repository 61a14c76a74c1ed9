// Implements the additions to GLSL that device.h describes, as definitions to insert before a shader's source.
#pragma once
#include <string>
#include <string_view>

namespace platform::gpu {

constexpr int MaxTargetCount = 8, ConstantSlots = 8;

// `old` selects OpenGL 2.1 instead of 3.3, `isMesaSoftware` Mesa's software driver, and `vertex` a vertex shader
// instead of a pixel shader. `source` is the shader's own code; OpenGL 3.3 declares only the outputs that it mentions.
std::string Prologue(bool old, bool isMesaSoftware, bool vertex, std::string_view source);

}  // namespace platform::gpu
