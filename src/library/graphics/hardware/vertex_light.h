// Vertex transformation and lighting on the CPU, for GPUs that are too limited for the lighting shaders.
#pragma once
#include <vector>

#include "library/graphics/mesh.h"

namespace library::hardware {

// Returns the lit vertices of one instance of the mesh, in camera space. The shader must multiply the material's
// texture by `diffuse` and then add `specular`. `layerUv` holds coordinates in the toon ramp, or in the sphere map
// if there is none. Uses the formulas of mesh_pixel.glsl, but without shadows, normal maps or specular maps.
std::vector<Vertex3D> LightVertices(const MeshDraw& mesh, int instance, const Material& material,
                                    const SceneView& view);

}  // namespace library::hardware
