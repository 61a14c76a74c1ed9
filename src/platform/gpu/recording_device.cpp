#include "platform/gpu/recording_device.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace platform::gpu {
namespace {

RecordingDevice* openDevice = nullptr;

// Stores only the first face and mipmap level.
struct MemoryTexture : Texture {
    explicit MemoryTexture(const TextureDesc& desc) : Texture(desc), bytes(size_t(Pitch()) * size_t(desc.height)) {}
    int Pitch() const { return desc.width * BytesPerPixel(desc.format); }
    std::byte* At(int x, int y) { return &bytes[size_t(y) * size_t(Pitch()) + size_t(x * BytesPerPixel(desc.format))]; }
    std::vector<std::byte> bytes;
};
struct MemoryBuffer : Buffer {
    explicit MemoryBuffer(size_t size) : Buffer(size), bytes(size) {}
    std::vector<std::byte> bytes;
};

MemoryTexture& ToMemoryTexture(const Surface& surface) { return static_cast<MemoryTexture&>(*surface.texture); }

}  // namespace

RecordingDevice::RecordingDevice() { openDevice = this; }
RecordingDevice::~RecordingDevice() { openDevice = nullptr; }
RecordingDevice* GetRecordingDevice() { return openDevice; }

int RecordingDevice::Count(RecordedCall::Kind kind) const {
    return int(std::ranges::count(calls, kind, &RecordedCall::kind));
}
int RecordingDevice::CountPrograms() const {
    return int(std::ranges::count(programs, false, &std::weak_ptr<Program>::expired));
}

void RecordingDevice::Record(int count, int instances) {
    state.count = count, state.instances = instances;
    calls.push_back(state);
}

std::shared_ptr<Texture> RecordingDevice::CreateTexture(const TextureDesc& desc) {
    return std::make_shared<MemoryTexture>(desc);
}
std::shared_ptr<Buffer> RecordingDevice::CreateBuffer(size_t bytes, std::span<const std::byte> content) {
    auto buffer = std::make_shared<MemoryBuffer>(bytes);
    std::ranges::copy(content, buffer->bytes.begin());
    return buffer;
}
std::shared_ptr<Program> RecordingDevice::CreateProgram(std::string_view, std::string_view) {
    auto program = std::make_shared<Program>();
    programs.push_back(program);
    return program;
}

void RecordingDevice::Upload(const Surface& target, const Rect& area, const void* pixels, int pitch) {
    calls.push_back({RecordedCall::Upload, target.texture});
    MemoryTexture& to = ToMemoryTexture(target);
    for (int y = area.top; y < area.bottom; ++y)
        std::memcpy(to.At(area.left, y), static_cast<const std::byte*>(pixels) + ptrdiff_t(y - area.top) * pitch,
                    size_t(area.Width() * BytesPerPixel(to.desc.format)));
}

bool RecordingDevice::Read(const Surface& source, const Rect& area, void* pixels, int pitch) {
    calls.push_back({RecordedCall::Read, source.texture});
    MemoryTexture& from = ToMemoryTexture(source);
    for (int y = area.top; y < area.bottom; ++y)
        std::memcpy(static_cast<std::byte*>(pixels) + ptrdiff_t(y - area.top) * pitch, from.At(area.left, y),
                    size_t(area.Width() * BytesPerPixel(from.desc.format)));
    return true;
}

void RecordingDevice::Copy(const Surface& source, const Rect& from, const Surface& target, const Rect& to, Filter) {
    calls.push_back({RecordedCall::Copy, target.texture, source.texture});
    const size_t bytes = size_t(BytesPerPixel(target.texture->desc.format));
    for (int y = 0; y < to.Height(); ++y)
        for (int x = 0; x < to.Width(); ++x)
            std::memcpy(ToMemoryTexture(target).At(to.left + x, to.top + y),
                        ToMemoryTexture(source).At(from.left + x * from.Width() / to.Width(),
                                                   from.top + y * from.Height() / to.Height()),
                        bytes);
}

void RecordingDevice::Clear(const Surface& target, const std::array<float, 4>& rgba, const Rect* area) {
    calls.push_back({RecordedCall::Clear, target.texture});
    MemoryTexture& to = ToMemoryTexture(target);
    const Rect all = {0, 0, to.desc.width, to.desc.height}, box = area ? *area : all;
    if (BytesPerPixel(to.desc.format) != 4) return;
    const std::array<std::byte, 4> pixel = {
        std::byte(std::lround(rgba[2] * 255)), std::byte(std::lround(rgba[1] * 255)),
        std::byte(std::lround(rgba[0] * 255)), std::byte(std::lround(rgba[3] * 255))};
    for (int y = box.top; y < box.bottom; ++y)
        for (int x = box.left; x < box.right; ++x) std::ranges::copy(pixel, to.At(x, y));
}

std::byte* RecordingDevice::Map(Buffer& buffer) { return static_cast<MemoryBuffer&>(buffer).bytes.data(); }
void RecordingDevice::UpdateBuffer(Buffer& buffer, size_t offset, std::span<const std::byte> bytes) {
    std::ranges::copy(bytes, Map(buffer) + offset);
}

}  // namespace platform::gpu
