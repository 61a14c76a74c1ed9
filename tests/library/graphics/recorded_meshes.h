// Records 3D draws instead of rendering them, so that tests can inspect what the renderer receives without a GPU.
#pragma once
#include <cstring>
#include <optional>
#include <vector>

#include "library/graphics/mesh.h"
#include "library/graphics/state.h"

namespace library {

struct RecordedMesh {
    std::vector<Vertex3D> vertices;
    std::vector<uint32_t> indices;  // only the range that is drawn
    int count = 0, instances = 0, weights = 0;
    std::vector<Matrix4D> matrices;
    float outline = 0, opacity = 0;
    Material material;
    SceneView view;
    std::vector<Light> lights;
};

class MeshRecorder {
public:
    MeshRecorder() : originalBackEnd(graphics.backEnd), recordingBackEnd(*originalBackEnd) {
        draws.clear();
        recordingBackEnd.renderMesh = Record;
        graphics.backEnd = &recordingBackEnd;
    }
    ~MeshRecorder() { graphics.backEnd = originalBackEnd; }
    MeshRecorder(const MeshRecorder&) = delete;

    inline static std::vector<RecordedMesh> draws;

private:
    static void Record(const MeshDraw& mesh, const Material& material, const SceneView& view) {
        RecordedMesh draw = {.count = mesh.count,
                             .instances = mesh.instances,
                             .weights = mesh.weights,
                             .matrices = {mesh.matrices.begin(), mesh.matrices.end()},
                             .outline = mesh.outline,
                             .opacity = mesh.opacity,
                             .material = material,
                             .view = view,
                             .lights = {view.lights.begin(), view.lights.end()}};
        const size_t vertexSize = sizeof(Vertex3D) + size_t(mesh.weights) * 5;
        draw.vertices.resize(mesh.vertices->bytes.size() / vertexSize);
        for (size_t i = 0; i < draw.vertices.size(); ++i)
            std::memcpy(&draw.vertices[i], &mesh.vertices->bytes[i * vertexSize], sizeof(Vertex3D));
        if (mesh.indices) {
            draw.indices.resize(size_t(mesh.count));
            std::memcpy(draw.indices.data(), &mesh.indices->bytes[size_t(mesh.first) * 4], size_t(mesh.count) * 4);
        }
        draws.push_back(std::move(draw));
    }

    const BackEnd* originalBackEnd;
    BackEnd recordingBackEnd;
};

}  // namespace library
