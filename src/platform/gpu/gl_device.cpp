// Implements the device on OpenGL 3.3 core or, if `old` is set, on OpenGL 2.1. OpenGL numbers rows from the bottom,
// whereas row 0 of our textures is the top, so y is flipped at the end of every vertex shader and Present flips the
// image back.
#include <SDL.h>
#include <epoxy/gl.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <optional>
#include <set>

#include "platform/gpu/gl_tables.h"
#include "platform/gpu/glsl_prologue.h"
#include "platform/gpu/recording_device.h"
#include "platform/system.h"
#include "platform/window.h"

namespace platform::gpu {
namespace {

constexpr int TextureUnits = 16;
// Textures are bound to this unit for editing, which leaves the draw bindings intact. Old GPUs have only 8 or 16 units.
constexpr int EditUnit = 6;
constexpr size_t MaxConstantBytes = 16384;  // only buffers up to this size can hold constants
constexpr int MaxQuadsPerDraw = 16384;      // the limit of 16-bit indices

class GlDevice;
// Links objects to their device, and stays valid after the device is destroyed; `device` is then null.
struct Link {
    GlDevice* device;
};

// Returns a unique ID. OpenGL reuses the names of deleted objects, so a cached name could refer to the wrong object.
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
    std::array<Attachment, MaxTargetCount + 1> attachments;  // colour targets plus depth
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
    std::vector<Framebuffer> framebuffers;  // those whose first attachment is this texture
    std::optional<Sampler> sampler;         // OpenGL 2 stores the sampler state in the texture
};

struct GlBuffer : Buffer {
    GlBuffer(size_t size, std::shared_ptr<Link> link) : Buffer(size), link(std::move(link)) {}
    ~GlBuffer() override;
    std::shared_ptr<Link> link;
    const uint64_t id = NextId();
    GLuint name = 0;
    std::vector<float> cpuCopy;  // OpenGL 2 only: constants are uploaded from here
    uint64_t version = 0;        // changes whenever `cpuCopy` does
};

struct GlProgram : Program {
    explicit GlProgram(std::shared_ptr<Link> link) : link(std::move(link)) {}
    ~GlProgram() override;
    std::shared_ptr<Link> link;
    GLuint name = 0;
    struct Constants {
        GLint location = -1;
        uint64_t version = 0;  // version of the buffer content last uploaded
    };
    std::array<Constants, ConstantSlots> constants;  // OpenGL 2 only, like `instanceIndex`
    GLint instanceIndex = -1;
};

// Stores the value and returns true if it changed.
template <class Value>
bool Change(Value& current, const Value& wanted) {
    if (current == wanted) return false;
    current = wanted;
    return true;
}

// Clears the driver's errors and returns true if there were any. A lost context reports its loss on every call, and
// some drivers never stop reporting it. The loss isn't treated as an error: all objects are recreated on the next
// device.
bool ClearErrors() {
    bool any = false;
    for (GLenum error = glGetError(); error != GL_NO_ERROR && error != GL_CONTEXT_LOST; error = glGetError())
        any = true;
    return any;
}

bool simulatesLossDetection = false;  // for tests
GlDevice* currentDevice = nullptr;    // also for tests

class GlDevice final : public Device {
public:
    GlDevice(SDL_Window* window, SDL_GLContext context, bool old) : window(window), context(context), old(old) {
        if (!old) {
            GLuint vertexArray = 0;
            glGenVertexArrays(1, &vertexArray);
            glBindVertexArray(vertexArray);
            glProvokingVertex(GL_FIRST_VERTEX_CONVENTION);
            glEnable(GL_TEXTURE_CUBE_MAP_SEAMLESS);
        }
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        glPixelStorei(GL_PACK_ALIGNMENT, 1);
        glDisable(GL_DITHER);
        glGetIntegerv(GL_MAX_TEXTURE_SIZE, &maxTextureSize);
        hasAnisotropy = epoxy_has_gl_extension("GL_EXT_texture_filter_anisotropic");
        MakeQuadIndices();
        // Mesa's software driver processes the vertices in one pass if a draw has at most 4096 indices; in larger draws
        // it looks up each one separately. It also doesn't wait for draws pending on a previous render target.
        if (Name().starts_with("llvmpipe")) quadsPerDraw = 4096 / 6, isMesaSoftware = !old, needsFinish = true;
        GLint strategy = GL_NO_RESET_NOTIFICATION;
        if (epoxy_gl_version() >= 45 || epoxy_has_gl_extension("GL_ARB_robustness"))
            glGetIntegerv(GL_RESET_NOTIFICATION_STRATEGY, &strategy);
        canDetectLoss = strategy == GL_LOSE_CONTEXT_ON_RESET;
        currentDevice = this;
    }
    ~GlDevice() override {
        if (currentDevice == this) currentDevice = nullptr;
        link->device = nullptr;
        SDL_GL_DeleteContext(context);
    }

    bool CanDetectLoss() const override { return canDetectLoss || simulatesLossDetection; }
    bool IsLost() override {
        if (!lost && canDetectLoss)
            lost =
                (epoxy_gl_version() >= 45 ? glGetGraphicsResetStatus() : glGetGraphicsResetStatusARB()) != GL_NO_ERROR;
        return lost;
    }
    void Lose() {  // none of the object names are valid in the new context
        SDL_GL_DeleteContext(context);
        context = SDL_GL_CreateContext(window);
        lost = true;
    }

