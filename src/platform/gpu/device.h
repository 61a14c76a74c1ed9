// A small graphics device: textures, buffers, state as plain values, one immediate context.
//
// - Row 0 is the top of every texture, also of targets; pixel centres lie at .5; clip space is x, y from -1 to 1 with
//   y up, z from 0 to 1. Uploads, read-back, viewport and scissor need no flip; only Present turns the picture.
// - State is compared by the device: setting what is set already costs nothing in the driver.
// - Every call belongs to the thread that opened the device. Objects may outlive the device; they are dead then. The
//   window outlives the device.
//
// Shaders are GLSL 1.20 without a #version line, which cards of all ages understand, and have these words beside it:
// - `texture0` to `texture15`: the samplers, by their units; declared by the shader, as `uniform sampler2D texture0;`.
//   Unit 6 is reserved for the device.
// - `input0` to `input15`: the vertex inputs, by their attributes; declared as `attribute vec3 input0;`.
// - CONSTANTS3(9); declares nine vec4, constants3[0] to [8]: what SetConstants gave slot 3. Slots are 0 to 7; both
//   shaders of a program declare one alike. #define gives the members of a struct their names.
// - FLAT before `varying`: the first corner's value, not one between the corners'; LINEAR: between them on the screen,
//   whatever their depth. Old devices know neither, so a flat 1 may come as .99999.
// - `result`: what a pixel shader writes; `result1` to `result7`: the same for further targets.
// - `copyIndex`: an int, for vertex shaders: which of the copies of DrawIndexed this is.
// - #line FIRST_LINE makes the next line the first one in the messages.
// So there are no bits and no whole numbers to calculate with (but floats are exact up to 2^24), no texelFetch and no
// textureSize (a constant tells the size), and a loop's number of turns is a constant. Cards may divide a little short:
// add a half before rounding a quotient down.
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
    R8,   // reads as grey
    RG8,  // reads as grey and alpha. Neither this nor R8 can be drawn on everywhere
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

struct Buffer {         // vertices, their indices (32 bits each) or constants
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
    SecondColor,  // the program's output with index = 1, in the words of GLSL 3.30: see HasSecondColor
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
    int samples = 16;        // that Anisotropic takes at most: 1 to 16
    bool mipLinear = false;  // takes the smaller copies, and mixes two of them; else only the picture itself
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
    Quads,  // four corners clockwise, of the first 65,536 vertices; without indices
};

class Device {
public:
    virtual ~Device() = default;

    virtual std::string Name() const = 0;  // the adapter's
    virtual int MaxTextureSize() const = 0;
    virtual unsigned FormatSupport(Format format) = 0;  // Usage bits
    virtual int MaxSamples(Format format) = 0;
    virtual int MaxTargets() const = 0;       // at once
    virtual int MaxConstants() const = 0;     // vec4s of a vertex shader in all slots; one has 1024 at most
    virtual bool HasSecondColor() const = 0;  // Factor::SecondColor
    bool DrawsOnProcessor() const;            // there is no card, or it has no driver
    // The system may reset the card: after a driver's fault, a long sleep, a change of the card. All that the device
    // had is gone then; it goes on without an effect until somebody opens another one.
    virtual bool TellsOfLoss() const { return false; }  // whether the next call would ever be true
    virtual bool IsLost() { return false; }

    // Null when the device refuses; `messages` then tells why.
    virtual std::shared_ptr<Texture> CreateTexture(const TextureDesc& desc) = 0;
    // Buffers with content are kept where they are drawn fastest; it had better seldom change.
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
    virtual void ClearDepth(Texture& depth, float z, const Rect* area = nullptr) = 0;
    virtual void MakeLevels(Texture& texture) = 0;  // all smaller ones from the first

    // The whole buffer for writing; what it held is lost. Unmap tells how much was written.
    virtual std::byte* Map(Buffer& buffer) = 0;
    virtual void Unmap(Buffer& buffer, size_t bytesUsed) = 0;
    virtual void UpdateBuffer(Buffer& buffer, size_t offset, std::span<const std::byte> bytes) = 0;

    virtual void SetTargets(std::span<const Surface> targets, Texture* depth = nullptr) = 0;  // of one size
    virtual void SetViewport(const Rect& area) = 0;
    virtual void SetScissor(const Rect* area) = 0;  // null: no clipping
    virtual void SetBlend(const BlendState& state) = 0;
    virtual void SetDepth(const DepthState& state) = 0;
    virtual void SetRaster(const RasterState& state) = 0;
    virtual void SetProgram(Program* program) = 0;  // never null
    virtual void SetTexture(int unit, Texture* texture, const Sampler& sampler = {}) = 0;
    virtual void SetConstants(int slot, Buffer* buffer) = 0;
    virtual void SetVertexBuffer(Buffer* buffer, const VertexLayout& layout) = 0;
    virtual void SetIndexBuffer(Buffer* buffer) = 0;

    virtual void Draw(Primitive primitive, int count, int first = 0) = 0;                         // vertices
    virtual void DrawIndexed(Primitive primitive, int count, int first = 0, int copies = 1) = 0;  // indices

    // Shows the picture in `place` of the window (real pixels), black around it, and swaps.
    virtual void Present(Texture& picture, const Rect& place, Filter filter, bool waitForDisplay) = 0;
    virtual void Flush() = 0;  // ends a frame that isn't shown: else the driver goes on collecting
};

// Null where no GPU works. `old`: a device that needs no more than OpenGL 2.1.
std::unique_ptr<Device> OpenDevice(Window& window, bool old = false);

}  // namespace platform::gpu
