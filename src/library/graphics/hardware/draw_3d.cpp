// 3D draws are submitted to the GPU immediately, after the commands queued in frame.h.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "library/graphics/hardware/blend_rows.h"
#include "library/graphics/hardware/device_images.h"
#include "library/graphics/hardware/frame.h"
#include "library/graphics/hardware/mesh_programs.h"
#include "library/graphics/hardware/operations.h"
#include "library/graphics/hardware/run.h"
#include "library/graphics/hardware/vertex_light.h"
#include "library/graphics/mesh.h"
#include "library/graphics/state.h"

namespace library::hardware {

using Four = std::array<float, 4>;
using Rows = std::array<Four, 4>;

// These structs match the constants in shaders/mesh.glsl.
struct SceneValues {
    Rows toTarget;
    std::array<Rows, 3> toShadow;
    std::array<Four, 3> shadowEdge;
    Four fog;
    PointF targetCorner, maskPixel;
    Four shadowBlur;
    struct Light {
        Four position, direction, diffuse, specular, ambient, attenuation, shadows;
    };
    std::array<Light, 6> lights;
};
struct SurfaceValues {
    ColorF diffuse, specular, ambient, emissive;
    Four bright, added, fogColor;  // the w components hold opacity, specular power and outline width
    ColorF outlineColor, own;
    Four placeU, placeV, tested, joins;
    float matrixCount, strength, room[2];
    std::array<Four, 3> toCamera;  // used if the draw has a single matrix
};

// A constant buffer that is uploaded only when it changes. The structs contain only vec4s, so memcmp can compare them.
template <class Values>
struct Sent {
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
    Sent<SceneValues> scene;
    Sent<SurfaceValues> surface;
    std::shared_ptr<gpu::Buffer> matrices;
    std::vector<gpu::Surface> targets;  // render targets of the current draw
    ShaderConstants noConstants;        // zeros, bound to the slots for which a surface supplies no constants
    DepthTexture screenDepth;
} state;

// After a GPU context loss a new device is opened. Resources with an older device number are then recreated on use.
static int deviceNumber = 1;
void Forget3D() {
    state = {};
    ForgetMeshPrograms();
    ++deviceNumber;
}
template <class Made>
static bool IsGone(const Made& made) {
    return made.deviceNumber != deviceNumber;
}

int CountTargets() { return GetDevice()->MaxTargets(); }
int CountMatrices() {
    constexpr int Others = 46;  // vertex shader constants other than the matrices
    return std::min((GetDevice()->MaxConstants() - Others) / 3, MostMatrices);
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

static Four With(const auto& three, float last) {
    const auto& [x, y, z] = three;
    return {float(x), float(y), float(z), last};
}
static Four With(const ColorF& c, float last) { return {c.red, c.green, c.blue, last}; }

static SceneValues::Light Describe(const Light& light, const Matrix4D& view) {
    const auto see = [&view](const VectorD& v, double w, float last) -> Four {
        const auto [x, y, z, unused] = TransformVector(v, view, w);
        return {float(x), float(y), float(z), last};
    };
    const float outer = std::cos(light.outerCone / 2), fading = std::cos(light.innerCone / 2) - outer;
    return {.position = see(light.position, 1, light.range * light.range),
            .direction = see(Normalize(light.direction), 0, std::max(light.falloff, 1e-6f)),
            .diffuse = With(light.diffuse, outer),
            .specular = With(light.specular, 1 / (std::abs(fading) < 1e-7f ? 1e-5f : fading)),
            .ambient = With(light.ambient, 0),
            .attenuation = With(light.attenuation, 0),
            .shadows = With(light.shadows, 0)};
}

// The textures of a surface, each with its texture unit and the shader option that it enables.
static constexpr struct {
    SurfaceTexture Surface::*texture;
    int unit;
    Word word;
    bool needsLight;
    bool ends;  // always clamped, because the strongest light maps to the texture's edge or beyond
} Pictures[] = {{&Surface::texture, 0, Textured, false, false}, {&Surface::layer, 7, Layered, false, false},
                {&Surface::normals, 1, Bumped, true, false},    {&Surface::shine, 2, Shiny, true, false},
                {&Surface::toon, 3, ToonMap, true, true},       {&Surface::toonShine, 4, ToonShineMap, true, true},
                {&Surface::sphere, 5, Sphere, true, true}};
// The first units of the remaining textures: three shadow maps, four for custom shaders, and the mask.
constexpr int ShadowUnit = 8, CustomUnit = 11, MaskUnit = 15;

// Returns null if nothing has been drawn to the shadow map.
static gpu::Texture* FindShadowDepth(const ShadowMap* map) {
    return map && map->texture && !IsGone(*map->texture) ? map->texture->depth.get() : nullptr;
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
    gpu::Texture* wanted = IsCompressed(onDevice) ? onDevice.texture.get() : TakeOwnTexture(*texture->image);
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
                                     {Float2, offsetof(Vertex3D, place)},
                                     {Float2, offsetof(Vertex3D, layerPlace)},
                                     {Float4, offsetof(Vertex3D, own)}}};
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
    if (!buffer.device || IsGone(buffer) || buffer.device->size != buffer.bytes.size())
        buffer.device = device.CreateBuffer(buffer.bytes.size(), buffer.bytes);
    else if (buffer.changedFrom != buffer.changedTo)
        device.UpdateBuffer(*buffer.device, buffer.changedFrom,
                            std::span(buffer.bytes).subspan(buffer.changedFrom, buffer.changedTo - buffer.changedFrom));
    buffer.changedFrom = buffer.changedTo = 0;
    buffer.deviceNumber = deviceNumber;
    return buffer.device.get();
}

