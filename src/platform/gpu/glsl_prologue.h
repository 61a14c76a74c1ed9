// Implements the additions to GLSL that device.h describes, as definitions to insert before a shader's source.
#pragma once
#include <string>
#include <string_view>

namespace platform::gpu {

constexpr int MaxTargetCount = 8, ConstantSlots = 8;

// `old` selects OpenGL 2.1 instead of 3.3, and `isMesaSoftware` Mesa's software driver. The shader is a vertex or pixel
// shader.
std::string Prologue(bool old, bool isMesaSoftware, bool vertex, std::string_view source);

}  // namespace platform::gpu
