#include "library/model/models.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <string_view>
#include <utility>

#include "library/core/log.h"
#include "library/graphics/hooks.h"
#include "library/graphics/mesh.h"
#include "library/graphics/textures.h"
#include "library/model/skinning.h"

namespace library {
namespace {

constexpr int MaximumModels = 32768;  // per handle type
constexpr size_t MostBones = 256;     // per mesh skinned on the GPU, where bone indices are bytes

struct ReadyMesh {
    MeshBuffer vertices, indices;
    int weights = 0;          // weights per vertex in the GPU buffer
    bool moved = false;       // skinned on the CPU, because it has too many bones or weights for the GPU
    bool bent = false;        // affected by a morph target
    bool colored = false;     // see MeshDraw
    VectorD lowest, highest;  // bounding box in the rest pose
};
struct ReadyBase {
    ModelBase base;
    std::vector<ReadyMesh> meshes;
    ~ReadyBase() {
        for (const int texture : base.textures) DeleteHandle(texture);
    }
};
struct BaseRecord {
    static constexpr HandleType Type = HandleType::ModelBase;
    std::shared_ptr<ReadyBase> base;
};

bool Has(const auto& list, int64_t index) { return index >= 0 && uint64_t(index) < list.size(); }

// Returns a description of the first error in `base`, or an empty string if it is valid.
std::string_view FindFault(const ModelBase& base) {
    for (size_t i = 0; i < base.frames.size(); ++i)
        if (base.frames[i].parent < -1 || base.frames[i].parent >= int(i))
            return "a frame's parent is not an earlier frame";
    for (const ModelMeshBase& mesh : base.meshes) {
        if (!Has(base.frames, mesh.frame)) return "a mesh's frame does not exist";
        if (!Has(base.materials, mesh.material)) return "a mesh's material does not exist";
        for (const uint32_t index : mesh.indices)
            if (!Has(mesh.vertices, index)) return "a vertex index is out of range";
        for (const ModelBone& bone : mesh.bones)
            if (!Has(base.frames, bone.frame)) return "a bone's frame does not exist";
        for (const ModelWeight& weight : mesh.weights)
            if (!Has(mesh.bones, weight.bone)) return "a weight's bone does not exist";
        if (mesh.vertices.empty() ? !mesh.weights.empty() : mesh.weights.size() % mesh.vertices.size() != 0)
            return "the vertices of a mesh have different numbers of weights";
    }
    for (const ModelShapeBase& shape : base.shapes)
        for (const ModelShapeBase::Offset& offset : shape.offsets)
            if (!Has(base.meshes, offset.mesh) || !Has(base.meshes[size_t(offset.mesh)].vertices, offset.vertex))
                return "a shape refers to a vertex that does not exist";
    return {};
}

// Packs vertices in the GPU's layout, in which each is followed by its bone indices and weights.
void Pack(std::span<const Vertex3D> vertices, const ModelMeshBase& mesh, int weights, MeshBuffer& buffer) {
    struct Four {
        std::array<uint8_t, 4> bones = {};
        std::array<float, 4> weights = {};
    };
    const size_t size = sizeof(Vertex3D) + size_t(weights) * 5,
                 given = weights ? mesh.weights.size() / vertices.size() : 0;
    std::vector<std::byte> bytes(vertices.size() * size);
    std::byte* to = bytes.data();
    for (size_t i = 0; i < vertices.size(); ++i) {
        std::memcpy(to, &vertices[i], sizeof(Vertex3D));
        to += sizeof(Vertex3D);
        for (size_t first = 0; first < size_t(weights); first += 4) {
            Four four;
            for (size_t k = 0; k < 4 && first + k < given; ++k) {
                const ModelWeight& weight = mesh.weights[i * given + first + k];
                four.bones[k] = uint8_t(weight.bone), four.weights[k] = weight.weight;
            }
            std::memcpy(to, four.bones.data(), 4);
            std::memcpy(to + 4, four.weights.data(), 16);
            to += 20;
        }
    }
    buffer.bytes.resize(bytes.size());
    buffer.Write(0, bytes);
}

ReadyMesh Prepare(const ModelMeshBase& mesh) {
    ReadyMesh ready;
    const size_t weights = mesh.vertices.empty() ? 0 : mesh.weights.size() / mesh.vertices.size();
    ready.moved = weights > 8 || (weights && mesh.bones.size() > std::min(MostBones, size_t(CountMatrices())));
    ready.weights = ready.moved || !weights ? 0 : weights <= 4 ? 4 : 8;
    Pack(mesh.vertices, mesh, ready.weights, ready.vertices);
    const auto indices = std::as_bytes(std::span(mesh.indices));
    ready.indices.bytes.assign(indices.begin(), indices.end());
    if (mesh.vertices.empty()) return ready;
    ready.lowest = ready.highest = VectorD(mesh.vertices[0].position);
    for (const Vertex3D& vertex : mesh.vertices) {
        ready.colored |= vertex.diffuse != Vertex3D().diffuse || vertex.specular != Vertex3D().specular;
        const VectorD p(vertex.position);
        VectorD &low = ready.lowest, &high = ready.highest;
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    return ready;
}

ColorF Times(const ColorF& a, const ColorF& b) {
    return {a.red * b.red, a.green * b.green, a.blue * b.blue, a.alpha * b.alpha};
}
ModelLook Times(const ModelLook& a, const ModelLook& b) {
    return {a.visible && b.visible,      a.opacity * b.opacity,         Times(a.diffuse, b.diffuse),
            Times(a.ambient, b.ambient), Times(a.specular, b.specular), Times(a.emissive, b.emissive)};
}

}  // namespace

// State that a model keeps between draws.
struct ModelDrawing {
    std::shared_ptr<ReadyBase> base;
    std::vector<Matrix4D> places;    // world transforms of the frames
    std::vector<ModelLook> looks;    // combined looks of the frames, followed by those of the meshes
    std::vector<float> shapeRates;   // the rates that `meshes` was computed for
    struct Mesh {                    // the model's own vertices, if they differ from the base's
        std::vector<Vertex3D> bent;  // morphed vertices, kept for skinning on the CPU
        std::optional<MeshBuffer> buffer;
    };
    std::vector<Mesh> meshes;
};

namespace {

// Computes the world transforms and looks. Parents precede their children, so one pass is enough. Returns false if the
// caller has resized the model's vectors.
bool Pose(Model& model) {
    ModelDrawing& own = *model.drawing;
    const ModelBase& base = own.base->base;
    const size_t frames = base.frames.size(), meshes = base.meshes.size();
    if (model.frames.size() != frames || model.meshes.size() != meshes ||
        model.materials.size() != base.materials.size() || model.shapeRates.size() != base.shapes.size())
        return false;
    own.places.resize(frames);
    own.looks.resize(frames + meshes);
    for (size_t i = 0; i < frames; ++i) {
        const int parent = base.frames[i].parent;
        const ModelFrame& frame = model.frames[i];
        own.places[i] = MultiplyMatrix(frame.place, parent < 0 ? model.place : own.places[size_t(parent)]);
        own.looks[i] = Times(frame.look, parent < 0 ? model.look : own.looks[size_t(parent)]);
    }
    for (size_t i = 0; i < meshes; ++i)
        own.looks[frames + i] = Times(model.meshes[i].look, own.looks[size_t(base.meshes[i].frame)]);
    return true;
}

const ModelLook& LookOf(const Model& model, size_t mesh) { return model.drawing->looks[model.frames.size() + mesh]; }

bool IsTranslucent(const Model& model, size_t mesh) {
    const ModelMeshBase& base = model.drawing->base->base.meshes[mesh];
    const Surface& surface = model.materials[size_t(base.material)];
    const ModelLook& look = LookOf(model, mesh);
    const Ink ink = model.meshes[mesh].ink.value_or(surface.ink);
    return ink.blend != Blend::Mix || ink.strength != 255 || look.opacity != 1 || base.translucentVertices ||
           surface.diffuse.alpha * look.diffuse.alpha != 1 || surface.texture.translucent;
}

// Recomputes the morphed vertices if a rate has changed.
void Morph(Model& model) {
    ModelDrawing& own = *model.drawing;
    if (own.shapeRates == model.shapeRates) return;
    own.shapeRates = model.shapeRates;
    const ReadyBase& base = *own.base;
    for (size_t i = 0; i < base.meshes.size(); ++i) {
        if (!base.meshes[i].bent) continue;
        ModelDrawing::Mesh& mesh = own.meshes[i];
        mesh.bent = MorphVertices(base.base, int(i), model.shapeRates);
        if (base.meshes[i].moved) continue;
        if (!mesh.buffer) mesh.buffer.emplace();
        Pack(mesh.bent, base.base.meshes[i], base.meshes[i].weights, *mesh.buffer);
        mesh.bent.clear();
    }
}

// Widens an outline to a minimum width in pixels, so that it stays visible from a distance.
float WidenOutline(const Surface& surface, const Matrix4D& toCamera, const Matrix4D& toScreen) {
    const auto& origin = toCamera.rows[3];
    const auto xOnScreen = [&](double x) {
        const auto p = TransformVector(VectorD{origin[0] + x, origin[1], origin[2]}, toScreen);
        return p[0] / p[3];
    };
    const double dots = std::abs(xOnScreen(surface.outline) - xOnScreen(0));
    const double least = surface.outlineDots < 1e-7f ? 1.125 : surface.outlineDots;
    if (!(dots < least)) return surface.outline;  // NaN for an origin in the camera's plane
    return float(surface.outline * (dots < 1e-8 ? 1e7 : least / dots));
}

// Draws one mesh for every copy. `places` holds the frame transforms of all copies.
void DrawMesh(Model& model, size_t index, std::span<const Matrix4D> places, const Matrix4D& view,
              const Matrix4D& toScreen) {
    ModelDrawing& own = *model.drawing;
    const ModelMeshBase& mesh = own.base->base.meshes[index];
    ReadyMesh& ready = own.base->meshes[index];
    const ModelLook& look = LookOf(model, index);
    Surface surface = model.materials[size_t(mesh.material)];
    surface.diffuse = Times(surface.diffuse, look.diffuse), surface.ambient = Times(surface.ambient, look.ambient);
    surface.specular = Times(surface.specular, look.specular),
    surface.emissive = Times(surface.emissive, look.emissive);
    if (model.meshes[index].ink) surface.ink = *model.meshes[index].ink;
    const bool outlined = (surface.kind == Surface::Toon || surface.kind == Surface::ToonSphere) &&
                          std::max(surface.outline, surface.outlineDots) > 1e-6f;

    std::optional<MeshBuffer>& buffer = own.meshes[index].buffer;
    if (ready.moved && !buffer) buffer.emplace();
    MeshDraw draw = {.vertices = buffer ? &*buffer : &ready.vertices,
                     .indices = &ready.indices,
                     .count = int(mesh.indices.size()),
                     .weights = ready.weights,
                     .opaque = !mesh.translucentVertices && surface.diffuse.alpha == 1,
                     .colored = ready.colored,
                     .texturePlace = &model.frames[size_t(mesh.frame)].texturePlace,
                     .opacity = look.opacity};
    const size_t frames = model.frames.size(), copies = places.size() / frames;
    const size_t bones = mesh.weights.empty() ? 1 : mesh.bones.size();
    const size_t atOnce = ready.moved ? 1 : std::max<size_t>(size_t(CountMatrices()) / bones, 1);
    float outline = outlined ? std::numeric_limits<float>::max() : 0;  // the width for the nearest copy
    for (size_t i = size_t(mesh.frame); outlined && i < places.size(); i += frames)
        outline = std::min(outline, WidenOutline(surface, MultiplyMatrix(places[i], view), toScreen));
    std::vector<Matrix4D> matrices;
    for (size_t from = 0; from < copies; from += atOnce) {
        const size_t to = std::min(from + atOnce, copies);
        matrices.clear();
        for (size_t copy = from; copy < to; ++copy) {
            const auto frame = places.subspan(copy * frames, frames);
            if (mesh.weights.empty())
                matrices.push_back(MultiplyMatrix(frame[size_t(mesh.frame)], view));
            else
                for (const ModelBone& bone : mesh.bones)
                    matrices.push_back(MultiplyMatrix(MultiplyMatrix(bone.toFrame, frame[size_t(bone.frame)]), view));
        }
        if (ready.moved) {
            const auto& bent = own.meshes[index].bent;
            std::vector<Vertex3D> moved = bent.empty() ? mesh.vertices : bent;
            SkinVertices(mesh, matrices, moved);
            Pack(moved, mesh, 0, *buffer);
            matrices.assign(1, {});
        }
        draw.matrices = matrices;
        draw.copies = int(to - from);
        draw.outline = 0;
        if (!surface.onlyOutline) RenderMesh(draw, surface);
        draw.outline = outline;
        if (draw.outline > 0) RenderMesh(draw, surface);
    }
}

Model* TakeModel(int handle) {
    Model* model = LookupHandle<Model>(handle);
    return model && model->drawing && Pose(*model) ? model : nullptr;
}

}  // namespace

void DrawModel(int handle, ModelPart part) {
    Model* model = TakeModel(handle);
    if (!model || !CanDraw3D()) return;
    Morph(*model);
    const std::vector<Matrix4D> copies = std::exchange(model->copies, {});
    const ReadyBase& base = *model->drawing->base;
    const std::vector<Matrix4D>& places = copies.empty() ? model->drawing->places : copies;
    if (base.base.frames.empty() || places.size() % base.base.frames.size()) return;
    const Matrix4D view = GetCamera().view, toScreen = GetCameraToScreen(),
                   worldToScreen = MultiplyMatrix(view, toScreen);

    struct Drawn {
        int rank;
        size_t mesh;
        auto operator<=>(const Drawn&) const = default;
    };
    std::vector<Drawn> drawn;
    for (size_t i = 0; i < base.meshes.size(); ++i) {
        const ModelMeshBase& mesh = base.base.meshes[i];
        const ModelLook& look = LookOf(*model, i);
        const Surface& surface = model->materials[size_t(mesh.material)];
        const float alpha = surface.diffuse.alpha * look.diffuse.alpha;
        if (!look.visible || mesh.indices.empty() || !(alpha > 1e-7f)) continue;
        const bool translucent = !base.base.materialOrder && IsTranslucent(*model, i);
        if (part == (translucent ? ModelPart::Opaque : ModelPart::Translucent)) continue;
        const ReadyMesh& ready = base.meshes[i];
        const bool isRigid = mesh.weights.empty() && !ready.bent && surface.vertexShader <= 0;
        if (copies.empty() && isRigid &&
            IsBoxHidden(ready.lowest, ready.highest, MultiplyMatrix(places[size_t(mesh.frame)], worldToScreen)))
            continue;
        drawn.push_back({base.base.materialOrder ? mesh.material : !translucent ? 0 : mesh.drawnLast ? 2 : 1, i});
    }
    std::ranges::sort(drawn);
    for (const Drawn& d : drawn) DrawMesh(*model, d.mesh, places, view, toScreen);
}

std::optional<bool> IsMeshTranslucent(int handle, int mesh) {
    const Model* model = TakeModel(handle);
    if (!model || !Has(model->meshes, mesh)) return {};
    return IsTranslucent(*model, size_t(mesh));
}

Result<int> MakeModelBase(ModelBase base) {
    if (!CanDraw3D()) return Report({"3D models require an OpenGL renderer"});
    if (const auto fault = FindFault(base); !fault.empty()) return Report({FormatText("Invalid model: %s", fault)});
    const int handle = AllocateHandle(HandleType::ModelBase);
    if (handle < 0) return WhyNoHandle(HandleType::ModelBase);
    auto ready = std::make_shared<ReadyBase>();
    for (const ModelMeshBase& mesh : base.meshes) ready->meshes.push_back(Prepare(mesh));
    for (const ModelShapeBase& shape : base.shapes)
        for (const ModelShapeBase::Offset& offset : shape.offsets) ready->meshes[size_t(offset.mesh)].bent = true;
    ready->base = std::move(base);
    LookupHandle<BaseRecord>(handle)->base = std::move(ready);
    return handle;
}

Result<int> MakeModel(int modelBase) {
    const BaseRecord* record = LookupHandle<BaseRecord>(modelBase);
    if (!record) return Report({"The model base does not exist"});
    const int handle = AllocateHandle(HandleType::Model);
    if (handle < 0) return WhyNoHandle(HandleType::Model);
    Model& model = *LookupHandle<Model>(handle);
    const ModelBase& base = record->base->base;
    for (const ModelFrameBase& frame : base.frames) model.frames.push_back({.place = frame.place});
    model.meshes.resize(base.meshes.size());
    model.materials = base.materials;
    model.shapeRates.resize(base.shapes.size());
    model.drawing = std::make_shared<ModelDrawing>();
    model.drawing->base = record->base;
    model.drawing->shapeRates = model.shapeRates;
    model.drawing->meshes.resize(base.meshes.size());
    return handle;
}

int GetRampTexture(int ramp) {
    static std::array<int, 2> ramps = {-1, -1};
    if (ramp != -1 && ramp != -2) return -1;
    int& texture = ramps[size_t(-1 - ramp)];
    if (texture >= 0) return texture;
    Image image = MakeImage(256, 8, XRGB32);
    if (!image) return -1;
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 256; ++x) image.Row<uint32_t>(y)[x] = 0x010101 * uint32_t(ramp == -1 ? x / 64 * 85 : x);
    texture = MakeTexture(image).Or(-1);
    if (texture >= 0) SetHandleDeleteNotify(texture, &texture);
    return texture;
}

static void DeleteAll() {
    DeleteHandlesOfType(HandleType::Live2DModel);
    DeleteHandlesOfType(HandleType::Model);
    DeleteHandlesOfType(HandleType::ModelBase);
}

void StartModels() {
    StartHandles<BaseRecord>(MaximumModels, "ModelBase");
    StartHandles<Model>(MaximumModels, "Model");
    SetModelHooks({.deleteAll = DeleteAll});
}

void EndModels() {
    SetModelHooks({});
    EndHandles(HandleType::Model);
    EndHandles(HandleType::ModelBase);
}

}  // namespace library
