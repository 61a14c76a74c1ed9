#include "library/model/skinning.h"

namespace library {

std::vector<Vertex3D> MorphVertices(const ModelBase& base, int mesh, std::span<const float> rates) {
    std::vector<Vertex3D> vertices = base.meshes[size_t(mesh)].vertices;
    for (size_t i = 0; i < base.shapes.size(); ++i) {
        if (!(rates[i] >= 1e-7f)) continue;
        for (const ModelShapeBase::Offset& offset : base.shapes[i].offsets) {
            if (offset.mesh != mesh) continue;
            Vector& position = vertices[size_t(offset.vertex)].position;
            position = position + offset.offset * rates[i];
        }
    }
    return vertices;
}

void SkinVertices(const ModelMeshBase& mesh, std::span<const Matrix4D> bones, std::span<Vertex3D> vertices) {
    const size_t weightsPerVertex = vertices.empty() ? 0 : mesh.weights.size() / vertices.size();
    const ModelWeight* weight = mesh.weights.data();
    for (Vertex3D& vertex : vertices) {
        Matrix4D sum = {.rows = {}};
        for (const ModelWeight* end = weight + weightsPerVertex; weight != end; ++weight) {
            if (weight->weight == 0) continue;
            const Matrix4D& bone = bones[size_t(weight->bone)];
            for (size_t r = 0; r < 4; ++r)
                for (size_t c = 0; c < 3; ++c) sum.rows[r][c] += bone.rows[r][c] * double(weight->weight);
        }
        const auto move = [&sum](Vector& v, double w) {
            const auto moved = TransformVector(VectorD(v), sum, w);
            v = {float(moved[0]), float(moved[1]), float(moved[2])};
        };
        move(vertex.position, 1);
        move(vertex.normal, 0), move(vertex.tangent, 0), move(vertex.binormal, 0);
    }
}

}  // namespace library
