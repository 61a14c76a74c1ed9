// For graphics cards whose programs are too short for light: the processor moves the vertices and lights them.
#pragma once
#include <vector>

#include "library/graphics/mesh.h"

namespace library::hardware {

// One of the mesh's copies, in the camera's space. `diffuse` is what the surface's picture is multiplied with,
// `specular` what is added to that; `layerPlace` lies in the toon picture, or in the mirrored one where there is none.
// By the formulas of mesh_pixel.glsl, without shadows and without pictures of normals and shine.
std::vector<Vertex3D> LightVertices(const MeshDraw& mesh, int copy, const Surface& surface, const SceneView& view);

}  // namespace library::hardware
