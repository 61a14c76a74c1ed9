// 3D draws are submitted to the GPU immediately, after the commands queued in command_queue.h.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

#include "library/graphics/hardware/batch.h"
#include "library/graphics/hardware/blend_rows.h"
#include "library/graphics/hardware/command_queue.h"
#include "library/graphics/hardware/device_images.h"
#include "library/graphics/hardware/mesh_programs.h"
#include "library/graphics/hardware/operations.h"
#include "library/graphics/hardware/vertex_light.h"
#include "library/graphics/mesh.h"
#include "library/graphics/state.h"

namespace library::hardware {

using Vec4 = std::array<float, 4>;
using Mat4 = std::array<Vec4, 4>;

// These structs match the constants in shaders/mesh.glsl.
struct SceneValues {
    Mat4 toClipSpace;
    std::array<Mat4, 3> toShadow;
    std::array<Vec4, 3> shadowFade;
    Vec4 fog;
    PointF targetOrigin, maskPixel;
    Vec4 shadowBlur;
    struct Light {
        Vec4 position, direction, diffuse, specular, ambient, attenuation, shadows;
    };
    std::array<Light, 6> lights;
};
struct MaterialValues {
    ColorF diffuse, specular, ambient, emissive;
    Vec4 tint, added, fogColor;  // the w components hold opacity, specular power and outline width
    ColorF outlineColor, custom;
    Vec4 uvTransformU, uvTransformV, alphaTest, blends;
    float matrixCount, inkOpacity, padding[2];
    std::array<Vec4, 3> toCamera;  // used if the draw has a single matrix
};

// A constant buffer that is uploaded only when it changes. The structs contain only vec4s, so memcmp can compare them.
template <class Values>
struct ConstantBuffer {
    std::shared_ptr<gpu::Buffer> buffer;
    Values values;
    void Set(int slot, const Values& wanted) {
        gpu::Device& device = *GetDevice();
        if (!buffer || std::memcmp(&values, &wanted, sizeof wanted) != 0) {
            if (!buffer) buffer = device.CreateBuffer(sizeof wanted);
            std::memcpy(&values, &wanted, sizeof wanted);
            device.UpdateBuffer(*buffer, 0, std::as_bytes(std::span(&values, 1)));
        }
        device.SetConstants(slot, buffer.get());
    }
};

static struct {
    ConstantBuffer<SceneValues> scene;
    ConstantBuffer<MaterialValues> material;
    std::shared_ptr<gpu::Buffer> matrices;
    std::vector<gpu::Surface> targets;  // render targets of the current draw
    ShaderConstants noConstants;        // zeros, bound to the slots for which a material supplies no constants
    DepthTexture screenDepth;
} state;

// After a GPU context loss a new device is opened. Resources with an older device number are then recreated on use.
static int deviceNumber = 1;
void Release3D() {
    state = {};
    ReleaseMeshPrograms();
    ++deviceNumber;
}
template <class Resource>
static bool IsFromOldDevice(const Resource& resource) {
    return resource.deviceNumber != deviceNumber;
}

int CountTargets() { return GetDevice()->MaxTargets(); }
int CountMatrices() {
    constexpr int Others = 46;  // vertex shader constants other than the matrices
    return std::min((GetDevice()->MaxConstants() - Others) / 3, MaxMatrices);
}

static gpu::Format FindDepthFormat() {
    using enum gpu::Format;
    for (const gpu::Format format : {D32F, D24S8})
        if (GetDevice()->FormatSupport(format) & gpu::DepthTarget) return format;
    return D16;
}

static int FindShader(int handle, ShaderKind kind) {
    const Shader* shader = handle > 0 ? LookupHandle<Shader>(handle) : nullptr;
    return shader && shader->kind == kind ? handle : 0;
}

static Vec4 MakeVec4(const auto& three, float last) {
    const auto& [x, y, z] = three;
    return {float(x), float(y), float(z), last};
}
static Vec4 MakeVec4(const ColorF& c, float last) { return {c.red, c.green, c.blue, last}; }

static SceneValues::Light Describe(const Light& light, const Matrix4D& view) {
    const auto toCamera = [&view](const VectorD& v, double w, float last) -> Vec4 {
        const auto [x, y, z, unused] = TransformVector(v, view, w);
        return {float(x), float(y), float(z), last};
    };
    const float outer = std::cos(light.outerCone / 2), fading = std::cos(light.innerCone / 2) - outer;
    return {.position = toCamera(light.position, 1, light.range * light.range),
            .direction = toCamera(Normalize(light.direction), 0, std::max(light.falloff, 1e-6f)),
            .diffuse = MakeVec4(light.diffuse, outer),
            .specular = MakeVec4(light.specular, 1 / (std::abs(fading) < 1e-7f ? 1e-5f : fading)),
            .ambient = MakeVec4(light.ambient, 0),
            .attenuation = MakeVec4(light.attenuation, 0),
            .shadows = MakeVec4(light.shadows, 0)};
}

// The textures of a material, each with its texture unit and the shader option that it enables.
static constexpr struct {
    MaterialTexture Material::*texture;
    int unit;
    MeshOption option;
    bool needsLight;
    bool clamped;  // always clamped, because the strongest light maps to the texture's edge or beyond
} TextureSlots[] = {{&Material::texture, 0, Textured, false, false},
                    {&Material::layer, 7, Layered, false, false},
                    {&Material::normalMap, 1, NormalMapped, true, false},
                    {&Material::specularMap, 2, SpecularMapped, true, false},
                    {&Material::toonRamp, 3, ToonRamp, true, true},
                    {&Material::toonSpecularRamp, 4, ToonSpecularRamp, true, true},
                    {&Material::sphereMap, 5, Sphere, true, true}};
// The first units of the remaining textures: three shadow maps, four for custom shaders, and the mask.
constexpr int ShadowUnit = 8, CustomUnit = 11, MaskUnit = 15;

// Returns null if nothing has been drawn to the shadow map.
static gpu::Texture* FindShadowDepth(const ShadowMap* map) {
    return map && map->texture && !IsFromOldDevice(*map->texture) ? map->texture->depth.get() : nullptr;
}

static float GetBlur(const ShadowMap& map) { return map.blur > 0 ? std::min(map.blur, 8.f) : 0; }

// Returns the texture that this draw samples for a handle. Must be called after SetTarget. Returns null if there is no
// such texture or it is a current render target; it is then ignored, as in 2D.
static gpu::Texture* FindTexture(int handle) {
    if (handle <= 0) return nullptr;
    const Texture* texture = LookupHandle<Texture>(handle);
    if (!texture) return FindShadowDepth(LookupHandle<ShadowMap>(handle));
    // Leave compressed textures as they are: decompressing is itself a draw, and would overwrite this draw's GPU state.
    const DeviceImage& onDevice = *texture->image->onDevice;
    gpu::Texture* wanted = IsCompressed(onDevice) ? onDevice.texture.get() : GetDedicatedTexture(*texture->image);
    const bool isTarget = IsDrawnOn(wanted) || std::ranges::count(state.targets, wanted, &gpu::Surface::texture);
    return isTarget ? nullptr : wanted;
}

static const gpu::VertexLayout& GetLayout(int weights) {
    using enum gpu::AttributeType;
    static const auto make = [](int weights) {
        const int size = int(sizeof(Vertex3D));
        gpu::VertexLayout layout = {size + weights * 5,
                                    {{Float3, offsetof(Vertex3D, position)},
                                     {Float3, offsetof(Vertex3D, normal)},
                                     {Float3, offsetof(Vertex3D, tangent)},
                                     {Float3, offsetof(Vertex3D, binormal)},
                                     {Color, offsetof(Vertex3D, diffuse)},
                                     {Color, offsetof(Vertex3D, specular)},
                                     {Float2, offsetof(Vertex3D, uv)},
                                     {Float2, offsetof(Vertex3D, layerUv)},
                                     {Float4, offsetof(Vertex3D, custom)}}};
        for (int first = size; first < layout.stride; first += 20) {
            layout.attributes.push_back({UByte4, first});
            layout.attributes.push_back({Float4, first + 4});
        }
        return layout;
    };
    static const std::array<gpu::VertexLayout, 3> layouts = {make(0), make(4), make(8)};
    return layouts[size_t(weights) / 4];
}

static gpu::Buffer* Update(MeshBuffer& buffer) {
    gpu::Device& device = *GetDevice();
    if (!buffer.gpuBuffer || IsFromOldDevice(buffer) || buffer.gpuBuffer->size != buffer.bytes.size())
        buffer.gpuBuffer = device.CreateBuffer(buffer.bytes.size(), buffer.bytes);
    else if (buffer.changedFrom != buffer.changedTo)
        device.UpdateBuffer(*buffer.gpuBuffer, buffer.changedFrom,
                            std::span(buffer.bytes).subspan(buffer.changedFrom, buffer.changedTo - buffer.changedFrom));
    buffer.changedFrom = buffer.changedTo = 0;
    buffer.deviceNumber = deviceNumber;
    return buffer.gpuBuffer.get();
}

static gpu::Texture* EnsureShadowDepth(ShadowMap& map) {
    ShadowTexture& shadowTexture = *map.texture;
    if (!shadowTexture.depth || IsFromOldDevice(shadowTexture)) {
        shadowTexture.depth = GetDevice()->CreateTexture({.width = map.size.width,
                                                          .height = map.size.height,
                                                          .format = FindDepthFormat(),
                                                          .usage = gpu::DepthTarget | gpu::Sampled});
        shadowTexture.deviceNumber = deviceNumber, shadowTexture.needsClear = true;
    }
    if (shadowTexture.depth && std::exchange(shadowTexture.needsClear, false))
        GetDevice()->ClearDepth(*shadowTexture.depth, 1);
    return shadowTexture.depth.get();
}

// Returns the blend state for a target with premultiplied alpha, which expects colours that the shader has multiplied
// by their alpha. Returns null if the blend mode doesn't need that.
static const gpu::BlendState* FindPremultipliedState(Blend blend) {
    switch (blend) {
        case Blend::Copy:
        case Blend::Replace: return &BlendRows[0].state;  // overwrites the target
        case Blend::Mix: return &RowOf(Blend::MixPremultiplied).state;
        case Blend::Add: return &RowOf(Blend::AddPremultiplied).state;
        case Blend::Subtract: return &RowOf(Blend::SubtractPremultiplied).state;
        case Blend::Inverted: return &RowOf(Blend::InvertedPremultiplied).state;
        case Blend::Mix4: return &RowOf(Blend::Mix4Premultiplied).state;
        case Blend::Add4: return &RowOf(Blend::Add4Premultiplied).state;
        default: return nullptr;
    }
}

static SceneValues DescribeScene(const SceneView& view, bool foggy) {
    SceneValues scene = {.toClipSpace = Matrix4(view.toClipSpace).rows};
    scene.targetOrigin = view.shadowTarget ? Point{} : GetDrawOrigin();
    if (const gpu::Texture* mask = GetMaskTexture())
        scene.maskPixel = {1.f / float(mask->desc.width), 1.f / float(mask->desc.height)};
    for (size_t i = 0; i < view.lights.size(); ++i) scene.lights[i] = Describe(view.lights[i], view.view);
    for (size_t i = 0; i < view.shadows.size(); ++i) {
        const ShadowMap* map = view.shadows[i];
        const gpu::Texture* depth = FindShadowDepth(map);
        if (!depth) continue;
        scene.toShadow[i] = Matrix4(view.toShadow[i]).rows;
        scene.shadowFade[i] = {map->bias, std::max(map->fadeDepth, 1e-6f), float(depth->desc.width),
                               float(depth->desc.height)};
        scene.shadowBlur[i] = GetBlur(*map);
    }
    if (foggy) {
        const Fog& fog = view.fog;
        const float range = fog.end == fog.start ? 1e-6f : fog.end - fog.start;
        scene.fog = {float(fog.kind), fog.end / range, -1 / range, fog.density};
    }
    return scene;
}

// Returns the matrix columns that produce x, y and z.
static std::array<Vec4, 3> GetColumns(const Matrix4D& m) {
    std::array<Vec4, 3> columns;
    for (size_t c = 0; c < 3; ++c)
        columns[c] = {float(m.rows[0][c]), float(m.rows[1][c]), float(m.rows[2][c]), float(m.rows[3][c])};
    return columns;
}
static void UploadMatrices(std::span<const Matrix4D> matrices) {
    static std::vector<std::array<Vec4, 3>> columns;
    columns.clear();
    for (const Matrix4D& matrix : matrices) columns.push_back(GetColumns(matrix));
    gpu::Device& device = *GetDevice();
    if (!state.matrices) state.matrices = device.CreateBuffer(MaxMatrices * sizeof columns[0]);
    device.UpdateBuffer(*state.matrices, 0, std::as_bytes(std::span(columns)));
    device.SetConstants(2, state.matrices.get());
}

static DepthTexture& GetDepth() {
    return graphics.target ? graphics.target->image->onDevice->depth : state.screenDepth;
}
gpu::Texture* EnsureDrawDepth() {
    DepthTexture& depth = GetDepth();
    const Size size = GetSurfaceSize(GetDrawTarget());
    if (!depth.texture || GetSurfaceSize({depth.texture.get()}) != size) {
        if (depth.texture) KeepUntilDrawn(depth.texture, GetSurfaceSize({depth.texture.get()}));
        depth.texture = GetDevice()->CreateTexture({.width = size.width,
                                                    .height = size.height,
                                                    .format = FindDepthFormat(),
                                                    .samples = GetDrawTarget().texture->desc.samples,
                                                    .usage = gpu::DepthTarget | gpu::Sampled});
        if (depth.texture) GetDevice()->ClearDepth(*depth.texture, 1);
    }
    depth.isClear = false;
    return depth.texture.get();
}

gpu::Texture* FindDepth(const Texture* texture) {
    const DepthTexture& depth = texture ? texture->image->onDevice->depth : state.screenDepth;
    return depth.texture && depth.texture->desc.samples == 1 ? depth.texture.get() : nullptr;
}

void ClearDepth(Rect area) {
    DepthTexture& depth = GetDepth();
    if (!depth.texture || depth.isClear) return;
    const Point origin = GetDrawOrigin();
    depth.isClear = SizeOf(area) == Size{depth.texture->desc.width, depth.texture->desc.height};
    area = Moved(area, origin.x, origin.y);
    BeginDirect().ClearDepth(*depth.texture, 1, &area);
}

// Binds the render targets for a custom pixel shader, or for the default one if `pixelShader` is 0. Returns false if
// the depth buffer can't be created.
static bool SetTarget(const SceneView& view, int pixelShader) {
    gpu::Device& device = *GetDevice();
    state.targets.clear();
    if (view.shadowTarget) {
        gpu::Texture* depth = EnsureShadowDepth(*view.shadowTarget);
        if (!depth) return false;
        device.SetTargets({}, depth);
        device.SetViewport({0, 0, depth->desc.width, depth->desc.height});
        device.SetScissor(nullptr);
        return true;
    }
    gpu::Texture* depth = EnsureDrawDepth();
    if (!depth) return false;
    state.targets.assign(1, GetDrawTarget());
    const Shader* shader = LookupHandle<Shader>(pixelShader);
    for (const auto& [texture, face, level] : view.extraTargets) {
        if (!shader) break;
        // The GPU would write arbitrary colours to a target that the shader has no output for.
        const std::string output = "result" + std::to_string(state.targets.size());
        const bool isWritten = texture && shader->source.find(output) != output.npos;
        state.targets.push_back({isWritten ? GetDedicatedTexture(*texture->image) : nullptr, face, level});
    }
    const Point origin = GetDrawOrigin();
    const Rect area = Moved(GetDrawSettings().area, origin.x, origin.y);
    for (const gpu::Surface& target : state.targets)
        if (target.texture) MarkDrawn(target);
    device.SetTargets(state.targets, depth);
    device.SetViewport(AreaAt(origin, graphics.targetSize));
    device.SetScissor(&area);
    return true;
}

// Binds the extra textures and constants of custom shaders.
static void SetCustomInputs(const Material& material) {
    gpu::Device& device = *GetDevice();
    const gpu::Filter filter = material.ink.smooth ? gpu::Filter::Linear : gpu::Filter::Point;
    for (int i = 0; i < 4; ++i) {
        gpu::Texture* texture = FindTexture(material.customTextures[size_t(i)]);
        UpdateMipmaps(texture);
        device.SetTexture(CustomUnit + i, texture,
                          {.filter = filter, .useMipmaps = texture && texture->desc.levels > 1});
    }
    for (int i = 0; i < 5; ++i) {
        ShaderConstants* constants = LookupHandle<ShaderConstants>(material.customConstants[size_t(i)]);
        device.SetConstants(3 + i, Update((constants ? *constants : state.noConstants).data));
    }
}

static void SetTextures(const Material& material, bool lit, MeshProgramKey& key) {
    for (const auto& [member, unit, option, needsLight, clamped] : TextureSlots) {
        const MaterialTexture& slot = material.*member;
        gpu::Texture* texture = needsLight && !lit ? nullptr : FindTexture(slot.handle);
        if (!texture || texture->desc.cube) continue;
        key.Set(option, 1);
        const bool smooth = material.ink.smooth && slot.filter != MaterialTexture::Nearest;
        if (smooth) UpdateMipmaps(texture);
        GetDevice()->SetTexture(unit, texture,
                                {.filter = smooth ? gpu::Filter(slot.filter) : gpu::Filter::Point,
                                 .maxAnisotropy = std::clamp(slot.samples, 1, 16),
                                 .useMipmaps = smooth && texture->desc.levels > 1,
                                 .u = clamped ? gpu::Address::Clamp : gpu::Address(slot.u - 1),
                                 .v = clamped ? gpu::Address::Clamp : gpu::Address(slot.v - 1)});
    }
}

static bool HasColor(const ColorF& c) { return c.red != 0 || c.green != 0 || c.blue != 0; }

static void SetLights(const Material& material, const SceneView& view, MeshProgramKey& key) {
    key.Set(Lit, 1);
    key.Set(Directional, view.lightCounts[0]), key.Set(Spots, view.lightCounts[1]),
        key.Set(Points, view.lightCounts[2]);
    key.Set(Specular, std::max({material.specular.red, material.specular.green, material.specular.blue}) > 1e-5f);
    key.Set(Ambient, HasColor(material.emissive) || HasColor(material.ambient));
    key.Set(Toon, material.kind == Material::Toon ? 1 : material.kind == Material::ToonSphere ? 2 : 0);
    for (int i = 0; i < 3; ++i)
        if (gpu::Texture* depth = FindShadowDepth(view.shadows[size_t(i)])) {
            key.Set(Shadows, i + 1);
            const int taps = int(std::ceil(GetBlur(*view.shadows[size_t(i)]))) + 1;
            key.Set(ShadowTaps, std::max({taps, 2, int(key.options[ShadowTaps])}));
            GetDevice()->SetTexture(ShadowUnit + i, depth);
        }
}

// How a draw is blended into the target.
struct Blending {
    const BlendRow& row;  // determines how the shader modifies the colours
    const gpu::BlendState& state;
    bool premultiplies;  // the shader also multiplies the colours by their alpha
    int opacity;         // 0 to 255
    bool translucent;    // some pixels may not be fully opaque
};
static Blending FindBlending(const MeshDraw& mesh, const Material& material) {
    const Ink ink = material.ink;
    const BlendRow& row = ink.blend == Blend::Copy ? BlendRows[0] : RowOf(ink.blend);
    const gpu::BlendState* premultiplied = material.premultiplied ? FindPremultipliedState(ink.blend) : nullptr;
    const int opacity = ink.blend == Blend::Copy ? 255 : int(ink.opacity);
    const gpu::Texture* texture = ink.opaque ? nullptr : FindTexture(material.texture.handle);
    return {row, premultiplied ? *premultiplied : row.state, premultiplied != nullptr, opacity,
            !mesh.opaque || opacity != 255 || mesh.opacity != 1 || (texture && !HasNoAlpha(*texture))};
}
static void PrepareColors(const Material& material, const Blending& blending, bool foggy, MeshProgramKey& key) {
    using enum BlendRow::Family;
    const BlendRow::Family family = blending.row.family;
    // Only float targets store colours brighter than 1. For others, the shader must clamp before it premultiplies.
    const bool clamps = blending.premultiplies && !(graphics.target && HasFloats(graphics.target->image->format));
    key.Set(MeshOption::Inverted, family == Inverse || family == OpacityScaledInverse);
    key.Set(MeshOption::Quadruple, family == BlendRow::Quadruple || family == OpacityScaledQuadruple);
    key.Set(MeshOption::OpacityScaled, family >= BlendRow::OpacityScaled);
    key.Set(MeshOption::Faded, family == BlendRow::Faded);
    key.Set(MeshOption::Premultiplied, blending.premultiplies);
    key.Set(MeshOption::Opaque, material.ink.opaque);
    key.Set(MeshOption::Translucent,
            blending.translucent || key.options[AllVaryings]);  // a custom shader can output any alpha
    key.Set(MeshOption::Discards, blending.row.discards && blending.translucent);
    key.Set(MeshOption::AlphaTested, material.alphaTest != Comparison::Always);
    key.Set(MeshOption::Foggy, foggy);
    key.Set(MeshOption::Tinted, foggy || clamps || family != Plain || material.ink.tint != Ink().tint ||
                                    material.added != Material().added);
}

// Returns the vectors that map (u, v, 1, 1) in the material's main texture to u and v in the GPU texture.
static std::array<Vec4, 2> GetTextureTransform(const MeshDraw& mesh, const MaterialTexture& slot) {
    Matrix4 transform = mesh.textureTransform ? *mesh.textureTransform : Matrix4();
    transform.rows[0][0] *= slot.scale.x, transform.rows[1][1] *= slot.scale.y;
    const Texture* texture = slot.handle > 0 ? LookupHandle<Texture>(slot.handle) : nullptr;
    const PointF offset = texture ? texture->offset : PointF{};
    const Size all = texture ? texture->image->size : Size{1, 1}, part = texture ? texture->size : all;
    const auto column = [&transform](size_t c, float first, int size, int of) -> Vec4 {
        const float scale = float(size) / float(of);
        return {transform.rows[0][c] * scale, transform.rows[1][c] * scale, transform.rows[2][c] * scale,
                transform.rows[3][c] * scale + first / float(of)};
    };
    return {column(0, offset.x, part.width, all.width), column(1, offset.y, part.height, all.height)};
}

static MaterialValues DescribeMaterial(const MeshDraw& mesh, const Material& material, const Blending& blending,
                                       const SceneView& view) {
    const auto [uvTransformU, uvTransformV] = GetTextureTransform(mesh, material.texture);
    const auto normalized = [](int value) { return float(value) / 255; };
    const auto normalizedVec4 = [normalized](const auto& three, float last) -> Vec4 {
        const auto& [a, b, c] = three;
        return {normalized(a), normalized(b), normalized(c), last};
    };
    ColorF emissive = material.emissive;
    for (const Light& light : view.lights.first(size_t(view.lightCounts[0]))) {
        emissive.red += material.ambient.red * light.ambient.red;
        emissive.green += material.ambient.green * light.ambient.green;
        emissive.blue += material.ambient.blue * light.ambient.blue;
    }
    const std::array fogs = {view.fog.color, Color{}, Color{255, 255, 255}};  // indexed by BlendRow::Fog
    const Color fog = fogs[blending.row.fog];
    const int passes = int(material.alphaTest) - 1;  // one bit each for less, equal and greater
    const ColorF outline = material.outlineColor;
    return {.diffuse = material.diffuse,
            .specular = material.specular,
            .ambient = material.ambient,
            .emissive = emissive,
            .tint = normalizedVec4(material.ink.tint, mesh.opacity * normalized(blending.opacity)),
            .added = normalizedVec4(material.added, std::max(material.power, 1e-11f)),
            .fogColor = normalizedVec4(std::array{fog.red, fog.green, fog.blue}, mesh.outline),
            .outlineColor = {outline.red, outline.green, outline.blue, 1},
            .custom = material.custom,
            .uvTransformU = uvTransformU,
            .uvTransformV = uvTransformV,
            .alphaTest = {float(passes & 1), float(passes >> 1 & 1), float(passes >> 2 & 1),
                          float(material.alphaReference)},
            .blends = {float(material.layer.blend), float(material.toonRamp.blend),
                       float(material.toonSpecularRamp.blend), float(material.sphereMap.blend)},
            .matrixCount = float(mesh.matrices.size()) / float(mesh.instances),
            .inkOpacity = normalized(blending.opacity),
            .toCamera = GetColumns(mesh.matrices[0])};
}

// Only depth matters in a shadow map. Sloped surfaces are biased by their change in depth over one texel in each of the
// two directions, because a lookup also samples the neighbouring texels and the surface would otherwise shadow itself.
// A blurred map samples further away, so it needs a larger bias.
static void SetDeviceState(const Material& material, const Blending& blending, const ShadowMap* shadowMap,
                           bool isOutline) {
    gpu::Device& device = *GetDevice();
    const bool isOpaque =
        shadowMap || (material.ink.blend == Blend::Mix && !blending.translucent);  // faster without blending
    device.SetBlend(isOpaque ? gpu::BlendState{} : blending.state);
    const Comparison comparison = shadowMap ? Comparison::LessEqual : material.depthComparison;
    device.SetDepth(
        {material.depthTest || shadowMap, material.depthWrite || shadowMap, gpu::Comparison(int(comparison) - 1)});
    constexpr std::array culls = {gpu::Cull::None, gpu::Cull::Back, gpu::Cull::Front};
    const Material::Cull cull = shadowMap ? Material::None : isOutline ? Material::Front : material.cull;
    device.SetRaster({.cull = culls[cull],
                      .wireframe = material.wireframe,
                      .depthBias = float(material.depthBias),
                      .slopeBias = shadowMap ? 2 + GetBlur(*shadowMap) : 0});
}

// Lights the mesh on the CPU, for GPUs that are too limited for the lighting shaders.
static void RenderLitOnCpu(const MeshDraw& mesh, const Material& material, const SceneView& view) {
    static MeshBuffer buffer;
    static const std::array<Matrix4D, 1> identity = {};
    MeshDraw lit = mesh;
    lit.vertices = &buffer, lit.matrices = identity, lit.weights = 0, lit.instances = 1,
    lit.colored = lit.prelit = true;
    Material litMaterial = material;
    litMaterial.diffuse = litMaterial.specular = {1, 1, 1, 1};
    if (litMaterial.kind != Material::Plain) {
        litMaterial.layer = litMaterial.toonRamp.handle ? litMaterial.toonRamp : litMaterial.sphereMap;
        litMaterial.layer.u = litMaterial.layer.v = MaterialTexture::Clamp;  // as in SetTextures
    }
    for (int instance = 0; instance < mesh.instances; ++instance) {
        const std::vector<Vertex3D> vertices = LightVertices(mesh, instance, material, view);
        buffer.bytes.resize(vertices.size() * sizeof(Vertex3D));
        buffer.Write(0, std::as_bytes(std::span(vertices)));
        RenderMesh(lit, litMaterial, view);
    }
}

void RenderMesh(const MeshDraw& mesh, const Material& material, const SceneView& view) {
    gpu::Device& device = BeginDirect();
    const bool isShadowPass = view.shadowTarget, isOutline = mesh.outline > 0,
               isUnlit = mesh.screenSpace || material.kind == Material::Unlit;
    const bool lit = !isUnlit && !isOutline && !isShadowPass && view.lighting && !mesh.prelit;
    const bool foggy = !isUnlit && !isShadowPass && view.fog.enabled;
    MeshProgramKey key = {
        .vertexShader = FindShader(material.vertexShader, ShaderKind::Vertex),
        .pixelShader = isOutline || isShadowPass ? 0 : FindShader(material.pixelShader, ShaderKind::Pixel)};
    const bool isCustom = key.vertexShader || key.pixelShader;
    const bool masked = !isShadowPass && (material.ink.masked || GetDrawSettings().masked) && GetMaskTexture();
    key.Set(AllVaryings, isCustom), key.Set(Colored, (mesh.colored || isCustom) && !isOutline),
        key.Set(Outline, isOutline);
    key.Set(Instanced, mesh.instances > 1), key.Set(Bones, mesh.weights), key.Set(Masked, masked);
    key.Set(VertexLit, mesh.prelit);

    if (!SetTarget(view, key.pixelShader)) return;
    if (!isOutline) SetTextures(material, lit, key);
    if (lit) SetLights(material, view, key);
    if (isCustom) SetCustomInputs(material);
    if (masked) device.SetTexture(MaskUnit, GetMaskTexture());
    const Blending blending = FindBlending(mesh, material);
    PrepareColors(material, blending, foggy, key);
    gpu::Program* program = FindProgram(key);
    if (!program && lit && !isCustom) return RenderLitOnCpu(mesh, material, view);
    gpu::Buffer *vertices = Update(*mesh.vertices), *indices = mesh.indices ? Update(*mesh.indices) : nullptr;
    if (!program || !vertices || (mesh.indices && !indices)) return;  // the error has already been logged

    SetDeviceState(material, blending, view.shadowTarget, isOutline);
    state.scene.Set(0, DescribeScene(view, foggy));
    state.material.Set(1, DescribeMaterial(mesh, material, blending, view));
    if (mesh.instances > 1 || mesh.weights) UploadMatrices(mesh.matrices);
    device.SetProgram(program);
    device.SetVertexBuffer(vertices, GetLayout(mesh.weights));
    const auto primitive = gpu::Primitive(int(mesh.primitive) - 1);
    if (!indices) return device.Draw(primitive, mesh.count, mesh.first);
    device.SetIndexBuffer(indices);
    device.DrawIndexed(primitive, mesh.count, mesh.first, mesh.instances);
}

}  // namespace library::hardware
