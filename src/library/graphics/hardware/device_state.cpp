#include "graphics/hardware/device_state.h"

#include <algorithm>
#include <bit>
#include <map>
#include <string>

#include "core/log.h"
#include "graphics/hardware/shader_sources.h"

namespace library::hardware {

struct TargetValues {             // common.glsl
    PointF pixel;                 // in clip space
    PointF corner;                // from where its pixels are counted
    std::array<PointF, 3> texel;  // one pixel of each texture, whose sides are 1
    float unit = 1;               // 1/256 in 1/255
    float z = 0;
    // A pixel whose middle meets the edge of two texels takes the second, wherever the picture lies in its texture.
    // Rounding alone would decide otherwise. Smoothed pictures have no edges.
    PointF nudge, unused;
    bool operator==(const TargetValues&) const = default;
};

static struct {
    std::unique_ptr<gpu::Device> device;
    std::map<std::string, std::shared_ptr<gpu::Program>, std::less<>> programs;
    std::shared_ptr<gpu::Buffer> vertices, targetValues, paintValues;
    int capacity = MaxBatchQuads;
    TargetValues sentTarget;
    ShaderValues sentPaint;
} state;

struct Vertex {
    Corner corner;
    uint32_t color;
};
static const gpu::VertexLayout QuadLayout = {sizeof(Vertex),
                                             {{gpu::AttributeType::Float2, offsetof(Corner, x)},
                                              {gpu::AttributeType::Float2, offsetof(Corner, u)},
                                              {gpu::AttributeType::UByte4N, offsetof(Vertex, color)}}};

gpu::Device* GetDevice() { return state.device.get(); }

bool OpenDeviceState(std::unique_ptr<gpu::Device> device) {
    if (!device) return false;
    state.device = std::move(device);
    state.targetValues = state.device->CreateBuffer(sizeof(TargetValues));
    state.paintValues = state.device->CreateBuffer(sizeof(ShaderValues), ShaderValues().Bytes());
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
}
int GetBatchCapacity() { return state.capacity; }

static bool programsLimited = false;
void LimitPrograms(bool limited) { programsLimited = limited; }

static std::string Define(std::string_view keys) {
    std::string lines;
    for (size_t from = 0; from < keys.size();) {
        const size_t to = std::min(keys.find(' ', from), keys.size());
        std::string word(keys.substr(from, to - from));
        if (const size_t is = word.find('='); is != word.npos) word[is] = ' ';
        lines.append("#define ").append(word).append("\n");
        from = to + 1;
    }
    return lines;
}
static gpu::Program* Link(std::string name, std::string_view vertex, std::string_view pixel) {
    auto program = state.device->CreateProgram(vertex, pixel);
    const std::string_view keys = std::string_view(name).substr(0, name.find('\n'));  // not what a program wrote itself
    if (!program) LogFormat("シェーダーの作成に失敗しました %s\n%s", keys, state.device->messages);
    return (state.programs[std::move(name)] = std::move(program)).get();
}

gpu::Program* FindProgram(std::string_view file, std::string_view keys) {
    if (programsLimited && file != "draw") return nullptr;
    std::string name(file);
    if (!keys.empty()) (name += ' ') += keys;
    if (const auto found = state.programs.find(name); found != state.programs.end()) return found->second.get();

    return Link(std::move(name), Define(keys).append(FindShaderSource("quad")),
                Define(keys).append(FindShaderSource("common")).append(FindShaderSource(file)));
}

gpu::Program* FindSpaceProgram(std::string_view keys, const OwnSources& own) {
    if (programsLimited && keys.find(" LIT=") != keys.npos) return nullptr;
    std::string name("space ");
    name.append(keys).append("\n").append(own.vertex).append("\n").append(own.pixel);
    if (const auto found = state.programs.find(name); found != state.programs.end()) return found->second.get();
    const std::string defined = Define(keys);
    const auto half = [&defined](const char* kind, std::string_view file, std::string_view own) {
        std::string source = kind;
        if (!own.empty()) source += "#define OWN\n";
        source.append(defined).append(FindShaderSource("space")).append(FindShaderSource(file));
        return own.empty() ? source : source.append("\n#line FIRST_LINE\n").append(own);
    };
    return Link(std::move(name), half("#define VERTEX\n", "space_vertex", own.vertex),
                half("", "space_pixel", own.pixel));
}

const Quad* SendQuads(const Quad* quads, int count) {
    auto* to = reinterpret_cast<Vertex*>(state.device->Map(*state.vertices));
    for (const Vertex* end = to + count * 4; to != end; to += 4, ++quads) {
        const auto [corners, color, kind] = *quads;
        const auto& [a, c] = corners;
        if (kind & Quad::Free) {
            const auto& [third, last] = (++quads)->corners;
            to[0] = {a, color}, to[1] = {c, color}, to[2] = {third, color}, to[3] = {last, color};
            if (kind & Quad::Colored) {
                const auto colors = std::bit_cast<std::array<uint32_t, 8>>((++quads)->corners);
                for (size_t i = 0; i < 4; ++i) to[i].color = colors[i];
            }
        } else {
            to[0] = {a, color};
            to[1] = {{c.x, a.y, c.u, a.v}, color};
            to[2] = {c, color};
            to[3] = {{a.x, c.y, a.u, c.v}, color};
        }
        if (kind & Quad::Added)  // quad.glsl knows it by the sign
            for (int i = 0; i < 4; ++i) to[i].corner.u = -std::max(to[i].corner.u, 1e-20f);
    }
    state.device->Unmap(*state.vertices, count * sizeof(Vertex[4]));
    return quads;
}

void DrawQuads(const gpu::Surface& target, const Paint& paint, int first, int count) {
    if (!paint.program) return;  // the log has told why
    gpu::Device& device = *state.device;
    const gpu::TextureDesc& desc = target.texture->desc;
    const auto [width, height] = GetSurfaceSize(target);
    const auto [left, top] = paint.corner;
    const auto texel = [](const gpu::Texture* texture) {
        return texture ? PointF{1. / texture->desc.width, 1. / texture->desc.height} : PointF{};
    };
    const PointF pictureTexel = texel(paint.texture);
    constexpr float slight = 1 / 512.f;
    // Opacities count in 1/256, but where they become the target's own alpha.
    const TargetValues values = {
        .pixel = {2. / width, -2. / height},
        .corner = paint.corner,
        .texel = {pictureTexel, texel(paint.second), texel(paint.mask)},
        .unit = desc.format == gpu::Format::BGRX8 && !paint.exact ? 255 / 256.f : 1,
        .z = paint.z,
        .nudge = paint.smooth ? PointF{} : PointF{pictureTexel.x * slight, pictureTexel.y * slight}};
    if (values != state.sentTarget)
        device.UpdateBuffer(*state.targetValues, 0, std::as_bytes(std::span(&(state.sentTarget = values), 1)));
    if (paint.values != state.sentPaint)
        device.UpdateBuffer(*state.paintValues, 0, (state.sentPaint = paint.values).Bytes());
    device.SetTargets({&target, 1}, paint.depth);
    device.SetViewport({left, top, left + width, top + height});
    device.SetScissor(nullptr);
    device.SetDepth({.test = paint.depth != nullptr, .write = paint.depth != nullptr});
    device.SetRaster({});
    device.SetBlend(paint.blend ? *paint.blend : gpu::BlendState{});
    device.SetProgram(paint.program);
    const gpu::Sampler sampler{.filter = paint.smooth ? gpu::Filter::Linear : gpu::Filter::Point};
    gpu::Sampler between = sampler;  // levels, too
    between.mipLinear = paint.smooth && paint.texture && paint.texture->desc.levels > 1;
    device.SetTexture(0, paint.texture, between);
    device.SetTexture(1, paint.second, sampler);
    device.SetTexture(2, paint.mask);
    device.SetConstants(0, state.targetValues.get());
    device.SetConstants(1, state.paintValues.get());
    device.SetVertexBuffer(state.vertices.get(), QuadLayout);
    device.Draw(gpu::Primitive::Quads, count * 4, first * 4);
    if (!paint.lastStep) return;
    using enum gpu::Factor;
    device.SetBlend({true, One, One, gpu::BlendOperation::ReverseSubtract, Zero, One, gpu::BlendOperation::Add});
    device.SetProgram(paint.lastStep);
    device.Draw(gpu::Primitive::Quads, count * 4, first * 4);
}

}  // namespace library::hardware
