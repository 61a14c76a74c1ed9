// Vertex deformation on the CPU: morph targets, and skinning for meshes that exceed the GPU's bone or weight limits.
#pragma once
#include <span>
#include <vector>

#include "library/model/models.h"

namespace library {

// Returns a mesh's vertices with the morph targets (shapes) applied at these rates, ignoring rates below 1e-7. Normals
// are unchanged.
std::vector<Vertex3D> MorphVertices(const ModelBase& base, int mesh, std::span<const float> rates);

// Skins `vertices` in place using the mesh's weights. `bones` holds one matrix for each of the mesh's bones.
void SkinVertices(const ModelMeshBase& mesh, std::span<const Matrix4D> bones, std::span<Vertex3D> vertices);

}  // namespace library
