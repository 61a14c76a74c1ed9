// Custom shaders for Material::vertexShader and Material::pixelShader, written in the shading language described in
// platform/gpu/device.h.
//
// The library's shader code (hardware/shaders/mesh*.glsl) is prepended to yours, so you can use all of its inputs,
// constants and functions.
// - A vertex shader's main must call `writeVertex(corner)` with the vertex position.
// - A pixel shader's main must set `result`. The default one samples the material's textures, computes the lighting,
//   and applies the mask, alpha test, ink and fog:
//       void main() { result = finish(shade(baseColor())); }
// - To draw on additional render targets, write to `result1` to `result7`.
// - To read Material::customTextures, declare them by texture unit:
//       uniform sampler2D texture11; uniform samplerCube texture12;
#pragma once
#include <cstddef>
#include <span>
#include <string_view>

#include "library/core/result.h"

namespace library {

enum class ShaderKind : int { Vertex, Pixel };
Result<int> MakeShader(ShaderKind kind, std::string_view source);  // compile errors include the line number

Result<int> MakeShaderConstants(int bytes);  // `bytes` must be a multiple of 16 (one vec4), at most 16384
Result<void> WriteShaderConstants(int buffer, int first, std::span<const std::byte> bytes);

// Binds a render target. Slot 0 is the draw screen. Slots 1 to 7 receive a pixel shader's additional outputs; pass 0 as
// `screen` to unbind one. `face` selects a cube map face and `level` a mipmap level.
// - All targets must have the same size and, if they are parts (MakePart), the same offset in their images.
// - A multisampled target (TextureOptions::samples) can't be combined with others.
// - ClearScreen and ClearArea clear all bound targets.
Result<void> BindRenderTarget(int slot, int screen, int face = 0, int level = 0);

}  // namespace library
