// The device on OpenGL 3.3 core. OpenGL counts rows from below; here row 0 of a texture is the top of its picture, so
// drawing is turned upside down at the end of every vertex shader, and Present turns the picture back.
#include <SDL.h>
#include <epoxy/gl.h>

#include <algorithm>
#include <cstring>
#include <optional>

#include "platform/gpu/recording_device.h"
#include "platform/window.h"

namespace platform::gpu {
namespace {

struct FormatRow {
    GLenum internal, layout, type;
    int bytes;                        // of a pixel; 0: compressed
    int blockBytes;                   // of 4 x 4 pixels
    const char* extension = nullptr;  // that it needs
};
constexpr FormatRow Formats[] = {
    {},
    {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE, 4},
    {GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, 4},
    {GL_RGB8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, 4},
    {GL_RGB565, GL_RGB, GL_UNSIGNED_SHORT_5_6_5, 2},
    {GL_RGB5_A1, GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV, 2},
    {GL_RGBA4, GL_BGRA, GL_UNSIGNED_SHORT_4_4_4_4_REV, 2},
    {GL_R8, GL_RED, GL_UNSIGNED_BYTE, 1},
    {GL_RG8, GL_RG, GL_UNSIGNED_BYTE, 2},
    {GL_R16, GL_RED, GL_UNSIGNED_SHORT, 2},
    {GL_RG16, GL_RG, GL_UNSIGNED_SHORT, 4},
    {GL_RGBA16, GL_RGBA, GL_UNSIGNED_SHORT, 8},
    {GL_R16F, GL_RED, GL_HALF_FLOAT, 2},
    {GL_RG16F, GL_RG, GL_HALF_FLOAT, 4},
    {GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT, 8},
    {GL_R32F, GL_RED, GL_FLOAT, 4},
    {GL_RG32F, GL_RG, GL_FLOAT, 8},
    {GL_RGBA32F, GL_RGBA, GL_FLOAT, 16},
    {GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, GL_RGBA, GL_UNSIGNED_BYTE, 0, 8, "GL_EXT_texture_compression_s3tc"},
    {GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, GL_RGBA, GL_UNSIGNED_BYTE, 0, 16, "GL_EXT_texture_compression_s3tc"},
    {GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, GL_RGBA, GL_UNSIGNED_BYTE, 0, 16, "GL_EXT_texture_compression_s3tc"},
    {GL_COMPRESSED_RGBA_BPTC_UNORM, GL_RGBA, GL_UNSIGNED_BYTE, 0, 16, "GL_ARB_texture_compression_bptc"},
    {GL_COMPRESSED_SRGB_ALPHA_BPTC_UNORM, GL_RGBA, GL_UNSIGNED_BYTE, 0, 16, "GL_ARB_texture_compression_bptc"},
    {GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, 2},
    {GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, 4},
    {GL_DEPTH_COMPONENT32F, GL_DEPTH_COMPONENT, GL_FLOAT, 4},
};
static_assert(std::size(Formats) == size_t(Format::D32F) + 1);
const FormatRow& Row(Format format) { return Formats[size_t(format)]; }
bool IsDepth(Format format) { return format >= Format::D16; }

constexpr GLenum Primitives[] = {GL_POINTS, GL_LINES, GL_LINE_STRIP, GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN};
constexpr GLenum Factors[] = {GL_ZERO,           GL_ONE,
                              GL_SRC_COLOR,      GL_ONE_MINUS_SRC_COLOR,
                              GL_SRC_ALPHA,      GL_ONE_MINUS_SRC_ALPHA,
                              GL_DST_COLOR,      GL_ONE_MINUS_DST_COLOR,
                              GL_DST_ALPHA,      GL_ONE_MINUS_DST_ALPHA,
                              GL_CONSTANT_COLOR, GL_ONE_MINUS_CONSTANT_COLOR,
                              GL_SRC1_COLOR};
constexpr GLenum Operations[] = {GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN, GL_MAX};
constexpr GLenum Comparisons[] = {GL_NEVER,   GL_LESS,     GL_EQUAL,  GL_LEQUAL,
                                  GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS};
constexpr GLenum Addresses[] = {GL_REPEAT, GL_MIRRORED_REPEAT, GL_CLAMP_TO_EDGE, GL_CLAMP_TO_BORDER};

struct AttributeRow {
    GLint size;
    GLenum type;
    GLboolean scaled;
};
constexpr AttributeRow Attributes[] = {
    {1, GL_FLOAT, GL_FALSE},
    {2, GL_FLOAT, GL_FALSE},
    {3, GL_FLOAT, GL_FALSE},
    {4, GL_FLOAT, GL_FALSE},
    {GL_BGRA, GL_UNSIGNED_BYTE, GL_TRUE},
    {4, GL_UNSIGNED_BYTE, GL_FALSE},
    {4, GL_UNSIGNED_BYTE, GL_TRUE},
    {2, GL_SHORT, GL_FALSE},
    {2, GL_SHORT, GL_TRUE},
    {2, GL_UNSIGNED_SHORT, GL_FALSE},
    {2, GL_UNSIGNED_SHORT, GL_TRUE},
};

constexpr int TextureUnits = 16;
constexpr int EditUnit = TextureUnits;  // textures are bound here to be changed, so that drawing keeps its own
constexpr int ConstantSlots = 8;
constexpr int MaxQuadsAtOnce = 16384;  // as many as 16-bit indices reach

class GlDevice;
// What objects know of their device. It outlives both.
struct Link {
    GlDevice* device;
};

// Names of OpenGL are used again after an object's end; these never are, so that a remembered one can't be mistaken.
uint64_t NextId() {
    static uint64_t last = 0;
    return ++last;
}

struct Attachment {
    uint64_t texture = 0;
    int face = 0, level = 0;
    bool operator==(const Attachment&) const = default;
};
struct Framebuffer {
    std::array<Attachment, 9> attachments;  // up to 8 targets and the depth
    GLuint name;
};

struct GlTexture : Texture {
    GlTexture(const TextureDesc& desc, std::shared_ptr<Link> link) : Texture(desc), link(std::move(link)) {}
    ~GlTexture() override;
    GLenum Kind() const {
        if (desc.cube) return GL_TEXTURE_CUBE_MAP;
        if (desc.depth > 1) return GL_TEXTURE_3D;
        return desc.samples > 1 ? GL_TEXTURE_2D_MULTISAMPLE : GL_TEXTURE_2D;
    }
    GLenum FaceKind(int face) const { return desc.cube ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + GLenum(face) : Kind(); }
    std::shared_ptr<Link> link;
    const uint64_t id = NextId();
    GLuint name = 0;
    std::vector<Framebuffer> framebuffers;  // all whose first attachment is this texture
};

struct GlBuffer : Buffer {
    GlBuffer(size_t size, std::shared_ptr<Link> link) : Buffer(size), link(std::move(link)) {}
    ~GlBuffer() override;
    std::shared_ptr<Link> link;
    const uint64_t id = NextId();
    GLuint name = 0;
};

struct GlProgram : Program {
    explicit GlProgram(std::shared_ptr<Link> link) : link(std::move(link)) {}
    ~GlProgram() override;
    std::shared_ptr<Link> link;
    const uint64_t id = NextId();
    GLuint name = 0;
};

// Stores the value; true when it was another one.
template <class Value>
bool Change(Value& current, const Value& wanted) {
    if (current == wanted) return false;
    current = wanted;
    return true;
}

class GlDevice final : public Device {
public:
    GlDevice(SDL_Window* window, SDL_GLContext context) : window(window), context(context) {
        glGenVertexArrays(1, &vertexArray);
        glBindVertexArray(vertexArray);
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        glPixelStorei(GL_PACK_ALIGNMENT, 1);
        glProvokingVertex(GL_FIRST_VERTEX_CONVENTION);
        glEnable(GL_TEXTURE_CUBE_MAP_SEAMLESS);
        glDisable(GL_DITHER);
        glGetIntegerv(GL_MAX_TEXTURE_SIZE, &maxTextureSize);
        MakeQuadIndices();
        // Mesa's drawing on the processor takes the vertices in one go when they have no more than 4096 indices. In
        // larger draws it looks up each by itself.
        if (Name().starts_with("llvmpipe")) quadsAtOnce = 4096 / 6;
    }
    ~GlDevice() override {
        link->device = nullptr;
        SDL_GL_DeleteContext(context);
    }

