// 3D models. A program fills a ModelBase with plain vectors and makes a handle of it; each Model made from it is one
// thing to see, with a place, a pose and colours of its own. In software drawing there are none.
//
// LookupHandle<Model> gives the record. What is changed there shows from the next draw on; nothing has to be told.
//     ModelBase cube = {.frames = {{}}, .materials = {{.texture = {bricks}}}, .meshes = {{.vertices = v, .indices =
//     i}}};
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "library/graphics/draw_3d.h"

namespace library {

struct ModelLook {  // times what it stands on: a mesh's its frame's, a frame's its parent's, the first's the model's
    bool visible = true;
    float opacity = 1;
    ColorF diffuse = {1, 1, 1, 1}, ambient = diffuse, specular = diffuse, emissive = diffuse;
};

struct ModelFrameBase {
    int parent = -1;  // a frame before this one; -1: the model itself
    Matrix4D place = {};
};
struct ModelBone {
    int frame = 0;
    Matrix4D toFrame = {};  // from the mesh at rest to the frame at rest
};
struct ModelWeight {
    int bone = 0;  // of the mesh
    float weight = 0;
};
struct ModelMeshBase {
    int frame = 0, material = 0;
    std::vector<Vertex3D> vertices = {};
    std::vector<uint32_t> indices = {};  // triangles
    // With weights the frames of these move it, not its own. Every vertex has equally many.
    std::vector<ModelBone> bones = {};
    std::vector<ModelWeight> weights = {};
    bool translucentVertices = false;
    bool drawnLast = false;  // after all others that let something through
};
struct ModelShapeBase {  // bends meshes: each vertex moves by its offset, as far as the model's rate says
    struct Offset {
        int mesh = 0, vertex = 0;
        Vector offset = {};
    };
    std::vector<Offset> offsets = {};
};
struct ModelBase {
    std::vector<ModelFrameBase> frames = {};
    std::vector<Surface> materials = {};
    std::vector<ModelMeshBase> meshes = {};
    std::vector<ModelShapeBase> shapes = {};
    std::vector<int> textures = {};  // deleted when the last model of this base has gone
    bool materialOrder = false;      // drawn by material; else opaque meshes first
};

struct ModelFrame {
    Matrix4D place = {};
    ModelLook look = {};
    Matrix4 texturePlace = {};  // what the places in its meshes' first pictures go through
};
struct ModelMesh {
    ModelLook look = {};
    std::optional<Ink> ink = {};  // in place of the material's
};
struct Model {
    static constexpr HandleType Type = HandleType::Model;
    Matrix4D place = {};
    ModelLook look = {};
    std::vector<ModelFrame> frames = {};  // these four keep the sizes of the base's, else nothing is drawn
    std::vector<ModelMesh> meshes = {};
    std::vector<Surface> materials = {};
    std::vector<float> shapeRates = {};
    // To show it many times: the world places of all frames, one set after the other. The next draw forgets them.
    // All copies use the outline width of the nearest one.
    std::vector<Matrix4D> copies = {};
    std::shared_ptr<void> companion = {};               // whatever goes with the model: its physics
    std::shared_ptr<struct ModelDrawing> drawing = {};  // the library's
};

enum class ModelPart : uint8_t { All, Translucent, Opaque };

Result<int> MakeModelBase(ModelBase base);  // fails when something in it names what isn't there
Result<int> MakeModel(int modelBase);       // the base's handle may go before its models
void DrawModel(int model, ModelPart part = ModelPart::All);
std::optional<bool> IsMeshTranslucent(int model, int mesh);
int GetRampTexture(int ramp);  // for `toon` with Join::Multiply: black to white, -1 in four steps, -2 evenly

void StartModels();  // the graphics run by then
void EndModels();

}  // namespace library
