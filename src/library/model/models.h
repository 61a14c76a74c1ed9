// 3D models. Fill in a ModelBase and create a handle for it, then create any number of Models from that handle. Each
// Model has its own position, pose and colours. Models require an OpenGL renderer.
//
//     ModelBase cube = {.frames = {{}},
//                       .materials = {{.texture = {bricks}}},
//                       .meshes = {{.vertices = v, .indices = i}}};
//
// A frame is a node in the model's transform hierarchy, and a shape is a morph target. To modify a model, get its
// struct with LookupHandle<Model>. Changes apply from the next draw, with no further call needed.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "library/graphics/draw_3d.h"

namespace library {

// Multiplied down the hierarchy: from the model to its root frames, and from each frame to its children and meshes.
struct ModelAppearance {
    bool visible = true;
    float opacity = 1;
    ColorF diffuse = {1, 1, 1, 1}, ambient = diffuse, specular = diffuse, emissive = diffuse;
};

struct ModelFrameBase {
    int parent = -1;  // index of an earlier frame, or -1 for the model itself
    Matrix4D transform = {};
};
struct ModelBone {
    int frame = 0;
    Matrix4D toFrame = {};  // inverse bind matrix: from mesh space to the frame's space in the rest pose
};
struct ModelWeight {
    int bone = 0;  // index into the mesh's `bones`
    float weight = 0;
};
struct ModelMeshBase {
    int frame = 0, material = 0;
    std::vector<Vertex3D> vertices = {};
    std::vector<uint32_t> indices = {};  // triangle list
    // If there are weights, the mesh follows its bones' frames instead of `frame`. They are listed vertex by vertex,
    // and every vertex must have the same number.
    std::vector<ModelBone> bones = {};
    std::vector<ModelWeight> weights = {};
    bool translucentVertices = false;  // set automatically if the alpha of a vertex colour is below 255
    bool drawnLast = false;            // drawn after all other translucent meshes
};
struct ModelShapeBase {  // moves each vertex by its offset times the shape's rate in Model::shapeRates
    struct Offset {
        int mesh = 0, vertex = 0;
        Vector offset = {};
    };
    std::vector<Offset> offsets = {};
};
struct ModelBase {
    std::vector<ModelFrameBase> frames = {};
    std::vector<Material> materials = {};
    std::vector<ModelMeshBase> meshes = {};
    std::vector<ModelShapeBase> shapes = {};
    std::vector<int> textures = {};  // deleted once the base and all of its models have been deleted
    bool materialOrder = false;      // draws meshes in material order instead of opaque meshes first
};

struct ModelFrame {
    Matrix4D transform = {};
    ModelAppearance appearance = {};
    Matrix4 textureTransform = {};  // texture coordinate transform for its meshes (see VertexList3D::textureTransform)
};
struct ModelMesh {
    ModelAppearance appearance = {};
    std::optional<Ink> ink = {};  // overrides the material's ink
};
struct Model {
    static constexpr HandleType Type = HandleType::Model;
    Matrix4D transform = {};
    ModelAppearance appearance = {};
    // These four lists must keep the same sizes as in the base, or nothing is drawn.
    std::vector<ModelFrame> frames = {};
    std::vector<ModelMesh> meshes = {};
    std::vector<Material> materials = {};
    std::vector<float> shapeRates = {};
    // To draw several instances at once, store the world transforms of all frames for each instance in turn. The next
    // draw clears the list. All instances use the outline width of the nearest one.
    std::vector<Matrix4D> instances = {};
    std::shared_ptr<void> userData = {};                // your data, released with the model, e.g. its physics
    std::shared_ptr<struct ModelDrawing> drawing = {};  // internal to the library
};

enum class ModelPart : uint8_t { All, Translucent, Opaque };

Result<int> MakeModelBase(ModelBase base);  // fails if any index in `base` is out of range
Result<int> MakeModel(int modelBase);       // you may delete the base's handle before its models
void DrawModel(int model, ModelPart part = ModelPart::All);
std::optional<bool> IsMeshTranslucent(int model, int mesh);
// Returns a black-to-white ramp to use as Material::toonRamp with TextureBlend::Multiply. Pass -1 for four steps or -2
// for a smooth gradient. Returns -1 for any other value.
int GetRampTexture(int ramp);

void StartModels();  // call after the graphics system has started
void EndModels();

}  // namespace library