    std::string Name() const override { return reinterpret_cast<const char*>(glGetString(GL_RENDERER)); }
    int MaxTextureSize() const override { return maxTextureSize; }

    unsigned FormatSupport(Format format) override {
        auto& cached = support[size_t(format)];
        if (!cached) cached = FindSupport(format);
        return *cached;
    }

    int MaxTargets() const override {
        GLint targets = 1, attachments = 1;
        glGetIntegerv(GL_MAX_DRAW_BUFFERS, &targets);
        glGetIntegerv(GL_MAX_COLOR_ATTACHMENTS, &attachments);
        return std::min({targets, attachments, MaxTargetCount});
    }
    int MaxConstants() const override {
        GLint components = 0;
        glGetIntegerv(GL_MAX_VERTEX_UNIFORM_COMPONENTS, &components);
        return old ? components / 4 : ConstantSlots * int(MaxConstantBytes / 16);
    }
    bool HasDualSourceBlending() const override { return !old; }
    int MaxSamples(Format format) override {
        const bool isSupported = !old || epoxy_has_gl_extension("GL_ARB_framebuffer_object") ||
                                 epoxy_has_gl_extension("GL_EXT_framebuffer_multisample");
        if (!isSupported || !(FormatSupport(format) & (Target | DepthTarget))) return 1;
        const GLenum textureLimit = IsDepth(format) ? GL_MAX_DEPTH_TEXTURE_SAMPLES : GL_MAX_COLOR_TEXTURE_SAMPLES;
        GLint samples = 1;
        glGetIntegerv(old ? GL_MAX_SAMPLES : textureLimit, &samples);
        return std::max(1, samples);
    }

    std::shared_ptr<Texture> CreateTexture(const TextureDesc& desc) override {
        messages.clear();
        const int limit = maxTextureSize;
        if ((desc.usage & FormatSupport(desc.format)) != desc.usage || desc.width < 1 || desc.height < 1 ||
            desc.depth < 1 || desc.levels < 1 || desc.width > limit || desc.height > limit || desc.depth > limit ||
            desc.samples > MaxSamples(desc.format)) {
            messages = "The GPU does not support this texture's format, size, usage or sample count";
            return nullptr;
        }
        auto texture = std::make_shared<GlTexture>(desc, link);
        if (Allocate(*texture)) return texture;
        messages = "Not enough GPU memory for the texture";
        return nullptr;
    }

    std::shared_ptr<Buffer> CreateBuffer(size_t bytes, std::span<const std::byte> content) override {
        messages.clear();
        auto buffer = std::make_shared<GlBuffer>(bytes, link);
        ClearErrors();
        glGenBuffers(1, &buffer->name);
        BindForEdit(*buffer);
        glBufferData(EditTarget, GLsizeiptr(bytes), content.size() == bytes ? content.data() : nullptr,
                     content.empty() ? GL_STREAM_DRAW : GL_STATIC_DRAW);
        if (old && bytes <= MaxConstantBytes) {
            buffer->cpuCopy.resize((bytes + 15) / 16 * 4);
            UpdateCpuCopy(*buffer, 0, content);
        }
        if (ClearErrors()) {
            messages = "Not enough GPU memory for the buffer";
            return nullptr;
        }
        if (!content.empty() && content.size() < bytes) UpdateBuffer(*buffer, 0, content);
        return buffer;
    }

    std::shared_ptr<Program> CreateProgram(std::string_view vertexSource, std::string_view fragmentSource) override {
        messages.clear();
        auto program = std::make_shared<GlProgram>(link);
        program->name = glCreateProgram();
        const bool compiled = AddShader(program->name, GL_VERTEX_SHADER,
                                        {Prologue(old, isMesaSoftware, true, vertexSource),
                                         "#define main VertexMain\n#line FIRST_LINE\n", vertexSource,
                                         "\n#undef main\nvoid main() {\n    VertexMain();\n"
                                         "    gl_Position.y = -gl_Position.y;\n"
                                         "    gl_Position.z = 2.0 * gl_Position.z - gl_Position.w;\n}\n"}) &&
                              AddShader(program->name, GL_FRAGMENT_SHADER,
                                        {Prologue(old, isMesaSoftware, false, fragmentSource), "#line FIRST_LINE\n",
                                         fragmentSource, "\n"});
        if (!compiled) return nullptr;
        for (GLuint i = 0; i < 16; ++i) glBindAttribLocation(program->name, i, ("input" + std::to_string(i)).c_str());
        glLinkProgram(program->name);
        GLint linked = 0;
        glGetProgramiv(program->name, GL_LINK_STATUS, &linked);
        if (!linked) {
            char text[2048] = "";
            glGetProgramInfoLog(program->name, sizeof text, nullptr, text);
            messages = text;
            return nullptr;
        }
        glUseProgram(program->name);
        for (int unit = 0; unit < TextureUnits; ++unit)
            if (const GLint location = glGetUniformLocation(program->name, ("texture" + std::to_string(unit)).c_str());
                location >= 0)
                glUniform1i(location, unit);
        for (size_t slot = 0; slot < ConstantSlots; ++slot) {
            const std::string number = std::to_string(slot);
            if (old)
                program->constants[slot].location = glGetUniformLocation(program->name, ("constants" + number).c_str());
            else if (const GLuint block = glGetUniformBlockIndex(program->name, ("Constants" + number).c_str());
                     block != GL_INVALID_INDEX)
                glUniformBlockBinding(program->name, block, GLuint(slot));
        }
        if (old) program->instanceIndex = glGetUniformLocation(program->name, "instanceIndex");
        glUseProgram(usedProgram ? usedProgram->name : 0);
        return program;
    }