    std::string Name() const override { return reinterpret_cast<const char*>(glGetString(GL_RENDERER)); }
    int MaxTextureSize() const override { return maxTextureSize; }

    unsigned FormatSupport(Format format) const override {
        const FormatRow& row = Row(format);
        if (format == Format::None || (row.extension && !epoxy_has_gl_extension(row.extension))) return 0;
        if (!row.bytes) return Sampled | Filtered;
        return IsDepth(format) ? Sampled | DepthTarget : Sampled | Filtered | Target | Blendable;
    }

    int MaxSamples(Format format) const override {
        GLint samples = 1;
        glGetIntegerv(IsDepth(format) ? GL_MAX_DEPTH_TEXTURE_SAMPLES : GL_MAX_COLOR_TEXTURE_SAMPLES, &samples);
        return Row(format).bytes ? std::max(1, samples) : 1;
    }

    std::shared_ptr<Texture> CreateTexture(const TextureDesc& desc) override {
        messages.clear();
        const int limit = maxTextureSize;
        if ((desc.usage & FormatSupport(desc.format)) != desc.usage || desc.width < 1 || desc.height < 1 ||
            desc.depth < 1 || desc.levels < 1 || desc.width > limit || desc.height > limit || desc.depth > limit ||
            desc.samples > MaxSamples(desc.format)) {
            messages = "The device has no textures of this kind";
            return nullptr;
        }
        auto texture = std::make_shared<GlTexture>(desc, link);
        const GLenum kind = texture->Kind();
        const FormatRow& row = Row(desc.format);
        while (glGetError() != GL_NO_ERROR) {
        }
        glGenTextures(1, &texture->name);
        BindForEdit(*texture);
        if (kind == GL_TEXTURE_2D_MULTISAMPLE) {
            glTexImage2DMultisample(kind, desc.samples, row.internal, desc.width, desc.height, GL_TRUE);
        } else {
            for (int level = 0; level < desc.levels; ++level) {
                const int width = std::max(1, desc.width >> level), height = std::max(1, desc.height >> level);
                if (kind == GL_TEXTURE_3D)
                    glTexImage3D(kind, level, row.internal, width, height, std::max(1, desc.depth >> level), 0,
                                 row.layout, row.type, nullptr);
                for (int face = 0; face < (desc.cube ? 6 : 1) && kind != GL_TEXTURE_3D; ++face)
                    glTexImage2D(texture->FaceKind(face), level, row.internal, width, height, 0, row.layout, row.type,
                                 nullptr);
            }
            glTexParameteri(kind, GL_TEXTURE_MAX_LEVEL, desc.levels - 1);
        }
        if (glGetError() != GL_NO_ERROR) {
            messages = "The device has no room for the texture";
            return nullptr;
        }
        return texture;
    }

