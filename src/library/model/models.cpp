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

constexpr int MaxModels = 32768;     // per handle type
constexpr size_t MaxGpuBones = 256;  // per mesh skinned on the GPU, where bone indices are bytes

struct ReadyMesh {
    MeshBuffer vertices, indices;
    int weights = 0;            // weights per vertex in the GPU buffer
    bool skinnedOnCpu = false;  // skinned on the CPU, because it has too many bones or weights for the GPU
    bool morphed = false;       // affected by a morph target
    bool colored = false;       // see MeshDraw
    VectorD lowest, highest;    // bounding box in the rest pose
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

bool HasIndex(const auto& list, int64_t index) { return index >= 0 && uint64_t(index) < list.size(); }

// Returns a description of the first error in `base`, or an empty string if it is valid.
std::string_view FindError(const ModelBase& base) {
    for (size_t i = 0; i < base.frames.size(); ++i)
        if (base.frames[i].parent < -1 || base.frames[i].parent >= int(i))
            return "a frame's parent is not an earlier frame";
    for (const ModelMeshBase& mesh : base.meshes) {
        if (!HasIndex(base.frames, mesh.frame)) return "a mesh's frame does not exist";
        if (!HasIndex(base.materials, mesh.material)) return "a mesh's material does not exist";
        for (const uint32_t index : mesh.indices)
            if (!HasIndex(mesh.vertices, index)) return "a vertex index is out of range";
        for (const ModelBone& bone : mesh.bones)
            if (!HasIndex(base.frames, bone.frame)) return "a bone's frame does not exist";
        for (const ModelWeight& weight : mesh.weights)
            if (!HasIndex(mesh.bones, weight.bone)) return "a weight's bone does not exist";
        if (mesh.vertices.empty() ? !mesh.weights.empty() : mesh.weights.size() % mesh.vertices.size() != 0)
            return "the vertices of a mesh have different numbers of weights";
    }
    for (const ModelShapeBase& shape : base.shapes)
        for (const ModelShapeBase::Offset& offset : shape.offsets)
            if (!HasIndex(base.meshes, offset.mesh) ||
                !HasIndex(base.meshes[size_t(offset.mesh)].vertices, offset.vertex))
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
                 weightsPerVertex = weights ? mesh.weights.size() / vertices.size() : 0;
    std::vector<std::byte> bytes(vertices.size() * size);
    std::byte* to = bytes.data();
    for (size_t i = 0; i < vertices.size(); ++i) {
        std::memcpy(to, &vertices[i], sizeof(Vertex3D));
        to += sizeof(Vertex3D);
        for (size_t first = 0; first < size_t(weights); first += 4) {
            Four four;
            for (size_t k = 0; k < 4 && first + k < weightsPerVertex; ++k) {
                const ModelWeight& weight = mesh.weights[i * weightsPerVertex + first + k];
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

ReadyMesh Prepare(ModelMeshBase& mesh) {
    ReadyMesh ready;
    const size_t weights = mesh.vertices.empty() ? 0 : mesh.weights.size() / mesh.vertices.size();
    ready.skinnedOnCpu = weights > 8 || (weights && mesh.bones.size() > std::min(MaxGpuBones, size_t(CountMatrices())));
    ready.weights = ready.skinnedOnCpu || !weights ? 0 : weights <= 4 ? 4 : 8;
    Pack(mesh.vertices, mesh, ready.weights, ready.vertices);
    const auto indices = std::as_bytes(std::span(mesh.indices));
    ready.indices.bytes.assign(indices.begin(), indices.end());
    if (mesh.vertices.empty()) return ready;
    ready.lowest = ready.highest = VectorD(mesh.vertices[0].position);
    for (const Vertex3D& vertex : mesh.vertices) {
        ready.colored |= vertex.diffuse != Vertex3D().diffuse || vertex.specular != Vertex3D().specular;
        mesh.translucentVertices |= FromARGB(vertex.diffuse).alpha != 255;
        const VectorD p(vertex.position);
        VectorD &low = ready.lowest, &high = ready.highest;
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    return ready;
}

ColorF Multiply(const ColorF& a, const ColorF& b) {
    return {a.red * b.red, a.green * b.green, a.blue * b.blue, a.alpha * b.alpha};
}
ModelAppearance Multiply(const ModelAppearance& a, const ModelAppearance& b) {
    return {a.visible && b.visible,           a.opacity * b.opacity,
            Multiply(a.diffuse, b.diffuse),   Multiply(a.ambient, b.ambient),
            Multiply(a.specular, b.specular), Multiply(a.emissive, b.emissive)};
}

}  // namespace

// State that a model keeps between draws.
struct ModelDrawing {
    std::shared_ptr<ReadyBase> base;
    std::vector<Matrix4D> transforms;          // world transforms of the frames
    std::vector<ModelAppearance> appearances;  // of the frames, then of the meshes, each combined with its parents'
    std::vector<float> shapeRates;             // the rates that `meshes` was computed for
    struct Mesh {                              // the model's own vertices, if they differ from the base's
        std::vector<Vertex3D> morphed;         // morphed vertices, kept for skinning on the CPU
        std::optional<MeshBuffer> buffer;
    };
    std::vector<Mesh> meshes;
};

namespace {

// Computes the world transforms and appearances. Parents precede their children, so one pass is enough. Returns false
// if the caller has resized the model's vectors.
bool Pose(Model& model) {
    ModelDrawing& drawing = *model.drawing;
    const ModelBase& base = drawing.base->base;
    const size_t frames = base.frames.size(), meshes = base.meshes.size();
    if (model.frames.size() != frames || model.meshes.size() != meshes ||
        model.materials.size() != base.materials.size() || model.shapeRates.size() != base.shapes.size())
        return false;
    drawing.transforms.resize(frames);
    drawing.appearances.resize(frames + meshes);
    for (size_t i = 0; i < frames; ++i) {
        const int parent = base.frames[i].parent;
        const ModelFrame& frame = model.frames[i];
        drawing.transforms[i] =
            MultiplyMatrix(frame.transform, parent < 0 ? model.transform : drawing.transforms[size_t(parent)]);
        drawing.appearances[i] =
            Multiply(frame.appearance, parent < 0 ? model.appearance : drawing.appearances[size_t(parent)]);
    }
    for (size_t i = 0; i < meshes; ++i)
        drawing.appearances[frames + i] =
            Multiply(model.meshes[i].appearance, drawing.appearances[size_t(base.meshes[i].frame)]);
    return true;
}

const ModelAppearance& AppearanceOf(const Model& model, size_t mesh) {
    return model.drawing->appearances[model.frames.size() + mesh];
}

bool IsTranslucent(const Model& model, size_t mesh) {
    const ModelMeshBase& base = model.drawing->base->base.meshes[mesh];
    const Material& material = model.materials[size_t(base.material)];
    const ModelAppearance& appearance = AppearanceOf(model, mesh);
    const Ink ink = model.meshes[mesh].ink.value_or(material.ink);
    return ink.blend != Blend::Mix || ink.opacity != 255 || appearance.opacity != 1 || base.translucentVertices ||
           material.diffuse.alpha * appearance.diffuse.alpha != 1 || material.texture.translucent;
}

// Recomputes the morphed vertices if a rate has changed.
void Morph(Model& model) {
    ModelDrawing& drawing = *model.drawing;
    if (drawing.shapeRates == model.shapeRates) return;
    drawing.shapeRates = model.shapeRates;
    const ReadyBase& base = *drawing.base;
    for (size_t i = 0; i < base.meshes.size(); ++i) {
        if (!base.meshes[i].morphed) continue;
        ModelDrawing::Mesh& mesh = drawing.meshes[i];
        mesh.morphed = MorphVertices(base.base, int(i), model.shapeRates);
        if (base.meshes[i].skinnedOnCpu) continue;
        if (!mesh.buffer) mesh.buffer.emplace();
        Pack(mesh.morphed, base.base.meshes[i], base.meshes[i].weights, *mesh.buffer);
        mesh.morphed.clear();
    }
}

// Widens an outline to a minimum width in pixels, so that it stays visible from a distance.
float WidenOutline(const Material& material, const Matrix4D& toCamera, const Matrix4D& toScreen) {
    const auto& origin = toCamera.rows[3];
    const auto xOnScreen = [&](double x) {
        const auto p = TransformVector(VectorD{origin[0] + x, origin[1], origin[2]}, toScreen);
        return p[0] / p[3];
    };
    const double pixels = std::abs(xOnScreen(material.outline) - xOnScreen(0));
    const double minPixels = material.minOutlinePixels < 1e-7f ? 1.125 : material.minOutlinePixels;
    if (!(pixels < minPixels)) return material.outline;  // NaN for an origin in the camera's plane
    return float(material.outline * (pixels < 1e-8 ? 1e7 : minPixels / pixels));
}

// Draws all instances of one mesh. `transforms` holds the frame transforms of each instance in turn.
void DrawMesh(Model& model, size_t index, std::span<const Matrix4D> transforms, const Matrix4D& view,
              const Matrix4D& toScreen) {
    ModelDrawing& drawing = *model.drawing;
    const ModelMeshBase& mesh = drawing.base->base.meshes[index];
    ReadyMesh& ready = drawing.base->meshes[index];
    const ModelAppearance& appearance = AppearanceOf(model, index);
    Material material = model.materials[size_t(mesh.material)];
    material.diffuse = Multiply(material.diffuse, appearance.diffuse),
    material.ambient = Multiply(material.ambient, appearance.ambient);
    material.specular = Multiply(material.specular, appearance.specular),
    material.emissive = Multiply(material.emissive, appearance.emissive);
    if (model.meshes[index].ink) material.ink = *model.meshes[index].ink;
    const bool outlined = (material.kind == Material::Toon || material.kind == Material::ToonSphere) &&
                          std::max(material.outline, material.minOutlinePixels) > 1e-6f;

    std::optional<MeshBuffer>& buffer = drawing.meshes[index].buffer;
    if (ready.skinnedOnCpu && !buffer) buffer.emplace();
    MeshDraw draw = {.vertices = buffer ? &*buffer : &ready.vertices,
                     .indices = &ready.indices,
                     .count = int(mesh.indices.size()),
                     .weights = ready.weights,
                     .opaque = !mesh.translucentVertices && material.diffuse.alpha == 1,
                     .colored = ready.colored,
                     .textureTransform = &model.frames[size_t(mesh.frame)].textureTransform,
                     .opacity = appearance.opacity};
    const size_t frames = model.frames.size(), instances = transforms.size() / frames;
    const size_t bones = mesh.weights.empty() ? 1 : mesh.bones.size();
    const size_t instancesPerDraw = ready.skinnedOnCpu ? 1 : std::max<size_t>(size_t(CountMatrices()) / bones, 1);
    float outline = outlined ? std::numeric_limits<float>::max() : 0;  // the width for the nearest instance
    for (size_t i = size_t(mesh.frame); outlined && i < transforms.size(); i += frames)
        outline = std::min(outline, WidenOutline(material, MultiplyMatrix(transforms[i], view), toScreen));
    std::vector<Matrix4D> matrices;
    for (size_t from = 0; from < instances; from += instancesPerDraw) {
        const size_t to = std::min(from + instancesPerDraw, instances);
        matrices.clear();
        for (size_t instance = from; instance < to; ++instance) {
            const auto frameTransforms = transforms.subspan(instance * frames, frames);
            if (mesh.weights.empty())
                matrices.push_back(MultiplyMatrix(frameTransforms[size_t(mesh.frame)], view));
            else
                for (const ModelBone& bone : mesh.bones)
                    matrices.push_back(
                        MultiplyMatrix(MultiplyMatrix(bone.toFrame, frameTransforms[size_t(bone.frame)]), view));
        }
        if (ready.skinnedOnCpu) {
            const auto& morphed = drawing.meshes[index].morphed;
            std::vector<Vertex3D> skinnedVertices = morphed.empty() ? mesh.vertices : morphed;
            SkinVertices(mesh, matrices, skinnedVertices);
            Pack(skinnedVertices, mesh, 0, *buffer);
            matrices.assign(1, {});
        }
        draw.matrices = matrices;
        draw.instances = int(to - from);
        draw.outline = 0;
        if (!material.onlyOutline) RenderMesh(draw, material);
        draw.outline = outline;
        if (draw.outline > 0) RenderMesh(draw, material);
    }
}

Model* FindPosedModel(int handle) {
    Model* model = LookupHandle<Model>(handle);
    return model && model->drawing && Pose(*model) ? model : nullptr;
}

}  // namespace

void DrawModel(int handle, ModelPart part) {
    Model* model = FindPosedModel(handle);
    if (!model || !CanDraw3D()) return;
    Morph(*model);
    const std::vector<Matrix4D> instances = std::exchange(model->instances, {});
    const ReadyBase& base = *model->drawing->base;
    const std::vector<Matrix4D>& transforms = instances.empty() ? model->drawing->transforms : instances;
    if (base.base.frames.empty() || transforms.size() % base.base.frames.size()) return;
    const Matrix4D view = GetCamera().view, toScreen = GetCameraToScreen(),
                   worldToScreen = MultiplyMatrix(view, toScreen);

    struct QueuedMesh {
        int rank;
        size_t mesh;
        auto operator<=>(const QueuedMesh&) const = default;
    };
    std::vector<QueuedMesh> queue;
    for (size_t i = 0; i < base.meshes.size(); ++i) {
        const ModelMeshBase& mesh = base.base.meshes[i];
        const ModelAppearance& appearance = AppearanceOf(*model, i);
        const Material& material = model->materials[size_t(mesh.material)];
        const float alpha = material.diffuse.alpha * appearance.diffuse.alpha;
        if (!appearance.visible || mesh.indices.empty() || !(alpha > 1e-7f)) continue;
        const bool translucent = !base.base.materialOrder && IsTranslucent(*model, i);
        if (part == (translucent ? ModelPart::Opaque : ModelPart::Translucent)) continue;
        const ReadyMesh& ready = base.meshes[i];
        const bool isRigid = mesh.weights.empty() && !ready.morphed && material.vertexShader <= 0;
        if (instances.empty() && isRigid &&
            IsBoxHidden(ready.lowest, ready.highest, MultiplyMatrix(transforms[size_t(mesh.frame)], worldToScreen)))
            continue;
        queue.push_back({base.base.materialOrder ? mesh.material : !translucent ? 0 : mesh.drawnLast ? 2 : 1, i});
    }
    std::ranges::sort(queue);
    for (const QueuedMesh& queued : queue) DrawMesh(*model, queued.mesh, transforms, view, toScreen);
}

std::optional<bool> IsMeshTranslucent(int handle, int mesh) {
    const Model* model = FindPosedModel(handle);
    if (!model || !HasIndex(model->meshes, mesh)) return {};
    return IsTranslucent(*model, size_t(mesh));
}

Result<int> MakeModelBase(ModelBase base) {
    if (!CanDraw3D()) return Report({"3D models require an OpenGL renderer"});
    if (const auto error = FindError(base); !error.empty()) return Report({FormatText("Invalid model: %s", error)});
    const int handle = AllocateHandle(HandleType::ModelBase);
    if (handle < 0) return GetHandleError(HandleType::ModelBase);
    auto ready = std::make_shared<ReadyBase>();
    for (ModelMeshBase& mesh : base.meshes) ready->meshes.push_back(Prepare(mesh));
    for (const ModelShapeBase& shape : base.shapes)
        for (const ModelShapeBase::Offset& offset : shape.offsets) ready->meshes[size_t(offset.mesh)].morphed = true;
    ready->base = std::move(base);
    LookupHandle<BaseRecord>(handle)->base = std::move(ready);
    return handle;
}

Result<int> MakeModel(int modelBase) {
    const BaseRecord* record = LookupHandle<BaseRecord>(modelBase);
    if (!record) return Report({"The model base does not exist"});
    const int handle = AllocateHandle(HandleType::Model);
    if (handle < 0) return GetHandleError(HandleType::Model);
    Model& model = *LookupHandle<Model>(handle);
    const ModelBase& base = record->base->base;
    for (const ModelFrameBase& frame : base.frames) model.frames.push_back({.transform = frame.transform});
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
    texture = MakeTexture(image).ValueOr(-1);
    if (texture >= 0) SetHandleDeleteNotify(texture, &texture);
    return texture;
}

static void DeleteAll() {
    DeleteHandlesOfType(HandleType::Live2DModel);
    DeleteHandlesOfType(HandleType::Model);
    DeleteHandlesOfType(HandleType::ModelBase);
}

void StartModels() {
    StartHandles<BaseRecord>(MaxModels, "ModelBase");
    StartHandles<Model>(MaxModels, "Model");
    SetModelHooks({.deleteAll = DeleteAll});
}

void EndModels() {
    SetModelHooks({});
    EndHandles(HandleType::Model);
    EndHandles(HandleType::ModelBase);
}

}  // namespace library