    void Upload(const Surface& target, const Rect& area, const void* pixels, int pitch) override {
        auto& texture = static_cast<GlTexture&>(*target.texture);
        const FormatRow& row = RowOf(texture.desc.format);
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
                            row.pixelFormat, row.type, pixels);
        else
            glTexSubImage2D(face, target.level, area.left, area.top, area.Width(), area.Height(), row.pixelFormat,
                            row.type, pixels);
    }

    bool Read(const Surface& source, const Rect& area, void* pixels, int pitch) override {
        const TextureDesc& desc = source.texture->desc;
        const FormatRow& row = RowOf(desc.format);
        if (!row.bytes || desc.samples > 1) return false;
        if (!(FormatSupport(desc.format) & (Target | DepthTarget))) return ReadOldTexture(source, area, pixels, pitch);
        BindRead(FindFramebuffer({&source, 1}));
        if (needsFinish) glFinish();
        glPixelStorei(GL_PACK_ROW_LENGTH, pitch / row.bytes);
        glReadPixels(area.left, area.top, area.Width(), area.Height(), row.pixelFormat, row.type, pixels);
        return true;
    }

    void Copy(const Surface& source, const Rect& from, const Surface& target, const Rect& to, Filter filter) override {
        const GLuint sourceFramebuffer = FindFramebuffer({&source, 1});
        BindDraw(FindFramebuffer({&target, 1}));
        BindRead(sourceFramebuffer);
        if (needsFinish) glFinish();
        const Format format = source.texture->desc.format;
        Blit(from, to, IsDepth(format) ? GL_DEPTH_BUFFER_BIT : GL_COLOR_BUFFER_BIT, filter);
        if (!isMesaSoftware || format != Format::BGRX8) return;
        ApplyScissor(to);  // the copied fourth byte is padding, so reset alpha to 1
        ApplyWriteMask(8);
        glClearColor(0, 0, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
    }

    void Clear(const Surface& target, const std::array<float, 4>& rgba, const Rect* area) override {
        BindDraw(FindFramebuffer({&target, 1}));
        ApplyScissor(area ? std::optional(*area) : std::nullopt);
        ApplyWriteMask(0xF);
        glClearColor(rgba[0], rgba[1], rgba[2], rgba[3]);
        glClear(GL_COLOR_BUFFER_BIT);
    }

    void ClearDepth(Texture& depth, float z, const Rect* area) override {
        BindDraw(FindFramebuffer({}, &depth));
        ApplyScissor(area ? std::optional(*area) : std::nullopt);
        ApplyDepthWrite(true);
        glClearDepth(double(z));
        glClear(depth.desc.format == Format::D24S8 ? GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT : GL_DEPTH_BUFFER_BIT);
    }

    void GenerateMipmaps(Texture& texture) override {
        const auto& glTexture = static_cast<GlTexture&>(texture);
        BindForEdit(glTexture);
        glGenerateMipmap(glTexture.Kind());
    }

    std::byte* Map(Buffer& buffer) override {
        auto& glBuffer = static_cast<GlBuffer&>(buffer);
        if (!glBuffer.cpuCopy.empty()) return std::as_writable_bytes(std::span(glBuffer.cpuCopy)).data();
        BindForEdit(glBuffer);
        if (old) glBufferData(EditTarget, GLsizeiptr(buffer.size), nullptr, GL_STREAM_DRAW);  // orphan the old storage
        void* mapped =
            old ? glMapBuffer(EditTarget, GL_WRITE_ONLY)
                : glMapBufferRange(EditTarget, 0, GLsizeiptr(buffer.size),
                                   GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_BUFFER_BIT | GL_MAP_FLUSH_EXPLICIT_BIT);
        if (mapped) return static_cast<std::byte*>(mapped);
        dummyStorage.resize(buffer.size);  // the device was lost
        return dummyStorage.data();
    }
    void Unmap(Buffer& buffer, size_t bytesUsed) override {
        auto& glBuffer = static_cast<GlBuffer&>(buffer);
        if (!glBuffer.cpuCopy.empty())
            return UpdateBuffer(glBuffer, 0, std::as_bytes(std::span(glBuffer.cpuCopy)).first(bytesUsed));
        BindForEdit(glBuffer);
        if (!old) glFlushMappedBufferRange(EditTarget, 0, GLsizeiptr(bytesUsed));
        glUnmapBuffer(EditTarget);
    }
    void UpdateBuffer(Buffer& buffer, size_t offset, std::span<const std::byte> bytes) override {
        auto& glBuffer = static_cast<GlBuffer&>(buffer);
        BindForEdit(glBuffer);
        glBufferSubData(EditTarget, GLintptr(offset), GLsizeiptr(bytes.size()), bytes.data());
        if (!glBuffer.cpuCopy.empty()) UpdateCpuCopy(glBuffer, offset, bytes);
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
        auto& glProgram = static_cast<GlProgram&>(*program);
        if (Change(usedProgram, &glProgram)) glUseProgram(glProgram.name);
    }

    void SetTexture(int index, Texture* texture, const Sampler& sampler) override {
        Unit& unit = units[size_t(index)];
        auto* glTexture = static_cast<GlTexture*>(texture);
        if (Change(unit.texture, glTexture ? glTexture->id : 0)) {
            ActivateUnit(index);
            const GLenum kind = glTexture ? glTexture->Kind() : unit.kind;
            if (kind != unit.kind) glBindTexture(unit.kind, 0);
            glBindTexture(kind, glTexture ? glTexture->name : 0);
            unit.kind = kind;
        }
        if (!glTexture || !Change(old ? glTexture->sampler : unit.sampler, std::optional(sampler))) return;
        if (!old) return glBindSampler(GLuint(index), FindSampler(sampler));
        ActivateUnit(index);
        const GLenum kind = glTexture->Kind();
        ApplySampler(
            sampler, [kind](GLenum parameter, GLint value) { glTexParameteri(kind, parameter, value); },
            [kind](GLenum parameter, const float* values) { glTexParameterfv(kind, parameter, values); });
    }

    void SetConstants(int slot, Buffer* buffer) override {
        auto* glBuffer = static_cast<GlBuffer*>(buffer);
        constants[size_t(slot)].buffer = glBuffer;
        if (Change(constants[size_t(slot)].id, glBuffer ? glBuffer->id : 0) && !old)
            glBindBufferBase(GL_UNIFORM_BUFFER, GLuint(slot), glBuffer ? glBuffer->name : 0);
    }

    void SetVertexBuffer(Buffer* buffer, const VertexLayout& layout) override {
        const auto* glBuffer = static_cast<GlBuffer*>(buffer);
        const bool bufferChanged = Change(vertexBufferId, glBuffer ? glBuffer->id : 0);
        if (!glBuffer || (!bufferChanged && vertexLayout == layout)) return;
        glBindBuffer(GL_ARRAY_BUFFER, glBuffer->name);
        for (size_t i = 0; i < layout.attributes.size(); ++i) {
            const AttributeRow& row = Attributes[size_t(layout.attributes[i].type)];
            if (i >= enabledAttributes) glEnableVertexAttribArray(GLuint(i));
            glVertexAttribPointer(GLuint(i), row.size, row.type, row.normalized, layout.stride,
                                  reinterpret_cast<const void*>(size_t(layout.attributes[i].offset)));
        }
        for (size_t i = layout.attributes.size(); i < enabledAttributes; ++i) glDisableVertexAttribArray(GLuint(i));
        enabledAttributes = layout.attributes.size();
        vertexLayout = layout;
    }

    void SetIndexBuffer(Buffer* buffer) override { indexBuffer = static_cast<GlBuffer*>(buffer)->name; }

    void DrawIndexed(Primitive primitive, int count, int first, int instances) override {
        PrepareDraw();
        BindIndices(indexBuffer);
        const GLenum kind = Primitives[size_t(primitive)];
        const auto* from = reinterpret_cast<const void*>(size_t(first) * sizeof(uint32_t));
        if (!old) return glDrawElementsInstanced(kind, count, GL_UNSIGNED_INT, from, instances);
        const auto setInstanceIndex = [this, instances](int index) {
            if (instances > 1 && usedProgram->instanceIndex >= 0) glUniform1i(usedProgram->instanceIndex, index);
        };
        for (int i = 0; i < instances; ++i) {
            setInstanceIndex(i);
            glDrawElements(kind, count, GL_UNSIGNED_INT, from);
        }
        setInstanceIndex(0);
    }

    void Draw(Primitive primitive, int count, int first) override {
        PrepareDraw();
        if (primitive != Primitive::Quads) return glDrawArrays(Primitives[size_t(primitive)], first, count);
        BindIndices(quadIndexBuffer);
        for (const int end = first + count; first < end; first += quadsPerDraw * 4) {
            const int vertexCount = std::min(quadsPerDraw * 4, end - first);
            const GLsizei indexCount = vertexCount / 4 * 6;
            if (old)
                glDrawRangeElements(GL_TRIANGLES, GLuint(first), GLuint(first + vertexCount - 1), indexCount,
                                    GL_UNSIGNED_SHORT, reinterpret_cast<const void*>(size_t(first / 4 * 6) * 2));
            else  // reuse the first indices, so the driver needn't scan them
                glDrawRangeElementsBaseVertex(GL_TRIANGLES, 0, GLuint(vertexCount - 1), indexCount, GL_UNSIGNED_SHORT,
                                              nullptr, first);
        }
    }

    void Present(Texture& image, const Rect& destination, Filter filter, bool waitForDisplay) override {
        int width = 0, height = 0;
        SDL_GL_GetDrawableSize(window, &width, &height);
        const Surface surface{&image};
        BindRead(FindFramebuffer({&surface, 1}));
        BindDraw(0);
        if (destination.left > 0 || destination.top > 0 || destination.right < width || destination.bottom < height) {
            ApplyScissor({});
            ApplyWriteMask(0xF);
            glClearColor(0, 0, 0, 1);
            glClear(GL_COLOR_BUFFER_BIT);
        }
        Blit({0, 0, image.desc.width, image.desc.height},
             {destination.left, height - destination.top, destination.right, height - destination.bottom},
             GL_COLOR_BUFFER_BIT, filter);
        if (Change(vsync, std::optional(waitForDisplay))) SDL_GL_SetSwapInterval(waitForDisplay ? 1 : 0);
        SDL_GL_SwapWindow(window);
    }
    void Flush() override { glFlush(); }

    void Delete(GlTexture& texture) {
        // The driver keeps a texture's memory as long as any framebuffer has it attached.
        const auto release = [&](const Framebuffer& framebuffer) {
            if (!std::ranges::count(framebuffer.attachments, texture.id, &Attachment::texture)) return false;
            for (GLuint* bound : {&drawFramebuffer, &readFramebuffer, &targetFramebuffer})
                if (*bound == framebuffer.name) *bound = 0;
            glDeleteFramebuffers(1, &framebuffer.name);
            return true;
        };
        std::erase_if(texture.framebuffers, release);
        firstAttachments.erase(&texture);
        for (GlTexture* first : firstAttachments) std::erase_if(first->framebuffers, release);
        if (IsRenderbuffer(texture)) return glDeleteRenderbuffers(1, &texture.name);
        glDeleteTextures(1, &texture.name);
    }
    void Delete(GlBuffer& buffer) {
        for (Constants& slot : constants)
            if (slot.buffer == &buffer) slot = {};
        if (boundIndexBuffer == buffer.name) boundIndexBuffer = 0;
        glDeleteBuffers(1, &buffer.name);
    }
    void Delete(GlProgram& program) {
        if (usedProgram == &program) usedProgram = nullptr;
        glDeleteProgram(program.name);
    }

private:
    static constexpr GLenum EditTarget = GL_ARRAY_BUFFER;  // safe: attributes keep the buffer they were set with

    struct Unit {
        uint64_t texture = 0;
        GLenum kind = GL_TEXTURE_2D;
        std::optional<Sampler> sampler;
    };
    struct Constants {
        uint64_t id = 0;
        GlBuffer* buffer = nullptr;
    };

    const FormatRow& RowOf(Format format) const {
        if (isMesaSoftware && (format == Format::BGRA8 || format == Format::BGRX8)) return MesaBGRA8;
        return old && format == Format::R8 ? OldR8 : old && format == Format::RG8 ? OldRG8 : Row(format);
    }

    unsigned FindSupport(Format format) {
        const FormatRow& row = RowOf(format);
        if (format == Format::None || (row.extension && !epoxy_has_gl_extension(row.extension))) return 0;
        if (!row.bytes || (old && (format == Format::R8 || format == Format::RG8))) return Sampled | Filtered;
        // The remaining capabilities can only be found by trying.
        GlTexture texture({.width = 4, .height = 4, .format = format}, link);
        if (!Allocate(texture)) return 0;
        const Surface surface{&texture};
        BindDraw(IsDepth(format) ? FindFramebuffer({}, &texture) : FindFramebuffer({&surface, 1}));
        // A lost context has no complete framebuffers. The next device decides what is supported.
        const bool isRenderable = glCheckFramebufferStatus(GL_DRAW_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE || IsLost();
        if (IsDepth(format)) return isRenderable ? Sampled | DepthTarget : Sampled;
        const bool isFloat32 = format == Format::R32F || format == Format::RG32F || format == Format::RGBA32F;
        const unsigned readUsage = old && isFloat32 ? Sampled : Sampled | Filtered;
        return !isRenderable ? readUsage : old && isFloat32 ? readUsage | Target : readUsage | Target | Blendable;
    }

    // OpenGL 2 has no multisample textures. A renderbuffer is used instead, which can only be rendered to and copied.
    bool IsRenderbuffer(const GlTexture& texture) const { return old && texture.desc.samples > 1; }

    // Returns false if the driver rejects the texture.
    bool Allocate(GlTexture& texture) {
        const TextureDesc& desc = texture.desc;
        const GLenum kind = texture.Kind();
        const FormatRow& row = RowOf(desc.format);
        ClearErrors();
        if (IsRenderbuffer(texture)) {
            glGenRenderbuffers(1, &texture.name);
            glBindRenderbuffer(GL_RENDERBUFFER, texture.name);
            glRenderbufferStorageMultisample(GL_RENDERBUFFER, desc.samples, row.internalFormat, desc.width,
                                             desc.height);
            return !ClearErrors();
        }
        glGenTextures(1, &texture.name);
        BindForEdit(texture);
        if (kind == GL_TEXTURE_2D_MULTISAMPLE) {
            glTexImage2DMultisample(kind, desc.samples, row.internalFormat, desc.width, desc.height, GL_TRUE);
        } else {
            for (int level = 0; level < desc.levels; ++level) {
                const int width = std::max(1, desc.width >> level), height = std::max(1, desc.height >> level);
                if (kind == GL_TEXTURE_3D)
                    glTexImage3D(kind, level, GLint(row.internalFormat), width, height,
                                 std::max(1, desc.depth >> level), 0, row.pixelFormat, row.type, nullptr);
                for (int face = 0; face < (desc.cube ? 6 : 1) && kind != GL_TEXTURE_3D; ++face)
                    glTexImage2D(texture.FaceKind(face), level, GLint(row.internalFormat), width, height, 0,
                                 row.pixelFormat, row.type, nullptr);
            }
            glTexParameteri(kind, GL_TEXTURE_MAX_LEVEL, desc.levels - 1);
            if (!old && (desc.format == Format::R8 || desc.format == Format::RG8)) {  // match OpenGL 2's luminance
                glTexParameteri(kind, GL_TEXTURE_SWIZZLE_G, GL_RED);
                glTexParameteri(kind, GL_TEXTURE_SWIZZLE_B, GL_RED);
                if (desc.format == Format::RG8) glTexParameteri(kind, GL_TEXTURE_SWIZZLE_A, GL_GREEN);
            }
            // Missing channels of high-precision formats read as 1, as they do in an Image.
            const bool isHighPrecision =
                row.pixelFormat != GL_RGBA && desc.format >= Format::R16 && desc.format <= Format::RGBA32F;
            if (isHighPrecision && (!old || epoxy_has_gl_extension("GL_ARB_texture_swizzle"))) {
                if (row.pixelFormat == GL_RED) glTexParameteri(kind, GL_TEXTURE_SWIZZLE_G, GL_ONE);
                glTexParameteri(kind, GL_TEXTURE_SWIZZLE_B, GL_ONE);
            }
            if (desc.format == Format::BGRX8 && isMesaSoftware) glTexParameteri(kind, GL_TEXTURE_SWIZZLE_A, GL_ONE);
        }
        return !ClearErrors();
    }

    void MakeQuadIndices() {
        std::vector<uint16_t> indices;
        indices.reserve(MaxQuadsPerDraw * 6);
        for (int first = 0; first < MaxQuadsPerDraw * 4; first += 4)
            for (const int corner : {0, 3, 1, 1, 3, 2}) indices.push_back(uint16_t(first + corner));
        glGenBuffers(1, &quadIndexBuffer);
        BindIndices(quadIndexBuffer);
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
            char log[2048] = "";
            glGetShaderInfoLog(shader, sizeof log, nullptr, log);
            messages = log;
        }
        glDeleteShader(shader);  // the program keeps it alive
        return compiled != 0;
    }

    void UpdateBlocks(GLenum face, int level, const Rect& area, const std::byte* blocks, int pitch,
                      const FormatRow& row) {
        const int rowBytes = (area.Width() + 3) / 4 * row.blockBytes;
        for (int top = area.top; top < area.bottom; top += 4, blocks += pitch)
            glCompressedTexSubImage2D(face, level, area.left, top, area.Width(), std::min(4, area.bottom - top),
                                      row.internalFormat, rowBytes, blocks);
    }

    // Reads a texture whose format can't be rendered to. OpenGL can only return such a texture as a whole.
    bool ReadOldTexture(const Surface& source, const Rect& area, void* pixels, int pitch) {
        const auto& texture = static_cast<GlTexture&>(*source.texture);
        const FormatRow& row = RowOf(texture.desc.format);
        const size_t width = size_t(std::max(1, texture.desc.width >> source.level)),
                     height = size_t(std::max(1, texture.desc.height >> source.level)), bytes = size_t(row.bytes);
        std::vector<std::byte> all(width * height * bytes);
        BindForEdit(texture);
        glPixelStorei(GL_PACK_ROW_LENGTH, 0);
        glGetTexImage(texture.FaceKind(source.face), source.level, row.pixelFormat, row.type, all.data());
        for (int y = area.top; y < area.bottom; ++y)
            std::memcpy(static_cast<std::byte*>(pixels) + ptrdiff_t(y - area.top) * pitch,
                        &all[(size_t(y) * width + size_t(area.left)) * bytes], size_t(area.Width()) * bytes);
        return true;
    }

    void ActivateUnit(int index) {
        if (Change(activeUnit, index)) glActiveTexture(GL_TEXTURE0 + GLenum(index));
    }
    void BindForEdit(const GlTexture& texture) {
        ActivateUnit(EditUnit);
        glBindTexture(texture.Kind(), texture.name);
    }
    void BindForEdit(const GlBuffer& buffer) { glBindBuffer(EditTarget, buffer.name); }
    void BindIndices(GLuint name) {
        if (Change(boundIndexBuffer, name)) glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, name);
    }
    void BindDraw(GLuint framebuffer) {
        if (Change(drawFramebuffer, framebuffer)) glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);
    }
    void BindRead(GLuint framebuffer) {
        if (Change(readFramebuffer, framebuffer)) glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
    }

    // Applies the sampler's parameters by calling setInt(GLenum, GLint) and setFloats(GLenum, const float*).
    void ApplySampler(const Sampler& sampler, const auto& setInt, const auto& setFloats) const {
        const bool smooth = sampler.filter != Filter::Point;
        const GLenum minFilter = smooth ? (sampler.useMipmaps ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR)
                                        : (sampler.useMipmaps ? GL_NEAREST_MIPMAP_LINEAR : GL_NEAREST);
        setInt(GL_TEXTURE_MIN_FILTER, GLint(minFilter));
        setInt(GL_TEXTURE_MAG_FILTER, smooth ? GL_LINEAR : GL_NEAREST);
        setInt(GL_TEXTURE_WRAP_S, GLint(Addresses[size_t(sampler.u)]));
        setInt(GL_TEXTURE_WRAP_T, GLint(Addresses[size_t(sampler.v)]));
        setInt(GL_TEXTURE_WRAP_R, GLint(Addresses[size_t(sampler.w)]));
        setFloats(GL_TEXTURE_BORDER_COLOR, sampler.border.data());
        if (hasAnisotropy)
            setInt(GL_TEXTURE_MAX_ANISOTROPY_EXT, sampler.filter == Filter::Anisotropic ? sampler.maxAnisotropy : 1);
    }
    GLuint FindSampler(const Sampler& sampler) {
        for (const auto& [known, name] : samplers)
            if (known == sampler) return name;
        GLuint name;
        glGenSamplers(1, &name);
        ApplySampler(
            sampler, [name](GLenum parameter, GLint value) { glSamplerParameteri(name, parameter, value); },
            [name](GLenum parameter, const float* values) { glSamplerParameterfv(name, parameter, values); });
        samplers.emplace_back(sampler, name);
        return name;
    }

    GLuint FindFramebuffer(std::span<const Surface> targets, Texture* depthTarget = nullptr) {
        std::array<Surface, MaxTargetCount + 1> surfaces;
        size_t count = std::ranges::copy(targets, surfaces.begin()).out - surfaces.begin();
        if (depthTarget) surfaces[count++] = {depthTarget};
        if (!surfaces[0].texture) return 0;
        Framebuffer wanted = {};
        for (size_t i = 0; i < count; ++i)
            if (const auto& [texture, face, level] = surfaces[i]; texture)
                wanted.attachments[i] = {static_cast<GlTexture*>(texture)->id, face, level};
        auto& cached = static_cast<GlTexture*>(surfaces[0].texture)->framebuffers;
        const auto found = std::ranges::find(cached, wanted.attachments, &Framebuffer::attachments);
        if (found != cached.end()) return found->name;

        glGenFramebuffers(1, &wanted.name);
        BindDraw(wanted.name);
        BindRead(wanted.name);
        std::vector<GLenum> drawBuffers;
        for (size_t i = 0; i < count; ++i) Attach(surfaces[i], drawBuffers);
        if (drawBuffers.empty()) drawBuffers.push_back(GL_NONE);
        glDrawBuffers(GLsizei(drawBuffers.size()), drawBuffers.data());
        glReadBuffer(drawBuffers[0]);
        cached.push_back(wanted);
        if (count > 1) firstAttachments.insert(static_cast<GlTexture*>(surfaces[0].texture));
        return wanted.name;
    }
    void Attach(const Surface& surface, std::vector<GLenum>& drawBuffers) {
        if (!surface.texture) return drawBuffers.push_back(GL_NONE);
        const auto& texture = static_cast<GlTexture&>(*surface.texture);
        const GLenum kind = texture.FaceKind(surface.face);
        GLenum attachment = GL_DEPTH_ATTACHMENT;
        if (!IsDepth(texture.desc.format))
            drawBuffers.push_back(attachment = GLenum(GL_COLOR_ATTACHMENT0 + drawBuffers.size()));
        const auto attach = [&](GLenum attachment) {
            if (IsRenderbuffer(texture))
                glFramebufferRenderbuffer(GL_DRAW_FRAMEBUFFER, attachment, GL_RENDERBUFFER, texture.name);
            else if (kind == GL_TEXTURE_3D)
                glFramebufferTexture3D(GL_DRAW_FRAMEBUFFER, attachment, kind, texture.name, surface.level,
                                       surface.face);
            else
                glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, attachment, kind, texture.name, surface.level);
        };
        attach(attachment);
        if (texture.desc.format == Format::D24S8) attach(GL_STENCIL_ATTACHMENT);
    }

    // The scissor, write mask and framebuffer also affect clears and copies. Those operations apply the state they
    // need, and the next draw restores its own.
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

    // OpenGL 2 only.
    void UpdateCpuCopy(GlBuffer& buffer, size_t offset, std::span<const std::byte> bytes) {
        std::byte* to = std::as_writable_bytes(std::span(buffer.cpuCopy)).data() + offset;
        if (bytes.data() != to) std::ranges::copy(bytes, to);
        buffer.version = NextId();
    }
    void SendConstants() {
        for (size_t slot = 0; slot < ConstantSlots; ++slot) {
            auto& [location, version] = usedProgram->constants[slot];
            const GlBuffer* buffer = constants[slot].buffer;
            if (location >= 0 && buffer && Change(version, buffer->version))
                glUniform4fv(location, GLint(buffer->cpuCopy.size() / 4), buffer->cpuCopy.data());
        }
    }

    void PrepareDraw() {
        if (old) SendConstants();
        BindDraw(targetFramebuffer);
        ApplyScissor(scissor);
        ApplyWriteMask(blend.writeMask);
        ApplyDepthWrite(depth.write);
    }

    void Blit(const Rect& from, const Rect& to, GLbitfield buffers, Filter filter) {
        ApplyScissor({});
        const bool smooth = filter != Filter::Point && buffers == GL_COLOR_BUFFER_BIT;
        glBlitFramebuffer(from.left, from.top, from.right, from.bottom, to.left, to.top, to.right, to.bottom, buffers,
                          smooth ? GL_LINEAR : GL_NEAREST);
    }

    SDL_Window* window;
    SDL_GLContext context;
    bool canDetectLoss = false, lost = false;
    std::vector<std::byte> dummyStorage;  // returned by Map after the context is lost
    const bool old;
    std::shared_ptr<Link> link = std::make_shared<Link>(this);
    GLint maxTextureSize = 0;
    bool hasAnisotropy = false;
    std::array<std::optional<unsigned>, std::size(Formats)> support;
    GLuint quadIndexBuffer = 0, indexBuffer = 0, boundIndexBuffer = 0;

    GLuint targetFramebuffer = 0, drawFramebuffer = 0, readFramebuffer = 0;
    std::set<GlTexture*> firstAttachments;  // textures with framebuffers that have additional attachments
    Rect viewport;
    std::optional<Rect> scissor, appliedScissor;
    BlendState blend;
    DepthState depth;
    RasterState raster;
    uint8_t appliedMask = 0xF;
    bool appliedDepthWrite = true;
    GlProgram* usedProgram = nullptr;
    uint64_t vertexBufferId = 0;
    std::array<Constants, ConstantSlots> constants;
    std::array<Unit, TextureUnits> units;
    int activeUnit = 0;
    std::vector<std::pair<Sampler, GLuint>> samplers;
    VertexLayout vertexLayout;
    size_t enabledAttributes = 0;
    int quadsPerDraw = MaxQuadsPerDraw;
    bool isMesaSoftware = false;  // OpenGL 3 on Mesa's software driver
    bool needsFinish = false;     // copies and reads can return stale pixels while draws are still pending
    std::optional<bool> vsync;
};

