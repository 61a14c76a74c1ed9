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
    Word word;
    const char* name;
} Words[] = {
    {Directional, "DIRECTIONAL"},
    {Spots, "SPOTS"},
    {Points, "POINTS"},
    {Shadows, "SHADOWS"},
    {Bones, "BONES"},
    {Toon, "TOON"},
    {Copied, "COPIED"},
    {Lit, "LIT"},
    {VertexLit, "VERTEX_LIT"},
    {Colored, "COLORED"},
    {ShadowTaps, "SHADOW_TAPS"},
    {Specular, "SPECULAR"},
    {Glowing, "GLOWING"},
    {Outline, "OUTLINE"},
    {Textured, "TEXTURED"},
    {Opaque, "OPAQUE"},
    {Layered, "LAYERED"},
    {Bumped, "BUMPED"},
    {Shiny, "SHINY"},
    {Sphere, "SPHERE"},
    {ToonMap, "TOON_MAP"},
    {ToonShineMap, "TOON_SHINE_MAP"},
    {Foggy, "FOGGY"},
    {Masked, "MASKED"},
    {Tested, "TESTED"},
    {Translucent, "TRANSLUCENT"},
    {Discards, "DISCARDS"},
    {Tinted, "TINTED"},
    {Inverted, "INVERTED"},
    {Quadruple, "QUADRUPLE"},
    {Strong, "STRONG"},
    {Faded, "FADED"},
    {Premultiplied, "PREMULTIPLIED"},
    {Whole, "WHOLE"},
};
static_assert([] {
    for (size_t i = 0; i < std::size(Words); ++i)
        if (Words[i].word != i) return false;
    return std::size(Words) == WordCount;
}());

static std::map<Task, std::shared_ptr<gpu::Program>> programs;
void ForgetMeshPrograms() { programs.clear(); }

// Stored in a Shader once it has been used for drawing. Destroying it removes the programs that use the shader, so that
// the shader's handle can safely be reused.
struct OwnPrograms {
    const int shader;
    ~OwnPrograms() {
        std::erase_if(programs, [this](const auto& known) {
            return known.first.vertexShader == shader || known.first.pixelShader == shader;
        });
    }
};

// Returns null if the GPU rejects the program. An empty source selects the built-in shader.
static std::shared_ptr<gpu::Program> Link(const Task& task, std::string_view ownVertex, std::string_view ownPixel) {
    if (task.words[Lit] && AreProgramsLimited()) return nullptr;
    std::string keys = "MATRICES=" + std::to_string(CountMatrices());
    for (const auto& [word, name] : Words)
        if (task.words[word] || word <= Copied) keys += FormatText(" %s=%d", name, int(task.words[word]));
    const auto half = [](std::string source, std::string_view file, std::string_view own) {
        if (!own.empty()) source += "#define OWN\n";
        source.append(FindShaderSource("mesh")).append(FindShaderSource(file));
        return own.empty() ? source : source.append("\n#line FIRST_LINE\n").append(own);
    };
    return LinkProgram("mesh", keys, half("#define VERTEX\n", "mesh_vertex", ownVertex),
                       half("", "mesh_pixel", ownPixel));
}

gpu::Program* FindProgram(const Task& task) {
    const auto [found, isNew] = programs.try_emplace(task);
    if (!isNew) return found->second.get();
    const auto sourceOf = [](int handle) -> std::string_view {
        Shader* shader = LookupHandle<Shader>(handle);
        if (!shader) return {};
        if (!shader->programs) shader->programs = std::make_shared<OwnPrograms>(handle);
        return shader->source;
    };
    found->second = Link(task, sourceOf(task.vertexShader), sourceOf(task.pixelShader));
    return found->second.get();
}

// Links the shader with the options that declare everything it may refer to.
Result<void> CheckShader(const Shader& shader) {
    Task task;
    for (const Word word : {Directional, Lit, Specular, Textured, Whole}) task.Do(word, 1);
    const std::string_view source = shader.source;
    const bool isVertex = shader.kind == ShaderKind::Vertex;
    return Link(task, isVertex ? source : "", isVertex ? "" : source) ? Result<void>() : Fault{GetDevice()->messages};
}

}  // namespace library::hardware
