#include "platform/gpu/glsl_prologue.h"

namespace platform::gpu {

std::string Prologue(bool old, bool isMesaSoftware, bool vertex, std::string_view source) {
    std::string text = old ? "#version 120\n#define FIRST_LINE 0\n#define FLAT\n#define LINEAR\n"
                           : "#version 330 core\n#define FIRST_LINE 1\n#define LINEAR noperspective\n"
                             "#define texture2D texture\n#define texture3D texture\n#define textureCube texture\n";
    if (!old) text += isMesaSoftware ? "#define FLAT noperspective\n" : "#define FLAT flat\n";
    if (vertex)
        text += old ? "uniform int instanceIndex;\n"
                    : "#define instanceIndex gl_InstanceID\n#define attribute in\n#define varying out\n";
    else if (!old)
        text += "#define varying in\n";
    for (int i = 0; i < MaxTargetCount && !vertex; ++i) {
        const std::string number = std::to_string(i), name = i ? "result" + number : "result";
        if (old)
            text += "#define " + name + " gl_FragData[" + number + "]\n";
        else if (source.find(name) != source.npos)
            text += "layout(location = " + number + ") out vec4 " + name + ";\n";
    }
    for (int slot = 0; slot < ConstantSlots; ++slot) {  // OpenGL 2 uses plain arrays instead of uniform blocks
        const std::string number = std::to_string(slot), list = "vec4 constants" + number + "[size]";
        text += "#define CONSTANTS" + number + "(size) " +
                (old ? "uniform " + list : "layout(std140) uniform Constants" + number + " { " + list + "; }") + "\n";
    }
    return text;
}

}  // namespace platform::gpu
