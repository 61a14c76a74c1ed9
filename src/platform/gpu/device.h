// A small graphics device abstraction: textures, buffers, state as plain values and one immediate context.
//
// - Row 0 is the top of every texture, including render targets, and pixel centres are at .5. In clip space, x and y
//   range from -1 to 1 with y up, and z from 0 to 1. Uploads, readbacks, the viewport and the scissor rectangle need no
//   flip; only Present flips the image.
// - The device filters out redundant state changes, so they never reach the driver.
// - Make all calls on the thread that opened the device. Objects may outlive the device but are then unusable. The
//   window must outlive the device.
//
// Shaders are written in GLSL 1.20, which both old and new GPUs support, without a #version line and with these
// additions:
// - `texture0` to `texture15` are the samplers, by texture unit. Declare them as `uniform sampler2D texture0;`. Unit 6
//   is reserved for the device.
// - `input0` to `input15` are the vertex inputs, by attribute index. Declare them as `attribute vec3 input0;`.
// - `CONSTANTS3(9);` declares nine vec4s, constants3[0] to [8], from the buffer that SetConstants bound to slot 3.
//   Slots range from 0 to 7, and both shaders of a program must declare a slot identically. Use #define to name
//   individual constants.
// - FLAT before `varying` uses the first vertex's value without interpolation. LINEAR interpolates in screen space,
//   without perspective correction. OpenGL 2 devices ignore both, and Mesa's software driver treats FLAT like LINEAR.
//   Therefore give all vertices of a primitive the same flat value, and expect that a 1 may arrive as .99999.
// - `result` is the pixel shader's output, and `result1` to `result7` are the outputs for additional render targets.
// - `instanceIndex`, an int in vertex shaders, is the instance number within a DrawIndexed call.
// - `#line FIRST_LINE` makes the next line count as line 1 in compiler messages.
//
// GLSL 1.20 has no bitwise operations or true integer arithmetic (but floats are exact up to 2^24), and no texelFetch
// or textureSize (pass the size as a constant). Loop counts must be constant. GPU division can come out slightly low,
// so add a half before rounding a quotient down.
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
    BGRX8,  // alpha reads as 1
    B5G6R5,
    B5G5R5A1,
    B4G4R4A4,
    R8,   // reads as grey
    RG8,  // reads as grey and alpha; not every device can render to this or to R8
    R16,
    RG16,
    RGBA16,
    R16F,
    RG16F,
    RGBA16F,
    R32F,
    RG32F,
    RGBA32F,
    BC1,  // BC1 to BC7S are compressed in blocks of 4 x 4 pixels
    BC2,
    BC3,
    BC7,
    BC7S,
    D16,
    D24S8,
    D32F,
};
int BytesPerPixel(Format format);  // returns 0 for compressed formats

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

// One mipmap level of a texture's face (0 to 5) or of a volume texture's slice.
struct Surface {
    Texture* texture = nullptr;
    int face = 0, level = 0;
    bool operator==(const Surface&) const = default;
};

struct Buffer {         // vertices, 32-bit indices or constants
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
    SecondSourceColor,  // dual-source blending: the shader output with index = 1 in GLSL 3.30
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
    bool test = false, write = false;  // `write` has no effect without `test`
    Comparison comparison = Comparison::LessEqual;
    bool operator==(const DepthState&) const = default;
};

enum class Cull : uint8_t { None, Front, Back };  // front faces are clockwise on the screen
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
    int maxAnisotropy = 16;   // 1 to 16
    bool useMipmaps = false;  // blends between two mipmap levels; if false, only the full-size image is sampled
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
    AttributeType type;  // UByte4, Short2 and UShort2 are converted to floats unscaled; N types are normalised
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
    Quads,  // four vertices each, clockwise; non-indexed, and limited to the first 65,536 vertices
};

class Device {
public:
    virtual ~Device() = default;