static gpu::Texture* TakeShadowDepth(ShadowMap& map) {
    ShadowTexture& own = *map.texture;
    if (!own.depth || IsGone(own)) {
        own.depth = GetDevice()->CreateTexture({.width = map.size.width,
                                                .height = map.size.height,
                                                .format = FindDepthFormat(),
                                                .usage = gpu::DepthTarget | gpu::Sampled});
        own.deviceNumber = deviceNumber, own.fresh = true;
    }
    if (own.depth && std::exchange(own.fresh, false)) GetDevice()->ClearDepth(*own.depth, 1);
    return own.depth.get();
}

// Returns the equivalent of a blend mode for a target with premultiplied alpha.
static const BlendRow& FindPremultipliedRow(Blend blend) {
    switch (blend) {
        case Blend::Mix: return RowOf(Blend::MixPremultiplied);
        case Blend::Add: return RowOf(Blend::AddPremultiplied);
        case Blend::Subtract: return RowOf(Blend::SubtractPremultiplied);
        case Blend::Inverted: return RowOf(Blend::InvertedPremultiplied);
        case Blend::Mix4: return RowOf(Blend::Mix4Premultiplied);
        case Blend::Add4: return RowOf(Blend::Add4Premultiplied);
        default: return RowOf(blend);
    }
}