GlTexture::~GlTexture() {
    if (link->device) link->device->Delete(*this);
}
GlBuffer::~GlBuffer() {
    if (link->device) link->device->Delete(*this);
}
GlProgram::~GlProgram() {
    if (link->device) link->device->Delete(*this);
}

}  // namespace

int BytesPerPixel(Format format) { return Row(format).bytes; }

bool Device::IsSoftwareDriver() const {
    // VM drivers and translation layers name the underlying renderer in brackets, so search the whole name.
    std::string name = Name();
    std::ranges::transform(name, name.begin(), [](unsigned char c) { return std::tolower(c); });
    constexpr std::string_view renderers[] = {
        "llvmpipe", "softpipe", "lavapipe", "swiftshader", "software rasterizer", "basic render"};
    return !IsGpuAssumed() &&
           std::ranges::any_of(renderers, [&name](std::string_view one) { return name.find(one) != name.npos; });
}

static bool recording = false;
void UseRecordingDevice(bool on) { recording = on; }
void SimulateLossDetection(bool on) { simulatesLossDetection = on; }
void LoseDevice() {
    if (currentDevice) currentDevice->Lose();
}

// Checks for the extensions needed on OpenGL 2.1, under either of their names. Calling a missing function would abort.
static bool HasOldExtensions() {
    constexpr const char* needed[][2] = {{"GL_ARB_framebuffer_object", "GL_EXT_framebuffer_object"},
                                         {"GL_ARB_framebuffer_object", "GL_EXT_framebuffer_blit"},
                                         {"GL_ARB_vertex_array_bgra", "GL_EXT_vertex_array_bgra"}};
    return std::ranges::all_of(needed,
                               [](const auto& names) { return std::ranges::any_of(names, epoxy_has_gl_extension); });
}