    std::shared_ptr<Buffer> CreateBuffer(size_t bytes, std::span<const std::byte> content) override {
        messages.clear();
        auto buffer = std::make_shared<GlBuffer>(bytes, link);
        while (glGetError() != GL_NO_ERROR) {
        }
        glGenBuffers(1, &buffer->name);
        BindForEdit(*buffer);
        glBufferData(EditTarget, GLsizeiptr(bytes), content.size() == bytes ? content.data() : nullptr,
                     content.empty() ? GL_STREAM_DRAW : GL_STATIC_DRAW);
        if (glGetError() != GL_NO_ERROR) {
            messages = "The device has no room for the buffer";
            return nullptr;
        }
        if (!content.empty() && content.size() < bytes) UpdateBuffer(*buffer, 0, content);
        return buffer;
    }

    std::shared_ptr<Program> CreateProgram(std::string_view vertexSource, std::string_view fragmentSource) override {
        messages.clear();
        auto program = std::make_shared<GlProgram>(link);
        program->name = glCreateProgram();
        const bool compiled =
            AddShader(program->name, GL_VERTEX_SHADER,
                      {"#version 330 core\n#define main VertexMain\n#line 1\n", vertexSource,
                       "\n#undef main\nvoid main() {\n    VertexMain();\n"
                       "    gl_Position.y = -gl_Position.y;\n"
                       "    gl_Position.z = 2.0 * gl_Position.z - gl_Position.w;\n}\n"}) &&
            AddShader(program->name, GL_FRAGMENT_SHADER, {"#version 330 core\n#line 1\n", fragmentSource, "\n"});
        if (!compiled) return nullptr;
        glLinkProgram(program->name);
        GLint linked = 0;
        glGetProgramiv(program->name, GL_LINK_STATUS, &linked);
        if (!linked) {
            char text[2048];
            glGetProgramInfoLog(program->name, sizeof text, nullptr, text);
            messages = text;
            return nullptr;
        }
        glUseProgram(program->name);
        for (int unit = 0; unit < TextureUnits; ++unit)
            if (const GLint place = glGetUniformLocation(program->name, ("texture" + std::to_string(unit)).c_str());
                place >= 0)
                glUniform1i(place, unit);
        for (int slot = 0; slot < ConstantSlots; ++slot)
            if (const GLuint block =
                    glGetUniformBlockIndex(program->name, ("Constants" + std::to_string(slot)).c_str());
                block != GL_INVALID_INDEX)
                glUniformBlockBinding(program->name, block, GLuint(slot));
        glUseProgram(usedProgram.name);
        return program;
    }

