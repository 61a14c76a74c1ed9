// Vertices that the processor moves: by shapes, and by bones that are too many for the graphics device.
#pragma once
#include <span>
#include <vector>

#include "library/model/models.h"

namespace library {

// One mesh as the shapes bend it at these rates; its normals stay. Rates below 1e-7 count for nothing.
std::vector<Vertex3D> MorphVertices(const ModelBase& base, int mesh, std::span<const float> rates);

// Vertices with the mesh's weights go through these matrices, one for each of its bones.
void SkinVertices(const ModelMeshBase& mesh, std::span<const Matrix4D> bones, std::span<Vertex3D> vertices);

}  // namespace library