std::unique_ptr<Device> OpenDevice(Window& window, bool old) {
    if (recording) return std::make_unique<RecordingDevice>();
    auto* handle = static_cast<SDL_Window*>(window.Handle());
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, old ? 2 : 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, old ? 1 : 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, old ? 0 : SDL_GL_CONTEXT_PROFILE_CORE);
    // Prefer a robust context, which reports GPU resets, and fall back to a plain one.
    SDL_GLContext context = nullptr;
    for (const bool robust : {true, false}) {
        if (context) break;
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_FLAGS, robust ? SDL_GL_CONTEXT_ROBUST_ACCESS_FLAG : 0);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_RESET_NOTIFICATION,
                            robust ? SDL_GL_CONTEXT_RESET_LOSE_CONTEXT : SDL_GL_CONTEXT_RESET_NO_NOTIFICATION);
        context = SDL_GL_CreateContext(handle);
    }
    if (!context) return nullptr;
    if (epoxy_gl_version() < (old ? 21 : 33) || (old && !HasOldExtensions())) {
        SDL_GL_DeleteContext(context);
        return nullptr;
    }
    // Make the window black immediately, long before there is anything to draw.
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    SDL_GL_SwapWindow(handle);
    return std::make_unique<GlDevice>(handle, context, old);
}

}  // namespace platform::gpu
