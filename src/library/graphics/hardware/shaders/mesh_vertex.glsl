// The vertex shader for 3D draws. Options:
// BONES        the number of bones per vertex, 4 or 8; with 0, each instance has a single matrix
// INSTANCED=1  there are several instances
// OUTLINE      expands the surface along its normals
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

vec4 toX, toY, toZ;  // the vectors that transform a position to camera space
#if INSTANCED > 0 || BONES > 0
CONSTANTS2(MATRICES * 3);
#endif
#if BONES > 0
void addBone(float matrix, float weight) {
    int row = (instanceIndex * int(matrixCount) + int(matrix)) * 3;
    toX += constants2[row] * weight;
    toY += constants2[row + 1] * weight;
    toZ += constants2[row + 2] * weight;
}
#endif
vec3 toCamera(vec3 v, float w) {
    vec4 from = vec4(v, w);
    return vec3(dot(from, toX), dot(from, toY), dot(from, toZ));
}

// Writes all the outputs for a vertex at the position `corner`.
void writeVertex(vec3 corner) {
#if BONES > 0
    toX = toY = toZ = vec4(0.0);
    for (int i = 0; i < 4; ++i) addBone(vertexBones[i], vertexWeights[i]);
#if BONES > 4
    for (int i = 0; i < 4; ++i) addBone(vertexMoreBones[i], vertexMoreWeights[i]);
#endif
#elif INSTANCED > 0
    int row = instanceIndex * 3;
    toX = constants2[row], toY = constants2[row + 1], toZ = constants2[row + 2];
#else
    toX = toCameraRow(0), toY = toCameraRow(1), toZ = toCameraRow(2);
#endif
#ifdef COLORED
    diffuseColor = diffuse * vertexDiffuse;
    specularColor = specular.rgb * vertexSpecular.rgb;
#endif
    position = toCamera(corner, 1.0);
#ifdef OUTLINE
    vec3 outwards = toCamera(vertexNormal, 0.0);
    position += outwards * (outline / max(length(outwards), 1e-6));  // independent of the model's scale
#endif
    gl_Position = toClipSpace * vec4(position, 1.0);
    vec4 at = vec4(vertexUv, 1.0, 1.0);
    uv = vec2(dot(at, uvTransformU), dot(at, uvTransformV));
#if defined(LIT) || defined(ALL_VARYINGS)
    normal = toCamera(vertexNormal, 0.0);
#endif
#if defined(NORMAL_MAPPED) || defined(ALL_VARYINGS)
    tangent = toCamera(vertexTangent, 0.0);
    binormal = toCamera(vertexBinormal, 0.0);
#endif
#if defined(LAYERED) || defined(ALL_VARYINGS)
    layerUv = vertexLayerUv;
#endif
#ifdef ALL_VARYINGS
    customColor = vertexCustom;
#endif
}

#ifndef CUSTOM
void main() { writeVertex(vertexPosition); }
#endif
