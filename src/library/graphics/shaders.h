// Shaders of the program's own, for Surface::vertexShader and pixelShader, in the language of platform/gpu/device.h.
//
// The library's stand before them (hardware/shaders/space*.glsl), with all their inputs, constants and functions. A
// vertex shader's main calls `put(corner)`. A pixel shader's sets `result`; the library's own is
//     void main() { result = finish(shade(picture())); }
// with the surface's pictures, the light, and what ink, fog and tests ask for. Further screens get what it writes to
// `result1` to `result7`. What it reads of Surface::ownTextures it declares by their units, as
//     uniform sampler2D texture11; uniform samplerCube texture12;
#pragma once
#include <cstddef>
#include <span>
#include <string_view>

#include "library/core/result.h"

namespace library {

enum class ShaderKind : int { Vertex, Pixel };
Result<int> MakeShader(ShaderKind kind, std::string_view source);  // a fault tells the line

Result<int> MakeShaderConstants(int bytes);  // whole vec4s
Result<void> WriteShaderConstants(int buffer, int first, std::span<const std::byte> bytes);

// Slot 0 is the draw screen; 1 to 7 are for further outputs, each as large as it; 0 in place of a screen takes it away.
// With several samples for a pixel (TextureOptions) a screen is alone. Parts begin at the same place of their images.
// `face`: of a cube; `level`: of a texture with smaller ones.
Result<void> BindRenderTarget(int slot, int screen, int face = 0, int level = 0);

}  // namespace library
