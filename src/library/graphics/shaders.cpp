#include "library/graphics/shaders.h"

#include <algorithm>
#include <array>
#include <utility>

#include "library/core/loads.h"
#include "library/core/log.h"
#include "library/core/text.h"
#include "library/graphics/mesh.h"
#include "library/graphics/state.h"

namespace library {

void StartShaders() {
    StartHandles<Shader>(8192, "Shader");
    StartHandles<ShaderConstants>(32768, "ShaderConstantBuffer");
}
void EndShaders() {
    EndHandles(HandleType::Shader);
    EndHandles(HandleType::ShaderConstantBuffer);
}

Result<int> MakeShader(ShaderKind kind, std::string_view source) {
    if (!CanDraw3D()) return Report({"Shaders require an OpenGL renderer"});
    if (kind != ShaderKind::Vertex && kind != ShaderKind::Pixel) return Report({"Invalid shader kind"});
    const int handle = AllocateHandle(HandleType::Shader);
    if (handle < 0) return GetHandleError(HandleType::Shader);
    // All the work involves the device, so a background load compiles the shader between frames.
    const auto keep = [handle](Shader shader) {
        auto checked = graphics.backEnd->checkShader(shader);
        if (checked) *LookupHandle<Shader>(handle) = std::move(shader);
        return checked;
    };
    const auto loaded = Load(
        {{handle}, "Shader"},
        [=, text = std::string(source)] {
            return Shader{kind, text};
        },
        keep);
    if (!loaded) return loaded.GetError();
    return handle;
}

Result<int> MakeShaderConstants(int bytes) {
    if (bytes <= 0 || bytes % 16 || bytes > ShaderConstants::MaxSize)
        return Report({FormatText("A shader constant buffer's size must be a multiple of 16, from 16 to %d bytes",
                                  ShaderConstants::MaxSize)});
    const int handle = AllocateHandle(HandleType::ShaderConstantBuffer);
    if (handle < 0) return GetHandleError(HandleType::ShaderConstantBuffer);
    LookupHandle<ShaderConstants>(handle)->size = bytes;
    return handle;
}
Result<void> WriteShaderConstants(int buffer, int first, std::span<const std::byte> bytes) {
    ShaderConstants* constants = LookupHandle<ShaderConstants>(buffer);
    if (!constants) return Report({"The shader constant buffer does not exist"});
    if (first < 0 || first > constants->size || bytes.size() > size_t(constants->size - first))
        return Report({"The range to write is outside the shader constant buffer"});
    constants->data.Write(size_t(first), bytes);
    return {};
}

static Rect GetDrawnArea(const Texture* texture, int level) {
    return !texture ? AreaAt({}, graphics.targetSize)
           : level  ? AreaAt({}, texture->image->SizeOfLevel(level))
                    : texture->AreaInImage();
}

// Returns whether a shader can write to this texture and the current render target at the same time.
static bool MatchesRenderTarget(const Texture* texture, int level) {
    const Texture* target = graphics.target;
    if (!texture || texture->image->samples > 1 || (target && target->image->samples > 1)) return false;
    return texture->image->renderTarget && texture != target &&
           GetDrawnArea(texture, level) == GetDrawnArea(target, graphics.settings.level);
}

Result<void> BindRenderTarget(int slot, int screen, int face, int level) {
    if (!CanDraw3D()) return Report({"Binding render targets requires an OpenGL renderer"});
    if (slot < 0 || slot >= std::min(graphics.backEnd->countTargets(), int(GetScene().extraTargets.size()) + 1))
        return Report({FormatText("Render target slot %d is out of range", slot)});
    const Texture* texture = screen > 0 ? LookupHandle<Texture>(screen) : nullptr;
    const int faces = texture && texture->image->cube ? 6 : 1, levels = texture ? texture->image->levels : 1;
    if (face < 0 || face >= faces || level < 0 || level >= levels)
        return Report({"The render target has no such face or mipmap level"});
    if (slot == 0) {
        const bool isScreen =
            screen == BackScreen || screen == FrontScreen || (texture && texture->image->renderTarget);
        if (!isScreen) return Report({"Only the screen and render target textures can be drawn on"});
        SetDrawSurface(screen, face, level);
        return {};
    }
    if (screen && !MatchesRenderTarget(texture, level))
        return Report({"Additional render targets must have the size and offset of the first, and no multisampling"});
    ChangeScene([&](Scene& scene) { scene.extraTargets[size_t(slot) - 1] = {screen, face, level}; });
    return {};
}

std::span<const DrawSurface> FindExtraTargets() {
    static std::array<DrawSurface, 7> surfaces;
    size_t count = 0;  // up to the last slot in use
    for (size_t i = 0; i < surfaces.size(); ++i) {
        const auto& [screen, face, level] = GetScene().extraTargets[i];
        Texture* texture = screen > 0 ? LookupForWriting(screen) : nullptr;
        surfaces[i] = {};
        if (MatchesRenderTarget(texture, level)) surfaces[i] = {texture, face, level}, count = i + 1;
    }
    return std::span(surfaces).first(count);
}

}  // namespace library