    virtual std::string Name() const = 0;  // returns the name of the GPU
    virtual int MaxTextureSize() const = 0;
    virtual unsigned FormatSupport(Format format) = 0;  // returns Usage bits
    virtual int MaxSamples(Format format) = 0;
    virtual int MaxTargets() const = 0;              // simultaneous render targets
    virtual int MaxConstants() const = 0;            // vec4s per vertex shader over all slots; at most 1024 per slot
    virtual bool HasDualSourceBlending() const = 0;  // true if Factor::SecondSourceColor is supported
    bool IsSoftwareDriver() const;                   // true for a software OpenGL driver (no GPU, or no driver for it)
    // The GPU context can be lost after a driver error, a long suspend or a change of GPU. All of the device's objects
    // are then lost, and calls have no effect until you open a new device.
    virtual bool CanDetectLoss() const { return false; }  // true if IsLost can ever return true
    virtual bool IsLost() { return false; }

    // The Create functions return null on failure and store the reason in `messages`.
    virtual std::shared_ptr<Texture> CreateTexture(const TextureDesc& desc) = 0;
    // A buffer created with content is stored where it draws fastest and should rarely be changed.
    virtual std::shared_ptr<Buffer> CreateBuffer(size_t bytes, std::span<const std::byte> content = {}) = 0;
    virtual std::shared_ptr<Program> CreateProgram(std::string_view vertexSource, std::string_view fragmentSource) = 0;
    std::string messages;

    // `pixels` holds rows in the texture's format, `pitch` bytes apart. The pitch must be a whole number of pixels. For
    // compressed formats, the rows are rows of blocks.
    virtual void Upload(const Surface& target, const Rect& area, const void* pixels, int pitch) = 0;
    virtual bool Read(const Surface& source, const Rect& area, void* pixels, int pitch) = 0;
    // Scales if the sizes differ and resolves multisampling. The source and target must be different surfaces.
    virtual void Copy(const Surface& source, const Rect& from, const Surface& target, const Rect& to,
                      Filter filter = Filter::Point) = 0;
    virtual void Clear(const Surface& target, const std::array<float, 4>& rgba, const Rect* area = nullptr) = 0;
    virtual void ClearDepth(Texture& depth, float z, const Rect* area = nullptr) = 0;
    virtual void GenerateMipmaps(Texture& texture) = 0;  // from the first level

    // Maps the whole buffer for writing and discards its contents. Pass the number of bytes written to Unmap.
    virtual std::byte* Map(Buffer& buffer) = 0;
    virtual void Unmap(Buffer& buffer, size_t bytesUsed) = 0;
    virtual void UpdateBuffer(Buffer& buffer, size_t offset, std::span<const std::byte> bytes) = 0;

    // All targets must have the same size. One without a texture leaves its slot empty, but the first must have one.
    virtual void SetTargets(std::span<const Surface> targets, Texture* depth = nullptr) = 0;
    virtual void SetViewport(const Rect& area) = 0;
    virtual void SetScissor(const Rect* area) = 0;  // null disables clipping
    virtual void SetBlend(const BlendState& state) = 0;
    virtual void SetDepth(const DepthState& state) = 0;
    virtual void SetRaster(const RasterState& state) = 0;
    virtual void SetProgram(Program* program) = 0;  // must not be null
    virtual void SetTexture(int unit, Texture* texture, const Sampler& sampler = {}) = 0;
    virtual void SetConstants(int slot, Buffer* buffer) = 0;
    virtual void SetVertexBuffer(Buffer* buffer, const VertexLayout& layout) = 0;
    virtual void SetIndexBuffer(Buffer* buffer) = 0;

    // `count` and `first` refer to vertices in Draw and to indices in DrawIndexed.
    virtual void Draw(Primitive primitive, int count, int first = 0) = 0;
    virtual void DrawIndexed(Primitive primitive, int count, int first = 0, int instances = 1) = 0;

    // Draws `image` into the window area `destination` (physical pixels), fills the rest with black and swaps buffers.
    virtual void Present(Texture& image, const Rect& destination, Filter filter, bool waitForDisplay) = 0;
    virtual void Flush() = 0;  // ends a frame that isn't presented, so the driver doesn't keep queuing commands
};

// Returns null if no suitable OpenGL context can be created. With `old`, the device requires only OpenGL 2.1.
std::unique_ptr<Device> OpenDevice(Window& window, bool old = false);

}  // namespace platform::gpu
