# Generates OUTPUT, a C++ source file that contains the text of each shader in FILES.
set(table)
foreach(file IN LISTS FILES)
  cmake_path(GET file STEM name)
  file(READ ${file} text)
  string(APPEND table "    {\"${name}\", R\"glsl(${text})glsl\"},\n")
endforeach()
file(WRITE ${OUTPUT} "#include \"library/graphics/hardware/shader_sources.h\"

namespace library::hardware {

static constexpr std::string_view Sources[][2] = {
${table}};

std::string_view FindShaderSource(std::string_view name) {
    for (const auto& source : Sources)
        if (source[0] == name) return source[1];
    return {};
}

}  // namespace library::hardware
")