    void Update(const Surface& target, const Rect& area, const void* pixels, int pitch) override {
        auto& texture = static_cast<GlTexture&>(*target.texture);
        const FormatRow& row = Row(texture.desc.format);
        if (area.Width() <= 0 || area.Height() <= 0) return;
        BindForEdit(texture);
        const GLenum kind = texture.Kind();
        const GLenum face = texture.FaceKind(target.face);
        if (!row.bytes) {
            UpdateBlocks(face, target.level, area, static_cast<const std::byte*>(pixels), pitch, row);
            return;
        }
        glPixelStorei(GL_UNPACK_ROW_LENGTH, pitch / row.bytes);
        if (kind == GL_TEXTURE_3D)
            glTexSubImage3D(kind, target.level, area.left, area.top, target.face, area.Width(), area.Height(), 1,
                            row.layout, row.type, pixels);
        else
            glTexSubImage2D(face, target.level, area.left, area.top, area.Width(), area.Height(), row.layout, row.type,
                            pixels);
    }

    bool Read(const Surface& source, const Rect& area, void* pixels, int pitch) override {
        const FormatRow& row = Row(source.texture->desc.format);
        if (!row.bytes || source.texture->desc.samples > 1) return false;
        BindRead(FindFramebuffer({&source, 1}));
        // Mesa's drawing on the processor doesn't wait for pixels that are still drawn when another target came after.
        glFinish();
        glPixelStorei(GL_PACK_ROW_LENGTH, pitch / row.bytes);
        glReadPixels(area.left, area.top, area.Width(), area.Height(), row.layout, row.type, pixels);
        return true;
    }

    void Copy(const Surface& source, const Rect& from, const Surface& target, const Rect& to, Filter filter) override {
        const GLuint sourceFramebuffer = FindFramebuffer({&source, 1});
        BindDraw(FindFramebuffer({&target, 1}));
        BindRead(sourceFramebuffer);
        Blit(from, to, IsDepth(source.texture->desc.format) ? GL_DEPTH_BUFFER_BIT : GL_COLOR_BUFFER_BIT, filter);
    }

    void Clear(const Surface& target, const std::array<float, 4>& rgba, const Rect* area) override {
        BindDraw(FindFramebuffer({&target, 1}));
        ApplyScissor(area ? std::optional(*area) : std::nullopt);
        ApplyWriteMask(0xF);
        glClearBufferfv(GL_COLOR, 0, rgba.data());
    }

    void ClearDepth(Texture& depth, float z) override {
        BindDraw(FindFramebuffer({}, &depth));
        ApplyScissor({});
        ApplyDepthWrite(true);
        if (depth.desc.format == Format::D24S8)
            glClearBufferfi(GL_DEPTH_STENCIL, 0, z, 0);
        else
            glClearBufferfv(GL_DEPTH, 0, &z);
    }

