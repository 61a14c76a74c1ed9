// The shaders, compiled into the program: CMake makes the source from the files in `shaders/`.
#pragma once
#include <string_view>

namespace library::hardware {

std::string_view FindShaderSource(std::string_view name);  // without its ending; empty when there is none

}  // namespace library::hardware
