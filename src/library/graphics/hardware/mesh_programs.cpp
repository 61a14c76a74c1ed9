#include "library/graphics/hardware/mesh_programs.h"

#include <iterator>
#include <map>
#include <string>

#include "library/core/text.h"
#include "library/graphics/hardware/operations.h"
#include "library/graphics/hardware/shader_sources.h"
#include "library/graphics/mesh.h"

namespace library::hardware {

static constexpr struct {
    MeshOption option;
    const char* name;
} MeshOptions[] = {
    {Directional, "DIRECTIONAL"},
    {Spots, "SPOTS"},
    {Points, "POINTS"},
    {Shadows, "SHADOWS"},
    {Bones, "BONES"},
    {Toon, "TOON"},
    {Instanced, "INSTANCED"},
    {Lit, "LIT"},
    {VertexLit, "VERTEX_LIT"},
    {Colored, "COLORED"},
    {ShadowTaps, "SHADOW_TAPS"},
    {Specular, "SPECULAR"},
    {Ambient, "AMBIENT"},
    {Outline, "OUTLINE"},
    {Textured, "TEXTURED"},
    {Opaque, "OPAQUE"},
    {Layered, "LAYERED"},
    {NormalMapped, "NORMAL_MAPPED"},
    {SpecularMapped, "SPECULAR_MAPPED"},
    {Sphere, "SPHERE"},
    {ToonRamp, "TOON_RAMP"},
    {ToonSpecularRamp, "TOON_SPECULAR_RAMP"},
    {Foggy, "FOGGY"},
    {Masked, "MASKED"},
    {AlphaTested, "ALPHA_TESTED"},
    {Translucent, "TRANSLUCENT"},
    {Discards, "DISCARDS"},
    {Tinted, "TINTED"},
    {Inverted, "INVERTED"},
    {Quadruple, "QUADRUPLE"},
    {OpacityScaled, "OPACITY_SCALED"},
    {Faded, "FADED"},
    {Premultiplied, "PREMULTIPLIED"},
    {AllVaryings, "ALL_VARYINGS"},
};
static_assert([] {
    for (size_t i = 0; i < std::size(MeshOptions); ++i)
        if (MeshOptions[i].option != i) return false;
    return std::size(MeshOptions) == MeshOptionCount;
}());

static std::map<MeshProgramKey, std::shared_ptr<gpu::Program>> programs;
void ReleaseMeshPrograms() { programs.clear(); }

// Stored in a Shader once it has been used for drawing. Destroying it removes the programs that use the shader, so that
// the shader's handle can safely be reused.
struct CustomPrograms {
    const int shader;
    ~CustomPrograms() {
        std::erase_if(programs, [this](const auto& known) {
            return known.first.vertexShader == shader || known.first.pixelShader == shader;
        });
    }
};

// Returns null if the GPU rejects the program. An empty source selects the built-in shader.
static std::shared_ptr<gpu::Program> Link(const MeshProgramKey& key, std::string_view customVertex,
                                          std::string_view customPixel) {
    if (key.options[Lit] && AreProgramsLimited()) return nullptr;
    std::string defines = "MATRICES=" + std::to_string(CountMatrices());
    for (const auto& [option, name] : MeshOptions)
        if (key.options[option] || option <= Instanced) defines += FormatText(" %s=%d", name, int(key.options[option]));
    const auto composeSource = [](std::string source, std::string_view file, std::string_view custom) {
        if (!custom.empty()) source += "#define CUSTOM\n";
        source.append(FindShaderSource("mesh")).append(FindShaderSource(file));
        return custom.empty() ? source : source.append("\n#line FIRST_LINE\n").append(custom);
    };
    return LinkProgram("mesh", defines, composeSource("#define VERTEX\n", "mesh_vertex", customVertex),
                       composeSource("", "mesh_pixel", customPixel));
}

gpu::Program* FindProgram(const MeshProgramKey& key) {
    const auto [found, isNew] = programs.try_emplace(key);
    if (!isNew) return found->second.get();
    const auto sourceOf = [](int handle) -> std::string_view {
        Shader* shader = LookupHandle<Shader>(handle);
        if (!shader) return {};
        if (!shader->programs) shader->programs = std::make_shared<CustomPrograms>(handle);
        return shader->source;
    };
    found->second = Link(key, sourceOf(key.vertexShader), sourceOf(key.pixelShader));
    return found->second.get();
}

// Links the shader with the options that declare everything it may refer to.
Result<void> CheckShader(const Shader& shader) {
    MeshProgramKey key;
    for (const MeshOption option : {Directional, Lit, Specular, Textured, AllVaryings}) key.Set(option, 1);
    const std::string_view source = shader.source;
    const bool isVertex = shader.kind == ShaderKind::Vertex;
    return Link(key, isVertex ? source : "", isVertex ? "" : source) ? Result<void>() : Error{GetDevice()->messages};
}

}  // namespace library::hardware
