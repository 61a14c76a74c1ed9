// A device for tests that records calls and draws nothing. Textures and buffers are plain memory, so the results of
// uploads, clears and copies can be read back.
#pragma once
#include <vector>

#include "platform/gpu/device.h"

namespace platform::gpu {

struct RecordedCall {
    enum Kind { Upload, Read, Copy, Clear, Draw, Present } kind = Draw;
    const Texture* target = nullptr;   // Read and Present: the texture that is read
    const Texture* texture = nullptr;  // Draw: the texture in unit 0; Copy: the source
    Sampler sampler = {};              // Draw: the sampler in unit 0
    int count = 0, instances = 1;      // Draw: number of vertices or indices, and of instances
    BlendState blend = {};
    DepthState depth = {};
    bool vsync = false;  // Present: waits for vsync
};

class RecordingDevice final : public Device {
public:
    RecordingDevice();
    ~RecordingDevice() override;

    std::vector<RecordedCall> calls;
    int Count(RecordedCall::Kind kind) const;
    int CountPrograms() const;  // counts those that still exist

    std::string Name() const override { return "Recording"; }
    int MaxTextureSize() const override { return 16384; }
    bool hasFloatFormats = true;
    unsigned FormatSupport(Format format) override {
        const bool isUnsupported = !hasFloatFormats && format >= Format::R16F && format <= Format::RGBA32F;
        return isUnsupported ? 0 : Sampled | Target | DepthTarget | Blendable | Filtered;
    }
    int MaxSamples(Format) override { return 1; }
    int MaxTargets() const override { return 8; }
    int MaxConstants() const override { return 8192; }
    bool HasDualSourceBlending() const override { return true; }

    std::shared_ptr<Texture> CreateTexture(const TextureDesc& desc) override;
    std::shared_ptr<Buffer> CreateBuffer(size_t bytes, std::span<const std::byte> content) override;
    std::shared_ptr<Program> CreateProgram(std::string_view, std::string_view) override;

    void Upload(const Surface& target, const Rect& area, const void* pixels, int pitch) override;
    bool Read(const Surface& source, const Rect& area, void* pixels, int pitch) override;
    void Copy(const Surface& source, const Rect& from, const Surface& target, const Rect& to, Filter filter) override;
    void Clear(const Surface& target, const std::array<float, 4>& rgba, const Rect* area) override;
    void ClearDepth(Texture&, float, const Rect*) override {}
    void GenerateMipmaps(Texture&) override {}

    std::byte* Map(Buffer& buffer) override;
    void Unmap(Buffer&, size_t) override {}
    void UpdateBuffer(Buffer& buffer, size_t offset, std::span<const std::byte> bytes) override;

    void SetTargets(std::span<const Surface> targets, Texture*) override {
        state.target = targets.empty() ? nullptr : targets[0].texture;
    }
    void SetViewport(const Rect&) override {}
    void SetScissor(const Rect*) override {}
    void SetBlend(const BlendState& blend) override { state.blend = blend; }
    void SetDepth(const DepthState& depth) override { state.depth = depth; }
    void SetRaster(const RasterState&) override {}
    void SetProgram(Program*) override {}
    void SetTexture(int unit, Texture* texture, const Sampler& sampler) override {
        if (unit == 0) state.texture = texture, state.sampler = sampler;
    }
    void SetConstants(int, Buffer*) override {}
    void SetVertexBuffer(Buffer*, const VertexLayout&) override {}
    void SetIndexBuffer(Buffer*) override {}

    void Draw(Primitive, int count, int) override { Record(count, 1); }
    void DrawIndexed(Primitive, int count, int, int instances) override { Record(count, instances); }
    void Present(Texture& image, const Rect&, Filter, bool waitForDisplay) override {
        calls.push_back({.kind = RecordedCall::Present, .target = &image, .vsync = waitForDisplay});
    }
    void Flush() override {}

private:
    void Record(int count, int instances);
    RecordedCall state;  // state for the next draw
    std::vector<std::weak_ptr<Program>> programs;
};

// While enabled, OpenDevice returns recording devices.
void UseRecordingDevice(bool on = true);
RecordingDevice* GetRecordingDevice();  // returns the open one, or null

// While SimulateLossDetection is enabled, real devices claim to support loss detection. LoseDevice makes the open
// device lose all its objects, as if the GPU had been reset.
void SimulateLossDetection(bool on = true);
void LoseDevice();

}  // namespace platform::gpu
