// The shader sources, embedded in the executable. CMake generates the definition from the files in `shaders/`.
#pragma once
#include <string_view>

namespace library::hardware {

// Returns the source of a shader file, named without its extension, or an empty string if there is no such file.
std::string_view FindShaderSource(std::string_view name);

}  // namespace library::hardware