    std::byte* Map(Buffer& buffer) override {
        BindForEdit(static_cast<GlBuffer&>(buffer));
        return static_cast<std::byte*>(
            glMapBufferRange(EditTarget, 0, GLsizeiptr(buffer.size),
                             GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT | GL_MAP_FLUSH_EXPLICIT_BIT));
    }
    void Unmap(Buffer& buffer, size_t bytesUsed) override {
        BindForEdit(static_cast<GlBuffer&>(buffer));
        glFlushMappedBufferRange(EditTarget, 0, GLsizeiptr(bytesUsed));
        glUnmapBuffer(EditTarget);
    }
    void UpdateBuffer(Buffer& buffer, size_t offset, std::span<const std::byte> bytes) override {
        BindForEdit(static_cast<GlBuffer&>(buffer));
        glBufferSubData(EditTarget, GLintptr(offset), GLsizeiptr(bytes.size()), bytes.data());
    }

    void SetTargets(std::span<const Surface> targets, Texture* depth) override {
        targetFramebuffer = FindFramebuffer(targets, depth);
        BindDraw(targetFramebuffer);
    }
    void SetViewport(const Rect& area) override {
        if (Change(viewport, area)) glViewport(area.left, area.top, area.Width(), area.Height());
    }
    void SetScissor(const Rect* area) override { scissor = area ? std::optional(*area) : std::nullopt; }

    void SetBlend(const BlendState& state) override {
        if (blend == state) return;
        if (state.enabled != blend.enabled) (state.enabled ? glEnable : glDisable)(GL_BLEND);
        if (state.enabled) {
            glBlendFuncSeparate(Factors[size_t(state.source)], Factors[size_t(state.target)],
                                Factors[size_t(state.sourceAlpha)], Factors[size_t(state.targetAlpha)]);
            glBlendEquationSeparate(Operations[size_t(state.operation)], Operations[size_t(state.alphaOperation)]);
            glBlendColor(state.constant[0], state.constant[1], state.constant[2], state.constant[3]);
        }
        blend = state;
    }
    void SetDepth(const DepthState& state) override {
        if (depth == state) return;
        (state.test ? glEnable : glDisable)(GL_DEPTH_TEST);
        glDepthFunc(Comparisons[size_t(state.comparison)]);
        depth = state;
    }
    void SetRaster(const RasterState& state) override {
        if (raster == state) return;
        (state.cull != Cull::None ? glEnable : glDisable)(GL_CULL_FACE);
        glCullFace(state.cull == Cull::Front ? GL_FRONT : GL_BACK);
        glPolygonMode(GL_FRONT_AND_BACK, state.wireframe ? GL_LINE : GL_FILL);
        const bool biased = state.depthBias != 0 || state.slopeBias != 0;
        for (const GLenum offset : {GL_POLYGON_OFFSET_FILL, GL_POLYGON_OFFSET_LINE})
            (biased ? glEnable : glDisable)(offset);
        glPolygonOffset(state.slopeBias, state.depthBias);
        raster = state;
    }
    void SetProgram(Program* program) override {
        const auto& own = static_cast<GlProgram&>(*program);
        if (Change(usedProgram.id, own.id)) glUseProgram(usedProgram.name = own.name);
    }

    void SetTexture(int index, Texture* texture, const Sampler& sampler) override {
        Unit& unit = units[size_t(index)];
        const auto* own = static_cast<GlTexture*>(texture);
        if (Change(unit.texture, own ? own->id : 0)) {
            ActivateUnit(index);
            const GLenum kind = own ? own->Kind() : unit.kind;
            if (kind != unit.kind) glBindTexture(unit.kind, 0);
            glBindTexture(kind, own ? own->name : 0);
            unit.kind = kind;
        }
        if (own && Change(unit.sampler, std::optional(sampler))) glBindSampler(GLuint(index), FindSampler(sampler));
    }

    void SetConstants(int slot, Buffer* buffer) override {
        const auto* own = static_cast<GlBuffer*>(buffer);
        if (Change(constants[size_t(slot)], own ? own->id : 0))
            glBindBufferBase(GL_UNIFORM_BUFFER, GLuint(slot), own ? own->name : 0);
    }

