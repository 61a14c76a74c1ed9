#include "graphics/hardware/device_state.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <string>

#include "core/log.h"
#include "graphics/hardware/shader_sources.h"

namespace library::hardware {

static struct {
    std::unique_ptr<gpu::Device> device;
    std::map<std::string, std::shared_ptr<gpu::Program>, std::less<>> programs;
    std::shared_ptr<gpu::Buffer> vertices, constants;
    int capacity = MaxBatchQuads;
    std::array<float, 28> sentConstants = {};
} state;

static const gpu::VertexLayout QuadLayout = {sizeof(Vertex),
                                             {{gpu::AttributeType::Float2, offsetof(Vertex, x)},
                                              {gpu::AttributeType::Float2, offsetof(Vertex, u)},
                                              {gpu::AttributeType::Color, offsetof(Vertex, color)}}};

gpu::Device* GetDevice() { return state.device.get(); }

int OpenDeviceState(std::unique_ptr<gpu::Device> device) {
    if (!device) return -1;
    state.device = std::move(device);
    state.constants = state.device->CreateBuffer(sizeof state.sentConstants);
    SetBatchCapacity(state.capacity);
    if (state.constants && state.vertices && FindProgram("draw")) return 0;
    CloseDeviceState();
    return -1;
}

void CloseDeviceState() {
    state.programs.clear();
    state.vertices = state.constants = nullptr;
    state.sentConstants = {};
    state.device = nullptr;
}

void SetBatchCapacity(int quads) {
    state.capacity = std::clamp(quads, 1, MaxBatchQuads);
    if (state.device) state.vertices = state.device->CreateBuffer(state.capacity * sizeof(Quad));
}
int GetBatchCapacity() { return state.capacity; }

gpu::Program* FindProgram(std::string_view file, std::string_view keys) {
    std::string name(file);
    if (!keys.empty()) (name += ' ') += keys;
    if (const auto found = state.programs.find(name); found != state.programs.end()) return found->second.get();

    std::string source;
    for (size_t from = 0; from < keys.size();) {
        const size_t to = std::min(keys.find(' ', from), keys.size());
        source.append("#define ").append(keys.substr(from, to - from)).append("\n");
        from = to + 1;
    }
    source.append(FindShaderSource("common")).append(FindShaderSource(file));
    auto program = state.device->CreateProgram(FindShaderSource("quad"), source);
    if (!program) LogFormat("シェーダーの作成に失敗しました %s\n%s", name, state.device->messages);
    return (state.programs[name] = std::move(program)).get();
}

void SendQuads(const Quad* quads, int count) {
    const size_t bytes = count * sizeof(Quad);
    std::memcpy(state.device->Map(*state.vertices), quads, bytes);
    state.device->Unmap(*state.vertices, bytes);
}

void DrawQuads(gpu::Texture& target, const Paint& paint, int first, int count) {
    if (!paint.program) return;  // the log has told why
    gpu::Device& device = *state.device;
    const int width = target.desc.width, height = target.desc.height;
    std::array<float, 28> constants = {2.f / width, -2.f / height, -1, 1};
    std::ranges::copy(paint.values, constants.begin() + 4);
    if (constants != state.sentConstants) {
        device.UpdateBuffer(*state.constants, 0, std::as_bytes(std::span(constants)));
        state.sentConstants = constants;
    }
    const gpu::Surface surface{&target};
    device.SetTargets({&surface, 1});
    const auto [left, top] = paint.corner;
    device.SetViewport({left, top, left + width, top + height});
    device.SetBlend(paint.blend ? *paint.blend : gpu::BlendState{});
    device.SetProgram(paint.program);
    const gpu::Sampler sampler{.filter = paint.smooth ? gpu::Filter::Linear : gpu::Filter::Point};
    device.SetTexture(0, paint.texture, sampler);
    device.SetTexture(1, paint.second, sampler);
    device.SetTexture(2, paint.mask);
    device.SetConstants(0, state.constants.get());
    device.SetVertexBuffer(state.vertices.get(), QuadLayout);
    device.Draw(gpu::Primitive::Quads, count * 4, first * 4);
}

}  // namespace library::hardware
