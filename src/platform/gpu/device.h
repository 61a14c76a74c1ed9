// A small graphics device in the terms of Direct3D: textures, buffers, state as plain values, one immediate context.
//
// - Row 0 is the top of every texture, also of targets; pixel centres lie at .5; clip space is x, y from -1 to 1 with
//   y up, z from 0 to 1. Uploads, read-back, viewport and scissor need no flip; only Present turns the picture.
// - State is compared by the device: setting what is set already costs nothing in the driver.
// - Shaders are GLSL 3.30 without a #version line. They find their slots by name: samplers `texture0` to `texture15`,
//   std140 uniform blocks `Constants0` to `Constants7`; vertex inputs by `layout(location = N)`.
// - Every call belongs to the thread that opened the device. Objects may outlive the device; they are dead then. The
//   window outlives the device.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/geometry.h"

namespace platform {
class Window;
}

namespace platform::gpu {

using platform::Rect;

enum class Format : uint8_t {
    None,
    RGBA8,
    BGRA8,
    BGRX8,  // reads alpha 1
    B5G6R5,
    B5G5R5A1,
    B4G4R4A4,
    R8,
    RG8,
    R16,
    RG16,
    RGBA16,
    R16F,
    RG16F,
    RGBA16F,
    R32F,
    RG32F,
    RGBA32F,
    BC1,  // compressed in blocks of 4 x 4, up to BC7S
    BC2,
    BC3,
    BC7,
    BC7S,
    D16,
    D24S8,
    D32F,
};
int BytesPerPixel(Format format);  // 0 for compressed formats

// Bits of Device::FormatSupport and of TextureDesc::usage.
enum Usage : unsigned { Sampled = 1, Target = 2, DepthTarget = 4, Blendable = 8, Filtered = 16 };

struct TextureDesc {
    int width = 0, height = 0, depth = 1;
    int levels = 1;
    bool cube = false;
    Format format = Format::BGRA8;
    int samples = 1;
    unsigned usage = Sampled;
    bool operator==(const TextureDesc&) const = default;
};

struct Texture {
    const TextureDesc desc;
    explicit Texture(const TextureDesc& desc) : desc(desc) {}
    virtual ~Texture() = default;
};

// A face (0 to 5, or the slice of a volume) and mip level of a texture.
struct Surface {
    Texture* texture = nullptr;
    int face = 0, level = 0;
    bool operator==(const Surface&) const = default;
};

struct Buffer {         // vertices or constants
    const size_t size;  // bytes
    explicit Buffer(size_t size) : size(size) {}
    virtual ~Buffer() = default;
};

struct Program {
    virtual ~Program() = default;
};

enum class Factor : uint8_t {
    Zero,
    One,
    SourceColor,
    InverseSourceColor,
    SourceAlpha,
    InverseSourceAlpha,
    TargetColor,
    InverseTargetColor,
    TargetAlpha,
    InverseTargetAlpha,
    Constant,
    InverseConstant,
    SecondColor,  // the program's output with index = 1
};
enum class BlendOperation : uint8_t { Add, Subtract, ReverseSubtract, Minimum, Maximum };
struct BlendState {
    bool enabled = false;
    Factor source = Factor::One, target = Factor::Zero;
    BlendOperation operation = BlendOperation::Add;
    Factor sourceAlpha = Factor::One, targetAlpha = Factor::Zero;
    BlendOperation alphaOperation = BlendOperation::Add;
    uint8_t writeMask = 0xF;  // 1 red, 2 green, 4 blue, 8 alpha
    std::array<float, 4> constant = {};
    bool operator==(const BlendState&) const = default;
};

enum class Comparison : uint8_t { Never, Less, Equal, LessEqual, Greater, NotEqual, GreaterEqual, Always };
struct DepthState {
    bool test = false, write = false;  // without the test nothing is written
    Comparison comparison = Comparison::LessEqual;
    bool operator==(const DepthState&) const = default;
};

enum class Cull : uint8_t { None, Front, Back };  // front faces run clockwise on the screen
struct RasterState {
    Cull cull = Cull::None;
    bool wireframe = false;
    float depthBias = 0, slopeBias = 0;
    bool operator==(const RasterState&) const = default;
};

enum class Address : uint8_t { Wrap, Mirror, Clamp, Border };
enum class Filter : uint8_t { Point, Linear, Anisotropic };
struct Sampler {
    Filter filter = Filter::Point;
    bool mipLinear = false;
    Address u = Address::Clamp, v = Address::Clamp, w = Address::Clamp;
    std::array<float, 4> border = {};
    bool operator==(const Sampler&) const = default;
};

enum class AttributeType : uint8_t {
    Float1,
    Float2,
    Float3,
    Float4,
    Color,
    UByte4,
    UByte4N,
    Short2,
    Short2N,
    UShort2,
    UShort2N
};
struct Attribute {       // Color: four bytes in the order blue, green, red, alpha, read as 0 to 1
    AttributeType type;  // UByte4, Short2 and UShort2 are read as floats of the same value; N: scaled to 1
    int offset;          // bytes from the start of the vertex
    bool operator==(const Attribute&) const = default;
};
struct VertexLayout {  // attribute n feeds location n
    int stride = 0;
    std::vector<Attribute> attributes;
    bool operator==(const VertexLayout&) const = default;
};

enum class Primitive : uint8_t {
    Points,
    Lines,
    LineStrip,
    Triangles,
    TriangleStrip,
    TriangleFan,
    Quads,  // four corners clockwise
};

class Device {
public:
    virtual ~Device() = default;

