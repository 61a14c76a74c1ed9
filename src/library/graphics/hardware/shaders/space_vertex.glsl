// BONES=4, BONES=8: so many bones move a vertex; else its copy's one matrix. OUTLINE: the surface grows along its normals.
CONSTANTS2(MATRICES * 3);  // into the camera's space: what gives x, y, z
#if BONES > 0
attribute vec4 input9;
attribute vec4 input10;
#define vertexBones input9
#define vertexWeights input10
#endif
#if BONES > 4
attribute vec4 input11;
attribute vec4 input12;
#define vertexMoreBones input11
#define vertexMoreWeights input12
#endif

vec4 toX = vec4(0.0), toY = vec4(0.0), toZ = vec4(0.0);
void take(float matrix, float weight) {
    int first = (copyIndex * int(matrixCount) + int(matrix)) * 3;
    toX += constants2[first] * weight;
    toY += constants2[first + 1] * weight;
    toZ += constants2[first + 2] * weight;
}
vec3 toCamera(vec3 v, float w) {
    vec4 from = vec4(v, w);
    return vec3(dot(from, toX), dot(from, toY), dot(from, toZ));
}

// All that the pixels need, for a vertex that is here.
void put(vec3 corner) {
#if BONES > 0
    for (int i = 0; i < 4; ++i) take(vertexBones[i], vertexWeights[i]);
#else
    take(0.0, 1.0);
#endif
#if BONES > 4
    for (int i = 0; i < 4; ++i) take(vertexMoreBones[i], vertexMoreWeights[i]);
#endif
#ifdef OUTLINE
    corner += vertexNormal * outline;
    diffuseColor = outlineColor;
#else
    diffuseColor = diffuse * vertexDiffuse;
#endif
    position = toCamera(corner, 1.0);
    gl_Position = toTarget * vec4(position, 1.0);
    vec4 at = vec4(vertexPlace, 1.0, 1.0);
    place = vec2(dot(at, placeU), dot(at, placeV));
#if defined(LIT) || defined(WHOLE)
    normal = toCamera(vertexNormal, 0.0);
    specularColor = specular.rgb * vertexSpecular.rgb;
#endif
#if defined(BUMPED) || defined(WHOLE)
    tangent = toCamera(vertexTangent, 0.0);
    binormal = toCamera(vertexBinormal, 0.0);
#endif
#if defined(LAYERED) || defined(WHOLE)
    layerPlace = vertexLayerPlace;
#endif
#ifdef WHOLE
    ownColor = vertexOwn;
#endif
}

#ifndef OWN
void main() { put(vertexPosition); }
#endif