static SceneValues DescribeScene(const SceneView& view, bool foggy) {
    SceneValues scene = {.toTarget = Matrix4(view.toTarget).rows};
    scene.targetCorner = view.into ? Point{} : GetDrawCorner();
    if (const gpu::Texture* mask = GetMaskTexture())
        scene.maskPixel = {1.f / float(mask->desc.width), 1.f / float(mask->desc.height)};
    for (size_t i = 0; i < view.lights.size(); ++i) scene.lights[i] = Describe(view.lights[i], view.view);
    for (size_t i = 0; i < view.shadows.size(); ++i) {
        const ShadowMap* map = view.shadows[i];
        const gpu::Texture* depth = FindShadowDepth(map);
        if (!depth) continue;
        scene.toShadow[i] = Matrix4(view.toShadow[i]).rows;
        scene.shadowEdge[i] = {map->bias, std::max(map->edge, 1e-6f), float(depth->desc.width),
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
static std::array<Four, 3> GetColumns(const Matrix4D& m) {
    std::array<Four, 3> columns;
    for (size_t c = 0; c < 3; ++c)
        columns[c] = {float(m.rows[0][c]), float(m.rows[1][c]), float(m.rows[2][c]), float(m.rows[3][c])};
    return columns;
}
static void SendMatrices(std::span<const Matrix4D> matrices) {
    static std::vector<std::array<Four, 3>> columns;
    columns.clear();
    for (const Matrix4D& matrix : matrices) columns.push_back(GetColumns(matrix));
    gpu::Device& device = *GetDevice();
    if (!state.matrices) state.matrices = device.CreateBuffer(MostMatrices * sizeof columns[0]);
    device.UpdateBuffer(*state.matrices, 0, std::as_bytes(std::span(columns)));
    device.SetConstants(2, state.matrices.get());
}

static DepthTexture& GetDepth() {
    return graphics.target ? graphics.target->image->onDevice->depth : state.screenDepth;
}
gpu::Texture* TakeDrawDepth() {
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
    const Point corner = GetDrawCorner();
    depth.isClear = SizeOf(area) == Size{depth.texture->desc.width, depth.texture->desc.height};
    area = Moved(area, corner.x, corner.y);
    BeginDirect().ClearDepth(*depth.texture, 1, &area);
}

// Binds the render targets. Returns false if the depth buffer can't be created.
static bool SetTarget(const SceneView& view, bool further) {
    gpu::Device& device = *GetDevice();
    state.targets.clear();
    if (view.into) {
        gpu::Texture* depth = TakeShadowDepth(*view.into);
        if (!depth) return false;
        device.SetTargets({}, depth);
        device.SetViewport({0, 0, depth->desc.width, depth->desc.height});
        device.SetScissor(nullptr);
        return true;
    }
    gpu::Texture* depth = TakeDrawDepth();
    if (!depth) return false;
    state.targets.assign(1, GetDrawTarget());
    for (const auto& [texture, face, level] : view.furtherTargets)
        if (further) state.targets.push_back({TakeOwnTexture(*texture->image), face, level});
    const Point corner = GetDrawCorner();
    const Rect area = Moved(GetDrawSettings().area, corner.x, corner.y);
    for (const gpu::Surface& target : state.targets) MarkDrawn(target);
    device.SetTargets(state.targets, depth);
    device.SetViewport(AreaAt(corner, graphics.targetSize));
    device.SetScissor(&area);
    return true;
}

// Binds the extra textures and constants of custom shaders.
static void SetOwnInputs(const Surface& surface) {
    gpu::Device& device = *GetDevice();
    const gpu::Filter filter = surface.ink.smooth ? gpu::Filter::Linear : gpu::Filter::Point;
    for (int i = 0; i < 4; ++i) {
        gpu::Texture* texture = FindTexture(surface.ownTextures[size_t(i)]);
        UpdateLevels(texture);
        device.SetTexture(CustomUnit + i, texture,
                          {.filter = filter, .mipLinear = texture && texture->desc.levels > 1});
    }
    for (int i = 0; i < 5; ++i) {
        ShaderConstants* constants = LookupHandle<ShaderConstants>(surface.ownConstants[size_t(i)]);
        device.SetConstants(3 + i, Update((constants ? *constants : state.noConstants).data));
    }
}

static void SetPictures(const Surface& surface, bool lit, Task& task) {
    for (const auto& [member, unit, word, needsLight, ends] : Pictures) {
        const SurfaceTexture& picture = surface.*member;
        gpu::Texture* texture = needsLight && !lit ? nullptr : FindTexture(picture.handle);
        if (!texture || texture->desc.cube) continue;
        task.Do(word, 1);
        const bool smooth = surface.ink.smooth && picture.filter != SurfaceTexture::Nearest;
        if (smooth) UpdateLevels(texture);
        GetDevice()->SetTexture(unit, texture,
                                {.filter = smooth ? gpu::Filter(picture.filter) : gpu::Filter::Point,
                                 .samples = std::clamp(picture.samples, 1, 16),
                                 .mipLinear = smooth && texture->desc.levels > 1,
                                 .u = ends ? gpu::Address::Clamp : gpu::Address(picture.u - 1),
                                 .v = ends ? gpu::Address::Clamp : gpu::Address(picture.v - 1)});
    }
}

static bool HasColor(const ColorF& c) { return c.red != 0 || c.green != 0 || c.blue != 0; }

static void SetLights(const Surface& surface, const SceneView& view, Task& task) {
    task.Do(Lit, 1);
    task.Do(Directional, view.counts[0]), task.Do(Spots, view.counts[1]), task.Do(Points, view.counts[2]);
    task.Do(Specular, std::max({surface.specular.red, surface.specular.green, surface.specular.blue}) > 1e-5f);
    task.Do(Glowing, HasColor(surface.emissive) || HasColor(surface.ambient));
    task.Do(Toon, surface.kind == Surface::Toon ? 1 : surface.kind == Surface::ToonSphere ? 2 : 0);
    for (int i = 0; i < 3; ++i)
        if (gpu::Texture* depth = FindShadowDepth(view.shadows[size_t(i)])) {
            task.Do(Shadows, i + 1);
            const int taps = int(std::ceil(GetBlur(*view.shadows[size_t(i)]))) + 1;
            task.Do(ShadowTaps, std::max({taps, 2, int(task.words[ShadowTaps])}));
            GetDevice()->SetTexture(ShadowUnit + i, depth);
        }
}

// How a draw is blended into the target.
struct Meeting {
    const BlendRow& row;    // determines how the shader modifies the colours
    const BlendRow& state;  // supplies the blend state; may differ from `row` if the target has premultiplied alpha
    int strength;           // opacity, 0 to 255
    bool translucent;       // some pixels may not be fully opaque
};
static Meeting FindMeeting(const MeshDraw& mesh, const Surface& surface) {
    const Ink ink = surface.ink;
    const BlendRow& row = ink.blend == Blend::Copy ? BlendRows[0] : RowOf(ink.blend);
    const int strength = ink.blend == Blend::Copy ? 255 : int(ink.strength);
    const gpu::Texture* texture = ink.opaque ? nullptr : FindTexture(surface.texture.handle);
    return {row, surface.premultiplied ? FindPremultipliedRow(ink.blend) : row, strength,
            !mesh.opaque || strength != 255 || mesh.opacity != 1 || (texture && !HasNoAlpha(*texture))};
}
static void PrepareColors(const Surface& surface, const Meeting& meeting, bool foggy, Task& task) {
    using enum BlendRow::Family;
    const BlendRow::Family family = meeting.row.family;
    const bool multiplies = &meeting.state != &meeting.row;
    task.Do(Word::Inverted, family == Inverse || family == StrongInverse);
    task.Do(Word::Quadruple, family == BlendRow::Quadruple || family == StrongQuadruple);
    task.Do(Word::Strong, family >= BlendRow::Strong);
    task.Do(Word::Faded, family == BlendRow::Faded);
    task.Do(Word::Premultiplied, multiplies);
    task.Do(Word::Opaque, surface.ink.opaque);
    task.Do(Word::Translucent, meeting.translucent || task.words[Whole]);  // a custom shader can output any alpha
    task.Do(Word::Discards, meeting.row.discards && meeting.translucent);
    task.Do(Word::Tested, surface.alphaTest != Comparison::Always);
    task.Do(Word::Foggy, foggy);
    task.Do(Word::Tinted, foggy || multiplies || family != Plain || surface.ink.bright != Ink().bright ||
                              surface.added != Surface().added);
}

// Returns the vectors that map (u, v, 1, 1) in the surface's main texture to u and v in the GPU texture.
static std::array<Four, 2> PlacePicture(const MeshDraw& mesh, const SurfaceTexture& picture) {
    Matrix4 place = mesh.texturePlace ? *mesh.texturePlace : Matrix4();
    place.rows[0][0] *= picture.scale.x, place.rows[1][1] *= picture.scale.y;
    const Texture* texture = picture.handle > 0 ? LookupHandle<Texture>(picture.handle) : nullptr;
    const PointF corner = texture ? texture->corner : PointF{};
    const Size all = texture ? texture->image->size : Size{1, 1}, part = texture ? texture->size : all;
    const auto column = [&place](size_t c, float first, int size, int of) -> Four {
        const float scale = float(size) / float(of);
        return {place.rows[0][c] * scale, place.rows[1][c] * scale, place.rows[2][c] * scale,
                place.rows[3][c] * scale + first / float(of)};
    };
    return {column(0, corner.x, part.width, all.width), column(1, corner.y, part.height, all.height)};
}

static SurfaceValues DescribeSurface(const MeshDraw& mesh, const Surface& surface, const Meeting& meeting,
                                     const SceneView& view) {
    const auto [placeU, placeV] = PlacePicture(mesh, surface.texture);
    const auto share = [](int value) { return float(value) / 255; };
    const auto shares = [share](const auto& three, float last) -> Four {
        const auto& [a, b, c] = three;
        return {share(a), share(b), share(c), last};
    };
    ColorF emissive = surface.emissive;
    for (const Light& light : view.lights.first(size_t(view.counts[0]))) {
        emissive.red += surface.ambient.red * light.ambient.red;
        emissive.green += surface.ambient.green * light.ambient.green;
        emissive.blue += surface.ambient.blue * light.ambient.blue;
    }
    const std::array fogs = {view.fog.color, Color{}, Color{255, 255, 255}};  // indexed by BlendRow::Fog
    const Color fog = fogs[meeting.row.fog];
    const int passes = int(surface.alphaTest) - 1;  // one bit each for less, equal and greater
    const ColorF outline = surface.outlineColor;
    return {
        .diffuse = surface.diffuse,
        .specular = surface.specular,
        .ambient = surface.ambient,
        .emissive = emissive,
        .bright = shares(surface.ink.bright, mesh.opacity * share(meeting.strength)),
        .added = shares(surface.added, std::max(surface.power, 1e-11f)),
        .fogColor = shares(std::array{fog.red, fog.green, fog.blue}, mesh.outline),
        .outlineColor = {outline.red, outline.green, outline.blue, 1},
        .own = surface.own,
        .placeU = placeU,
        .placeV = placeV,
        .tested = {float(passes & 1), float(passes >> 1 & 1), float(passes >> 2 & 1), float(surface.alphaReference)},
        .joins = {float(surface.layer.join), float(surface.toon.join), float(surface.toonShine.join),
                  float(surface.sphere.join)},
        .matrixCount = float(mesh.matrices.size()) / float(mesh.copies),
        .strength = share(meeting.strength),
        .toCamera = GetColumns(mesh.matrices[0])};
}

// Only depth matters in a shadow map. Sloped surfaces are biased by their change in depth over one texel in each of the
// two directions, because a lookup also samples the neighbouring texels and the surface would otherwise shadow itself.
// A blurred map samples further away, so it needs a larger bias.
static void SetDeviceState(const Surface& surface, const Meeting& meeting, const ShadowMap* inMap, bool isOutline) {
    gpu::Device& device = *GetDevice();
    const bool covers = inMap || (surface.ink.blend == Blend::Mix && !meeting.translucent);  // faster without blending
    device.SetBlend(covers ? gpu::BlendState{} : meeting.state.state);
    const Comparison comparison = inMap ? Comparison::LessEqual : surface.depthComparison;
    device.SetDepth({surface.depthTest || inMap, surface.depthWrite || inMap, gpu::Comparison(int(comparison) - 1)});
    constexpr std::array culls = {gpu::Cull::None, gpu::Cull::Back, gpu::Cull::Front};
    const Surface::Cull cull = inMap ? Surface::None : isOutline ? Surface::Front : surface.cull;
    device.SetRaster({.cull = culls[cull],
                      .wireframe = surface.wireframe,
                      .depthBias = float(surface.depthBias),
                      .slopeBias = inMap ? 2 + GetBlur(*inMap) : 0});
}

// Lights the mesh on the CPU, for GPUs that are too limited for the lighting shaders.
static void RenderLitByProcessor(const MeshDraw& mesh, const Surface& surface, const SceneView& view) {
    static MeshBuffer buffer;
    static const std::array<Matrix4D, 1> still = {};
    MeshDraw lit = mesh;
    lit.vertices = &buffer, lit.matrices = still, lit.weights = 0, lit.copies = 1, lit.colored = lit.lit = true;
    Surface own = surface;
    own.diffuse = own.specular = {1, 1, 1, 1};
    if (own.kind != Surface::Plain) {
        own.layer = own.toon.handle ? own.toon : own.sphere;
        own.layer.u = own.layer.v = SurfaceTexture::Clamp;  // as in SetPictures
    }
    for (int copy = 0; copy < mesh.copies; ++copy) {
        const std::vector<Vertex3D> vertices = LightVertices(mesh, copy, surface, view);
        buffer.bytes.resize(vertices.size() * sizeof(Vertex3D));
        buffer.Write(0, std::as_bytes(std::span(vertices)));
        RenderMesh(lit, own, view);
    }
}

void RenderMesh(const MeshDraw& mesh, const Surface& surface, const SceneView& view) {
    gpu::Device& device = BeginDirect();
    const bool inMap = view.into, isOutline = mesh.outline > 0, plain = mesh.pixels || surface.kind == Surface::Unlit;
    const bool lit = !plain && !isOutline && !inMap && view.lighting && !mesh.lit;
    const bool foggy = !plain && !inMap && view.fog.enabled;
    Task task = {.vertexShader = FindShader(surface.vertexShader, ShaderKind::Vertex),
                 .pixelShader = isOutline || inMap ? 0 : FindShader(surface.pixelShader, ShaderKind::Pixel)};
    const bool isOwn = task.vertexShader || task.pixelShader;
    const bool masked = !inMap && (surface.ink.masked || GetDrawSettings().masked) && GetMaskTexture();
    task.Do(Whole, isOwn), task.Do(Colored, (mesh.colored || isOwn) && !isOutline), task.Do(Outline, isOutline);
    task.Do(Copied, mesh.copies > 1), task.Do(Bones, mesh.weights), task.Do(Masked, masked);
    task.Do(VertexLit, mesh.lit);

    if (!SetTarget(view, task.pixelShader)) return;
    if (!isOutline) SetPictures(surface, lit, task);
    if (lit) SetLights(surface, view, task);
    if (isOwn) SetOwnInputs(surface);
    if (masked) device.SetTexture(MaskUnit, GetMaskTexture());
    const Meeting meeting = FindMeeting(mesh, surface);
    PrepareColors(surface, meeting, foggy, task);
    gpu::Program* program = FindProgram(task);
    if (!program && lit && !isOwn) return RenderLitByProcessor(mesh, surface, view);
    gpu::Buffer *vertices = Update(*mesh.vertices), *indices = mesh.indices ? Update(*mesh.indices) : nullptr;
    if (!program || !vertices || (mesh.indices && !indices)) return;  // the error has already been logged

    SetDeviceState(surface, meeting, view.into, isOutline);
    state.scene.Set(0, DescribeScene(view, foggy));
    state.surface.Set(1, DescribeSurface(mesh, surface, meeting, view));
    if (mesh.copies > 1 || mesh.weights) SendMatrices(mesh.matrices);
    device.SetProgram(program);
    device.SetVertexBuffer(vertices, GetLayout(mesh.weights));
    const auto primitive = gpu::Primitive(int(mesh.primitive) - 1);
    if (!indices) return device.Draw(primitive, mesh.count, mesh.first);
    device.SetIndexBuffer(indices);
    device.DrawIndexed(primitive, mesh.count, mesh.first, mesh.copies);
}

}  // namespace library::hardware