    virtual std::string Name() const = 0;  // the adapter's
    virtual int MaxTextureSize() const = 0;
    virtual unsigned FormatSupport(Format format) const = 0;  // Usage bits
    virtual int MaxSamples(Format format) const = 0;

    // Null when the device refuses; `messages` then tells why.
    virtual std::shared_ptr<Texture> CreateTexture(const TextureDesc& desc) = 0;
    virtual std::shared_ptr<Buffer> CreateBuffer(size_t bytes, std::span<const std::byte> content = {}) = 0;
    virtual std::shared_ptr<Program> CreateProgram(std::string_view vertexSource, std::string_view fragmentSource) = 0;
    std::string messages;

    // Pixels are rows of the texture's own format, `pitch` bytes apart: a whole number of pixels. Compressed ones are
    // rows of blocks.
    virtual void Update(const Surface& target, const Rect& area, const void* pixels, int pitch) = 0;
    virtual bool Read(const Surface& source, const Rect& area, void* pixels, int pitch) = 0;
    virtual void Copy(
        const Surface& source, const Rect& from, const Surface& target, const Rect& to,
        Filter filter = Filter::Point) = 0;  // scales when the sizes differ; resolves samples. Not within one Surface
    virtual void Clear(const Surface& target, const std::array<float, 4>& rgba, const Rect* area = nullptr) = 0;
    virtual void ClearDepth(Texture& depth, float z) = 0;

    // The whole buffer for writing; what it held is lost. Unmap tells how much was written.
    virtual std::byte* Map(Buffer& buffer) = 0;
    virtual void Unmap(Buffer& buffer, size_t bytesUsed) = 0;
    virtual void UpdateBuffer(Buffer& buffer, size_t offset, std::span<const std::byte> bytes) = 0;

    virtual void SetTargets(std::span<const Surface> targets, Texture* depth = nullptr) = 0;  // up to 8 of one size
    virtual void SetViewport(const Rect& area) = 0;
    virtual void SetScissor(const Rect* area) = 0;  // null: no clipping
    virtual void SetBlend(const BlendState& state) = 0;
    virtual void SetDepth(const DepthState& state) = 0;
    virtual void SetRaster(const RasterState& state) = 0;
    virtual void SetProgram(Program* program) = 0;  // never null
    virtual void SetTexture(int unit, Texture* texture, const Sampler& sampler = {}) = 0;
    virtual void SetConstants(int slot, Buffer* buffer) = 0;
    virtual void SetVertexBuffer(Buffer* buffer, const VertexLayout& layout) = 0;

    virtual void Draw(Primitive primitive, int count, int first = 0) = 0;  // vertices

    // Shows the picture in `place` of the window (real pixels), black around it, and swaps.
    virtual void Present(Texture& picture, const Rect& place, Filter filter, bool waitForDisplay) = 0;
    virtual void Flush() = 0;  // ends a frame that isn't shown: else the driver goes on collecting
};

// Null where no GPU works.
std::unique_ptr<Device> OpenDevice(Window& window);

}  // namespace platform::gpu
