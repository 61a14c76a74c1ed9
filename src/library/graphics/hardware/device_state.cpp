#include "library/graphics/hardware/device_state.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>

#include "library/core/log.h"
#include "library/graphics/hardware/shader_sources.h"

namespace library::hardware {

struct TargetValues {             // matches constants0 in common.glsl
    PointF pixel;                 // size of a pixel in clip space
    PointF origin;                // origin of the target's pixel coordinates
    std::array<PointF, 3> texel;  // size of a texel of each texture, in texture coordinates
    float opacityScale = 1;       // 255/256 if opacities are in units of 1/256
    float z = 0;
    // A small offset for texture coordinates, so that a pixel centre exactly between two texels always samples the
    // second. Without it, the choice would depend on the image's position in its texture. 0 for smooth draws.
    PointF nudge, unused;
    bool operator==(const TargetValues&) const = default;
};

static struct {
    std::unique_ptr<gpu::Device> device;
    std::map<std::string, std::shared_ptr<gpu::Program>, std::less<>> programs;
    std::shared_ptr<gpu::Buffer> vertices, triangles, targetValues, paintValues;
    int capacity = MaxBatchQuads;
    std::optional<TargetValues> sentTarget;  // current contents of `targetValues` and `paintValues`
    std::optional<ShaderValues> sentPaint;
} state;

static const gpu::VertexLayout CornerLayout = {sizeof(Vertex),
                                               {{gpu::AttributeType::Float2, offsetof(Corner, x)},
                                                {gpu::AttributeType::Float2, offsetof(Corner, u)},
                                                {gpu::AttributeType::UByte4N, offsetof(Vertex, color)}}};

gpu::Device* GetDevice() { return state.device.get(); }

bool OpenDeviceState(std::unique_ptr<gpu::Device> device) {
    if (!device) return false;
    state.device = std::move(device);
    state.targetValues = state.device->CreateBuffer(sizeof(TargetValues));
    state.paintValues = state.device->CreateBuffer(sizeof(ShaderValues));
    SetBatchCapacity(state.capacity);
    if (state.targetValues && state.paintValues && state.vertices && FindProgram("draw")) return true;
    CloseDeviceState();
    return false;
}

void CloseDeviceState() {
    const int capacity = state.capacity;
    state = {};
    state.capacity = capacity;
}

void SetBatchCapacity(int quads) {
    state.capacity = std::clamp(quads, 1, MaxBatchQuads);
    if (state.device) state.vertices = state.device->CreateBuffer(state.capacity * sizeof(Vertex[4]));
    state.triangles = nullptr;  // created on first use
}
int GetBatchCapacity() { return state.capacity; }

static bool programsLimited = false;
void LimitPrograms(bool limited) { programsLimited = limited; }
bool AreProgramsLimited() { return programsLimited; }

static std::string FormatDefines(std::string_view defines) {
    std::string lines;
    for (size_t from = 0; from < defines.size();) {
        const size_t to = std::min(defines.find(' ', from), defines.size());
        std::string word(defines.substr(from, to - from));
        if (const size_t equals = word.find('='); equals != word.npos) word[equals] = ' ';
        lines.append("#define ").append(word).append("\n");
        from = to + 1;
    }
    return lines;
}

std::shared_ptr<gpu::Program> LinkProgram(std::string_view file, std::string_view defines, std::string_view vertex,
                                          std::string_view pixel) {
    const std::string defined = FormatDefines(defines);
    auto program = state.device->CreateProgram(std::string(defined).append(vertex), std::string(defined).append(pixel));
    if (!program) LogFormat("Cannot compile or link the shader %s %s\n%s", file, defines, state.device->messages);
    return program;
}

gpu::Program* FindProgram(std::string_view file, std::string_view defines) {
    if (programsLimited && file != "draw") return nullptr;
    std::string name(file);
    if (!defines.empty()) (name += ' ') += defines;
    const auto [found, isNew] = state.programs.try_emplace(std::move(name));
    if (isNew)
        found->second = LinkProgram(file, defines, FindShaderSource("quad"),
                                    std::string(FindShaderSource("common")).append(FindShaderSource(file)));
    return found->second.get();
}

const Quad* UploadQuads(const Quad* quads, int count) {
    auto* to = reinterpret_cast<Vertex*>(state.device->Map(*state.vertices));
    for (const Vertex* end = to + count * 4; to != end; to += 4, ++quads) {
        const auto [corners, color, kind] = *quads;
        const auto& [a, c] = corners;
        if (kind & Quad::Arbitrary) {
            const auto& [third, last] = (++quads)->corners;
            to[0] = {a, color}, to[1] = {c, color}, to[2] = {third, color}, to[3] = {last, color};
        } else {
            to[0] = {a, color};
            to[1] = {{c.x, a.y, c.u, a.v}, color};
            to[2] = {c, color};
            to[3] = {{a.x, c.y, a.u, c.v}, color};
        }
        if (kind & Quad::Additive)  // signalled to quad.glsl by a negative u
            for (int i = 0; i < 4; ++i) to[i].corner.u = -std::max(to[i].corner.u, 1e-20f);
    }
    state.device->Unmap(*state.vertices, count * sizeof(Vertex[4]));
    return quads;
}

// Draws `count` vertices from the buffer, starting at `first`.
static void DrawVertexBuffer(const gpu::Surface& target, const Paint& paint, gpu::Buffer& vertices,
                             gpu::Primitive primitive, int first, int count) {
    if (!paint.program) return;  // the error has already been logged
    gpu::Device& device = *state.device;
    const auto [width, height] = GetSurfaceSize(target);
    const auto [left, top] = paint.origin;
    const auto texel = [](const gpu::Texture* texture) {
        return texture ? PointF{1. / texture->desc.width, 1. / texture->desc.height} : PointF{};
    };
    const PointF imageTexel = texel(paint.texture);
    constexpr float slight = 1 / 512.f;
    // Opacities are in units of 1/256, unless the draw sets `exactOpacity` or the target stores alpha.
    const TargetValues values = {
        .pixel = {2. / width, -2. / height},
        .origin = paint.origin,
        .texel = {imageTexel, texel(paint.second), texel(paint.mask)},
        .opacityScale = HasNoAlpha(*target.texture) && !paint.exactOpacity ? 255 / 256.f : 1,
        .z = paint.z,
        .nudge = paint.smooth ? PointF{} : PointF{imageTexel.x * slight, imageTexel.y * slight}};
    if (values != state.sentTarget)
        device.UpdateBuffer(*state.targetValues, 0, std::as_bytes(std::span(&state.sentTarget.emplace(values), 1)));
    if (paint.values != state.sentPaint)
        device.UpdateBuffer(*state.paintValues, 0, state.sentPaint.emplace(paint.values).Bytes());
    device.SetTargets({&target, 1}, paint.depth);
    device.SetViewport({left, top, left + width, top + height});
    device.SetScissor(nullptr);
    device.SetDepth({.test = paint.depth != nullptr, .write = paint.depth != nullptr});
    device.SetRaster({});
    const gpu::Sampler sampler{.filter = paint.smooth ? gpu::Filter::Linear : gpu::Filter::Point};
    gpu::Sampler mipSampler = sampler;  // also interpolates between mipmap levels
    mipSampler.useMipmaps = paint.smooth && paint.texture && paint.texture->desc.levels > 1;
    if (mipSampler.useMipmaps && paint.anisotropic) mipSampler.filter = gpu::Filter::Anisotropic;
    device.SetTexture(0, paint.texture, mipSampler);
    device.SetTexture(1, paint.second, sampler);
    device.SetTexture(2, paint.mask);
    device.SetConstants(0, state.targetValues.get());
    device.SetConstants(1, state.paintValues.get());
    device.SetVertexBuffer(&vertices, CornerLayout);
    const auto draw = [&](gpu::Program* program, const gpu::BlendState& blend, int count) {
        device.SetProgram(program);
        device.SetBlend(blend);
        device.Draw(primitive, count, first);
    };
    const gpu::BlendState blend = paint.blend ? *paint.blend : gpu::BlendState{};
    if (!paint.subtractPass) return draw(paint.program, blend, count);
    // Shapes may overlap, so each one needs both passes before the next is drawn.
    using enum gpu::Factor;
    using enum gpu::BlendOperation;
    constexpr gpu::BlendState subtractBlend = {true, One, One, ReverseSubtract, Zero, One, Add};
    const int size = primitive == gpu::Primitive::Quads ? 4 : 3;
    for (const int end = first + count; first < end; first += size) {
        draw(paint.program, blend, size);
        draw(paint.subtractPass, subtractBlend, size);
    }
}
void DrawQuads(const gpu::Surface& target, const Paint& paint, int first, int count) {
    DrawVertexBuffer(target, paint, *state.vertices, gpu::Primitive::Quads, first * 4, count * 4);
}
void DrawTriangles(const gpu::Surface& target, const Paint& paint, std::span<const Triangle> triangles) {
    if (!triangles.empty() && !state.triangles)
        state.triangles = state.device->CreateBuffer(state.capacity * sizeof(Triangle));
    while (!triangles.empty() && state.triangles) {
        const auto next = triangles.first(std::min(triangles.size(), size_t(state.capacity)));
        std::memcpy(state.device->Map(*state.triangles), next.data(), next.size_bytes());
        state.device->Unmap(*state.triangles, next.size_bytes());
        DrawVertexBuffer(target, paint, *state.triangles, gpu::Primitive::Triangles, 0, int(next.size() * 3));
        triangles = triangles.subspan(next.size());
    }
}

}  // namespace library::hardware