    void SetVertexBuffer(Buffer* buffer, const VertexLayout& layout) override {
        const auto* own = static_cast<GlBuffer*>(buffer);
        const bool otherBuffer = Change(vertices, own ? own->id : 0);
        if (!own || (!otherBuffer && vertexLayout == layout)) return;
        glBindBuffer(GL_ARRAY_BUFFER, own->name);
        for (size_t i = 0; i < layout.attributes.size(); ++i) {
            const AttributeRow& row = Attributes[size_t(layout.attributes[i].type)];
            if (i >= enabledAttributes) glEnableVertexAttribArray(GLuint(i));
            glVertexAttribPointer(GLuint(i), row.size, row.type, row.scaled, layout.stride,
                                  reinterpret_cast<const void*>(size_t(layout.attributes[i].offset)));
        }
        for (size_t i = layout.attributes.size(); i < enabledAttributes; ++i) glDisableVertexAttribArray(GLuint(i));
        enabledAttributes = layout.attributes.size();
        vertexLayout = layout;
    }

    void Draw(Primitive primitive, int count, int first) override {
        PrepareDraw();
        if (primitive != Primitive::Quads) return glDrawArrays(Primitives[size_t(primitive)], first, count);
        for (const int end = first + count; first < end; first += quadsAtOnce * 4) {
            const int corners = std::min(quadsAtOnce * 4, end - first);
            glDrawRangeElementsBaseVertex(GL_TRIANGLES, 0, GLuint(corners - 1), corners / 4 * 6, GL_UNSIGNED_SHORT,
                                          nullptr, first);
        }
    }

    void Present(Texture& picture, const Rect& place, Filter filter, bool waitForDisplay) override {
        int width = 0, height = 0;
        SDL_GL_GetDrawableSize(window, &width, &height);
        const Surface surface{&picture};
        BindRead(FindFramebuffer({&surface, 1}));
        BindDraw(0);
        if (place.left > 0 || place.top > 0 || place.right < width || place.bottom < height) {
            ApplyScissor({});
            ApplyWriteMask(0xF);
            glClearBufferfv(GL_COLOR, 0, std::array<float, 4>{0, 0, 0, 1}.data());
        }
        Blit({0, 0, picture.desc.width, picture.desc.height},
             {place.left, height - place.top, place.right, height - place.bottom}, GL_COLOR_BUFFER_BIT, filter);
        if (Change(waits, std::optional(waitForDisplay))) SDL_GL_SetSwapInterval(waitForDisplay ? 1 : 0);
        SDL_GL_SwapWindow(window);
    }
    void Flush() override { glFlush(); }

    void Forget(GlTexture& texture) {
        for (const Framebuffer& framebuffer : texture.framebuffers) {
            for (GLuint* bound : {&drawFramebuffer, &readFramebuffer, &targetFramebuffer})
                if (*bound == framebuffer.name) *bound = 0;
            glDeleteFramebuffers(1, &framebuffer.name);
        }
        glDeleteTextures(1, &texture.name);
    }
    void Forget(GlBuffer& buffer) { glDeleteBuffers(1, &buffer.name); }
    void Forget(GlProgram& program) { glDeleteProgram(program.name); }

private:
    static constexpr GLenum EditTarget = GL_COPY_WRITE_BUFFER;  // no drawing reads this binding

    struct Unit {
        uint64_t texture = 0;
        GLenum kind = GL_TEXTURE_2D;
        std::optional<Sampler> sampler;
    };

    void MakeQuadIndices() {
        std::vector<uint16_t> indices;
        indices.reserve(MaxQuadsAtOnce * 6);
        for (int first = 0; first < MaxQuadsAtOnce * 4; first += 4)
            for (const int corner : {0, 3, 1, 1, 3, 2}) indices.push_back(uint16_t(first + corner));
        GLuint name;
        glGenBuffers(1, &name);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, name);  // it stays
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(indices.size() * 2), indices.data(), GL_STATIC_DRAW);
    }

    bool AddShader(GLuint program, GLenum stage, std::initializer_list<std::string_view> parts) {
        std::string source;
        for (const auto part : parts) source += part;
        const char* text = source.c_str();
        const GLuint shader = glCreateShader(stage);
        glShaderSource(shader, 1, &text, nullptr);
        glCompileShader(shader);
        GLint compiled = 0;
        glGetShaderiv(shader, GL_COMPILE_STATUS, &compiled);
        if (compiled) {
            glAttachShader(program, shader);
        } else {
            char log[2048];
            glGetShaderInfoLog(shader, sizeof log, nullptr, log);
            messages = log;
        }
        glDeleteShader(shader);  // lives on in the program
        return compiled != 0;
    }

    void UpdateBlocks(GLenum face, int level, const Rect& area, const std::byte* blocks, int pitch,
                      const FormatRow& row) {
        const int rowBytes = (area.Width() + 3) / 4 * row.blockBytes;
        for (int top = area.top; top < area.bottom; top += 4, blocks += pitch)
            glCompressedTexSubImage2D(face, level, area.left, top, area.Width(), std::min(4, area.bottom - top),
                                      row.internal, rowBytes, blocks);
    }

    void ActivateUnit(int index) {
        if (Change(activeUnit, index)) glActiveTexture(GL_TEXTURE0 + GLenum(index));
    }
    void BindForEdit(const GlTexture& texture) {
        ActivateUnit(EditUnit);
        glBindTexture(texture.Kind(), texture.name);
    }
    void BindForEdit(const GlBuffer& buffer) { glBindBuffer(EditTarget, buffer.name); }
    void BindDraw(GLuint framebuffer) {
        if (Change(drawFramebuffer, framebuffer)) glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);
    }
    void BindRead(GLuint framebuffer) {
        if (Change(readFramebuffer, framebuffer)) glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
    }

    GLuint FindSampler(const Sampler& sampler) {
        for (const auto& [known, name] : samplers)
            if (known == sampler) return name;
        GLuint name;
        glGenSamplers(1, &name);
        const bool smooth = sampler.filter != Filter::Point;
        const GLenum least = smooth ? (sampler.mipLinear ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR_MIPMAP_NEAREST)
                                    : (sampler.mipLinear ? GL_NEAREST_MIPMAP_LINEAR : GL_NEAREST_MIPMAP_NEAREST);
        glSamplerParameteri(name, GL_TEXTURE_MIN_FILTER, GLint(least));
        glSamplerParameteri(name, GL_TEXTURE_MAG_FILTER, smooth ? GL_LINEAR : GL_NEAREST);
        glSamplerParameteri(name, GL_TEXTURE_WRAP_S, GLint(Addresses[size_t(sampler.u)]));
        glSamplerParameteri(name, GL_TEXTURE_WRAP_T, GLint(Addresses[size_t(sampler.v)]));
        glSamplerParameteri(name, GL_TEXTURE_WRAP_R, GLint(Addresses[size_t(sampler.w)]));
        glSamplerParameterfv(name, GL_TEXTURE_BORDER_COLOR, sampler.border.data());
        if (sampler.filter == Filter::Anisotropic && epoxy_has_gl_extension("GL_EXT_texture_filter_anisotropic"))
            glSamplerParameterf(name, GL_TEXTURE_MAX_ANISOTROPY_EXT, 16);
        samplers.emplace_back(sampler, name);
        return name;
    }

    GLuint FindFramebuffer(std::span<const Surface> targets, Texture* depthTarget = nullptr) {
        std::array<Surface, 9> surfaces;
        const size_t count = std::ranges::copy(targets, surfaces.begin()).out - surfaces.begin();
        if (depthTarget) surfaces[count] = {depthTarget};
        if (!surfaces[0].texture) return 0;
        Framebuffer wanted = {};
        for (size_t i = 0; i < surfaces.size() && surfaces[i].texture; ++i)
            wanted.attachments[i] = {static_cast<GlTexture*>(surfaces[i].texture)->id, surfaces[i].face,
                                     surfaces[i].level};
        auto& known = static_cast<GlTexture*>(surfaces[0].texture)->framebuffers;
        const auto found = std::ranges::find(known, wanted.attachments, &Framebuffer::attachments);
        if (found != known.end()) return found->name;

        glGenFramebuffers(1, &wanted.name);
        BindDraw(wanted.name);
        BindRead(wanted.name);
        std::vector<GLenum> colors;
        for (size_t i = 0; i < surfaces.size() && surfaces[i].texture; ++i) Attach(surfaces[i], colors);
        if (colors.empty()) colors.push_back(GL_NONE);
        glDrawBuffers(GLsizei(colors.size()), colors.data());
        glReadBuffer(colors[0]);
        known.push_back(wanted);
        return wanted.name;
    }
    void Attach(const Surface& surface, std::vector<GLenum>& colors) {
        const auto& texture = static_cast<GlTexture&>(*surface.texture);
        GLenum place = texture.desc.format == Format::D24S8 ? GL_DEPTH_STENCIL_ATTACHMENT : GL_DEPTH_ATTACHMENT;
        if (!IsDepth(texture.desc.format)) colors.push_back(place = GLenum(GL_COLOR_ATTACHMENT0 + colors.size()));
        if (texture.Kind() == GL_TEXTURE_3D)
            glFramebufferTextureLayer(GL_DRAW_FRAMEBUFFER, place, texture.name, surface.level, surface.face);
        else
            glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, place, texture.FaceKind(surface.face), texture.name,
                                   surface.level);
    }

    // Scissor, write mask and framebuffer also rule clears and copies: these apply what they need, and the next draw
    // takes its own back.
    void ApplyScissor(const std::optional<Rect>& area) {
        if (!Change(appliedScissor, area)) return;
        (area ? glEnable : glDisable)(GL_SCISSOR_TEST);
        if (area) glScissor(area->left, area->top, std::max(0, area->Width()), std::max(0, area->Height()));
    }
    void ApplyWriteMask(uint8_t mask) {
        if (Change(appliedMask, mask)) glColorMask(mask & 1, mask >> 1 & 1, mask >> 2 & 1, mask >> 3 & 1);
    }
    void ApplyDepthWrite(bool write) {
        if (Change(appliedDepthWrite, write)) glDepthMask(write);
    }
    void PrepareDraw() {
        BindDraw(targetFramebuffer);
        ApplyScissor(scissor);
        ApplyWriteMask(blend.writeMask);
        ApplyDepthWrite(depth.write);
    }

    void Blit(const Rect& from, const Rect& to, GLbitfield what, Filter filter) {
        ApplyScissor({});
        const bool smooth = filter != Filter::Point && what == GL_COLOR_BUFFER_BIT;
        glBlitFramebuffer(from.left, from.top, from.right, from.bottom, to.left, to.top, to.right, to.bottom, what,
                          smooth ? GL_LINEAR : GL_NEAREST);
    }

    SDL_Window* window;
    SDL_GLContext context;
    std::shared_ptr<Link> link = std::make_shared<Link>(this);
    GLint maxTextureSize = 0;
    GLuint vertexArray = 0;

    GLuint targetFramebuffer = 0, drawFramebuffer = 0, readFramebuffer = 0;
    Rect viewport;
    std::optional<Rect> scissor, appliedScissor;
    BlendState blend;
    DepthState depth;
    RasterState raster;
    uint8_t appliedMask = 0xF;
    bool appliedDepthWrite = true;
    struct {
        uint64_t id = 0;
        GLuint name = 0;
    } usedProgram;
    uint64_t vertices = 0;
    std::array<uint64_t, ConstantSlots> constants = {};
    std::array<Unit, TextureUnits> units;
    int activeUnit = 0;
    std::vector<std::pair<Sampler, GLuint>> samplers;
    VertexLayout vertexLayout;
    size_t enabledAttributes = 0;
    int quadsAtOnce = MaxQuadsAtOnce;
    std::optional<bool> waits;
};

GlTexture::~GlTexture() {
    if (link->device) link->device->Forget(*this);
}
GlBuffer::~GlBuffer() {
    if (link->device) link->device->Forget(*this);
}
GlProgram::~GlProgram() {
    if (link->device) link->device->Forget(*this);
}

}  // namespace

int BytesPerPixel(Format format) { return Row(format).bytes; }

static bool recording = false;
void UseRecordingDevice(bool on) { recording = on; }

std::unique_ptr<Device> OpenDevice(Window& window) {
    if (recording) return std::make_unique<RecordingDevice>();
    auto* handle = static_cast<SDL_Window*>(window.Handle());
    const SDL_GLContext context = SDL_GL_CreateContext(handle);
    if (!context) return nullptr;
    if (epoxy_gl_version() < 33) {
        SDL_GL_DeleteContext(context);
        return nullptr;
    }
    // The window is black from its first moment on, long before there is anything to draw.
    glClearBufferfv(GL_COLOR, 0, std::array<float, 4>{0, 0, 0, 1}.data());
    SDL_GL_SwapWindow(handle);
    return std::make_unique<GlDevice>(handle, context);
}

}  // namespace platform::gpu
